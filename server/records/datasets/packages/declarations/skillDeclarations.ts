import { isJsonObject } from '../../../../base/data/jsonValues.ts'
import type { Log } from '../../../../base/log.ts'
import { normalizeDatasetId } from '../../../ledger/cites.ts'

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
    const declaration = isMapping(entry) ? readDataset(entry) : null
    if (declaration && !declared.has(declaration.id)) declared.set(declaration.id, declaration)
  }
  return [...declared.values()]
}

function readDataset(entry: Record<string, unknown>): DatasetDeclaration | null {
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

/** A type of fact that a skill may write, as it is registered at its first write. */
export interface FactTypeDeclaration {
  type: string
  description: string
  /** How the key of what a fact is about is built. */
  subjectKeyRule: string
  fieldHints?: Record<string, unknown>
  sensitivity?: Sensitivity
}

const SENSITIVITIES = ['normal', 'restricted'] as const
type Sensitivity = (typeof SENSITIVITIES)[number]

const MAX_DECLARED_FACT_TYPES = 20
const RESERVED_FACT_TYPE_PREFIX = 'ledger.'

export type ReadSkillLedgerFactTypes = (frontmatter: Frontmatter) => FactTypeDeclaration[]

/** Whether the sessions of a skill get the tools of the ledger. */
export function readSkillLedgerRequirement({ requires }: Frontmatter): boolean {
  const stated = isMapping(requires) ? requires.ledger : null
  return stated === true || (typeof stated === 'string' && /^\s*(true|yes)\s*$/i.test(stated))
}

/** The types of facts that a skill opens. An incomplete entry is dropped whole. */
export function createReadSkillLedgerFactTypes(log: Log): ReadSkillLedgerFactTypes {
  return (frontmatter) => {
    const stated = readStatement(frontmatter, 'ledger')
    const entries = isMapping(stated) ? stated.factTypes : null
    const declared = new Map<string, FactTypeDeclaration>()
    for (const entry of Array.isArray(entries) ? entries : []) {
      if (declared.size === MAX_DECLARED_FACT_TYPES) break
      const declaration = isMapping(entry) ? readFactType(entry) : null
      if (!declaration || declared.has(declaration.type)) continue
      if (declaration.type.startsWith(RESERVED_FACT_TYPE_PREFIX)) {
        log.warn(`[LedgerSkill] a skill can't declare the system's own fact type ${declaration.type}`)
      } else {
        declared.set(declaration.type, declaration)
      }
    }
    return [...declared.values()]
  }
}

function readFactType(entry: Record<string, unknown>): FactTypeDeclaration | null {
  const type = readText(entry.type).toLowerCase()
  const description = readText(entry.description)
  const subjectKeyRule = readText(entry.subjectKeyRule) || readText(entry.subject_key_rule)
  if (!type || /\s/.test(type) || !description || !subjectKeyRule) return null
  const { fieldHints } = entry
  const stated = readText(entry.sensitivity).toLowerCase()
  const sensitivity = SENSITIVITIES.find((known) => known === stated)
  return {
    type,
    description,
    subjectKeyRule,
    ...(isMapping(fieldHints) && { fieldHints }),
    ...(sensitivity && { sensitivity }),
  }
}

/** The head of a skill's `SKILL.md`, as its author wrote it. */
export type Frontmatter = Readonly<Record<string, unknown>>

export function isMapping(value: unknown): value is Record<string, unknown> {
  return isJsonObject(value)
}

/** What stands under a key of the skill's metadata, which goes before the same key on top. */
function readStatement(frontmatter: Frontmatter, key: 'datasets' | 'ledger'): unknown {
  const { metadata } = frontmatter
  return (isMapping(metadata) ? metadata[key] : null) ?? frontmatter[key]
}

/** A single value as its trimmed text: YAML reads an unquoted `1.2` as a number. Empty for anything else. */
export function readText(value: unknown): string {
  return value === null || value === undefined || typeof value === 'object' ? '' : String(value).trim()
}

/** The one order of names in which it is decided whose declaration counts. */
export const byName = (a: string, b: string) => a.localeCompare(b)
