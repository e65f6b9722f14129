/*
 * Turns progress events into nudges for the companion, keyed by conversation id plus run id or
 * decision id. Events outside the two lists cause none.
 */
import type { ProgressEvent, ProgressEventData, ProgressEventType } from '../state/progressEvent.ts'

export interface TouchpointNeeds {
  companion: {
    /** Tells that an item may have changed. Never fails and never waits. */
    nudgeTouchpoints(kind: 'turn' | 'decision', key: string): void
  }
}

const TURN_EVENTS: readonly ProgressEventType[] = ['run.start', 'run.end', 'run.promise']
const DECISION_EVENTS: readonly ProgressEventType[] = ['wait.begin', 'wait.end', 'wait.deadline']

export const createNudgeProgressTouchpoints =
  (needs: TouchpointNeeds) =>
  (id: string, { type, runId, data }: ProgressEvent): void => {
    const nudgeDecision = (decision: { id: string }) =>
      needs.companion.nudgeTouchpoints('decision', `${id}:${decision.id}`)
    if (TURN_EVENTS.includes(type)) needs.companion.nudgeTouchpoints('turn', `${id}:${runId}`)
    if (DECISION_EVENTS.includes(type)) nudgeDecision(data as ProgressEventData['wait.end'])
    // Closing a turn settles its open decisions inside run.end, without a wait.end for each, so
    // after the turn's nudge they get theirs here.
    if (type === 'run.end') {
      for (const decision of (data as ProgressEventData['run.end']).settled ?? []) nudgeDecision(decision)
    }
  }
