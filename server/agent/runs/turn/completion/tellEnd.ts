import { userWordsOf } from '../../../../../contracts/conversation/injectedPromptContext.ts'
import { withTimeout } from '../../../../base/async/withTimeout.ts'
import { codeOf, messageOf } from '../../../../base/errors.ts'
import type { Log } from '../../../../base/log.ts'
import type { FailedTurn, Sessions } from '../../../../workspaces/sessions/index.ts'
import { getSdkRunCost } from '../../request/runEvents.ts'
import { keptUnder, type OpenRun } from '../openRun.ts'
import type { RunReports } from '../runReports.ts'
import { isOfPerson } from '../unheardWords.ts'
import { codeForPage, type RunEnd } from './outcome.ts'

export interface TellEndNeeds {
  sessions: Pick<Sessions, 'isTurnStored' | 'upsertSessionFailedTurn'>
}

/** Tells the page how a run has ended, in one way only. */
export type TellEnd = (run: OpenRun, end: RunEnd) => void

/**
 * Keeps a failure with the conversation, so that the history shows what the user had said, and why there is no answer.
 * Of a turn that the user has stopped, their words are kept if the agent has not got them. Never fails.
 */
export type KeepFailedTurn = (run: OpenRun, end: RunEnd) => Promise<void>

/** Keeps a turn that is missing in the agent's transcript. Never fails. */
export type KeepTurn = (run: OpenRun, turn: FailedTurn) => Promise<void>

/** The answer doesn't wait for a disk that hangs. */
const KEEP_LIMIT_MS = 2000

export function createKeepFailedTurn(log: Log, needs: TellEndNeeds, keepTurn: KeepTurn): KeepFailedTurn {
  /** Whoever says something and stops at once is quicker than the agent program, which then never writes it down. */
  async function isHeard(run: OpenRun, turn: FailedTurn): Promise<boolean> {
    const { marks, protection, projectName, userId, handle } = run
    if (marks.firstRuntimeModelEventRecorded) return true
    if (!protection.runPromptDispatched || !projectName) return false
    const looked = needs.sessions.isTurnStored(projectName, keptUnder(run), turn, userId)
    const isStored = await withTimeout(looked, KEEP_LIMIT_MS).catch((cause) => {
      log.warn('[AgentDiag] Nobody knows whether the agent has got a message:', messageOf(cause))
      return false
    })
    if (isStored) await run.onPromptDelivered(handle.aliases)
    return isStored
  }

  return async (run, { status, text: error, error: cause }) => {
    const { runId, request, startedAt } = run
    const isStopped = status === 'aborted' && isOfPerson(run)
    if (error === null && !isStopped) return
    const times = { startedAt: isoOf(startedAt), completedAt: isoOf(Date.now()) }
    const turn: FailedTurn = { runId, userMessage: request.userMessage, ...times }
    // Whoever found no place was asked to say it again later.
    const isRefused = codeOf(cause) === 'LIVE_SESSION_BUSY'
    const mayBeMissed = isOfPerson(run) && !isRefused && userWordsOf(request.userMessage) !== ''
    const isUnheard = mayBeMissed && !(await isHeard(run, turn))
    if (isStopped && !isUnheard) return
    const end = isStopped ? { isStopped } : { error: error! }
    await keepTurn(run, { ...turn, ...end, ...(isUnheard && { isUnheard }) })
  }
}

export function createKeepTurn(log: Log, needs: TellEndNeeds): KeepTurn {
  return async (run, turn) => {
    const { projectName, userId, request } = run
    // Without a folder there is no such workspace: it was deleted, or is another user's.
    if (!projectName || !(request.cwd || request.projectPath)) return
    const sessionId = keptUnder(run)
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
      const turn = { runId: uuid, userMessage: words.text, error: NOT_ANSWERED, isUnheard: true }
      await keepTurn(run, { ...turn, ...times })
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
