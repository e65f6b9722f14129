import { messageOf } from './errors.ts'
import type { Log } from './log.ts'

type End = () => void | Promise<void>

/**
 * Everything that was opened and has to end with the server: timers, handles, sockets, children.
 * Whoever opens something registers its end on the next line.
 */
export interface Closing {
  /** Registers an end; the answer takes it back, for what ends earlier by itself. */
  add(name: string, end: End): () => void
  /** Ends everything, the newest first. A failing end is logged and the next one runs. */
  closeAll(): Promise<void>
}

export function createClosing(log: Log): Closing {
  const ends = new Set<{ name: string; end: End }>()
  return {
    add(name, end) {
      const entry = { name, end }
      ends.add(entry)
      return () => ends.delete(entry)
    },
    async closeAll() {
      while (ends.size > 0) {
        const last = [...ends].at(-1)!
        ends.delete(last)
        try {
          await last.end()
        } catch (error) {
          log.error(`Could not close ${last.name}:`, messageOf(error))
        }
      }
    },
  }
}
