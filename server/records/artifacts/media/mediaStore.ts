/*
 * Keeps media files under the SHA-256 of their bytes and hands out signed addresses that expire.
 * Storing settles the type, hashes the bytes and writes `<first two digits>/<id>.<extension>`
 * below the project's media folder; reading and removing go back from the id to that folder and
 * look for the name, since the id doesn't tell the extension. Building and checking an address
 * share one signing function, so both must see the same project name, id and expiry. No index is
 * held in memory: the folder itself is the record.
 */
import { createHash, createHmac, timingSafeEqual } from 'node:crypto'
import { readdir, readFile, rm, stat } from 'node:fs/promises'
import { join, parse, sep } from 'node:path'
import { extension as extensionOf } from 'mime-types'
import { mapInOrder } from '../../../base/async/mapInOrder.ts'
import type { Environment } from '../../../base/environment.ts'
import { AppError } from '../../../base/errors.ts'
import { sniffBufferMimeType } from '../../../base/fileKinds/sniffMimeType.ts'
import { writeFileAtomic } from '../../../base/files/atomicFile.ts'
import { pathExists } from '../../../base/files/pathExists.ts'
import { readFolder } from '../../../base/files/readFolder.ts'
import { ownSecret } from '../../../base/installation/ownSecret.ts'

/** A stored file, known by its contents. */
export interface StoredMedia {
  /**
   * SHA-256 of the bytes as 64 lowercase hex digits.
   */
  id: string
  kind: MediaKind
  /** Below the workspace's state folder. */
  path: string
  /**
   * The type found in the bytes if that is a picture, film or sound, otherwise the declared one
   * without its parameters.
   */
  mimeType: string
  /**
   * Without the dot.
   */
  extension: string
  size: number
}

interface ListedMedia {
  source: 'project_state_media'
  /**
   * Null for a file whose name, without its extension, isn't 64 hex digits.
   */
  assetId: string | null
  extension: string | null
  /**
   * 0 if the file could not be examined, for instance because it vanished after the folder was
   * read; `updatedAt` is then null.
   */
  size: number
  updatedAt: string | null
}

export type MediaKind = 'image' | 'video' | 'audio'

/** Pictures, films and sounds of artifacts, kept once under the hash of their bytes, and the way to them. */
export interface MediaStore {
  /** Refuses whatever is none of these: it would be served as if it were a page of ours. */
  storeMedia(projectName: string, bytes: Buffer, declaredType: string): Promise<StoredMedia>
  /** Null for what is no asset id. */
  resolveArtifactMediaPath(
    projectName: string | null | undefined,
    assetId: string,
  ): { mediaRoot: string; mediaDir: string; assetId: string } | null
  /** The name of the stored file in its folder. */
  findMediaFile(place: { mediaDir: string; assetId: string }): Promise<string | undefined>
  /** Null for what isn't stored. */
  readMedia(projectName: string, assetId: string): Promise<{ name: string; bytes: Buffer } | null>
  /** Everything that is stored, up to a limit. */
  listMedia(projectName: string): Promise<ListedMedia[]>
  /** Only these, or everything of a workspace that is gone. */
  removeMedia(projectName: string, assetIds?: readonly string[]): Promise<void>
  /** An address that works without a session for some hours, as elements of a page need it. */
  buildMediaUrl(projectName: string | null | undefined, assetId: string): string | null
  verifyArtifactMediaToken(token: {
    projectName: string
    assetId: string
    expiresAt: string | number | undefined
    signature: string | undefined
  }): boolean
  /** Text in which every address of this workspace's media works again. */
  signMediaUrlsAnew(projectName: string, text: string): string
}

const MEDIA_FOLDER = 'artifact-media'
/**
 * Counts files, not folders, and is applied before they are examined one by one.
 */
const MOST_LISTED = 2000
const HOUR = 3600
const SIGNED_MEDIA_TTL_SECONDS = 12 * HOUR

