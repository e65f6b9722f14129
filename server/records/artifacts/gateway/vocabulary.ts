import { isJsonObject, type JsonRecord, textOf } from '../../../base/data/jsonValues.ts'

/** How the page draws an artifact, and with what. */
const RENDERERS: Readonly<Record<string, { kind: string; primitive: string }>> = {
  table: { kind: 'table', primitive: 'table' },
  spreadsheet: { kind: 'spreadsheet', primitive: 'table' },
  report: { kind: 'report', primitive: 'report' },
  image: { kind: 'image', primitive: 'image' },
  video: { kind: 'video', primitive: 'video' },
  audio: { kind: 'audio', primitive: 'audio' },
  'pdf-preview': { kind: 'pdf-preview', primitive: 'pdf' },
  html: { kind: 'html', primitive: 'html' },
  json: { kind: 'json', primitive: 'json' },
  file: { kind: 'file', primitive: 'file' },
  ui: { kind: 'ui', primitive: 'ui' },
  chart: { kind: 'chart', primitive: 'chart' },
  // Under this name contracts of skills declare the spreadsheets that they deliver.
  workbook: { kind: 'spreadsheet', primitive: 'table' },
}

/** What models and older skills call them. */
const ALIASES: Readonly<Record<string, string>> = {
  markdown: 'report',
  md: 'report',
  text: 'report',
  csv: 'table',
  excel: 'spreadsheet',
  xlsx: 'spreadsheet',
  pdf: 'pdf-preview',
  picture: 'image',
  'ui-artifact': 'ui',
}

/** "auto" leaves the choice to what there is to show. */
export function normalizePreferredPrimitive(value: unknown): string {
  const name = textOf(value).toLowerCase()
  return name === '' || name === 'auto' ? 'auto' : normalizeArtifactTypeForFrontend(name)
}

/** Whatever the page doesn't know it shows as a file. */
export function normalizeArtifactTypeForFrontend(value: unknown): string {
  const name = textOf(value).toLowerCase()
  const known = Object.hasOwn(ALIASES, name) ? ALIASES[name]! : name
  return Object.hasOwn(RENDERERS, known) ? known : 'file'
}

export const buildRendererForType = (type: string) => ({ ...(RENDERERS[type] ?? RENDERERS.file!) })

/** What a producer says of the drawing, with what it leaves out. */
export function normalizeRenderer(renderer: unknown, type: string): JsonRecord {
  return { ...buildRendererForType(type), ...(isJsonObject(renderer) && renderer) }
}

/** Finished output, something to check, a step on the way, or a look inside. */
const PURPOSES = ['deliverable', 'review', 'progress', 'diagnostic']

/** Only what people asked for goes to the conversation's gallery; the rest stays with its call. */
const PURPOSE_DISPLAY_TIER: Readonly<Record<string, string>> = {
  deliverable: 'gallery',
  review: 'gallery',
  progress: 'attached',
  diagnostic: 'attached',
}

/** Empty for what is none. */
export function normalizePurpose(value: unknown): string {
  const purpose = textOf(value).toLowerCase()
  return PURPOSES.includes(purpose) ? purpose : ''
}

export const displayTierFor = (purpose: string) => PURPOSE_DISPLAY_TIER[purpose] ?? 'gallery'

/** Null for none. */
export const normalizeArtifactType = (value: unknown): string | null => textOf(value) || null
