import { randomUUID } from 'node:crypto'
import { createReadStream, createWriteStream } from 'node:fs'
import { lstat, mkdir, readdir, rename, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { assertRealPathInside } from '../../../base/files/pathInside.ts'
import { safeFileName } from '../../../base/files/safeFileName.ts'
import { HANDED_IN_DIRS } from '../../../base/files/systemPaths.ts'
import type { Client } from '../access.ts'
import { refusal } from '../errors.ts'
import type { ClientFile, ClientFiles } from '../store/files.ts'
import type { ClientPlace } from '../store/tasks.ts'

export const MAX_FILE_SIZE_MB = 50
export const MAX_FILE_REFS = 20
export const MAX_TOTAL_ATTACHMENT_MB = 200
const MB = 1024 * 1024
const [CLIENT_FILES] = HANDED_IN_DIRS
/** No purpose has a name like this. */
const ARRIVING = '.arriving'
const ABANDONED_MS = 3_600_000

type Owner = Pick<Client, 'workspace' | 'place'>

/** A file whose bytes are there, and of which nobody knows yet. */
export interface ArrivedFile {
  fileId: string
  filename: string
  size: number
}

/** The files of other programs. They lie in the workspace, where the agent reads them, each below its own id. */
export interface FileStorage {
  takeIn(owner: Owner, filename: string, content: Readable): Promise<ArrivedFile>
  keepFile(owner: Owner, file: ArrivedFile, about: { mimeType: string; purpose: string }): Promise<ClientFile>
  discard(owner: Owner, file: Pick<ArrivedFile, 'fileId'>): Promise<void>
  /** Fails when its bytes are gone, or lie somewhere else by now. */
  openFile(owner: Owner, file: ClientFile): Promise<Readable>
  removeFile(owner: Owner, file: ClientFile): Promise<void>
  requireFile(place: ClientPlace, fileId: string): ClientFile
  /** Those that a request refers to, which may not be too many. */
  requireFiles(place: ClientPlace, fileIds: readonly string[]): ClientFile[]
}

export function createFileStorage(files: ClientFiles): FileStorage {
  /** Agents may have put a link in its place. */
  async function locate({ workspace }: Owner, ...way: string[]): Promise<string> {
    const path = join(workspace.fullPath, ...way)
    await assertRealPathInside(workspace.fullPath, path)
    return path
  }

  /** A server that was killed leaves them behind. */
  async function removeAbandoned(owner: Owner): Promise<void> {
    const folder = await locate(owner, CLIENT_FILES, ARRIVING)
    for (const name of await readdir(folder).catch(() => [])) {
      const path = join(folder, name)
      const { mtimeMs } = await lstat(path).catch(() => ({ mtimeMs: Date.now() }))
      if (Date.now() - mtimeMs > ABANDONED_MS) await rm(path, { recursive: true, force: true })
    }
  }

  const discard: FileStorage['discard'] = async (owner, { fileId }) =>
    rm(await locate(owner, CLIENT_FILES, ARRIVING, fileId), { recursive: true, force: true })

  function requireFile(place: ClientPlace, fileId: string): ClientFile {
    const file = files.getClientFile(fileId, place)
    if (!file) throw refusal('file_not_found')
    return file
  }

  return {
    discard,

    async takeIn(owner, filename, content) {
      await removeAbandoned(owner)
      const fileId = `file_${randomUUID()}`
      const path = await locate(owner, CLIENT_FILES, ARRIVING, fileId, safeFileName(filename))
      await mkdir(dirname(path), { recursive: true })
      try {
        const target = createWriteStream(path, { flags: 'wx', flush: true })
        await pipeline(content, target)
        return { fileId, filename, size: target.bytesWritten }
      } catch (error) {
        await discard(owner, { fileId })
        throw error
      }
    },

    async keepFile(owner, { fileId, filename, size }, { mimeType, purpose }) {
      const folder = purpose === 'assistants' ? 'input' : purpose
      const target = await locate(owner, CLIENT_FILES, folder, fileId)
      await mkdir(dirname(target), { recursive: true })
      await rename(await locate(owner, CLIENT_FILES, ARRIVING, fileId), target)
      // Forward slashes on every system: the agent reads it. The workspace may move.
      const storagePath = [CLIENT_FILES, folder, fileId, safeFileName(filename)].join('/')
      const file = { fileId, filename, storagePath, size, mimeType, purpose }
      files.createClientFile({ ...owner.place, ...file })
      return { ...file, createdAt: Math.floor(Date.now() / 1000) }
    },

    async openFile(owner, file) {
      const path = await locate(owner, file.storagePath)
      const isThere = await lstat(path).then(
        (stats) => stats.isFile(),
        () => false,
      )
      if (!isThere) throw refusal('file_not_found')
      return createReadStream(path)
    },

    async removeFile(owner, file) {
      // The row goes last, so that a kill leaves nothing that nobody can remove.
      await rm(dirname(await locate(owner, file.storagePath)), { recursive: true, force: true })
      files.deleteClientFile(file.fileId)
    },

    requireFile,
    requireFiles(place, fileIds) {
      const named = [...new Set(fileIds)].map((fileId) => requireFile(place, fileId))
      const total = named.reduce((sum, { size }) => sum + size, 0)
      if (named.length > MAX_FILE_REFS || total > MAX_TOTAL_ATTACHMENT_MB * MB)
        throw refusal('too_many_files')
      return named
    },
  }
}
