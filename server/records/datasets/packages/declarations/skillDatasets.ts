import { normalizeDatasetId } from '../../datasetId.ts'
import { byName, type Frontmatter, isMapping, readStatement, readText } from './frontmatter.ts'

/** A dataset as the skill that owns it describes it. What wasn't declared is absent. */
export interface DatasetDeclaration {
  id: string
  label: string
  version?: string
  businessKey?: string
  schema?: unknown
  materialize?: unknown
  package?: unknown
}

const MAX_DECLARED_DATASETS = 20
const MAX_DATASET_USAGE = 40

/** The datasets that a skill owns. An entry without an id or a label is dropped whole. */
export function readSkillDatasetDeclarations(frontmatter: Frontmatter): DatasetDeclaration[] {
  const stated = readStatement(frontmatter, 'datasets')
  const declared = new Map<string, DatasetDeclaration>()
  for (const entry of Array.isArray(stated) ? stated : []) {
    if (declared.size === MAX_DECLARED_DATASETS) break
    const declaration = isMapping(entry) ? readDeclaration(entry) : null
    if (declaration && !declared.has(declaration.id)) declared.set(declaration.id, declaration)
  }
  return [...declared.values()]
}

function readDeclaration(entry: Record<string, unknown>): DatasetDeclaration | null {
  const id = normalizeDatasetId(entry.id)
  const label = readText(entry.label)
  if (!id || !label) return null
  const version = readText(entry.version) || readText(entry.declaredVersion)
  const businessKey = readText(entry.businessKey) || readText(entry.business_key)
  const { schema, materialize, package: placement } = entry
  return {
    id,
    label,
    ...(version && { version }),
    ...(businessKey && { businessKey }),
    ...(isDeclared(schema) && { schema }),
    ...(isDeclared(materialize) && { materialize }),
    ...(isDeclared(placement) && { package: placement }),
  }
}

const isDeclared = (value: unknown) => value !== undefined && value !== null

/** The ids of the datasets that a skill works with, whoever owns them. */
export function readSkillDatasetUsage({ requires }: Frontmatter): string[] {
  const stated = isMapping(requires) ? requires.datasets : null
  const candidates = typeof stated === 'string' ? stated.split(',') : stated
  const ids = new Set<string>()
  for (const candidate of Array.isArray(candidates) ? candidates : []) {
    if (ids.size === MAX_DATASET_USAGE) break
    const id = normalizeDatasetId(candidate)
    if (id) ids.add(id)
  }
  return [...ids].sort(byName)
}
