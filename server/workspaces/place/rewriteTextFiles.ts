import { constants as limits } from 'node:buffer'
import { closeSync, constants, fstatSync, openSync, readSync } from 'node:fs'
import { lstat, utimes } from 'node:fs/promises'
import { codeOf } from '../../base/errors.ts'
import { writeFileAtomic } from '../../base/files/atomicFile.ts'
import type { Replacements } from './buildReplacements.ts'
import { eachOf } from './eachOf.ts'
import { createReplaceAllKnown, type Replace } from './replaceAllKnown.ts'

/** The longest text that the program can hold, with one byte for a letter. */
const MAX_SCANNED_FILE_BYTES = limits.MAX_STRING_LENGTH
const HEAD_BYTES = 8192

/** Answers how many have changed. */
export async function rewriteTextFiles(files: readonly string[], replace: Replace): Promise<number> {
  let changed = 0
  await eachOf(files, async (file) => {
    if (await rewriteTextFile(file, replace)) changed += 1
  })
  return changed
}

/** The file's times stay: by them conversations are ordered, and the oldest are removed. */
export async function rewriteTextFile(file: string, replace: Replace): Promise<boolean> {
  const text = readTextBytes(file)
  if (text === null) return false
  const next = replace(text)
  if (next === text) return false
  const { mode, atime, mtime } = await lstat(file)
  await writeFileAtomic(file, Buffer.from(next, 'latin1'), { mode: mode & 0o7777 })
  await utimes(file, atime, mtime)
  return true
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
