import { createHash, randomBytes } from 'node:crypto'
import { unescape as percentDecoded } from 'node:querystring'
import { mapInOrder } from '../../../base/async/mapInOrder.ts'
import { isJsonObject, type JsonRecord, listOf, recordOf, stringOf } from '../../../base/data/jsonValues.ts'
import { AppError, codeOf, messageOf } from '../../../base/errors.ts'
import type { fetchUntrustedUrl } from '../../../base/http/fetchUntrustedUrl.ts'
import type { MediaKind, MediaStore } from './mediaStore.ts'

export interface MediaOptions {
  projectName: string | null
  sourceTool: string | null
}

/**
 * Moves what artifacts show into the workspace's media: a link dies, and a picture in the middle of a text makes every
 * transcript heavy. What can't be had is marked as missing and costs nothing else.
 */
export interface Materialize {
  /** The same object when there was nothing to do. */
  materializeArtifactMedia<Artifact extends JsonRecord>(
    artifact: Artifact,
    options: MediaOptions,
  ): Promise<{ artifact: Artifact; changed: boolean }>
  /** The artifacts are those of the response that comes back. */
  materializeResponse(
    response: JsonRecord,
    options: MediaOptions,
  ): Promise<{ response: JsonRecord; changed: boolean; artifacts: JsonRecord[] }>
}

export const MAX_MEDIA_BYTES = 50 * 1024 * 1024
export const FETCH_TIMEOUT_MS = 20_000
/** The agent waits for the answer meanwhile: dead links must not add up. */
const FETCHES_AT_ONCE = 8
/** What is smaller may stay in its artifact: another request would cost more. */
const TINY = 4 * 1024

const SOURCE_FIELDS = [
  ...['src', 'url', 'href', 'data', 'imageUrl', 'image_url'],
  ...['videoUrl', 'video_url', 'audioUrl', 'audio_url'],
] as const

