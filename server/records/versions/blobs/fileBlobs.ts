import { createHash, randomBytes } from 'node:crypto'
import { mkdir, open, readdir, readFile, rename, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { flushFolder, writeFileAtomic } from '../../../base/files/atomicFile.ts'
import { putManyFiles, type ReadFile } from './manyBlobs.ts'

/** The hash and the size are those of the content that was given, as far as it was read. */
export type BlobWrite =
  /** `existed`: the content was there already, and nothing was written. */
  | { stored: true; existed: boolean; hash: string; size: number }
  | {
      stored: false
      reason: 'too_large' | 'invalid_hash' | 'hash_mismatch' | 'write_failed'
      hash?: string
      size: number
    }

export interface BlobWriteOptions {
  /** Content with another hash is refused. */
  expectedHash?: string | null | undefined
  maxBytes?: number | undefined
}

/**
 * Bytes by their SHA-256, for all workspaces and for good: file versions and the contents of deliveries outlive
 * the workspace and its protection points here. What can't be written is answered with its reason; what is
 * missing or damaged reads as null.
 */
export interface FileBlobs {
  getFileBlobStoreDir(): string
  /** The most that one blob may have, unless the caller sets another limit. */
  getFileBlobMaxBytes(): number
  /** Null for what is no hash. */
  blobPathFor(hash: string): string | null
  getBlobSize(hash: string): Promise<number | null>
  putBlob(bytes: Uint8Array, options?: BlobWriteOptions): Promise<BlobWrite>
  /** For large content, which is never held whole. */
  putBlobFromStream(stream: Readable, options?: BlobWriteOptions): Promise<BlobWrite>
  /** Many small files, several times as fast as one by one. In their order; null for one that changed or is gone. */
  putManyFiles(paths: readonly string[]): Promise<(ReadFile | null)[]>
  /** Compared with its hash before it is handed out. */
  readBlob(hash: string, options?: { maxBytes?: number | undefined }): Promise<Buffer | null>
  /**
   * For large content, which isn't hashed again: name the size that it must have. `start` and `end` are the
   * first and the last byte; the answered size is that of the whole blob.
   */
  openBlobReadStream(
    hash: string,
    options?: {
      expectedSize?: number | null | undefined
      start?: number | undefined
      end?: number | undefined
    },
  ): Promise<{ stream: Readable; size: number } | null>
  /** Removes what writes of a killed process left behind. */
  sweepUnfinishedBlobs(): Promise<void>
}

/** As much as one member of a delivery may have: its entry file is a file version, too. */
const USUAL_MAX_BYTES = 256 * 1024 * 1024
const MODE = 0o644
/** In the blobs' own folder, so that a finished file only has to be renamed. */
const INCOMING = '.incoming'
/** The names that both ways of writing give: nothing else is ours to remove. */
const UNFINISHED = /^(?:\d+-[0-9a-f]{16}|\.[0-9a-f]{64}\.tmp-.*)$/
/** Fewer, larger pieces: a download of hundreds of megabytes is a third faster. */
const READ_AT_ONCE = 256 * 1024
/** No write takes this long. */
const UNFINISHED_AFTER_MS = 24 * 60 * 60 * 1000

const normalizeHash = (hash: string) => hash.trim().toLowerCase()
const isHash = (hash: string) => /^[0-9a-f]{64}$/.test(hash)
const shortly = (hash: string) => hash.slice(0, 12)

export function createFileBlobs(env: Environment): FileBlobs {
  const { variables, paths, log } = env
  const folder = () => variables.KAVRO_FILE_BLOB_DIR || join(paths.getSorvaneDir(), 'file-blobs')

  function usualLimit(): number {
    const limit = Number(variables.KAVRO_FILE_BLOB_MAX_BYTES)
    return Number.isSafeInteger(limit) && limit > 0 ? limit : USUAL_MAX_BYTES
  }

  function blobPathFor(given: string): string | null {
    const hash = normalizeHash(given)
    return isHash(hash) ? join(folder(), hash.slice(0, 2), hash) : null
  }

  async function sizeOf(path: string | null): Promise<number | null> {
    const found = path === null ? null : await stat(path).catch(() => null)
    return found?.isFile() ? found.size : null
  }

  const getBlobSize = (hash: string) => sizeOf(blobPathFor(hash))

  async function putBlob(bytes: Uint8Array, options: BlobWriteOptions = {}): Promise<BlobWrite> {
    const size = bytes.length
    if (size > (options.maxBytes ?? usualLimit())) return { stored: false, reason: 'too_large', size }
    const hash = createHash('sha256').update(bytes).digest('hex')
    if (options.expectedHash) {
      const expected = normalizeHash(options.expectedHash)
      if (!isHash(expected)) return { stored: false, reason: 'invalid_hash', size }
      if (expected !== hash) return { stored: false, reason: 'hash_mismatch', hash, size }
    }
    // A file of another size is half a copy, and is replaced.
    if ((await getBlobSize(hash)) === size) return { stored: true, existed: true, hash, size }
    try {
      await writeFileAtomic(blobPathFor(hash)!, bytes, { mode: MODE })
      return { stored: true, existed: false, hash, size }
    } catch (error) {
      log.warn('[FileBlob] write failed', { hash: shortly(hash), error: messageOf(error) })
      return { stored: false, reason: 'write_failed', hash, size }
    }
  }

  return {
    getFileBlobStoreDir: folder,
    getFileBlobMaxBytes: usualLimit,
    blobPathFor,
    getBlobSize,
    putBlob,

    async putBlobFromStream(stream, { expectedHash, maxBytes = usualLimit() } = {}) {
      const incoming = join(folder(), INCOMING)
      const temporary = join(incoming, `${process.pid}-${randomBytes(8).toString('hex')}`)
      const discard = () => rm(temporary, { force: true }).catch(() => {})
      const digest = createHash('sha256')
      let size = 0
      async function* measured(chunks: AsyncIterable<Uint8Array>) {
        for await (const chunk of chunks) {
          size += chunk.length
          if (size > maxBytes) throw new Error('blob too large')
          digest.update(chunk)
          yield chunk
        }
      }
      try {
        await mkdir(incoming, { recursive: true })
        // Opened by now: a stream that is broken off at once would still make the file after it was discarded.
        const file = (await open(temporary, 'wx', MODE)).createWriteStream({ flush: true })
        await pipeline(stream, measured, file)
      } catch (error) {
        await discard()
        if (size > maxBytes) return { stored: false, reason: 'too_large', size }
        log.warn('[FileBlob] stream write failed', { error: messageOf(error) })
        return { stored: false, reason: 'write_failed', size }
      }

      const hash = digest.digest('hex')
      if (expectedHash && normalizeHash(expectedHash) !== hash) {
        await discard()
        return { stored: false, reason: 'hash_mismatch', hash, size }
      }
      if ((await getBlobSize(hash)) === size) {
        await discard()
        return { stored: true, existed: true, hash, size }
      }
      try {
        const home = join(folder(), hash.slice(0, 2))
        await mkdir(home, { recursive: true })
        await rename(temporary, join(home, hash))
        await flushFolder(home)
        return { stored: true, existed: false, hash, size }
      } catch (error) {
        await discard()
        log.warn('[FileBlob] stream commit failed', { hash: shortly(hash), error: messageOf(error) })
        return { stored: false, reason: 'write_failed', hash, size }
      }
    },

    putManyFiles: (files) =>
      putManyFiles(env, { folder: folder(), incoming: join(folder(), INCOMING), paths: files }),

    async readBlob(given, { maxBytes = usualLimit() } = {}) {
      const path = blobPathFor(given)
      const size = await sizeOf(path)
      if (!path || size === null || size > maxBytes) return null
      const bytes = await readFile(path).catch(() => null)
      const hash = normalizeHash(given)
      if (!bytes || createHash('sha256').update(bytes).digest('hex') === hash) return bytes
      log.warn('[FileBlob] blob failed integrity check', { hash: shortly(hash) })
      return null
    },

    async openBlobReadStream(hash, { expectedSize, ...range } = {}) {
      const path = blobPathFor(hash)
      if (!path) return null
      const file = await open(path, 'r').catch(() => null)
      if (!file) return null
      const found = await file.stat()
      const { size } = found
      if (found.isFile() && (expectedSize ?? size) === size) {
        return { stream: file.createReadStream({ ...range, highWaterMark: READ_AT_ONCE }), size }
      }
      await file.close()
      log.warn('[FileBlob] blob size does not match index', { hash: shortly(normalizeHash(hash)) })
      return null
    },

    async sweepUnfinishedBlobs() {
      const folders = await readdir(folder()).catch(() => [])
      for (const name of folders.filter((name) => name === INCOMING || /^[0-9a-f]{2}$/.test(name))) {
        const place = join(folder(), name)
        const files = await readdir(place).catch(() => [])
        for (const file of files.filter((file) => UNFINISHED.test(file))) {
          const path = join(place, file)
          const found = await stat(path).catch(() => null)
          if (found && found.mtimeMs < Date.now() - UNFINISHED_AFTER_MS) await rm(path, { force: true })
        }
      }
    },
  }
}
