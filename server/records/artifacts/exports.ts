/*
 * Turns a card into a downloadable file: its picture, its table as CSV, or a Markdown text with
 * the whole card as JSON. The format is taken from the order, or chosen by the card's type and by
 * whether it has rows. A card that only refers to a query gets its rows first, because that choice
 * depends on them. Pictures are looked for in the media store, then in a data URL, then on the
 * network.
 */
import { lookup } from 'mime-types'
import { queryIdOf } from '../../../contracts/queryReference.ts'
import { isJsonObject, type JsonRecord, listOf, recordOf, stringOf } from '../../base/data/jsonValues.ts'
import { AppError } from '../../base/errors.ts'
import type { fetchUntrustedUrl } from '../../base/http/fetchUntrustedUrl.ts'
import type { ConnectorActor, Connectors } from '../../outside/connectors/index.ts'
import { decodeDataUrl, FETCH_TIMEOUT_MS, MAX_MEDIA_BYTES } from './media/materialize.ts'
import type { MediaStore } from './media/mediaStore.ts'

interface ExportFile {
  content: string | Buffer
  mimeType: string
  /** Without the dot. */
  extension: string
}

export interface ExportNeeds {
  connectors: Pick<Connectors, 'requireQueryResult'>
}

interface ExportOrder {
  projectName: string
  /** Who wants it, and where; the rows of a database aren't for everybody. */
  actor: ConnectorActor
  /** What suits the card, when none is named. */
  format?: unknown
}

/** A card as a file for other programs: its picture, its table, or a text with everything that it holds. */
export type ExportArtifact = (artifact: JsonRecord, order: ExportOrder) => Promise<ExportFile>

export function createExportArtifact(
  needs: ExportNeeds,
  { readMedia }: Pick<MediaStore, 'readMedia'>,
  fetchRemote: typeof fetchUntrustedUrl,
): ExportArtifact {
  /** The card of a query only says where its rows are. */
  async function withRows(artifact: JsonRecord, actor: ConnectorActor): Promise<JsonRecord> {
    const queryId = queryIdOf(stringOf(artifact.dataRef))
    // Rows already in the card win over the query, which is then not asked.
    if (!queryId || rowsOf(artifact).length > 0) return artifact
    // The actor goes along, so the connector decides about access, and its error reaches the
    // caller unchanged.
    const { rows } = await needs.connectors.requireQueryResult(queryId, actor)
    // A copy is filled, so the caller's card doesn't grow by the rows.
    return { ...artifact, data: { ...recordOf(artifact.data), rows } }
  }

  async function artifactImageToFile(projectName: string, artifact: JsonRecord): Promise<ExportFile> {
    // The first image that has a source is taken; the ones without are passed over.
    const image = imagesOf(artifact).find(sourceOf)
    if (!image) throw refusal('No image source found in artifact')
    const source = sourceOf(image)
    const declared = stringOf(image.mime) || stringOf(image.mimeType) || stringOf(artifact.mime)
    const toFile = (content: Buffer, mimeType: string): ExportFile => {
      // The MIME type decides if it names a known picture format. With 'application/octet-stream'
      // it doesn't, so the ending in the source is used, and 'png' if that says nothing either.
      const extension = getImageExtensionFromMime(mimeType) || getImageExtensionFromSrc(source)
      return { content, mimeType, extension }
    }
    // The stored copy comes before the source, so a card whose `src` is a relative address can
    // still be exported.
    const stored = await readMedia(projectName, stringOf(image.mediaRefId))
    if (stored) return toFile(stored.bytes, lookup(stored.name) || declared)
    const decoded = decodeDataUrl(source)
    if (decoded) return toFile(decoded.bytes, decoded.mimeType)
    // Reached only when the source was no decoded data URL. Other schemes, such as `file:`, and
    // relative paths end here before anything is fetched.
    if (!/^https?:\/\//i.test(source)) {
      throw refusal('Image artifact source must be a data URL or HTTP(S) URL')
    }
    // Time and size are both limited, since the address comes from the card and the body is held
    // in memory.
    const signal = AbortSignal.timeout(FETCH_TIMEOUT_MS)
    const { ok, status, headers, body } = await fetchRemote(source, { signal, maxBytes: MAX_MEDIA_BYTES })
    // 502 tells a failure of the remote server from the 400 of an unusable card.
    if (!ok) throw refusal(`Failed to download image: ${status}`, 502)
    return toFile(body, headers['content-type'] || declared || 'application/octet-stream')
  }

  return async (card, { projectName, actor, format }) => {
    // A query is asked only for CSV or when the format is still open. An explicit 'markdown' or
    // 'image' exports the card as it stands.
    const artifact = !format || format === 'csv' ? await withRows(card, actor) : card
    switch (format || suitableFormat(artifact)) {
      case 'image':
        return artifactImageToFile(projectName, artifact)
      case 'csv':
        return { content: artifactToCsv(artifact), mimeType: 'text/csv; charset=utf-8', extension: 'csv' }
      case 'markdown': {
        const content = artifactToMarkdown(artifact)
        return { content, mimeType: 'text/markdown; charset=utf-8', extension: 'md' }
      }
      default:
        throw refusal('format must be markdown, csv or image')
    }
  }
}

