/*
 * Finds, keeps and opens the bytes of file versions. `readVersionBytes` tries the blob store, the
 * protection point and the workspace in that order, and the other two paths build on it:
 * `persistVersionBlob` copies what it finds into the blob store and marks the version as stored,
 * and `openVersionContent` turns it into something to show. Before a rotation, the versions not
 * stored yet are run through `persistVersionBlob` one by one within a budget of time and number.
 * Expected failures come back as results with a reason instead of being thrown.
 */
import { isUtf8 } from 'node:buffer'
import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { lookup } from 'mime-types'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { FileBytes, WorkspaceSnapshotService } from '../../../workspaces/snapshots/index.ts'
import type { BlobWrite, FileBlobs } from '../blobs/fileBlobs.ts'
import { MAX_REGISTER_FILE_BYTES } from '../registration/registerFile.ts'
import { resolveWorkspaceFile } from '../registration/registrable.ts'
import type { FileReads } from '../store/fileReads.ts'
import type { FileObject, FileVersion } from '../store/fileRecords.ts'
import type { FilesDatabase } from '../store/filesDatabase.ts'
import type { FileWrites } from '../store/fileWrites.ts'

export interface VersionBytesNeeds {
  snapshots: Pick<WorkspaceSnapshotService, 'fileBytesAtRef'>
}

/** Reads a file as it was at a protection point. */
type ReadSnapshotBytes = (version: {
  workspaceId: string
  ref: string
  relPath: string
  maxBytes?: number
}) => Promise<FileBytes>

interface Sources {
  workspacePath: string | null
  /** Through the protection points of the workspace, unless the caller holds them. */
  readSnapshotBytes?: ReadSnapshotBytes | undefined
}

export type Unreadable = { ok: false; reason: 'too_large' | 'unavailable' }
export type VersionBytes =
  { ok: true; buffer: Buffer; source: 'blob' | 'snapshot' | 'workspace' } | Unreadable

export type VersionContent =
  | {
      ok: true
      source: 'blob' | 'snapshot' | 'workspace'
      size: number
      contentType: string
      binary: boolean
      truncated: boolean
      /** Only of a text that isn't too long to be shown. */
      content?: string
    }
  | Unreadable

/**
 * `existed` tells that the blob was there already, so nothing new had to be written.
 */
export type PersistedVersion =
  | { stored: true; existed: boolean }
  | { stored: false; reason: 'not_found' | 'unavailable' | (BlobWrite & { stored: false })['reason'] }

const MAX_INLINE_CONTENT_BYTES = 1024 * 1024
/** The workspace is locked meanwhile. */
const ROTATION_PERSIST_MAX_MS = 30_000
const ROTATION_PERSIST_MAX_COUNT = 5000

const hashOf = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex')

/** Earliest releases didn't note where a file lay. */
export const pathInSnapshot = (file: FileObject, { snapshotPath, path }: FileVersion): string =>
  snapshotPath ?? path ?? file.path

export type FileVersionBytes = ReturnType<typeof createFileVersionBytes>

/**
 * Finds the bytes of a version: those kept for good, else at its protection point, else in the file itself while
 * that is unchanged. Whatever doesn't have the version's hash is somebody else's and is never handed out.
 */
