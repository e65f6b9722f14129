import { constants as limits } from 'node:buffer'
import {
  closeSync,
  constants,
  fstatSync,
  lstatSync,
  openSync,
  readSync,
  renameSync,
  rmSync,
  utimesSync,
} from 'node:fs'
import { dirname } from 'node:path'
import { codeOf } from '../../base/errors.ts'
import { flushFolder, temporaryPathFor, writeFileAtomic } from '../../base/files/atomicFile.ts'
import type { Replacements } from './buildReplacements.ts'
import { eachOf } from './eachOf.ts'
import { createReplaceAllKnown, type Replace } from './replaceAllKnown.ts'

/** The longest text that the program can hold, with one byte for a letter. */
const MAX_SCANNED_FILE_BYTES = limits.MAX_STRING_LENGTH
const HEAD_BYTES = 8192
/** Nobody waits for a file that never stands still. */
const MOST_TRIES = 100

/** Answers how many have changed. */
export async function rewriteTextFiles(files: readonly string[], replace: Replace): Promise<number> {
  let changed = 0
  await eachOf(files, async (file) => {
    if (await rewriteTextFile(file, replace)) changed += 1
  })
  return changed
}

/**
 * The file's times stay: by them conversations are ordered, and the oldest are removed. What somebody adds to it
 * meanwhile stays as well: agents and the house may be at work.
 */
export async function rewriteTextFile(file: string, replace: Replace): Promise<boolean> {
  for (let tries = 0; tries < MOST_TRIES; tries++) {
    const before = lstatSync(file, { throwIfNoEntry: false })
    const text = before ? readTextBytes(file) : null
    if (!before || text === null) return false
    const next = replace(text)
    if (next === text) return false
    const mode = before.mode & 0o7777
    const prepared = temporaryPathFor(file)
    try {
      await writeFileAtomic(prepared, Buffer.from(next, 'latin1'), { mode })
      // From here on nothing comes in between.
      const now = lstatSync(file, { throwIfNoEntry: false })
      if (now?.ino !== before.ino || now.size !== before.size || now.mtimeMs !== before.mtimeMs) continue
      renameSync(prepared, file)
      utimesSync(file, before.atime, before.mtime)
    } finally {
      rmSync(prepared, { force: true })
    }
    await flushFolder(dirname(file))
    return true
  }
  return false
}

/** For texts that were read byte by byte, so that whatever else they hold comes back as it was. */
export function replaceInBytes(replacements: Replacements): Replace {
  return createReplaceAllKnown(replacements, (text) => Buffer.from(text).toString('latin1'))
}

/**
 * Null for what is no text file, and for what can't be read or is gone. Tens of thousands of small files are
 * read five times faster when nothing waits for a turn in between.
 */
export function readTextBytes(path: string): string | null {
  let file: number
  try {
    file = openSync(path, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0))
  } catch (error) {
    if (['ENOENT', 'ENOTDIR', 'EACCES', 'ELOOP'].includes(codeOf(error) ?? '')) return null
    throw error
  }
  try {
    const status = fstatSync(file)
    if (!status.isFile() || status.size > MAX_SCANNED_FILE_BYTES) return null
    // Spares the reading of whole films.
    if (status.size > HEAD_BYTES && read(file, HEAD_BYTES).includes(0)) return null
    const bytes = read(file, status.size)
    return bytes.includes(0) ? null : bytes.toString('latin1')
  } finally {
    closeSync(file)
  }
}

function read(file: number, size: number): Buffer {
  const bytes = Buffer.allocUnsafe(size)
  return bytes.subarray(0, readSync(file, bytes, 0, size, 0))
}
