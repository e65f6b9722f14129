import { isJsonObject } from '../../../base/data/jsonValues.ts'
import { normalizeRelativePath } from '../paths.ts'
import { DELIVERY_SUMMARY_MAX, DELIVERY_TITLE_MAX, invalid, normalizeText } from './texts.ts'

/** Makes the folder in which it lies one delivery. */
export const DELIVERY_MANIFEST_NAME = 'mivo.deliverable.json'
export const DELIVERY_MANIFEST_MAX_BYTES = 16 * 1024

const MANIFEST_FIELDS = ['schema', 'entry', 'title', 'summary']

export interface DeliveryManifest {
  schema: 1
  /** The page with which the folder opens, relative to the folder. */
  entry: string
  /** Both are empty when the manifest leaves them open. */
  title: string
  summary: string
}

/** A faulty manifest is an error: guessing an entry would publish what nobody meant. */
export function parseDeliveryManifest(raw: Uint8Array | string): DeliveryManifest {
  const bytes = typeof raw === 'string' ? Buffer.from(raw) : raw
  if (bytes.length > DELIVERY_MANIFEST_MAX_BYTES) throw tooLargeManifest()
  const value = parse(new TextDecoder().decode(bytes))
  if (!isJsonObject(value)) throw invalid('清单必须是对象', 'manifest')
  const unknown = Object.keys(value).filter((field) => !MANIFEST_FIELDS.includes(field))
  if (unknown.length > 0) {
    throw invalid(`清单含未知字段：${unknown.join(', ')}`, 'manifest', { unknown })
  }
  if (value.schema !== 1) throw invalid('清单 schema 必须是 1', 'schema')
  return {
    schema: 1,
    entry: assertEntry(normalizeRelativePath(value.entry, { field: 'entry' }), 'entry'),
    title: normalizeText(value.title, { max: DELIVERY_TITLE_MAX, field: 'title' }),
    summary: normalizeText(value.summary, { max: DELIVERY_SUMMARY_MAX, field: 'summary' }),
  }
}

/**
 * Systems write one letter in different ways: the entry gets the name that the file really has. `listNames` answers
 * what lies in a folder of the scope.
 */
export async function withRealEntry(
  manifest: DeliveryManifest,
  listNames: (folder: string) => Promise<readonly string[]>,
): Promise<DeliveryManifest> {
  if (!/[^\0-\x7f]/.test(manifest.entry)) return manifest
  let entry = ''
  for (const segment of manifest.entry.split('/')) {
    const names = await listNames(entry)
    const real = names.includes(segment)
      ? segment
      : names.find((name) => name.normalize() === segment.normalize())
    entry += `${entry && '/'}${real ?? segment}`
  }
  return { ...manifest, entry }
}

export const tooLargeManifest = () => invalid('清单超过 16KiB', 'manifest')

export function assertEntry(entry: string, field: string): string {
  if (entry === DELIVERY_MANIFEST_NAME) throw invalid('入口不能是清单本身', field)
  return entry
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    throw invalid('清单不是合法 JSON', 'manifest')
  }
}
