/*
 * Turns a loosely shaped card into one file: a picture, a CSV table or a Markdown text. The
 * requested format decides first; without one, a card of type image gives its picture, a card with
 * rows gives CSV, and anything else becomes Markdown. A picture is decoded from a data URL or
 * downloaded, and its extension is taken from the MIME type before the ending of its source is
 * tried.
 */
import { unescape as percentDecoded } from 'node:querystring'
import { AppError } from '../../base/errors.ts'
import { fetchUntrustedUrl } from '../../base/http/fetchUntrustedUrl.ts'
import { isJsonObject, type JsonRecord, recordOf, stringOf } from '../../base/jsonValues.ts'

interface ExportFile {
  content: Buffer | string
  mimeType: string
  /** Without the dot. */
  extension: string
}

/** A card of the conversation as a file that can be kept: its picture, its table, or all of it as text. */
export async function artifactToFile(artifact: unknown, format: unknown): Promise<ExportFile> {
  const card = recordOf(artifact)
  if (format === 'image' || (!format && card.type === 'image')) return artifactImageToFile(card)
  // An empty string means "no table" and leads on to Markdown, but an explicit request for CSV is
  // answered even then, with empty content.
  const csv = format === 'markdown' ? '' : artifactToCsv(card)
  if (format === 'csv' || csv !== '')
    return { content: csv, mimeType: 'text/csv; charset=utf-8', extension: 'csv' }
  return { content: artifactToMarkdown(artifact), mimeType: 'text/markdown; charset=utf-8', extension: 'md' }
}

export function artifactToMarkdown(artifact: unknown): string {
  const { title, meta, summary, preview } = recordOf(artifact)
  const heading = stringOf(title) || stringOf(recordOf(meta).title) || 'Artifact'
  const text = stringOf(summary) || stringOf(recordOf(preview).fallbackMarkdown)
  // Undefined has no JSON form, so a missing card is written as {}.
  const json = JSON.stringify(artifact ?? {}, null, 2)
  return [`# ${heading}`, '', ...(text ? [text, ''] : []), '```json', json, '```', ''].join('\n')
}

/** Empty when there are no rows. */
export function artifactToCsv(artifact: unknown): string {
  const { data, spec, rows: ownRows } = recordOf(artifact)
  // The first list that is present wins, even an empty one: with data.rows = [] the other two are
  // not looked at.
  const rows = recordOf(data).rows ?? recordOf(spec).rows ?? ownRows
  if (!Array.isArray(rows) || rows.length === 0) return ''
  const { columns } = recordOf(spec)
  // Without declared columns only the first row names them: {a: 1}, {a: 2, b: 3} gives the lines
  // a, 1, 2, and b is left out.
  const keys = Array.isArray(columns)
    ? columns.map((column) => String(recordOf(column).key ?? ''))
    : Object.keys(recordOf(rows[0]))
  const lines = [keys, ...rows.map((row) => keys.map((key) => recordOf(row)[key]))]
  return lines.map((cells) => cells.map(toCell).join(',')).join('\n')
}

function toCell(value: unknown): string {
  if (value === undefined || value === null) return ''
  const text = typeof value === 'object' ? JSON.stringify(value) : String(value)
  // Quotes are doubled inside a quoted cell, so x"y becomes "x""y".
  return /[",\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text
}

async function artifactImageToFile(artifact: JsonRecord): Promise<ExportFile> {
  const image = imagesOf(artifact).find((each) => sourceOf(each) !== '')
  if (!image) throw new AppError('NO_IMAGE', 'No image source found in artifact', { statusCode: 400 })
  const source = sourceOf(image)
  const decoded = decodeDataUrlImage(source)
  if (decoded) {
    const { buffer: content, mimeType } = decoded
    return { content, mimeType, extension: extensionOf(mimeType, source) }
  }
  if (!/^https?:\/\//i.test(source)) {
    const message = 'Image artifact source must be a data URL or HTTP(S) URL'
    throw new AppError('INVALID_IMAGE_SOURCE', message, { statusCode: 400 })
  }
  const { ok, status, headers, body: content } = await fetchUntrustedUrl(source)
  if (!ok) throw new AppError('IMAGE_UNAVAILABLE', `Failed to download image: ${status}`, { statusCode: 502 })
  const declared = stringOf(image.mime) || stringOf(image.mimeType) || stringOf(artifact.mime)
  // The type the server reports outranks what the card claims.
  const mimeType = headers['content-type'] || declared || 'application/octet-stream'
  return { content, mimeType, extension: extensionOf(mimeType, source) }
}

/** A list of pictures, or the one that the card itself is. */
function imagesOf({ images, spec, data, ...artifact }: JsonRecord): JsonRecord[] {
  // Each place may hold a list, a single picture or nothing; flat() evens that out and the filter
  // drops whatever is no object. Listed pictures come first, the card's own fields last.
  const lists = [images, recordOf(spec).images, recordOf(data).images].flat()
  return [...lists, spec, data, artifact].filter(isJsonObject)
}

const sourceOf = ({ src, url, data }: JsonRecord): string => stringOf(src) || stringOf(url) || stringOf(data)

function decodeDataUrlImage(source: string): { buffer: Buffer; mimeType: string } | null {
  // Only ;base64 may stand between the type and the comma. Without a match the payload is
  // undefined, while an empty payload still counts as a decoded picture.
  const [, mimeType, base64, payload] = /^data:([^;,]*)(;base64)?,(.*)$/s.exec(source) ?? []
  if (payload === undefined) return null
  // A drawing may well say "100%", which is no code for a character.
  const buffer = base64 ? Buffer.from(payload, 'base64') : Buffer.from(percentDecoded(payload))
  return { buffer, mimeType: mimeType || 'application/octet-stream' }
}

const extensionOf = (mimeType: string, source: string) =>
  getImageExtensionFromMime(mimeType) || getImageExtensionFromSrc(source)

function getImageExtensionFromMime(mimeType: string): string {
  const type = mimeType.toLowerCase()
  if (/jpe?g/.test(type)) return 'jpg'
  // A part of the type is enough, so image/svg+xml gives svg; an empty answer lets the caller turn
  // to the source.
  return ['png', 'webp', 'gif', 'svg'].find((known) => type.includes(known)) ?? ''
}

export function getImageExtensionFromSrc(source: string): string {
  const declared = getImageExtensionFromMime(/^data:([^;,]*)/.exec(source)?.[1] ?? '')
  // The first dot whose letters run up to a ?, a # or the end counts: b.JPEG?x=1.gif yields jpeg,
  // not gif.
  const ending = /\.([a-z\d]+)(?:[?#].*)?$/i.exec(source)?.[1]?.toLowerCase() ?? ''
  const known = ['jpg', 'jpeg', 'png', 'webp', 'gif', 'svg'].includes(ending) ? ending : 'png'
  return declared || known.replace('jpeg', 'jpg')
}
