import { messageOf } from '../../../../base/errors.ts'
import type { Log } from '../../../../base/log.ts'
import { withTimeout } from '../../../../base/withTimeout.ts'
import type { FailedTurn } from '../../../../workspaces/sessions/index.ts'
import { getSdkRunCost } from '../../request/events/getSdkRunCost.ts'
import type { OpenRun } from '../openRun.ts'
import type { RunReports } from '../reports/runReports.ts'
import { codeForPage, type RunEnd } from './outcome.ts'

export interface TellEndNeeds {
  sessions: {
    upsertSessionFailedTurn(
      projectName: string,
      sessionId: string,
      turn: FailedTurn,
      userId: string,
    ): Promise<boolean>
  }
}

/** Tells the page how a run has ended, in one way only. */
export type TellEnd = (run: OpenRun, end: RunEnd) => void

/** Keeps a failure with the conversation, so that the history shows what the user had said, and why there is no answer. Never fails. */
export type KeepFailedTurn = (run: OpenRun, end: RunEnd) => Promise<void>

/** Keeps a turn that is missing in the agent's transcript. Never fails. */
export type KeepTurn = (run: OpenRun, turn: FailedTurn) => Promise<void>

/** The answer doesn't wait for a disk that hangs. */
const KEEP_LIMIT_MS = 2000

export function createKeepFailedTurn(keepTurn: KeepTurn): KeepFailedTurn {
  return async (run, { text: error }) => {
    const { runId, request, startedAt } = run
    if (error === null) return
    const times = { startedAt: isoOf(startedAt), completedAt: isoOf(Date.now()) }
    await keepTurn(run, { runId, userMessage: request.userMessage, error, ...times })
  }
}

export function createKeepTurn(log: Log, needs: TellEndNeeds): KeepTurn {
  return async (run, turn) => {
    const { projectName, userId } = run
    if (!projectName) return
    const sessionId = run.latestProviderConversationRef ?? run.conversationId
    const kept = Promise.try(() =>
      needs.sessions.upsertSessionFailedTurn(projectName, sessionId, turn, userId),
    )
    await withTimeout(kept, KEEP_LIMIT_MS).catch((cause) =>
      log.warn('[AgentDiag] A failed turn was not kept:', messageOf(cause)),
    )
  }
}

export function createTellEnd(reports: RunReports): TellEnd {
  return (run, { status, error, text, isShown, upstreamError }) => {
    const { finalResult, latestProviderConversationRef: providerConversationRef } = run
    reports.dropLiveStatus(run)
    if (status === 'aborted') {
      return reports.safeEmitCompatibilityEvent(run, { type: 'run.aborted', providerConversationRef })
    }
    if (text !== null && !isShown) {
      const code = codeForPage(error)
      reports.safeEmitCompatibilityEvent(run, {
        ...{ type: 'error', providerConversationRef, error: text },
        ...(code && { code }),
      })
    }
    reports.safeEmitCompatibilityEvent(run, {
      type: 'run.completed',
      providerConversationRef,
      exitCode: status === 'completed' ? 0 : 1,
      isNewSession: run.marks.sessionCreatedSent,
      timedOut: status === 'timed_out',
      ...{ resultSubtype: finalResult?.subtype ?? null, upstreamError },
      durationMs: Date.now() - run.startedAt,
      totalCostUsd: getSdkRunCost(finalResult),
      numTurns: finalResult?.num_turns ?? null,
      usage: finalResult?.usage ?? null,
    })
  }
}

export const isoOf = (time: number) => new Date(time).toISOString()
