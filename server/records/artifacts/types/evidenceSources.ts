/*
 * Turns the untyped evidenceSources and regions lists of a payload into checked records, and
 * throws the error that refuse builds as soon as an entry doesn't hold. Sources have to be
 * normalized first, because a region may only name the id of a source that is already in that
 * list. Pixel sizes stay with the source, while boxes are clamped to fractions of it. Each message
 * carries the path of its field, such as regions[3].bbox, so that the sender can find the entry.
 */
import { isJsonObject, type JsonRecord } from '../../../base/data/jsonValues.ts'
import {
  assertUniqueIds,
  numberField,
  type Refuse,
  recordsOf,
  requiredText,
  textField,
} from './payloadFields.ts'

/** One picture, or one page of a PDF: the boxes of its regions refer to a single page. */
export interface EvidenceSource {
  id: string
  kind: 'image' | 'pdf'
  title: string
  /** In the workspace. */
  path?: string
  dataUrl?: string
  page?: number
  /** The size in pixels against which the boxes were computed. */
  width: number
  height: number
}

/** A box on a source, in fractions of its size. */
export interface Region {
  id: string
  evidenceId: string
  bbox: { x: number; y: number; w: number; h: number }
  quote?: string
}

const MOST_REGIONS = 5000
/**
 * Counted in characters of the whole data URL, not in decoded bytes: 512 * 1024 characters of
 * base64 hold roughly 384 KB of image.
 */
const INLINE_LIMIT = 512 * 1024
const INLINE_BUDGET = 4 * 1024 * 1024
const INLINE_IMAGE = /^data:image\/(?:png|jpe?g|webp|gif|bmp);base64,/i

export function normalizeEvidenceSources(
  value: unknown,
  refuse: Refuse,
  { max, assertPath }: { max: number; assertPath?: (path: string, field: string) => void },
): EvidenceSource[] {
  let inlined = 0
  const entries = recordsOf(value, 'evidenceSources', refuse, { max, noun: 'source' })
  const sources = entries.map((entry, index): EvidenceSource => {
    const field = `evidenceSources[${index}]`
    const id = requiredText(entry.id, `${field}.id`, refuse)
    const path = textField(entry.path || entry.filePath, 1024).trim()
    // One character above the limit, so that even a text cut to this length is still recognised
    // below as too long.
    const dataUrl = textField(entry.dataUrl, INLINE_LIMIT + 1)
    if (!path && !dataUrl) {
      throw refuse(
        `${field} needs either path (workspace-relative image or PDF file, preferred) or dataUrl (inline image, <=512KB)`,
      )
    }
    if (path) assertPath?.(path, `${field}.path`)
    if (dataUrl) {
      if (!INLINE_IMAGE.test(dataUrl)) throw refuse(`${field}.dataUrl must be a data:image/*;base64 URL`)
      if (dataUrl.length > INLINE_LIMIT) {
        throw refuse(
          `${field}.dataUrl exceeds 512KB — pass source.path (workspace-relative file) instead of inlining large images`,
        )
      }
      // The sum runs over all sources of one call. Eight URLs of the full 512 KB come to exactly 4
      // MB and still pass; a ninth of any length is refused.
      inlined += dataUrl.length
      if (inlined > INLINE_BUDGET) {
        throw refuse(
          'inline evidence images exceed 4MB in total — pass path (workspace-relative files) instead of dataUrl',
        )
      }
    }
    const [width, height] = [numberField(entry.width), numberField(entry.height)]
    // Null, zero and negative sizes end here. A size of 0.4 passes and would round to 0, which is
    // why the result is raised to at least 1 below.
    if (!(width && width > 0 && height && height > 0)) {
      throw refuse(
        `${field} requires positive width/height (the pixel size the region bboxes were computed against; for a PDF, the rendered page's pixel size)`,
      )
    }
    // Only the ending of the path decides, in either case of letters; a source that has nothing
    // but a dataUrl is an image and gets no page.
    const kind = /\.pdf$/i.test(path) ? 'pdf' : 'image'
    return {
      id,
      kind,
      title: textField(entry.title, 200) || id,
      ...(path && { path }),
      ...(dataUrl && { dataUrl }),
      ...(kind === 'pdf' && { page: pageOf(entry.page) }),
      width: Math.max(1, Math.round(width)),
      height: Math.max(1, Math.round(height)),
    }
  })
  assertUniqueIds(sources, 'evidenceSources', refuse)
  return sources
}

/**
 * A missing, fractional or non-positive page becomes the first one instead of refusing the source.
 */
function pageOf(value: unknown): number {
  const page = numberField(value)
  return page !== null && Number.isInteger(page) && page >= 1 ? page : 1
}

export function normalizeRegions(
  value: unknown,
  sources: readonly EvidenceSource[],
  refuse: Refuse,
): Region[] {
  const known = new Set(sources.map(({ id }) => id))
  const entries = recordsOf(value, 'regions', refuse, { max: MOST_REGIONS, noun: 'region' })
  const regions = entries.map((entry, index): Region => {
    const field = `regions[${index}]`
    const id = requiredText(entry.id, `${field}.id`, refuse)
    const evidenceId = knownEvidenceId(entry, field, known, refuse)
    const quote = textField(entry.quote, 500)
    return {
      id,
      evidenceId,
      bbox: normalizeBox(entry.bbox, `${field}.bbox`, refuse),
      ...(quote && { quote }),
    }
  })
  assertUniqueIds(regions, 'regions', refuse)
  return regions
}

export function knownEvidenceId(
  entry: JsonRecord,
  field: string,
  known: ReadonlySet<string>,
  refuse: Refuse,
): string {
  const evidenceId = requiredText(entry.evidenceId, `${field}.evidenceId`, refuse)
  if (known.has(evidenceId)) return evidenceId
  throw refuse(`${field}.evidenceId "${evidenceId}" does not match any evidenceSources[].id`)
}

/**
 * Clamps the four numbers to 0–1 first, so a negative width becomes 0 and is refused. Then the box
 * is cut at the right and lower edge: x 0.7 with w 0.6 leaves w 0.3.
 */
function normalizeBox(value: unknown, field: string, refuse: Refuse): Region['bbox'] {
  if (!isJsonObject(value)) throw refuse(`${field} must be an object {x, y, w, h}`)
  const [x, y, w, h] = (['x', 'y', 'w', 'h'] as const).map((name) => {
    const number = numberField(value[name])
    if (number === null) throw refuse(`${field}.${name} must be a number`)
    return Math.min(1, Math.max(0, number))
  }) as [number, number, number, number]
  if (w <= 0 || h <= 0)
    throw refuse(`${field} must have positive w/h (ratio 0-1 relative to the source image)`)
  return { x: round(x), y: round(y), w: round(Math.min(w, 1 - x)), h: round(Math.min(h, 1 - y)) }
}

/**
 * Five decimals also remove the noise of the subtraction: 1 - 0.7 gives 0.30000000000000004 and is
 * kept as 0.3.
 */
const round = (fraction: number) => Number(fraction.toFixed(5))
