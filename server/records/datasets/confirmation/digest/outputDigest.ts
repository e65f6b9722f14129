/*
 * Gathers what an organisation has recorded and confirmed in a period, with the memory counts, and
 * turns the result into Chinese lines. The builder fixes the period, starts the memory read, reads
 * the records while that is under way, and awaits memory last. A failed read of the records
 * therefore still leaves the memory counts in the digest. Rendering works from the finished digest
 * alone, and a part marked unavailable becomes a sentence saying so, or no line, but not a zero.
 */
import { MEMORY_TYPE_LABELS } from '../../../../../contracts/memory/memoryEntries.ts'
import { describeRecordConclusion } from '../../../../../contracts/records/recordConclusion.ts'
import { joinParts, nameOrUnsigned } from '../../../../../contracts/records/responsibility.ts'
import { messageOf } from '../../../../base/errors.ts'
import { signerNameOf } from '../../../ledger/actorNames.ts'
import { buildFactCite, buildRecordCite } from '../../../ledger/cites.ts'
import type { Ledger, NameOf } from '../../../ledger/index.ts'
import { createRecordOverviews, type LatestConfirmation } from '../../reads/overviews.ts'
import type { RecordReferences } from '../recordReferences.ts'
import type { RecordsLayer } from '../recordsLayer.ts'
import {
  type GovernedMemoryType,
  MEMORY_READ_FAILED,
  MEMORY_TIMEOUT,
  type MemoryCounts,
  type MemoryReader,
} from './memoryCounts.ts'
import { confirmerPhrase, zonedStamp } from './statusLines.ts'

export interface OutputDigestNeeds {
  ledger: Pick<
    Ledger,
    'isLedgerEnabled' | 'createActorNameResolver' | 'countConfirmedFacts' | 'countLedgerAuditByAction'
  >
}

interface OutputDigestOptions {
  sinceDays?: number | null | undefined
  /**
   * The end of the period, as epoch milliseconds or a Date; the current time when it isn't given.
   */
  now?: number | Date | undefined
  /** Null for none; the one to which the installation is bound when it isn't given. */
  orgId?: string | null | undefined
  includeMemory?: boolean | undefined
  memoryTimeoutMs?: number | undefined
}

/**
 * One entry under the latest confirmations, already resolved to display values, so that rendering
 * needs no further lookup.
 */
