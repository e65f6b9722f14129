/*
 * Turns a finished digest into lines of Chinese text, with a heading, then the records, then
 * memory. It reads no store and no clock, and takes its figures from the digest, apart from the
 * memory total, which it sums itself. Each part first checks whether its data is available and, if
 * not, words the reason.
 */
import { MEMORY_TYPE_LABELS } from '../../../../../contracts/memory/memoryEntries.ts'
import { joinParts, nameOrUnsigned } from '../../../../../contracts/records/responsibility.ts'
import { type GovernedMemoryType, MEMORY_READ_FAILED, MEMORY_TIMEOUT } from './memoryCounts.ts'
import { type LatestItem, MEMORY_NOT_REQUESTED, type OrgOutputDigest } from './outputDigest.ts'
import { confirmerPhrase, zonedStamp } from './statusLines.ts'

/** The digest in the user's words, the same for the same digest. The assistant repeats it and works nothing out. */
export function renderOrgOutputDigest(digest: OrgOutputDigest): string {
  return [`组织记录摘要(最近 ${digest.period.days} 天)`, ...recordLines(digest), ...memoryLines(digest)].join(
    '\n',
  )
}

function recordLines({ tables, records, ledger }: OrgOutputDigest): string[] {
  if (!records.available) {
    // The wording for a failed read says outright that it doesn't mean there are none.
    return [records.reason === 'disabled' ? '记录:这里没有开启记录功能' : '记录:暂时读不到(不代表没有)']
  }
  const { savedInPeriod, updatedInPeriod, confirmedInPeriod, correctedInPeriod, voidedInPeriod } = records
  const done =
    `新记下 ${savedInPeriod} 条,改过 ${updatedInPeriod} 条;` +
    `首次确认 ${confirmedInPeriod} 条,更正 ${correctedInPeriod} 次,作废 ${voidedInPeriod} 次`
  const { pendingCandidates, latestConfirmed } = records
  // With nothing saved, the period line opens by saying so but still gives all the counts, because
  // older records may have been updated, confirmed or voided meanwhile.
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
 * Joins the table label and citation, the signer, and the time of confirmation, in that order. A
 * fact without a record has no label and starts with its citation.
 */
function latestLine(item: LatestItem): string {
  const { label, cite, corrected, confirmedBy: name, confirmedByRule, confirmedAt, conclusion } = item
  const signer = corrected
    ? `${nameOrUnsigned(name)} 更正`
    : confirmerPhrase({ kind: confirmedByRule ? 'rule' : 'human', name })
  const line = joinParts(`${label ? `「${label}」` : ''}${cite}`, signer, zonedStamp(confirmedAt))
  return `- ${line}${conclusion ? `;${conclusion}` : ''}`
}

function memoryLines({ memory }: OrgOutputDigest): string[] {
  if (!memory.available) {
    // Returns no line, not an empty one, so the joined text gets no blank line at its end.
    if (memory.reason === MEMORY_NOT_REQUESTED) return []
    const isUnreadable = [MEMORY_TIMEOUT, MEMORY_READ_FAILED].includes(memory.reason)
    return [isUnreadable ? '记忆:暂时读不到' : '记忆:这里没有开启记忆']
  }
  // Filtered once, and both the total and the list in brackets come from the result, so the named
  // counts add up to the total. When every type is at zero, the brackets are dropped and the line
  // states 0.
  const types = Object.entries(memory.byType).filter(([, count]) => count > 0)
  const total = types.reduce((sum, [, count]) => sum + count, 0)
  const kinds = types.map(([type, count]) => `${MEMORY_TYPE_LABELS[type as GovernedMemoryType]} ${count}`)
  const listed = kinds.length > 0 ? `(${kinds.join('、')})` : ''
  return [
    `记忆:记着关于用户的 ${total} 条${listed},这段时间新增 ${memory.newInPeriod} 条;已停用 ${memory.suppressed} 条`,
  ]
}
