/*
 * Does the blocking half of `putManyFiles` in a thread of its own, in two steps. The order makes
 * it read and hash the files and write new contents to temporary files, whose paths go back to be
 * flushed. The message 'place' then renames them to their targets. The map `waiting` carries the
 * work from the first step to the second, so 'place' has to come after the order.
 */
import { createHash, randomBytes } from 'node:crypto'
import {
  closeSync,
  constants,
  fstatSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { parentPort } from 'node:worker_threads'
import type { ReadFile, WriteOrder, Written } from './manyBlobs.ts'

/** Whatever has grown beyond it was no small file when it was chosen. */
const MOST_BYTES = 8 * 1024 * 1024
/** Where each file that was written has to go. */
const waiting = new Map<string, string>()

parentPort!.on('message', (message: WriteOrder | 'place') => {
  try {
    parentPort!.postMessage(message === 'place' ? place() : write(message))
  } catch (error) {
    // A full disk needs the room.
    for (const temporary of waiting.values()) rmSync(temporary, { force: true })
    // Uncaught here, it ends the thread and reaches the parent as an 'error' event, which rejects
    // the pending `ask`.
    throw error
  }
})

function write({ incoming, folder, paths }: WriteOrder): Written {
  mkdirSync(incoming, { recursive: true })
  const files = paths.map((path) => {
    const read = readUnchanged(path)
    if (!read) return null
    const { bytes, ...file } = read
    const target = join(folder, file.hash.slice(0, 2), file.hash)
    const isThere = statSync(target, { throwIfNoEntry: false })?.size === file.size
    // Two paths with equal contents share one temporary file, yet each gets its own entry in
    // `files`.
    if (!isThere && !waiting.has(target)) {
      const temporary = join(incoming, `${process.pid}-${randomBytes(8).toString('hex')}`)
      // Noted before the write, so that a half-written file is removed too when the write fails.
      waiting.set(target, temporary)
      writeFileSync(temporary, bytes, { flag: 'wx', mode: 0o644 })
    }
    return file
  })
  return { files, temporary: [...waiting.values()] }
}

function readUnchanged(path: string): (ReadFile & { bytes: Buffer }) | null {
  let file: number
  try {
    file = openSync(path, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0))
  } catch {
    return null
  }
  try {
    const { ino, size, mtimeMs } = fstatSync(file)
    if (size > MOST_BYTES) return null
    const bytes = readFileSync(file)
    const after = fstatSync(file)
    if (bytes.length !== size || after.size !== size || after.mtimeMs !== mtimeMs) return null
    return { bytes, size, ino, mtimeMs, hash: createHash('sha256').update(bytes).digest('hex') }
  } finally {
    closeSync(file)
  }
}

function place(): number {
  const homes = new Set([...waiting.keys()].map((target) => dirname(target)))
  for (const home of homes) mkdirSync(home, { recursive: true })
  for (const [target, temporary] of waiting) renameSync(temporary, target)
  // A rename lasts through a power cut only once its folder is flushed, so this follows the
  // renames.
  for (const home of homes) flushFolder(home)
  return waiting.size
}

/** Some file systems refuse, which harms nothing. */
function flushFolder(folder: string): void {
  try {
    const handle = openSync(folder, 'r')
    fsyncSync(handle)
    closeSync(handle)
  } catch {}
}