/** Where the table of types has something else first. */
const EXTENSIONS: Readonly<Record<string, string>> = {
  'image/jpeg': 'jpg',
  'image/jpg': 'jpg',
  'audio/mpeg': 'mp3',
  'audio/mp4': 'm4a',
  'audio/wav': 'wav',
  'audio/x-wav': 'wav',
  'audio/ogg': 'ogg',
}

export function createMediaStore({ paths, variables }: Pick<Environment, 'paths' | 'variables'>): MediaStore {
  const rootOf = (projectName: string) => join(paths.getProjectStateDir(projectName), MEDIA_FOLDER)

  // The three values are signed as a JSON array, so their borders are part of the signed text and
  // no two different triples give the same one. A non-empty setting wins over the key file.
  // Whenever the secret changes, every address signed before stops working.
  function sign(projectName: string, assetId: string, expiresAt: number): Buffer {
    const secret =
      variables.ARTIFACT_MEDIA_SIGNING_SECRET ||
      ownSecret(join(paths.getSorvaneDir(), 'artifact-media-signing.key'))
    return createHmac('sha256', secret)
      .update(JSON.stringify([projectName, assetId, expiresAt]))
      .digest()
  }

  // The expiry is rounded up to a full hour and then gets twelve more, so an address lasts between
  // twelve and thirteen hours. At second 7201 the next full hour is 10800, and with 43200 added
  // the expiry is 54000; every call up to second 10800 gives the same address.
  function buildMediaUrl(projectName: string | null | undefined, assetId: string): string | null {
    if (!projectName || !assetId) return null
    // The same for an hour, so that pages needn't load what they have.
    const expiresAt = Math.ceil(Date.now() / 1000 / HOUR) * HOUR + SIGNED_MEDIA_TTL_SECONDS
    // Neither the number nor base64url contains a dot, so the dot parts the two without doubt.
    const token = `${expiresAt}.${sign(projectName, assetId, expiresAt).toString('base64url')}`
    return `${addressOf(projectName)}${encodeURIComponent(assetId)}?mediaToken=${encodeURIComponent(token)}`
  }

  // Only 64 hex digits get as far as a path, so an id can't bring separators or dots into it.
  // Upper case is accepted and lowered, because folders and files are named in lower case.
  function resolveArtifactMediaPath(projectName: string | null | undefined, assetId: string) {
    if (!projectName || !isAssetId(assetId)) return null
    const id = assetId.toLowerCase()
    const mediaRoot = rootOf(projectName)
    return { mediaRoot, mediaDir: join(mediaRoot, id.slice(0, 2)), assetId: id }
  }

  // Expects the id in lower case, as `resolveArtifactMediaPath` returns it; only the file names
  // are lowered here.
  const findMediaFile: MediaStore['findMediaFile'] = async ({ mediaDir, assetId }) => {
    const names = await readFolder(mediaDir)
    return names.find((name) => name.toLowerCase().startsWith(`${assetId}.`))
  }

  return {
    buildMediaUrl,
    resolveArtifactMediaPath,
    findMediaFile,

    async readMedia(projectName, assetId) {
      const place = resolveArtifactMediaPath(projectName, assetId)
      const name = place && (await findMediaFile(place))
      return name ? { name, bytes: await readFile(join(place.mediaDir, name)) } : null
    },

    async storeMedia(projectName, bytes, declaredType) {
      const declared = declaredType.split(';')[0]!.trim().toLowerCase()
      // The bytes have the first word and the declaration the second, and either counts only if it
      // is an image, video or audio type. With a declared `image/png; q=1` and bytes that tell
      // nothing, `image/png` is taken; with `text/html` nothing is left and the call is refused
      // with 415.
      const mimeType = [sniffBufferMimeType(bytes), declared].find((type) => type && kindOf(type))
      const extension = mimeType && (EXTENSIONS[mimeType] ?? extensionOf(mimeType))
      if (!mimeType || !extension) {
        throw new AppError('UNSUPPORTED_MEDIA', `Unsupported media type: ${declared || 'unknown'}`, {
          statusCode: 415,
        })
      }
      const id = createHash('sha256').update(bytes).digest('hex')
      const name = join(id.slice(0, 2), `${id}.${extension}`)
      const path = join(rootOf(projectName), name)
      // The name follows from the contents, so a file that is already there needn't be written
      // again.
      if (!(await pathExists(path))) await writeFileAtomic(path, bytes, { mode: 0o644 })
      return {
        id,
        kind: kindOf(mimeType)!,
        path: join(MEDIA_FOLDER, name).split(sep).join('/'),
        mimeType,
        extension,
        size: bytes.length,
      }
    },

    async listMedia(projectName) {
      const options = { recursive: true, withFileTypes: true } as const
      // A project without a media folder has an empty list rather than an error.
      const entries = await readdir(rootOf(projectName), options).catch(() => [])
      const files = entries.filter((entry) => entry.isFile()).slice(0, MOST_LISTED)
      return mapInOrder(files, 8, async ({ name, parentPath }) => {
        const status = await stat(join(parentPath, name)).catch(() => null)
        const { name: stem, ext } = parse(name)
        return {
          source: 'project_state_media',
          assetId: isAssetId(stem) ? stem : null,
          extension: ext.slice(1).toLowerCase() || null,
          size: status?.size ?? 0,
          updatedAt: status?.mtime.toISOString() ?? null,
        }
      })
    },

    async removeMedia(projectName, assetIds) {
      // Leaving out the ids deletes the whole folder, while an empty list deletes nothing. Callers
      // must not turn one into the other.
      if (!assetIds) return rm(rootOf(projectName), { recursive: true, force: true })
      for (const assetId of assetIds) {
        const place = resolveArtifactMediaPath(projectName, assetId)
        const name = place && (await findMediaFile(place))
        if (name) await rm(join(place.mediaDir, name), { force: true })
      }
    },

    verifyArtifactMediaToken({ projectName, assetId, expiresAt: given, signature }) {
      // A missing or malformed expiry becomes NaN, which the next line refuses together with 0.
      const expiresAt = Number(given)
      if (!projectName || !assetId || !expiresAt || !signature) return false
      if (expiresAt < Math.floor(Date.now() / 1000)) return false
      const expected = sign(projectName, assetId, expiresAt)
      const actual = Buffer.from(signature, 'base64url')
      // `timingSafeEqual` throws on buffers of different length, so the length has to be compared
      // first.
      return actual.length === expected.length && timingSafeEqual(actual, expected)
    },

    signMediaUrlsAnew(projectName, text) {
      // `encodeURIComponent` leaves characters such as dots and brackets as they are, and in a
      // pattern they would have a meaning of their own.
      const address = RegExp.escape(addressOf(projectName))
      const signed = new RegExp(`${address}([\\da-f]{64})\\?mediaToken=[\\w.%-]+`, 'g')
      // The old token is replaced without being checked, so expired addresses are renewed too.
      // Addresses of other projects don't match and stay as they were.
      return text.replace(signed, (_, assetId) => buildMediaUrl(projectName, assetId)!)
    },
  }
}

/**
 * Must agree with the path under which the media route is registered. `signMediaUrlsAnew` also
 * finds addresses in text by it, so addresses in another form would no longer be renewed.
 */
const addressOf = (projectName: string) => `/api/projects/${encodeURIComponent(projectName)}/artifact-media/`

const isAssetId = (text: string) => /^[\da-f]{64}$/i.test(text)

/**
 * The slash belongs to the comparison: `image/png` gives `image`, while `text/html` gives
 * undefined.
 */
const kindOf = (mimeType: string): MediaKind | undefined =>
  (['image', 'video', 'audio'] as const).find((kind) => mimeType.startsWith(`${kind}/`))
