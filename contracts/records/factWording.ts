import { formatStampTime } from './formatStampTime.ts'
import {
  CONFIRMED_BY_RULE,
  CORRECTED_TO,
  type CurrentFact,
  joinParts,
  nameOrUnsigned,
  type ResponsibilityLine,
  responsibilityLine,
  type Stamp,
  voidedLine,
} from './responsibility.ts'

export interface SignedFact {
  status: string
  actorKind?: string | null
  confirmedAt?: Stamp
  /** The signer's display name. The stored signer may be an id, which nobody is shown. */
  confirmedByName?: string | null
}

/** Who answers for a fact of the ledger; null without a fact. */
export function buildFactResponsibility(
  fact: SignedFact | null | undefined,
  {
    voidReason = null,
    correctReason = null,
    current = null,
  }: {
    voidReason?: string | null
    correctReason?: string | null
    /** The fact that is valid now, or why none can be named: the chain goes on beyond what was read. */
    current?: CurrentFact | { reason: string } | null
  } = {},
): ResponsibilityLine | null {
  if (!fact) return null
  if (fact.status === 'voided') return voidedLine(voidReason)
  if (fact.status === 'superseded') {
    const detail = correctReason ? `原因：${correctReason}` : ''
    if (current && 'factId' in current) {
      return responsibilityLine('warning', CORRECTED_TO, { detail, current })
    }
    const unnamed =
      current?.reason === 'truncated'
        ? '当前有效版本在更晚的层级，链已截断，请沿「更正为」逐级打开'
        : '更正后的版本已作废，当前没有有效版本'
    return responsibilityLine('warning', joinParts('已被更正', unnamed), { detail })
  }
  const text = joinParts(confirmedBy(fact, fact.confirmedByName), formatStampTime(fact.confirmedAt))
  return responsibilityLine('confirmed', text)
}

export function factStatusLabel(status: string): string {
  if (status === 'superseded') return '已被更正'
  return status === 'voided' ? '已作废' : '已确认'
}

/** What an employee tells the user about a fact, in these very words. */
export function describeFactInUserWords(
  fact: SignedFact,
  signerName: string | null = null,
): { status: string; responsibility: string; conclusion: string } {
  const status = factStatusLabel(fact.status)
  if (fact.status === 'superseded') {
    return {
      status,
      responsibility: '已被更正，以更正后的那一笔为准',
      conclusion: '这一笔已被更正，不能再作为结论依据。',
    }
  }
  if (fact.status === 'voided') {
    return { status, responsibility: '已作废', conclusion: '已作废，不能作为结论依据。' }
  }
  return {
    status,
    responsibility: confirmedBy(fact, signerName),
    conclusion: '这一笔当前有效，可以作为结论依据；它绑了记录时，记录现在算不算数看 record.inUserWords。',
  }
}

function confirmedBy(fact: SignedFact, name: string | null | undefined): string {
  return joinParts(fact.actorKind === 'rule' ? CONFIRMED_BY_RULE : '已确认', nameOrUnsigned(name))
}
