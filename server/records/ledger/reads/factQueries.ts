import { type Fact, type FactRow, type Provenance, toFact } from '../facts/fact.ts'
import {
  distinct,
  normalizeFactType,
  normalizeSubjectKey,
  readLimit,
  textOrNull,
  toIsoTime,
} from '../facts/normalise.ts'
import type { LedgerDatabase } from '../ledgerDatabase.ts'
import { type FactStatus, LEDGER_CONSTANTS, LEDGER_DISABLED, LEDGER_FACT_STATUSES } from '../vocabulary.ts'

interface FactPage {
  enabled: true
  facts: Fact[]
  /** All that match, however few are on the page. */
  total: number
  /** `byStatus` ignores the status filter, so that a chain of corrections shows without a second query. */
  counts: { byFactType: Record<string, number>; byStatus: Record<string, number> }
  limit: number
  offset: number
  filters: AppliedFilter
}

/** What a switched-off ledger answers. */
interface NoFactPage extends Pick<FactPage, 'facts' | 'total' | 'counts'> {
  enabled: false
  reason: string
}

const { DEFAULT_QUERY_LIMIT, MAX_QUERY_LIMIT } = LEDGER_CONSTANTS
const LIST_LIMIT = 200

/** Every text that begins with the prefix sorts before it, so that an index finds them, unlike with a pattern. */
const endOfPrefix = (prefix: string) => `${prefix}\u{10FFFF}`

export type FactQueries = ReturnType<typeof createFactQueries>

export function createFactQueries({ isLedgerEnabled, prepare }: LedgerDatabase) {
  /** How many facts there are of each type and status. */
  function count({ where, values, asksForOrigin }: FactConditions) {
    // Grouping by an index would fetch every fact from where it lies; reading them in their order is faster.
    const columns = asksForOrigin ? '+fact_type, +status' : 'fact_type, status'
    return prepare<{ fact_type: string; status: FactStatus; number: number }>(
      `SELECT fact_type, status, COUNT(*) AS number FROM facts WHERE ${where} GROUP BY ${columns}`,
    ).all(values)
  }

  return {
    getFact(id: string | null | undefined): Fact | null {
      const named = textOrNull(id)
      if (!named || !isLedgerEnabled()) return null
      const row = prepare<FactRow>('SELECT * FROM facts WHERE id = ?').get(named)
      return row ? toFact(row) : null
    },

    /** Tells a writer whether this will be a first stamp or a change. */
    findActiveFact(subject: {
      factType: string | null | undefined
      subjectKey: string | number | null | undefined
    }): Fact | null {
      if (!isLedgerEnabled()) return null
      const row = prepare<FactRow>(
        "SELECT * FROM facts WHERE fact_type = ? AND subject_key = ? AND status = 'active'",
      ).get(normalizeFactType(subject.factType), normalizeSubjectKey(subject.subjectKey))
      return row ? toFact(row) : null
    },

    /** The latest confirmed first. */
    queryFacts(
      filter: FactFilter & { limit?: number | null | undefined; offset?: number | null | undefined } = {},
    ): FactPage | NoFactPage {
      if (!isLedgerEnabled()) {
        const counts = { byFactType: {}, byStatus: {} }
        return { enabled: false, reason: LEDGER_DISABLED.reason, facts: [], total: 0, counts }
      }
      const conditions = readFactFilter(filter)
      const { where, values, asksForOrigin, applied } = conditions
      const limit = readLimit(filter.limit, DEFAULT_QUERY_LIMIT, MAX_QUERY_LIMIT)
      const offset = Math.max(0, Number.parseInt(String(filter.offset), 10) || 0)
      const rows = prepare<FactRow>(
        `SELECT * FROM facts WHERE ${where} AND ${isOneOf(applied.status)}
         ORDER BY ${asksForOrigin ? '+confirmed_at' : 'confirmed_at'} DESC, rowid DESC LIMIT @limit OFFSET @offset`,
      ).all({ ...values, limit, offset })
      const counted = count(conditions)
      const matching = counted.filter(
        ({ status }) => applied.status === 'all' || applied.status.includes(status),
      )
      return {
        enabled: true,
        facts: rows.map(toFact),
        total: matching.reduce((sum, { number }) => sum + number, 0),
        counts: { byFactType: sumBy('fact_type', matching), byStatus: sumBy('status', counted) },
        limit,
        offset,
        filters: applied,
      }
    },

    /** The latest confirmed first. */
    queryFactsBySubjectPrefix(query: {
      factType: string
      subjectKeyPrefix: string
      status?: StatusFilter
      limit?: number | undefined
    }): Fact[] {
      const factType = normalizeFactType(query.factType)
      const prefix = normalizeSubjectKey(query.subjectKeyPrefix)
      if (!isLedgerEnabled() || !factType || !prefix) return []
      return prepare<FactRow>(
        `SELECT * FROM facts
         WHERE +fact_type = ? AND subject_key >= ? AND subject_key < ? AND ${isOneOf(readStatuses(query.status))}
         ORDER BY confirmed_at DESC, rowid DESC LIMIT ?`,
      )
        .all(
          factType,
          prefix,
          endOfPrefix(prefix),
          readLimit(query.limit, DEFAULT_QUERY_LIMIT, MAX_QUERY_LIMIT),
        )
        .map(toFact)
    },

    /** The facts that a source cites, the earliest confirmed first. */
    listFactsByReference(source: {
      sourceKind: string
      sourceRef: string
      limit?: number | undefined
    }): Fact[] {
      const kind = textOrNull(source.sourceKind)
      const ref = textOrNull(source.sourceRef)
      if (!isLedgerEnabled() || !kind || !ref) return []
      return prepare<FactRow>(
        `SELECT facts.* FROM fact_references AS cited JOIN facts ON facts.id = cited.fact_id
         WHERE cited.source_kind = ? AND cited.source_ref = ?
         ORDER BY facts.confirmed_at, facts.rowid LIMIT ?`,
      )
        .all(kind, ref, readLimit(source.limit, LIST_LIMIT, MAX_QUERY_LIMIT))
        .map(toFact)
    },

    /** The facts whose credential begins with this very text, the earliest confirmed first. */
    listFactsByConfirmationRefPrefix(prefix: string, { limit }: { limit?: number | undefined } = {}): Fact[] {
      const start = textOrNull(prefix)
      if (!isLedgerEnabled() || !start) return []
      return prepare<FactRow>(
        `SELECT * FROM facts WHERE confirmation_ref >= ? AND confirmation_ref < ?
         ORDER BY confirmed_at, rowid LIMIT ?`,
      )
        .all(start, endOfPrefix(start), readLimit(limit, LIST_LIMIT, MAX_QUERY_LIMIT))
        .map(toFact)
    },
  }
}

