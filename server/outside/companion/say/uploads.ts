import { randomBytes } from 'node:crypto'
import { createWriteStream } from 'node:fs'
import { mkdir, readdir, rm, rmdir } from 'node:fs/promises'
import { dirname, extname, join } from 'node:path'
import { type Readable, Transform } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { SAY_LIMITS } from '../../../../contracts/body/bodyProtocol.ts'
import { parseJson, recordOf, stringOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { pathExists } from '../../../base/files/pathExists.ts'
import { assertRealPathInside } from '../../../base/files/pathInside.ts'
import { localTime } from '../localTime.ts'
import { refusal } from '../refusal.ts'
import type { CompanionStore } from '../store/index.ts'

/** Where what was said is answered: the assistant's own workspace. */
export interface AssistantProject {
  name: string
  path: string
}

export interface UploadedFile {
  ownerUserId: string
  bodyId: string
  name: string
  mime: string
  content: Readable
}

/** A file that a device has sent before saying something about it. */
interface Registration {
  ownerUserId: string
  bodyId: string
  /** In the assistant's workspace, with forward slashes: the agent reads it. */
  path: string
  bytes: number
  mime: string
  createdAt: string
  isReferenced: boolean
}

const UPLOAD_DIR = 'companion-uploads'
/** The address under which an upload stands among the marks of the store. */
const KEY = 'upload:'
const LONGEST_NAME = 120
const LONGEST_EXTENSION = 16
/** File systems count bytes. */
const LONGEST_NAME_BYTES = 255
const UNREFERENCED_TTL_MS = 24 * 3_600_000
/** What was referred to belongs to the conversation: its file stays, and only the entry goes. */
const REFERENCED_TTL_MS = 30 * UNREFERENCED_TTL_MS

export interface Uploads {
  /** Leaves nothing of a file that is empty, too large or broken off. */
  save(file: UploadedFile): Promise<{ uploadId: string; bytes: number; mime: string }>
  /** The paths of these uploads; null unless all of them are there and the owner's. */
  resolve(ownerUserId: string, uploadIds: readonly string[]): string[] | null
  markReferenced(uploadIds: readonly string[]): void
  /** Files that nobody has said anything about. */
  cleanUp(): Promise<void>
  /** With the words that referred to them. */
  remove(uploadIds: readonly string[]): Promise<void>
}

interface Parts {
  store: CompanionStore
  mivoProject(ownerUserId: string): Promise<AssistantProject | null>
  now(): number
}

export function createUploads(
  { log, paths }: Pick<Environment, 'log' | 'paths'>,
  { store, mivoProject, now }: Parts,
): Uploads {
  const mivoDir = paths.getMivoDir()
  const keyOf = (uploadId: string) => KEY + uploadId
  const write = (uploadId: string, upload: Registration) =>
    store.writeMeta(keyOf(uploadId), JSON.stringify(upload))

  function read(uploadId: string): Registration | null {
    const upload = recordOf(parseJson(store.readMeta(keyOf(uploadId)) ?? ''))
    return stringOf(upload.path) ? (upload as unknown as Registration) : null
  }

  /** Each upload has a folder of its own, which goes with it. */
  async function remove(uploadIds: readonly string[]): Promise<void> {
    const days = await readdir(join(mivoDir, UPLOAD_DIR)).catch(() => [])
    for (const uploadId of uploadIds) {
      for (const day of days) {
        const folder = join(mivoDir, UPLOAD_DIR, day, uploadId)
        if (!(await pathExists(folder))) continue
        // Agents work there, and could have put a link in its place.
        await assertRealPathInside(mivoDir, folder)
        await rm(folder, { recursive: true, force: true })
        // Unless there is more in it.
        await rmdir(dirname(folder)).catch(() => {})
      }
      store.deleteMeta(keyOf(uploadId))
    }
  }

  return {
    async save({ ownerUserId, bodyId, name, mime, content }) {
      const project = await mivoProject(ownerUserId)
      if (!project) throw refusal('instance_busy')
      const uploadId = `upl_${randomBytes(12).toString('base64url')}`
      const day = localTime(now()).toFormat('yyyy-MM-dd')
      const path = [UPLOAD_DIR, day, uploadId, safeUploadName(name)].join('/')
      const target = join(project.path, path)
      await assertRealPathInside(project.path, target)
      const createdAt = new Date(now()).toISOString()
      const upload = { ownerUserId, bodyId, path, mime, createdAt, isReferenced: false }
      // Known before it is there, so that nothing is left for ever of what a kill cuts off.
      write(uploadId, { ...upload, bytes: 0 })
      try {
        await mkdir(dirname(target), { recursive: true })
        const file = createWriteStream(target, { flags: 'wx', flush: true })
        await pipeline(content, limitTo(SAY_LIMITS.bytesMax), file)
        const bytes = file.bytesWritten
        if (bytes === 0) throw refusal('invalid_request')
        write(uploadId, { ...upload, bytes })
        return { uploadId, bytes, mime }
      } catch (error) {
        await remove([uploadId])
        throw error
      }
    },

    resolve(ownerUserId, uploadIds) {
      const uploads = uploadIds.map(read)
      const isThere = (upload: Registration | null) => upload?.ownerUserId === ownerUserId && upload.bytes > 0
      return uploads.every(isThere) ? uploads.map((upload) => upload!.path) : null
    },

    markReferenced(uploadIds) {
      for (const uploadId of uploadIds) {
        const upload = read(uploadId)
        if (upload) write(uploadId, { ...upload, isReferenced: true })
      }
    },

    async cleanUp() {
      const rows = store
        .prepare<{ key: string }>(`SELECT key FROM tp_meta WHERE key >= '${KEY}' AND key < 'upload;'`)
        .all()
      for (const { key } of rows) {
        const uploadId = key.slice(KEY.length)
        const upload = read(uploadId)
        const age = upload ? now() - Date.parse(upload.createdAt) : Number.POSITIVE_INFINITY
        if (age < (upload?.isReferenced ? REFERENCED_TTL_MS : UNREFERENCED_TTL_MS)) continue
        if (!upload || upload.isReferenced) store.deleteMeta(key)
        else {
          await remove([uploadId]).catch((error) =>
            log.warn('[Touchpoints] upload not removed:', uploadId, messageOf(error)),
          )
        }
      }
    },

    remove,
  }
}

function limitTo(most: number): Transform {
  let bytes = 0
  return new Transform({
    transform(chunk: Buffer, _encoding, done) {
      bytes += chunk.length
      done(bytes > most ? refusal('invalid_request') : null, chunk)
    },
  })
}

/** The name alone, as every disk takes it. Its end, by which people and programs know its kind, stays. */
export function safeUploadName(name: string): string {
  const plain = name
    .split(/[/\\]/)
    .at(-1)!
    .replace(/[\0-\x1f\x7f:*?"<>|]/g, '')
    .replace(/^[.\s]+/, '')
    .trim()
  if (!plain) return 'file'
  const extension = [...extname(plain)].slice(0, LONGEST_EXTENSION).join('')
  const stem = [...plain.slice(0, plain.length - extname(plain).length)]
  const isTooLong = () => {
    const whole = stem.join('') + extension
    return whole.length > LONGEST_NAME || Buffer.byteLength(whole) > LONGEST_NAME_BYTES
  }
  while (stem.length > 0 && isTooLong()) stem.pop()
  return stem.join('') + extension
}