function suitableFormat(artifact: JsonRecord): string {
  if (artifact.type === 'image') return 'image'
  return rowsOf(artifact).length > 0 ? 'csv' : 'markdown'
}

/** Each with `src`, `url` or `data`. */
function imagesOf(artifact: JsonRecord): JsonRecord[] {
  // The order is a ranking: lists in the card, its `data` and its `spec` come first, and these
  // three objects themselves are candidates only after them.
  const places = [artifact, recordOf(artifact.data), recordOf(artifact.spec)]
  const listed = places.flatMap(({ images }) => listOf(images))
  const images = listed.map((image) => (typeof image === 'string' ? { src: image } : image))
  return [...images, ...places].filter(isJsonObject)
}

const sourceOf = ({ src, url, data }: JsonRecord) => stringOf(src) || stringOf(url) || stringOf(data)

export function artifactToMarkdown(artifact: JsonRecord): string {
  const title = stringOf(artifact.title) || stringOf(recordOf(artifact.meta).title) || 'Artifact'
  const summary = stringOf(artifact.summary) || stringOf(recordOf(artifact.preview).fallbackMarkdown)
  // The JSON holds the complete card, so the title and summary above it repeat parts of it for
  // human readers.
  const whole = JSON.stringify(artifact, null, 2)
  return [`# ${title}`, '', ...(summary ? [summary, ''] : []), '```json', whole, '```', ''].join('\n')
}

function rowsOf(artifact: JsonRecord): unknown[] {
  // The first place that has `rows` at all wins: an empty list in `data` hides rows in `spec`.
  const rows = recordOf(artifact.data).rows ?? recordOf(artifact.spec).rows ?? artifact.rows
  return listOf(rows)
}

export function artifactToCsv(artifact: JsonRecord): string {
  const rows = rowsOf(artifact)
  if (rows.length === 0) return ''
  const { columns: shown } = recordOf(artifact.spec)
  const held = listOf(recordOf(artifact.data).columns)
  // Columns declared for display come before those stored with the data. Without either, the keys
  // of the first row serve, so a key that occurs only in later rows gets no column.
  const columns = Array.isArray(shown) ? shown : held.length > 0 ? held : Object.keys(rows[0] ?? {})
  const keys = columns.map((column) => stringOf(column) || stringOf(recordOf(column).key))
  // A row that is an array is taken by position, while an object is read by key, and a missing key
  // gives an empty cell.
  const cellsOf = (row: unknown) => (Array.isArray(row) ? row : keys.map((key) => recordOf(row)[key]))
  return [keys, ...rows.map(cellsOf)].map((cells) => cells.map(toCell).join(',')).join('\n')
}

function toCell(value: unknown): string {
  // Null and undefined become empty, but 0 and false are written out. Objects are written as JSON,
  // so { c: 1 } ends up as "{""c"":1}" after quoting.
  const text = typeof value === 'object' && value !== null ? JSON.stringify(value) : String(value ?? '')
  return /[",\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text
}

function getImageExtensionFromMime(mimeType: string): string {
  // The replacement brings 'image/jpeg' to 'jpg', and a substring match lets 'image/svg+xml' count
  // as 'svg'.
  const type = mimeType.toLowerCase().replace('jpeg', 'jpg')
  return ['jpg', 'png', 'webp', 'gif', 'svg'].find((extension) => type.includes(extension)) ?? ''
}

export function getImageExtensionFromSrc(source: string): string {
  const declared = getImageExtensionFromMime(/^data:([^;,]*)/i.exec(source)?.[1] ?? '')
  // A query or fragment after the ending is tolerated and case is ignored: 'a.JPEG?size=2' gives
  // 'jpg'.
  const named = /\.(jpe?g|png|webp|gif|svg)(?:[?#].*)?$/i.exec(source)?.[1]?.toLowerCase()
  return declared || (named === 'jpeg' ? 'jpg' : named) || 'png'
}

const refusal = (message: string, statusCode = 400) =>
  new AppError('ARTIFACT_NOT_EXPORTED', message, { statusCode })
