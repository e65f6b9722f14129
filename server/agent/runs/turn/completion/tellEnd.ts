import { withTimeout } from '../../../../base/async/withTimeout.ts'
import { messageOf } from '../../../../base/errors.ts'
import type { Log } from '../../../../base/log.ts'
import type { FailedTurn, Sessions } from '../../../../workspaces/sessions/index.ts'
import { getSdkRunCost } from '../../request/runEvents.ts'
import type { OpenRun } from '../openRun.ts'
import type { RunReports } from '../runReports.ts'
import { codeForPage, type RunEnd } from './outcome.ts'

export interface TellEndNeeds {
  sessions: Pick<Sessions, 'upsertSessionFailedTurn'>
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
    const { projectName, userId, request } = run
    // Without a folder there is no such workspace: it was deleted, or is another user's.
    if (!projectName || !(request.cwd || request.projectPath)) return
    const sessionId = run.sessionId ?? run.conversationId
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
    const { finalResult, sessionId: providerConversationRef } = run
    reports.dropLiveStatus(run)
    if (status === 'aborted') {
      return reports.tellPage(run, { type: 'run.aborted', providerConversationRef })
    }
    if (text !== null && !isShown) {
      const code = codeForPage(error)
      reports.tellPage(run, {
        type: 'error',
        providerConversationRef,
        error: text,
        ...(code && { code }),
      })
    }
    reports.tellPage(run, {
      type: 'run.completed',
      providerConversationRef,
      exitCode: status === 'completed' ? 0 : 1,
      isNewSession: run.marks.sessionCreatedSent,
      timedOut: status === 'timed_out',
      resultSubtype: finalResult?.subtype ?? null,
      upstreamError,
      unansweredCalls: run.built?.turnRef.runPermissionLedger?.unanswered,
      durationMs: Date.now() - run.startedAt,
      totalCostUsd: getSdkRunCost(finalResult),
      numTurns: finalResult?.num_turns ?? null,
      usage: finalResult?.usage ?? null,
    })
  }
}

export const isoOf = (time: number) => new Date(time).toISOString()

/**
 * Gives back what the user has added to a run and the agent, which has ended, will never answer. The page was told
 * that the words were taken, and the agent may have kept nothing of them. Never fails.
 */
export type ReturnWords = (run: OpenRun) => Promise<void>

const NOT_ANSWERED = '这句话没有得到处理，请重新发送。'

export function createReturnWords(keepTurn: KeepTurn, reports: RunReports): ReturnWords {
  return async (run) => {
    const { live, addedWords, sessionId } = run
    for (const uuid of live.runtime?.unansweredWords() ?? []) {
      const words = addedWords.get(uuid)
      if (!words) continue
      // Whoever sends them again means it.
      addedWords.delete(uuid)
      const times = { startedAt: isoOf(words.saidAt), completedAt: isoOf(Date.now()) }
      await keepTurn(run, { runId: uuid, userMessage: words.text, error: NOT_ANSWERED, ...times })
      reports.tellPage(run, {
        type: 'steer-session-result',
        sessionId,
        uuid,
        ok: false,
        reason: 'agent_ended',
        error: NOT_ANSWERED,
      })
    }
  }
}