/**
 * The statuses are words of ours and stand in the text. Nearly all facts are active, so their index is of no use:
 * the plus sign leaves the choice to the other conditions.
 */
function isOneOf(statuses: AppliedFilter['status']): string {
  return statuses === 'all' ? 'TRUE' : `+status IN ('${statuses.join("', '")}')`
}

/** The greatest sum first. */
function sumBy<Column extends string>(
  column: Column,
  rows: readonly ({ number: number } & Record<Column, string>)[],
): Record<string, number> {
  const sums = new Map<string, number>()
  for (const row of rows) sums.set(row[column], (sums.get(row[column]) ?? 0) + row.number)
  return Object.fromEntries([...sums].sort(([, a], [, b]) => b - a))
}

type Loose<T> = { [Key in keyof T]?: T[Key] | null | undefined }

/** The active facts only, unless told otherwise. "all" or "any" is every status; an unknown word widens nothing. */
type StatusFilter = string | readonly string[] | null | undefined

/** Texts are taken as people write them, and find what was stored under their normal form. */
interface FactFilter extends Loose<Provenance> {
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
interface AppliedFilter extends Provenance {
  factType: string | null
  subjectKey: string | null
  from: string | null
  to: string | null
  status: FactStatus[] | 'all'
}

interface FactConditions {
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

function readFactFilter(filter: FactFilter): FactConditions {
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

function readStatuses(filter: StatusFilter): FactStatus[] | 'all' {
  const named = distinct(filter, (value) => textOrNull(value)?.toLowerCase() ?? null)
  if (named.includes('all') || named.includes('any')) return 'all'
  const known = LEDGER_FACT_STATUSES.filter((status) => named.includes(status))
  return known.length > 0 ? known : ['active']
}
