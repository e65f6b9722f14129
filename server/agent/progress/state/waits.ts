/*
 * Applies the events about waits to the state of a conversation, changing it in place. Each owned
 * wait is kept twice under one id: as an entry in the list while it is open, and as a decision
 * that outlives it and records the answer.
 */
import { DECISION_TIMEOUT_MAX } from '../../../../contracts/decisions/decisionTimeouts.ts'
import type { ProgressEvent, ProgressEventData } from './progressEvent.ts'
import { entryOf, type ProgressState } from './progressState.ts'

export function beginWait(state: ProgressState, { runId, at, data }: ProgressEvent<'wait.begin'>): void {
  const hasEnded = state.runId === runId && state.endedAt !== null
  // A late event must not reopen a turn that has ended, and a repeated id must not wipe the answer
  // already recorded.
  if (hasEnded || entryOf(state.decisions, data.id)) return
  // An owned wait brings its own start, from which its deadline is reckoned.
  const since = data.owner ? data.since : at
  state.waits.push({ id: data.id, line: data.line, since, owned: !!data.owner })
  if (!data.owner) return
  const nothingYet = { aliases: [], inactiveAliases: {}, resolution: null, resolvedAt: null }
  state.decisions[data.id] = { ...data, ...nothingYet }
}

export function endWait(
  state: ProgressState,
  at: number,
  { id, ...result }: ProgressEventData['wait.end'],
): void {
  state.waits = state.waits.filter((wait) => wait.id !== id)
  const decision = entryOf(state.decisions, id)
  // The first result stands; a second end for the same id changes nothing.
  if (decision && !decision.resolution) Object.assign(decision, result, { resolvedAt: at })
}

export function addAlias(state: ProgressState, { id, toolUseId }: ProgressEventData['wait.alias.add']): void {
  const decision = entryOf(state.decisions, id)
  if (!decision || decision.aliases.includes(toolUseId)) return
  decision.aliases.push(toolUseId)
  // A tool call is either an active alias or an inactive one, never both.
  delete decision.inactiveAliases[toolUseId]
}

export function removeAlias(state: ProgressState, event: ProgressEvent<'wait.alias.remove'>): void {
  const { id, toolUseId } = event.data
  const decision = entryOf(state.decisions, id)
  if (!decision?.aliases.includes(toolUseId)) return
  decision.aliases = decision.aliases.filter((alias) => alias !== toolUseId)
  decision.inactiveAliases[toolUseId] = event.at
}

/** Takes a new deadline only when it can't cut the answer short nor keep the turn waiting for ever. */
export function moveDeadline(state: ProgressState, event: ProgressEvent<'wait.deadline'>): void {
  const { id, deadlineAt, clock } = event.data
  const decision = entryOf(state.decisions, id)
  if (!decision || decision.resolution || decision.owner.runId !== event.runId) return
  const { since, timeoutPolicy } = decision
  // With a start of 1000 and a policy of 60000 ms, a running clock accepts no deadline before
  // 61000, a held one any from 1000 on. The upper limit is the same for both.
  const earliest = clock === 'running' ? since + timeoutPolicy.ms : since
  const isAllowed = clock === 'running' || clock === 'held'
  if (!isAllowed || deadlineAt < earliest || deadlineAt > since + DECISION_TIMEOUT_MAX) return
  decision.deadlineAt = deadlineAt
  decision.clock = clock
}
