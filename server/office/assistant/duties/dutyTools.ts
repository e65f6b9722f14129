/*
 * Gives the assistant its four actions on a duty's work. In a proactive run, the run itself names
 * the work: inspecting marks the attempt's row, and deciding reads that mark, so the look has to
 * come before the decision. In a talk with the user, the session leads to the work instead, and
 * agreements or works carry out the change. Each action first finds its work and fails without
 * one.
 */
import { AppError } from '../../../base/errors.ts'
import type { Identity } from '../../../host/identity/index.ts'
import type { Agreements } from './agreements.ts'
import { type ContactDecision, checkContactDecision } from './contactDecision.ts'
import { type DutyWork, wakesAssistant } from './duty.ts'
import type { DutyConversations } from './dutyConversations.ts'
import type { DutyRun } from './dutyRuns.ts'
import type { DutyTable } from './dutyTable.ts'
import type { ProactiveDatabase } from './proactiveDatabase.ts'
import type { Works } from './works.ts'

/** What the assistant can do about its duties: look and decide in a run of its own, settle things in a talk with the user. */
export interface DutyTools {
  inspectDutyWork(run: DutyRun): Promise<object>
  decideDutyContact(run: DutyRun, decision: ContactDecision): { decision: ContactDecision }
  agreeDutyFollowup(sessionId: string | null, input: unknown): ReturnType<Agreements['agreeFollowup']>
  closeDutyFollowup(sessionId: string | null): ReturnType<Works['closeWorkFollowup']>
}

export function createDutyTools(
  identity: Pick<Identity, 'assertCurrentEpoch'>,
  parts: {
    agreements: Agreements
    conversations: DutyConversations
    database: ProactiveDatabase
    duties: DutyTable
    works: Works
  },
): DutyTools {
  const { agreements, conversations, duties, works } = parts
  const { prepare } = parts.database

  // Checked anew at each call, because the work, its duty or the signed-in person may have changed
  // while the model was thinking.
  function requireWork(run: DutyRun) {
    identity.assertCurrentEpoch(run.localEpoch)
    const work = works.getWork(run.workKey)
    const duty = work && duties.getDuty(work.dutyId)
    if (!duty || !wakesAssistant(duty)) throw new AppError('DUTY_WORK_GONE', '这件事已经不用跟进了')
    return { work, duty }
  }

  // Gives the canonical id and not the one handed in, so that an older id of the same conversation
  // leads to the same place.
  function requireTalk(sessionId: string | null): { work: DutyWork; conversationId: string } {
    const work = works.workForConversation(sessionId)
    const known = work && conversations.sessionVisibility(sessionId!)
    if (known) return { work, conversationId: known.canonicalId }
    throw new AppError('NO_DUTY_WORK', '这个会话里没有 Oza 主动跟进的事', { statusCode: 404 })
  }

  return {
    async inspectDutyWork(run) {
      const { work, duty } = requireWork(run)
      const found = await duty.inspect(work)
      // Only after the inspection has succeeded: one that throws leaves the mark as it was.
      prepare('UPDATE mivo_attempts SET inspected = 1 WHERE runId = ?').run(run.runId)
      return found
    },

    decideDutyContact(run, decision) {
      const { work, duty } = requireWork(run)
      const { inspected } = prepare<{ inspected: number }>(
        'SELECT inspected FROM mivo_attempts WHERE runId = ?',
      ).get(run.runId)!
      try {
        checkContactDecision({
          decision,
          inspected: inspected === 1,
          mustReason: duty.mustReason(work),
          hasAgreement: agreements.hasAgreement(work.workKey),
          rejection: duty.mustRejection,
        })
      } catch (error) {
        // Counts the refusal for the metrics, then throws it on all the same, so the caller hears
        // that the decision wasn't accepted.
        if ((error as AppError).code === 'MUST_NOTIFY_SILENT_REJECTED') {
          prepare('UPDATE mivo_attempts SET silentRejected = silentRejected + 1 WHERE runId = ?').run(
            run.runId,
          )
        }
        throw error
      }
      // Reached only by a decision that passed the check. A later accepted one replaces it, and
      // the run reads whichever stands at its end.
      prepare('UPDATE mivo_attempts SET decision = ? WHERE runId = ?').run(decision, run.runId)
      return { decision }
    },

    agreeDutyFollowup: (sessionId, input) => agreements.agreeFollowup(requireTalk(sessionId).work, input),

    closeDutyFollowup(sessionId) {
      const { work, conversationId } = requireTalk(sessionId)
      return works.closeWorkFollowup(work, conversationId)
    },
  }
}