export function createFileVersionBytes(
  { log }: Pick<Environment, 'log'>,
  needs: VersionBytesNeeds,
  parts: { database: FilesDatabase; blobs: FileBlobs; reads: FileReads; writes: FileWrites },
) {
  const { database, blobs, reads, writes } = parts
  // The limit is left out of the options altogether when the caller gave none, instead of being
  // passed on as undefined.
  const readProtectionPoint: ReadSnapshotBytes = ({ workspaceId, ref, relPath, maxBytes }) =>
    needs.snapshots.fileBytesAtRef(workspaceId, ref, relPath, maxBytes === undefined ? {} : { maxBytes })

  async function readVersionBytes(
    file: FileObject,
    version: FileVersion,
    { workspacePath, readSnapshotBytes = readProtectionPoint }: Sources,
  ): Promise<VersionBytes> {
    // Asked before the size limit is applied, so a version that was kept can be read however large
    // it is.
    const kept = await blobs.readBlob(version.contentHash)
    if (kept) return { ok: true, buffer: kept, source: 'blob' }
    const maxBytes = MAX_REGISTER_FILE_BYTES
    if (version.sizeBytes > maxBytes) return { ok: false, reason: 'too_large' }

    if (version.snapshotRef) {
      const { workspaceId } = file
      const relPath = pathInSnapshot(file, version)
      // The file is looked up under the path it had in that protection point, which differs from
      // its present one after a rename.
      const place = { workspaceId, ref: version.snapshotRef, relPath, maxBytes }
      // Its protection point may have been archived, or its workspace be gone.
      const held = await readSnapshotBytes(place).catch(() => null)
      // A file that is missing there, too large or of another hash isn't the end: the workspace is
      // tried next.
      if (held?.exists && !held.tooLarge && hashOf(held.buffer) === version.contentHash) {
        return { ok: true, buffer: held.buffer, source: 'snapshot' }
      }
    }

    // The workspace holds one state of the file, so an older version can't be found there.
    if (file.presence === 'present' && version.version === file.currentVersion) {
      const found = await resolveWorkspaceFile(workspacePath, file.path)
      // The size is checked before the read, so that a file that has grown huge isn't loaded only
      // to fail the hash. One that vanishes in between counts as not found.
      const live = found.ok && found.size <= maxBytes ? await readFile(found.abs).catch(() => null) : null
      if (live && hashOf(live) === version.contentHash) return { ok: true, buffer: live, source: 'workspace' }
    }
    return { ok: false, reason: 'unavailable' }
  }

  // Does nothing for a version that is kept already, so it can be called again for the same one. A
  // caller that has the bytes at hand passes them as `buffer` and spares the search through the
  // sources.
  async function persistVersionBlob(
    version: { fileId: string; version: number } & Sources & { buffer?: Buffer | undefined },
  ): Promise<PersistedVersion> {
    const { fileId } = version
    try {
      const file = reads.getFileObject(fileId)
      const held = reads.getFileVersion(fileId, version.version)
      if (!file || !held) return { stored: false, reason: 'not_found' }
      const { contentHash: expectedHash, sizeBytes } = held
      // The mark in the database isn't enough: if the blob is gone or has another size, the
      // version is searched for and written again.
      if (held.stored && (await blobs.getBlobSize(expectedHash)) === sizeBytes) {
        return { stored: true, existed: true }
      }
      // Checked before the search, so that no bytes are read which the blob store wouldn't take.
      if (sizeBytes > blobs.getFileBlobMaxBytes()) return { stored: false, reason: 'too_large' }
      const found = version.buffer ? null : await readVersionBytes(file, held, version)
      if (found && !found.ok) return { stored: false, reason: found.reason }
      // The hash goes along because a caller's `buffer` hasn't been compared with the version up
      // to here.
      const written = await blobs.putBlob(version.buffer ?? found!.buffer, { expectedHash })
      if (!written.stored) return { stored: false, reason: written.reason }
      // Marked only after the blob is written. The other way round, a failed write would leave a
      // version marked as stored without its bytes.
      writes.markVersionStored(fileId, held.version)
      return { stored: true, existed: written.existed }
    } catch (error) {
      log.warn('[FileRegistry] persist blob failed', { fileId, error: messageOf(error) })
      // An error becomes a result here, so the loop before a rotation counts it as failed and goes
      // on with the next version.
      return { stored: false, reason: 'write_failed' }
    }
  }

  return {
    readVersionBytes,
    /** Keeps the bytes of a version for good. */
    persistVersionBlob,

    async openVersionContent(
      file: FileObject,
      version: FileVersion,
      sources: Sources,
    ): Promise<VersionContent> {
      const read = await readVersionBytes(file, version, sources)
      if (!read.ok) return read
      const { buffer, source } = read
      const described = {
        ok: true as const,
        source,
        size: buffer.length,
        contentType: version.mimeType ?? (lookup(file.name) || 'application/octet-stream'),
      }
      // A zero byte is valid UTF-8, so it needs a check of its own. An empty file passes both and
      // is shown as an empty text.
      if (!isUtf8(buffer) || buffer.includes(0)) return { ...described, binary: true, truncated: false }
      // A text of exactly 1,048,576 bytes is still shown whole. With one byte more there is no
      // content at all, not a shortened one.
      if (buffer.length > MAX_INLINE_CONTENT_BYTES) return { ...described, binary: false, truncated: true }
      return { ...described, binary: false, truncated: false, content: buffer.toString() }
    },

    /**
     * Before a workspace's protection points are archived, the versions that only they hold are kept, the newest
     * first and as many as the time allows. It never holds the rotation up.
     */
    async persistUnstoredVersionsBeforeRotation({
      workspaceId,
      maxMs = ROTATION_PERSIST_MAX_MS,
      maxCount = ROTATION_PERSIST_MAX_COUNT,
      ...sources
    }: Sources & { workspaceId: string; maxMs?: number | undefined; maxCount?: number | undefined }) {
      const summary = { considered: 0, stored: 0, failed: 0, skipped: 0, budgetExhausted: false }
      try {
        if (!database.hasRegisteredFiles()) return summary
        const startedAt = Date.now()
        // Versions above the blob limit aren't asked for, since `persistVersionBlob` would turn
        // them down anyway.
        const limits = { maxBytes: blobs.getFileBlobMaxBytes(), limit: ROTATION_PERSIST_MAX_COUNT }
        const waiting = reads.listUnstoredVersions({ workspaceId, ...limits })
        for (const { fileId, version } of waiting) {
          // Looked at before each version, never during one, so the last write may run past
          // `maxMs`. With 10 versions waiting and a `maxCount` of 4, the fifth round stops with
          // `considered` at 4 and `skipped` at 6.
          if (summary.considered >= maxCount || Date.now() - startedAt > maxMs) {
            summary.budgetExhausted = true
            summary.skipped = waiting.length - summary.considered
            log.warn('[FileRegistry] pre-rotation persist hit its budget', { workspaceId, ...summary })
            break
          }
          summary.considered++
          const { stored } = await persistVersionBlob({ fileId, version, ...sources })
          // A version whose blob existed already counts as stored, too.
          summary[stored ? 'stored' : 'failed']++
        }
      } catch (error) {
        log.warn('[FileRegistry] pre-rotation persist failed', { workspaceId, error: messageOf(error) })
      }
      // After an error this still holds the counts reached until then.
      return summary
    },
  }
}
