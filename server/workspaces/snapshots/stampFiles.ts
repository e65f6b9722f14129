import { lstatSync, readdirSync } from 'node:fs'
import { join } from 'node:path'

/** To look at more of them takes longer than to start git. */
const MOST_FILES = 1000
/** Some disks count time in steps of two seconds, in which a file can be written twice. */
const RESTLESS_MS = 3000

export const TOO_MANY_FILES = 'too many'

/**
 * How all files in a small folder look from outside, by which git, too, tells whether one has changed. Null when
 * one of them may still be written to unseen.
 */
export function stampFiles(folder: string): string | null {
  const restless = BigInt(Date.now() - RESTLESS_MS) * 1_000_000n
  const stamps: string[] = []
  const folders = [folder]
  try {
    for (let current = folders.pop(); current !== undefined; current = folders.pop()) {
      for (const name of readdirSync(current)) {
        const path = join(current, name)
        const status = lstatSync(path, { bigint: true })
        const { ino, mode, size, mtimeNs, ctimeNs } = status
        if (ctimeNs > restless) return null
        if (stamps.length === MOST_FILES) return TOO_MANY_FILES
        stamps.push([path, ino, mode, size, mtimeNs, ctimeNs].join('\0'))
        if (status.isDirectory()) folders.push(path)
      }
    }
  } catch {
    return null
  }
  return stamps.join('\0')
}
