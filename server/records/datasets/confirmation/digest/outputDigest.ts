import { describeRecordConclusion } from '../../../../../contracts/records/recordConclusion.ts'
import { messageOf } from '../../../../base/errors.ts'
import { type ActorNames, type NameOf, signerNameOf } from '../../../ledger/actorNames.ts'
import { buildFactCite } from '../../../ledger/cites/factCites.ts'
import { buildRecordCite } from '../../../ledger/cites/recordCites.ts'
import type { LedgerDatabase } from '../../../ledger/ledgerDatabase.ts'
import type { PeriodCounts } from '../../../ledger/reads/periodCounts.ts'
import { createRecordOverviews, type LatestConfirmation } from '../../reads/overviews.ts'
import type { RecordReferences } from '../recordReferences.ts'
import type { RecordsLayer } from '../recordsLayer.ts'
import type { MemoryCounts, MemoryReader } from './memoryCounts.ts'

export interface OutputDigestNeeds {
  ledger: Pick<LedgerDatabase, 'isLedgerEnabled'> &
    Pick<ActorNames, 'createActorNameResolver'> &
    Pick<PeriodCounts, 'countConfirmedFacts' | 'countLedgerAuditByAction'>
}

export interface OutputDigestOptions {
  sinceDays?: number | null | undefined
  now?: number | Date | undefined
  /** Null for none; the one to which the installation is bound when it isn't given. */
  orgId?: string | null | undefined
  includeMemory?: boolean | undefined
  memoryTimeoutMs?: number | undefined
}

export interface LatestItem {
  cite: string | null
  /** Of the table; null for a fact that confirms no record. */
  label: string | null
  confirmedBy: string | null
  confirmedByRule: boolean
  /** The name is then that of whoever corrected it. */
  corrected: boolean
  confirmedAt: string
  /** Whether the record still counts. */
  conclusion: string | null
}

type Unavailable = { available: false }

/** What an organisation has recorded and confirmed in a period. Whatever can't be read says so and is no zero. */
export interface OrgOutputDigest {
  period: { days: number; from: string; to: string }
  tables: { available: true; count: number; rows: number } | Unavailable
  records:
    | {
        available: true
        savedInPeriod: number
        updatedInPeriod: number
        confirmedInPeriod: number
        correctedInPeriod: number
        voidedInPeriod: number
        /** These wait now, whenever they were proposed. */
        pendingCandidates: number
        latestConfirmed: LatestItem[]
      }
    | (Unavailable & { reason: 'disabled' | 'read_failed' })
  /** All that is in force, however early it was confirmed. */
  ledger: { available: true; totalConfirmed: number } | Unavailable
  memory: MemoryCounts
}

export const DEFAULT_DIGEST_DAYS = 7
export const MEMORY_NOT_REQUESTED = 'not_requested'
const MOST_DAYS = 3650
const DAY_MS = 86_400_000
const MEMORY_TIMEOUT_MS = 5000

export type BuildOrgOutputDigest = (options?: OutputDigestOptions) => Promise<OrgOutputDigest>

export function createBuildOrgOutputDigest(
  needs: OutputDigestNeeds,
  { records, log }: RecordsLayer,
  { resolveRecordRefSummaries }: RecordReferences,
  readMemory: MemoryReader,
  resolveOrganisation: (orgId: string | null | undefined) => string | null,
): BuildOrgOutputDigest {
  // These raise what goes wrong, so that a file that can't be read is told from an empty one.
  const overviews = createRecordOverviews({ ...records, inspect: records.inspectOrFail })

  function describeLatest(latest: LatestConfirmation[], orgId: string | null, nameOf: NameOf): LatestItem[] {
    const cited = latest.map((fact) => ({
      fact,
      link: fact.record ? buildRecordCite(fact.record) : buildFactCite({ ...fact, id: fact.factId }),
    }))
    const hrefs = cited.flatMap(({ fact, link }) => (fact.record && link.citeHref ? [link.citeHref] : []))
    const { summaries } = resolveRecordRefSummaries({ hrefs, orgId, nameOf })
    return cited.map(({ fact, link }) => {
      const standing = summaries[link.citeHref ?? '']
      const { actorKind, confirmedBy, confirmationRef } = fact
      const confirmedByRule = actorKind === 'rule'
      const signature = {
        actorKind: confirmedByRule ? ('rule' as const) : ('human' as const),
        confirmedBy,
        confirmationRef: confirmationRef ?? '',
      }
      return {
        cite: link.cite,
        label: fact.record?.datasetLabel ?? null,
        confirmedBy: signerNameOf(signature, nameOf),
        confirmedByRule,
        corrected: fact.corrected,
        confirmedAt: fact.confirmedAt,
        conclusion: standing ? describeRecordConclusion(standing).sentence : null,
      }
    })
  }

  function readRecords(
    period: { from: string; to: string },
    orgId: string | null,
    nameOf: NameOf,
  ): Pick<OrgOutputDigest, 'tables' | 'records' | 'ledger'> {
    const { tables, rows, pendingCandidates } = overviews.readRecordLayerOverview({ orgId })
    const revisions = overviews.countRecordRevisionsByKind({ ...period, orgId })
    const { totalConfirmed, confirmedInPeriod } = needs.ledger.countConfirmedFacts(period)
    const audit = needs.ledger.countLedgerAuditByAction(period)
    return {
      tables: { available: true, count: tables, rows },
      records: {
        available: true,
        savedInPeriod: revisions.create + revisions.adopt,
        updatedInPeriod: revisions.update,
        confirmedInPeriod,
        correctedInPeriod: audit.correct ?? 0,
        voidedInPeriod: audit.void ?? 0,
        pendingCandidates,
        latestConfirmed: describeLatest(overviews.listLatestConfirmedRecords({ orgId }), orgId, nameOf),
      },
      ledger: { available: true, totalConfirmed },
    }
  }

  const withoutRecords = (reason: 'disabled' | 'read_failed') => ({
    tables: { available: false } as const,
    records: { available: false, reason } as const,
    ledger: { available: false } as const,
  })

  return async (options = {}) => {
    const { includeMemory = true, memoryTimeoutMs = MEMORY_TIMEOUT_MS } = options
    const days = readDays(options.sinceDays)
    const toMs = Number(options.now ?? Date.now())
    const fromMs = toMs - days * DAY_MS
    const period = { days, from: new Date(fromMs).toISOString(), to: new Date(toMs).toISOString() }

    const memory = includeMemory
      ? readMemory({ fromMs, toMs, timeoutMs: memoryTimeoutMs })
      : { available: false as const, reason: MEMORY_NOT_REQUESTED }
    let records: ReturnType<typeof readRecords> = withoutRecords('disabled')
    if (needs.ledger.isLedgerEnabled()) {
      const nameOf = await needs.ledger.createActorNameResolver()
      try {
        records = readRecords(period, resolveOrganisation(options.orgId), nameOf)
      } catch (error) {
        log.warn('[OrgOutputDigest] records not readable:', messageOf(error))
        records = withoutRecords('read_failed')
      }
    }
    return { period, ...records, memory: await memory }
  }
}

/** A whole number of days; the usual week when none is asked for. */
function readDays(asked: number | null | undefined): number {
  const days = Math.trunc(Number(asked))
  return days > 0 ? Math.min(days, MOST_DAYS) : DEFAULT_DIGEST_DAYS
}