export function createMaterialize(
  { storeMedia, buildMediaUrl }: MediaStore,
  fetchRemote: typeof fetchUntrustedUrl,
): Materialize {
  async function read(source: string, declaredType: string): Promise<{ bytes: Buffer; mimeType: string }> {
    if (!source) throw new Error('Missing media source')
    if (source.startsWith('data:')) {
      const decoded = decodeDataUrl(source)
      if (decoded) return decoded
      throw new Error('Invalid data URL media source')
    }
    if (!/^https?:/i.test(source)) {
      throw new Error('Unsupported media source; expected data URL or HTTP(S) URL')
    }
    const signal = AbortSignal.timeout(FETCH_TIMEOUT_MS)
    const { ok, status, headers, body } = await fetchRemote(source, { signal, maxBytes: MAX_MEDIA_BYTES })
    if (!ok) {
      throw new AppError('MEDIA_UNAVAILABLE', `Failed to fetch media: HTTP ${status}`, { statusCode: status })
    }
    return { bytes: body, mimeType: headers['content-type'] || declaredType }
  }

  /** Lets `holder[field]` point at the stored file, or says there why it can't. Answers the reference, if there is one. */
  async function store(
    artifact: JsonRecord,
    holder: JsonRecord,
    field: string,
    { kind, projectName, sourceTool }: MediaOptions & { kind: MediaKind },
  ): Promise<JsonRecord | null> {
    const source = stringOf(holder[field])
    const isRemote = /^https?:/i.test(source)
    const now = new Date().toISOString()
    const about = {
      artifactId: artifact.id ?? recordOf(artifact.meta).id ?? null,
      sourceTool,
      ...(isRemote && { originalUrl: source }),
    }
    for (const each of SOURCE_FIELDS) if (each !== field && holder[each] === source) delete holder[each]
    delete holder.localPath
    try {
      if (!projectName) throw new Error('Media can only be stored for a workspace')
      const declared = [holder.mimeType, holder.mime, holder.contentType, holder.type, artifact.mime]
      const found = await read(source, stringOf(declared.find(isMimeType)))
      const stored = await storeMedia(projectName, found.bytes, found.mimeType)
      const { id, path, mimeType, extension, size } = stored
      const url = buildMediaUrl(projectName, id)
      const isTiny = stored.kind === 'image' && size <= TINY
      delete holder[field]
      Object.assign(holder, {
        src: isTiny ? `data:${mimeType};base64,${found.bytes.toString('base64')}` : url,
        mediaRefId: id,
        storagePath: path,
        mimeType,
        // A long one would bring the picture back in.
        ...(isRemote && { originalSrc: source }),
      })
      const ready = {
        id,
        kind: stored.kind,
        status: 'ready',
        path,
        mimeType,
        size,
        sha256: id,
        extension,
        url,
      }
      return { ...ready, ...about, createdAt: now }
    } catch (cause) {
      // A full disk must not cost the only copy.
      if (decodeDataUrl(source) && codeOf(cause) !== 'UNSUPPORTED_MEDIA') return null
      const error = messageOf(cause) || 'Failed to materialize media'
      const id = `missing-${createHash('sha256').update(source).digest('hex').slice(0, 24)}`
      for (const each of SOURCE_FIELDS) if (typeof holder[each] === 'string') delete holder[each]
      Object.assign(holder, {
        mediaRefId: id,
        status: 'missing',
        error,
        ...(isRemote && { originalSrc: source }),
      })
      const missing = { id, kind, status: 'missing', mimeType: null, url: null, error }
      return { ...missing, ...about, ...(projectName && { projectName }), updatedAt: now }
    }
  }

  /** Changes the artifact itself; false when it had nothing to store. */
  async function materialize(artifact: JsonRecord, options: MediaOptions): Promise<boolean> {
    const sources: { holder: JsonRecord; field: string; kind: MediaKind }[] = []
    const type = stringOf(artifact.type) as MediaKind
    for (const place of [artifact.data, artifact.spec].filter(isJsonObject)) {
      for (const kind of ['image', 'video', 'audio'] as const) {
        const list: unknown = place[`${kind}s`]
        if (!Array.isArray(list)) continue
        for (const [index, item] of list.entries()) {
          const holder = typeof item === 'string' ? { src: item } : item
          const field = isJsonObject(holder) && !isStored(holder) && sourceFieldOf(holder)
          if (!field) continue
          list[index] = holder
          sources.push({ holder, field, kind })
        }
      }
      const isMedia = type === 'image' || type === 'video' || type === 'audio'
      if (isMedia && stringOf(place.src) && !isStored(place)) {
        sources.push({ holder: place, field: 'src', kind: type })
      }
    }
    if (sources.length === 0) return false
    const stored = await mapInOrder(sources, FETCHES_AT_ONCE, ({ holder, field, kind }) =>
      store(artifact, holder, field, { ...options, kind }),
    )
    const refs = listOf(artifact.mediaRefs).filter(isJsonObject)
    for (const ref of stored) if (ref && !refs.some(({ id }) => id === ref.id)) refs.push(ref)
    const now = new Date().toISOString()
    // What a conversation keeps is known by it.
    artifact.id ||= recordOf(artifact.meta).id || `artifact_${randomBytes(6).toString('hex')}`
    artifact.mediaRefs = refs
    artifact.meta = { ...recordOf(artifact.meta), mediaMaterializedAt: now }
    artifact.updatedAt = now
    return true
  }

  return {
    async materializeArtifactMedia(artifact, options) {
      const copy = structuredClone(artifact)
      const changed = await materialize(copy, options)
      return { artifact: changed ? copy : artifact, changed }
    },

    async materializeResponse(response, options) {
      const found = findArtifacts(response)
      if (found.length === 0) return { response, changed: false, artifacts: [] }
      const copy = structuredClone(response)
      const artifacts = findArtifacts(copy)
      let changed = false
      for (const artifact of artifacts) changed = (await materialize(artifact, options)) || changed
      return changed ? { response: copy, changed, artifacts } : { response, changed, artifacts: found }
    },
  }
}

/** What was stored before comes out as it went in, whichever way it points there. */
const isStored = ({ mediaRefId, storagePath }: JsonRecord) => Boolean(mediaRefId && storagePath)

const isMimeType = (value: unknown) => typeof value === 'string' && value.includes('/')

const sourceFieldOf = (holder: JsonRecord) => SOURCE_FIELDS.find((field) => stringOf(holder[field]) !== '')

/** Null for what is none. */
export function decodeDataUrl(value: string): { bytes: Buffer; mimeType: string } | null {
  const [, mimeType, base64, payload] = /^data:([^;,]*)(;base64)?,(.*)$/s.exec(value) ?? []
  if (payload === undefined) return null
  // A drawing may well say "100%", which is no code for a character.
  const bytes = base64 ? Buffer.from(payload, 'base64') : Buffer.from(percentDecoded(payload))
  return { bytes, mimeType: mimeType || 'application/octet-stream' }
}

/** Wherever a tool server has put its artifacts, each once. */
function findArtifacts(response: JsonRecord): JsonRecord[] {
  const structured = (holder: unknown) => [
    recordOf(holder).structuredContent,
    recordOf(holder).structured_content,
  ]
  const payloads = [...[response, response.result, response.content].flatMap(structured), response].filter(
    isJsonObject,
  )
  const artifacts = payloads.flatMap((payload) => [
    payload.artifact,
    recordOf(payload.data).artifact,
    recordOf(payload.result).artifact,
    ...(['image', 'video', 'audio'].includes(stringOf(payload.type)) ? [payload] : []),
  ])
  return [...new Set(artifacts.filter(isJsonObject))]
}
