import { type BigIntStats, lstatSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'

/** To look at more of them takes more work than to start git. */
const MOST_FILES = 5000
/** Nobody else is served meanwhile. */
const LOOKS_IN_A_ROW = 250
/** Some disks count time in steps of two seconds, in which a file can be written twice; most in far smaller ones. */
const TIME_STEPS_MS = { wholeSeconds: 3000, finer: 100 }
const SECOND_NS = 1_000_000_000n

export const TOO_MANY_FILES = 'too many'

/**
 * How all files in a small folder look from outside, by which git, too, tells whether one has changed. Null when
 * one of them may still be written to unseen.
 */
export async function stampFiles(folder: string): Promise<string | null> {
  const now = Date.now()
  const stamps: string[] = []
  const folders = [folder]
  try {
    for (let current = folders.pop(); current !== undefined; current = folders.pop()) {
      for (const name of readdirSync(current)) {
        const path = join(current, name)
        const status = lstatSync(path, { bigint: true })
        if (restlessMs(status, now) > 0) return null
        if (stamps.length === MOST_FILES) return TOO_MANY_FILES
        if (stamps.length % LOOKS_IN_A_ROW === LOOKS_IN_A_ROW - 1) await nextTurn()
        stamps.push(`${path}\0${lookOf(status)}`)
        if (status.isDirectory()) folders.push(path)
      }
    }
  } catch {
    return null
  }
  return stamps.join('\0')
}

/** How one file looks from outside. */
export function lookOf({ ino, mode, size, mtimeNs, ctimeNs }: BigIntStats): string {
  return [ino, mode, size, mtimeNs, ctimeNs].join(' ')
}

/** How long it can still change without looking different; nothing, or less, when it no longer can. */
export function restlessMs({ ctimeNs }: BigIntStats, now = Date.now()): number {
  const stepMs = ctimeNs % SECOND_NS === 0n ? TIME_STEPS_MS.wholeSeconds : TIME_STEPS_MS.finer
  // A file from the future tells of a clock that was set back: nobody waits until it has caught up.
  return Math.min(Number(ctimeNs / 1_000_000n) + stepMs - now, stepMs)
}
