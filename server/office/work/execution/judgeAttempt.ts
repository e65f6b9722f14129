import {
  completedButMissingUnits,
  isResolvableGap,
  type Submission,
} from '../../../../contracts/work/submission.ts'
import type { DeliveryEntry } from '../store/records.ts'

/** How an attempt has ended, by what its executor has declared and what has really been delivered. */
export type Verdict =
  | { to: 'succeeded'; reason: null }
  | { to: 'incomplete'; reason: keyof typeof REASON_TEXT }
  /** Somebody can supply what is missing. */
  | { to: 'waiting_input'; reason: 'blocked' | 'partial' }

const REASON_TEXT = {
  outcome_missing: '员工没有提交完成声明，无法确认这件工作做完了没有',
  blocked: '员工报告受阻，没能形成结果',
  partial: '员工只完成了一部分',
  delivery_missing: '约定的报告没有作为正式成果提交',
  delivery_pending: '报告在收尾时限内还没有发布完成',
  delivery_failed: '报告提交失败',
  delivery_not_owned: '提交的成果不是这次执行产生的',
  permission_required: '执行中遇到需要你审批的操作，委托工作无法无人值守地完成；已完成的部分保留在下面',
} as const

const BY_STATE: Partial<Record<DeliveryEntry['state'], keyof typeof REASON_TEXT>> = {
  pending: 'delivery_pending',
  failed: 'delivery_failed',
  not_owned: 'delivery_not_owned',
}

/** In the user's words; also for a success, when something was left undone on the way. */
export function describeReason(
  reason: keyof typeof REASON_TEXT | null,
  /** Operations that nobody was there to allow. */
  refused: readonly string[],
): string | null {
  const undone = refused.length > 0 && `这些操作需要你批准，没有执行：${refused.join('；')}`
  return [reason && REASON_TEXT[reason], undone].filter(Boolean).join('。') || null
}

/** "Completed" with something missing is none. */
export const declaredOutcome = (submission: Submission): Submission['outcome'] =>
  completedButMissingUnits(submission).length > 0 ? 'partial' : submission.outcome

export function judgeAttempt(submission: Submission | null, deliveries: readonly DeliveryEntry[]): Verdict {
  const incomplete = (reason: keyof typeof REASON_TEXT): Verdict => ({ to: 'incomplete', reason })
  if (!submission) return incomplete('outcome_missing')
  const outcome = declaredOutcome(submission)
  if (outcome !== 'completed') {
    const { gaps = [] } = submission
    // Whoever supplied the rest would only be stopped by the approval again.
    if (gaps.some(({ kind }) => kind === 'approval_required')) return incomplete('permission_required')
    return gaps.some(isResolvableGap) ? { to: 'waiting_input', reason: outcome } : incomplete(outcome)
  }
  const required = deliveries.filter((delivery) => delivery.required)
  const isAnyPublished = deliveries.some(({ state }) => state === 'published')
  if (required.length === 0 && !isAnyPublished) return incomplete('delivery_missing')
  const lacking = required.find(({ state }) => state !== 'published')
  if (!lacking) return { to: 'succeeded', reason: null }
  return incomplete(BY_STATE[lacking.state] ?? 'delivery_missing')
}