interface LatestItem {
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
interface OrgOutputDigest {
  /**
   * The bounds are ISO strings in UTC, and days is the number after clamping, not the one asked
   * for.
   */
  period: { days: number; from: string; to: string }
  /**
   * Read without the period: these are the tables and rows of the organisation as a whole.
   */
  tables: { available: true; count: number; rows: number } | Unavailable
  records:
    | {
        available: true
        /**
         * Records created and records adopted, added together.
         */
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

/**
 * Serves as the fallback in readDays and as the default for questions put to the assistant.
 */
export const DEFAULT_DIGEST_DAYS = 7
/**
 * Kept apart from the other reasons because it renders to no line at all, whereas they render to a
 * sentence.
 */
const MEMORY_NOT_REQUESTED = 'not_requested'
const MOST_DAYS = 3650
/**
 * A day is a fixed 24 hours, so the period slides back from now and doesn't start at midnight.
 */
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

  // Works in three steps: build a link for each fact, resolve the record links in one call, then
  // join the summaries back by href. The order of the input is kept, so the items come out as the
  // overview listed them.
  function describeLatest(latest: LatestConfirmation[], orgId: string | null, nameOf: NameOf): LatestItem[] {
    const cited = latest.map((fact) => ({
      fact,
      link: fact.record ? buildRecordCite(fact.record) : buildFactCite({ ...fact, id: fact.factId }),
    }))
    // Only facts with a record are looked up. A fact that confirms none has no summary to find,
    // and its conclusion stays null.
    const hrefs = cited.flatMap(({ fact, link }) => (fact.record && link.citeHref ? [link.citeHref] : []))
    const { summaries } = resolveRecordRefSummaries({ hrefs, orgId, nameOf })
    return cited.map(({ fact, link }) => {
      const standing = summaries[link.citeHref ?? '']
      const { actorKind, confirmedBy, confirmationRef } = fact
      // Any kind other than 'rule' is signed as human, so a new kind of actor would be shown as a
      // person until it is handled here.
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

  // Succeeds or fails as a whole: if one of these reads throws, the caller drops all three parts,
  // so a digest doesn't mix fresh counts with gaps.
  function readRecords(
    period: { from: string; to: string },
    orgId: string | null,
    nameOf: NameOf,
  ): Pick<OrgOutputDigest, 'tables' | 'records' | 'ledger'> {
    const { tables, rows, pendingCandidates } = overviews.readRecordLayerOverview({ orgId })
    const revisions = overviews.countRecordRevisionsByKind({ ...period, orgId })
    const { totalConfirmed, confirmedInPeriod } = needs.ledger.countConfirmedFacts(period)
    // The audit result is keyed by action. An action missing from it counts as 0 below, which is a
    // true zero, since a failed read would have thrown instead.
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

  // The reason sits on the records part alone; the tables and the ledger only say that they are
  // unavailable. The const assertions keep the literal types that the unions are told apart by.
  const withoutRecords = (reason: 'disabled' | 'read_failed') => ({
    tables: { available: false } as const,
    records: { available: false, reason } as const,
    ledger: { available: false } as const,
  })

  return async (options = {}) => {
    const { includeMemory = true, memoryTimeoutMs = MEMORY_TIMEOUT_MS } = options
    const days = readDays(options.sinceDays)
    const toMs = Number(options.now ?? Date.now())
    // With 7 days the start lies 604,800,000 ms before the end.
    const fromMs = toMs - days * DAY_MS
    const period = { days, from: new Date(fromMs).toISOString(), to: new Date(toMs).toISOString() }

    // Started but not awaited, so its time limit runs alongside the reading of the records and
    // doesn't add to it.
    const memory = includeMemory
      ? readMemory({ fromMs, toMs, timeoutMs: memoryTimeoutMs })
      : { available: false as const, reason: MEMORY_NOT_REQUESTED }
    // Stands as the answer when the ledger is switched off; a failed read replaces it with the
    // other reason, because the two are worded differently.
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
  // Fractions are cut before the check: 2.9 gives 2, while 0.5 gives 0 and so falls back to 7.
  // Null becomes 0 and undefined becomes NaN, and neither is above 0, so both give 7 as well. 4000
  // is capped at 3650.
  const days = Math.trunc(Number(asked))
  return days > 0 ? Math.min(days, MOST_DAYS) : DEFAULT_DIGEST_DAYS
}

/** The digest in the user's words, the same for the same digest. The assistant repeats it and works nothing out. */
export function renderOrgOutputDigest(digest: OrgOutputDigest): string {
  return [`组织记录摘要(最近 ${digest.period.days} 天)`, ...recordLines(digest), ...memoryLines(digest)].join(
    '\n',
  )
}

/**
 * Gives a single line when the records are unavailable. Otherwise the tables, the period, the
 * running total and the pending candidates come in a fixed order, with the latest confirmations
 * last.
 */
function recordLines({ tables, records, ledger }: OrgOutputDigest): string[] {
  if (!records.available) {
    return [records.reason === 'disabled' ? '记录:这里没有开启记录功能' : '记录:暂时读不到(不代表没有)']
  }
  const { savedInPeriod, updatedInPeriod, confirmedInPeriod, correctedInPeriod, voidedInPeriod } = records
  const done =
    `新记下 ${savedInPeriod} 条,改过 ${updatedInPeriod} 条;` +
    `首次确认 ${confirmedInPeriod} 条,更正 ${correctedInPeriod} 次,作废 ${voidedInPeriod} 次`
  const { pendingCandidates, latestConfirmed } = records
  // The builder sets tables, records and ledger available together, so past the check above the
  // further checks mainly narrow the types. The total and the pending lines carry their own scope
  // in words, because neither is limited to the period.
  return [
    tables.available && tables.count > 0
      ? `表:一共 ${tables.count} 张表,${tables.rows} 条记录`
      : '表:组织里还没有任何表',
    `这段时间:${savedInPeriod === 0 ? '没有新记录;' : ''}${done}(只数这段时间里发生的动作,每项各数各的)`,
    ...(ledger.available
      ? [`累计:现在有效的确认一共 ${ledger.totalConfirmed} 条(不限这段时间,也算更早确认的)`]
      : []),
    pendingCandidates > 0 ? `待补:还有 ${pendingCandidates} 条记录等人补齐并确认` : '待补:没有记录等人补齐',
    ...(latestConfirmed.length > 0 ? ['最近确认的:', ...latestConfirmed.map(latestLine)] : []),
  ]
}

/**
 * A correction is tested first, so even when a rule made it the line says who corrected, not that
 * it was confirmed.
 */
function latestLine(item: LatestItem): string {
  const { label, cite, corrected, confirmedBy: name, confirmedByRule, confirmedAt, conclusion } = item
  const signer = corrected
    ? `${nameOrUnsigned(name)} 更正`
    : confirmerPhrase({ kind: confirmedByRule ? 'rule' : 'human', name })
  const line = joinParts(`${label ? `「${label}」` : ''}${cite}`, signer, zonedStamp(confirmedAt))
  // The conclusion is added only when a summary was found; without one the line makes no claim
  // about whether the record still counts.
  return `- ${line}${conclusion ? `;${conclusion}` : ''}`
}

/**
 * Three outcomes when there are no counts: nothing if memory wasn't requested, "can't be read now"
 * for a timeout or a failed read, and "not switched on" for any other reason. A new failure reason
 * must join the list below, or it would be told as switched off.
 */
function memoryLines({ memory }: OrgOutputDigest): string[] {
  if (!memory.available) {
    if (memory.reason === MEMORY_NOT_REQUESTED) return []
    const isUnreadable = [MEMORY_TIMEOUT, MEMORY_READ_FAILED].includes(memory.reason)
    return [isUnreadable ? '记忆:暂时读不到' : '记忆:这里没有开启记忆']
  }
  // Types with no entries are left out of the list, which doesn't alter the total. With profile 2,
  // preferences 0, entities 1 and events 3, the total is 6 and three types are named. Suppressed
  // entries aren't part of it, since the reader counts them apart.
  const types = Object.entries(memory.byType).filter(([, count]) => count > 0)
  const total = types.reduce((sum, [, count]) => sum + count, 0)
  const kinds = types.map(([type, count]) => `${MEMORY_TYPE_LABELS[type as GovernedMemoryType]} ${count}`)
  const listed = kinds.length > 0 ? `(${kinds.join('、')})` : ''
  return [
    `记忆:记着关于用户的 ${total} 条${listed},这段时间新增 ${memory.newInPeriod} 条;已停用 ${memory.suppressed} 条`,
  ]
}

/** How the assistant tells a person what the digest says. */
export const ORG_DIGEST_NARRATION_RULES: readonly string[] = Object.freeze([
  '数字和说法照着摘要里的说,不要自己相加、换算或补充;摘要里没有的就说没有这项数据。',
  '"这段时间"的每一项各数各的,不要加成一个总数;"累计"不限这段时间,不要说成是这段时间确认的。',
  '写着"暂时读不到"的,说现在读不到,不要说成没有。',
  '更正了一条记录的人只是更正了它,不能说成他确认过。',
  '提到某一条时原样带上它的引用链接,不要改写链接,也不要念出里面的编号。',
])

/** How the assistant tells a person where a record stands. */
export const RECORD_STATUS_NARRATION_RULES: readonly string[] = Object.freeze([
  '每一条照着给出的句子说:是谁确认的、确认的是哪一版、能不能作为结论依据,都不要自己推断。',
  '更正了一条记录的人只是更正了它,不能说成他确认过;原来是谁确认的,另外说明。',
  '查不到的就说查不到,不要引用它,也不要猜它是否存在过。',
  '没有核对的不要说状态;用户想知道,就再查一次。',
])
