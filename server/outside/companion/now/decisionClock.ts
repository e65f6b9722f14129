import type { Progress } from '../../../agent/progress/index.ts'
import { recordOf, stringOf } from '../../../base/data/jsonValues.ts'

type Clock = Pick<Progress, 'holdDecisionClock' | 'startDecisionClock'>
type ClockResult = ReturnType<Clock['holdDecisionClock']> | { ok: false; reason: 'no_ref' }

/** A decision doesn't run out while its user hasn't heard of it. Each takes the `sourceRef` of the decision's item. */
export interface ItemClock {
  /** Its user is away. */
  hold(sourceRef: unknown): ClockResult
  /** The notice has reached them. */
  start(sourceRef: unknown): ClockResult
  /** It hasn't after all. */
  revert(sourceRef: unknown): ClockResult
}

export function createDecisionClock(
  { holdDecisionClock, startDecisionClock }: Clock,
  now: () => number,
): ItemClock {
  function move(
    sourceRef: unknown,
    call: (decision: { conversationId: string; decisionId: string }) => ClockResult,
  ): ClockResult {
    const { conversationId, decisionId } = recordOf(sourceRef)
    const decision = { conversationId: stringOf(conversationId), decisionId: stringOf(decisionId) }
    return decision.conversationId && decision.decisionId ? call(decision) : { ok: false, reason: 'no_ref' }
  }

  return {
    hold: (sourceRef) => move(sourceRef, holdDecisionClock),
    start: (sourceRef) =>
      move(sourceRef, (decision) => startDecisionClock({ ...decision, reachedAt: now() })),
    revert: (sourceRef) => move(sourceRef, (decision) => holdDecisionClock({ ...decision, revert: true })),
  }
}
