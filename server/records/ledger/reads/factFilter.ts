import type { Provenance } from '../facts/fact.ts'
import {
  distinct,
  normalizeFactType,
  normalizeSubjectKey,
  textOrNull,
  toIsoTime,
} from '../facts/normalise.ts'
import { type FactStatus, LEDGER_FACT_STATUSES } from '../vocabulary.ts'

type Loose<T> = { [Key in keyof T]?: T[Key] | null | undefined }

/** The active facts only, unless told otherwise. "all" or "any" is every status; an unknown word widens nothing. */
export type StatusFilter = string | readonly string[] | null | undefined

/** Texts are taken as people write them, and find what was stored under their normal form. */
export interface FactFilter extends Loose<Provenance> {
  factType?: string | null | undefined
  factTypes?: readonly string[] | null | undefined
  subjectKey?: string | number | null | undefined
  subjectKeys?: readonly (string | number)[] | null | undefined
  /** Bounds of the confirmation time, both within. */
  from?: string | number | Date | null | undefined
  to?: string | number | Date | null | undefined
  status?: StatusFilter
}

/** The filter as it was understood. */
export interface AppliedFilter extends Provenance {
  factType: string | null
  subjectKey: string | null
  from: string | null
  to: string | null
  status: FactStatus[] | 'all'
}

export interface FactConditions {
  /** Everything but the status. */
  where: string
  values: Record<string, string | null>
  /** Whether it asks where facts come from, for which there is hardly an index. */
  asksForOrigin: boolean
  applied: AppliedFilter
}

const PROVENANCE_COLUMNS = {
  workspaceId: 'workspace_id',
  employeeId: 'employee_id',
  runId: 'run_id',
  conversationId: 'conversation_id',
  skillRef: 'skill_ref',
} as const satisfies Record<keyof Provenance, string>

export function readFactFilter(filter: FactFilter): FactConditions {
  const factType = oneOf(
    'fact_type',
    distinct([filter.factType, ...(filter.factTypes ?? [])], normalizeFactType),
  )
  const subjectKey = oneOf(
    'subject_key',
    distinct([filter.subjectKey, ...(filter.subjectKeys ?? [])], normalizeSubjectKey),
  )
  const values = {
    workspaceId: textOrNull(filter.workspaceId),
    employeeId: textOrNull(filter.employeeId),
    runId: textOrNull(filter.runId),
    conversationId: textOrNull(filter.conversationId),
    skillRef: textOrNull(filter.skillRef),
    from: toIsoTime(filter.from),
    to: toIsoTime(filter.to),
  }
  const origins = Object.entries(PROVENANCE_COLUMNS)
    .filter(([member]) => values[member as keyof Provenance])
    .map(([member, column]) => `${column} = @${member}`)
  const conditions = [
    factType.condition,
    subjectKey.condition,
    values.from && 'confirmed_at >= @from',
    values.to && 'confirmed_at <= @to',
    ...origins,
  ]
  return {
    where: conditions.filter(Boolean).join(' AND ') || 'TRUE',
    values: { ...values, fact_type: factType.value, subject_key: subjectKey.value },
    asksForOrigin: origins.length > 0,
    applied: {
      ...values,
      factType: factType.single,
      subjectKey: subjectKey.single,
      status: readStatuses(filter.status),
    },
  }
}

/** A list is bound as one value, so that the text of the statement doesn't depend on its length. */
function oneOf(column: string, wanted: readonly string[]) {
  const [first = null] = wanted
  if (wanted.length < 2) return { condition: first && `${column} = @${column}`, value: first, single: first }
  const condition = `${column} IN (SELECT value FROM json_each(@${column}))`
  return { condition, value: JSON.stringify(wanted), single: null }
}

export function readStatuses(filter: StatusFilter): FactStatus[] | 'all' {
  const named = distinct(filter, (value) => textOrNull(value)?.toLowerCase() ?? null)
  if (named.includes('all') || named.includes('any')) return 'all'
  const known = LEDGER_FACT_STATUSES.filter((status) => named.includes(status))
  return known.length > 0 ? known : ['active']
}
