import type { Environment } from '../environment.ts'
import { messageOf } from '../errors.ts'

const PAUSE_MS = 60_000

/** Lets work be done once more after a while, by whoever asks for it and however often: a full disk may have room then. */
export function createRetry(
  { closing, log }: Pick<Environment, 'closing' | 'log'>,
  words: string,
  work: () => Promise<unknown>,
  pauseMs = PAUSE_MS,
): () => void {
  let isDue = false
  return () => {
    if (isDue) return
    isDue = true
    const timer = setTimeout(() => {
      isDue = false
      forget()
      work().catch((error) => log.warn(`Could not ${words}:`, messageOf(error)))
    }, pauseMs).unref()
    const forget = closing.add(`what is to be tried again: ${words}`, () => clearTimeout(timer))
  }
}
