import { createHash, hash, randomUUID } from 'node:crypto'
import {
  closeSync,
  fstatSync,
  fsyncSync,
  openSync,
  readSync,
  renameSync,
  rmSync,
  statfsSync,
  writeSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { parentPort, workerData } from 'node:worker_threads'
import { AppError, codeOf, messageOf } from '../../base/errors.ts'
import type { CuttingAnswer, KeptFile } from './largeFiles.ts'
import { BUNDLE, createPieceFinder, endOfBundle, type Piece, UNFINISHED } from './pieces.ts'

/**
 * Where a piece ends is decided by the bytes around its end, not by their place in the file: after an insertion all
 * later pieces are the same as before. None of this may change, or every file would be kept a second time.
 */
const LEAST_BYTES = 256 * 1024
const MOST_BYTES = 2 * 1024 * 1024
const FREE_BITS = 13
const SCATTER = Int32Array.from({ length: 256 }, (_, byte) =>
  createHash('sha256').update(String(byte)).digest().readInt32LE(),
)

/** So much has to be read again after a kill. */
const BUNDLE_BYTES = 64 * 1024 * 1024
/** The agent and everybody else write on the same disk: it must never be filled by a film. */
const LEAST_FREE_BYTES = 2 * BUNDLE_BYTES

const folder = workerData as string
const findPieces = createPieceFinder(folder)

parentPort?.on('message', (path: string | Uint8Array) => {
  let answer: CuttingAnswer
  try {
    answer = { ok: true, file: keep(path) }
  } catch (error) {
    answer = { ok: false, code: codeOf(error) ?? null, error: messageOf(error) }
  }
  parentPort?.postMessage(answer)
})

/** Writes the pieces that aren't there yet. */
function keep(path: string | Uint8Array): KeptFile {
  const found = findPieces()
  const added = new Set<string>()
  const pieces: Piece[] = []
  let size = 0
  let bundle = createBundle()
  try {
    for (const bytes of piecesOf(path)) {
      const sha256 = hash('sha256', bytes)
      pieces.push([sha256, bytes.length])
      size += bytes.length
      if (found.has(sha256) || added.has(sha256)) continue
      added.add(sha256)
      if (bundle.add(sha256, bytes) < BUNDLE_BYTES) continue
      bundle.finish()
      bundle = createBundle()
    }
    bundle.finish()
    return { size, pieces }
  } finally {
    bundle.discard()
  }
}

function createBundle() {
  const path = join(folder, randomUUID() + BUNDLE)
  const pieces: Piece[] = []
  let descriptor: number | null = null
  let size = 0
  const write = (bytes: Buffer) => {
    descriptor ??= openNew(path + UNFINISHED)
    for (let at = 0; at < bytes.length; ) at += writeSync(descriptor, bytes, at)
  }
  const discard = () => {
    if (descriptor === null) return
    closeSync(descriptor)
    descriptor = null
    rmSync(path + UNFINISHED, { force: true })
  }
  return {
    discard,
    /** Answers how much it holds by now. */
    add(sha256: string, bytes: Buffer): number {
      write(bytes)
      pieces.push([sha256, bytes.length])
      size += bytes.length
      return size
    },
    finish(): void {
      if (descriptor === null) return
      write(endOfBundle(pieces))
      fsyncSync(descriptor)
      renameSync(path + UNFINISHED, path)
      discard()
    },
  }
}

function openNew(path: string): number {
  const { bavail, bsize } = statfsSync(dirname(path))
  if (bavail * bsize < LEAST_FREE_BYTES) throw new AppError('ENOSPC', 'There is not enough room on the disk')
  return openSync(path, 'wx', 0o600)
}

/** Each is to be used before the next one is asked for. */
function* piecesOf(path: string | Uint8Array): Generator<Buffer> {
  const descriptor = openSync(typeof path === 'string' ? path : Buffer.from(path), 'r')
  const buffer = Buffer.allocUnsafe(4 * MOST_BYTES)
  // What is written to it meanwhile, a recording for instance, has no end.
  let left = fstatSync(descriptor).size
  let start = 0
  let end = 0
  try {
    for (;;) {
      if (left > 0 && end - start < MOST_BYTES) {
        buffer.copyWithin(0, start, end)
        end -= start
        start = 0
        while (left > 0 && end < buffer.length) {
          const read = readSync(descriptor, buffer, end, Math.min(left, buffer.length - end), null)
          end += read
          left = read === 0 ? 0 : left - read
        }
      }
      if (start === end) return
      const cut = findEnd(buffer, start, end)
      yield buffer.subarray(start, cut)
      start = cut
    }
  } finally {
    closeSync(descriptor)
  }
}

function findEnd(bytes: Buffer, start: number, end: number): number {
  const last = Math.min(start + MOST_BYTES, end)
  let state = 0
  for (let at = start + LEAST_BYTES; at < last; at++) {
    state = ((state << 1) + SCATTER[bytes[at]!]!) | 0
    if (state >>> FREE_BITS === 0) return at + 1
  }
  return last
}
