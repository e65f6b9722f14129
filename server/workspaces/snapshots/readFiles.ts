/*
 * Fetches a single file out of a protection point, either as text for display or as raw bytes.
 * Both ways turn the given path into git's form, look up the tree entry through `findFile`, and
 * let the size found there decide how much `readStart` takes from the blob stream. So a file over
 * the limit is recognised before its contents are loaded.
 */
import { GIT_MAX_BUFFER } from '../../base/git/runGit.ts'
import { openSnapshotBlobStream } from './blobStream.ts'
import { findEntry, isUnknownRef, type TreeEntry } from './readTree.ts'
import type { SnapshotRepository } from './repository.ts'
import { toGitPath } from './workspacePaths.ts'

const TEXT_LIMIT = 1024 * 1024
/** A zero byte this early tells contents that are no text. */
const SNIFFED_BYTES = 8000

export type FileText = { path: string; ref: string } & (
  | { exists: false }
  | { exists: true; binary: true; size: number }
  | { exists: true; binary: false; size: number; truncated: true }
  | { exists: true; binary: false; size: number; truncated: false; content: string }
)

export type FileBytes =
  | { exists: false }
  | { exists: true; tooLarge: true; size: number }
  | { exists: true; tooLarge: false; size: number; buffer: Buffer }

/** The text of a file as it was at a protection point. */
export async function getFileAtRef(
  repository: SnapshotRepository,
  ref: string,
  filePath: unknown,
  { maxBytes = TEXT_LIMIT }: { maxBytes?: number | undefined } = {},
): Promise<FileText> {
  const path = toGitPath(repository.workspacePath, filePath)
  // An unknown reference fails here and reaches the caller, while `getFileBytesAtRef` answers it
  // with `exists: false`.
  const file = await findFile(repository, ref, path)
  if (!file) return { exists: false, path, ref }
  const { size } = file
  // Over the limit, the start is read only to tell binary from text: of 2 MiB, 8000 bytes are
  // fetched and no content is returned.
  const bytes = await readStart(repository, file, size > maxBytes ? SNIFFED_BYTES : size)
  if (bytes.subarray(0, SNIFFED_BYTES).includes(0)) return { exists: true, path, ref, binary: true, size }
  const text = { exists: true, path, ref, binary: false, size } as const
  return size > maxBytes
    ? { ...text, truncated: true }
    : { ...text, truncated: false, content: bytes.toString() }
}

/** The bytes of a file at a protection point; with `maxBytes` 0 only whether they can still be had. */
export async function getFileBytesAtRef(
  repository: SnapshotRepository,
  ref: string,
  filePath: unknown,
  { maxBytes = GIT_MAX_BUFFER }: { maxBytes?: number | undefined } = {},
): Promise<FileBytes> {
  const path = toGitPath(repository.workspacePath, filePath)
  const file = await findFile(repository, ref, path).catch((error) => {
    // After a rotation the older references are gone.
    if (isUnknownRef(error)) return null
    throw error
  })
  if (!file) return { exists: false }
  const { size } = file
  // A caller can lower the limit but not raise it past `GIT_MAX_BUFFER`. With `maxBytes` 0 an
  // empty file still passes, as 0 > 0 is false, and yields an empty buffer.
  if (size > Math.min(maxBytes, GIT_MAX_BUFFER)) return { exists: true, tooLarge: true, size }
  return { exists: true, tooLarge: false, size, buffer: await readStart(repository, file, size) }
}

async function findFile(repository: SnapshotRepository, ref: string, path: string) {
  const entry = await findEntry(repository, ref, path)
  // Folders and nested repositories are no blobs and count as absent; a symbolic link is a blob
  // that holds its target.
  return entry?.type === 'blob' && entry.size !== null ? { ...entry, size: entry.size } : null
}

async function readStart(repository: SnapshotRepository, file: TreeEntry, bytes: number): Promise<Buffer> {
  const chunks: Buffer[] = []
  let missing = bytes
  if (missing > 0) {
    for await (const chunk of openSnapshotBlobStream(repository, file.oid)) {
      chunks.push(chunk)
      missing -= chunk.length
      // The rest of a larger file is not needed.
      if (missing <= 0 && bytes !== file.size) break
    }
  }
  // The last chunk may reach past the wanted length: 8000 wanted from one chunk of 65536 leaves
  // 57536 to cut off.
  return Buffer.concat(chunks).subarray(0, bytes)
}
