import type { Log } from '../../../../base/log.ts'
import { type Frontmatter, isMapping, readStatement, readText } from './frontmatter.ts'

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
      const declaration = isMapping(entry) ? readDeclaration(entry) : null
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

function readDeclaration(entry: Record<string, unknown>): FactTypeDeclaration | null {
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
