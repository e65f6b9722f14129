import { isMapping, readText } from '../declarations/frontmatter.ts'

/** As which file a dataset is written out for those who read files. Only the skill that owns it decides that. */
export interface MaterializeDeclaration {
  file: string
  format: 'json'
  /** The text under the key "schema", and the key of the rows. Without it the file is the bare list. */
  envelope?: { schema: string; rows: string }
}

/** A plain name that any file system takes, in any language. */
const FILE_NAME = /^[\p{L}\p{N}](?!.*\.\.)[\p{L}\p{N}\p{M} ._()+-]{0,79}$/u

/** Stands beside the file and says what it is. */
export const META_FILE = 'meta.json'

/** The stored declaration; null when there is none or when it can't be followed as it stands. */
export function readMaterializeDeclaration(value: unknown): MaterializeDeclaration | null {
  if (!isMapping(value)) return null
  const file = readText(value.file)
  const format = readText(value.format).toLowerCase() || 'json'
  if (!FILE_NAME.test(file) || file.toLowerCase() === META_FILE || format !== 'json') return null
  if (value.envelope === undefined || value.envelope === null) return { file, format }
  const envelope = readEnvelope(value.envelope)
  return envelope && { file, format, envelope }
}

function readEnvelope(value: unknown): { schema: string; rows: string } | null {
  if (!isMapping(value)) return null
  const schema = readText(value.schema)
  const rows = readText(value.rows)
  return schema && rows && rows !== 'schema' ? { schema, rows } : null
}
