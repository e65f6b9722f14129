/*
 * Gives the assistant its tools for a job taken over from a conversation: reading what the user
 * asked for, claiming the session's work, listing materials, drafting a handoff and revising.
 * Calls need a takeover run that belongs to the current request and is not revoked. Reading goes
 * straight to the service, while tools that change something go through `commit`, which passes on
 * the result together with the effect it had. That effect is how the takeover learns what was
 * done.
 */
import { z } from 'zod'
import { WorkError } from '../../../../../contracts/work/workError.ts'
import {
  claimSessionWorkInputSchema,
  draftHandoffInputSchema,
  reviseWorkInputSchema,
} from '../../../../../contracts/work/workInputs.ts'
import type { Log } from '../../../../base/log.ts'
import type {
  HandoffService,
  ReadRoomRequests,
  TakeoverService,
  WorkContext,
  WorkService,
} from '../../../../office/work/index.ts'
import type { TakeoverEffect } from '../../../rooms/index.ts'
import type { MakeTools, RunCapabilities, TakeoverRun } from '../../../runs/index.ts'
import { REVISE_DESCRIPTION } from './workServer.ts'
import { declareWorkTools } from './workTools.ts'

export interface TakeoverServerNeeds {
  runs: Pick<RunCapabilities, 'getTakeoverRun'>
  work: {
    continuousWorkService: Pick<WorkService, 'claimSessionWork' | 'reviseWork'> &
      Pick<HandoffService, 'draftHandoff' | 'listSessionMaterials'>
    takeovers: Pick<TakeoverService, 'commit'>
    readRoomRequests: ReadRoomRequests
    takeoverServiceContext(run: TakeoverRun): WorkContext
  }
}

const SERVER = 'mivo-takeover'

/**
 * Unknown keys are refused, and a limit outside 1 to 30 too.
 */
const roomRequests = z.strictObject({
  limit: z.int().min(1).max(30).optional().describe('最多看最近几句，默认 30'),
})

/** What the assistant does with a job that it has taken over from a conversation. */
export function createTakeoverServer(log: Log, needs: TakeoverServerNeeds): MakeTools {
  return ({ turnRef }) => {
    const { work } = needs

    /** Of the turn that runs now: its user may have said something new. */
    function requireRun(): TakeoverRun {
      const run = turnRef.request && needs.runs.getTakeoverRun(turnRef.request)
      // A run may still be found although it is revoked, so both are checked.
      if (run && !run.revoked) return run
      throw new WorkError('WORK_PERMISSION_REQUIRED', '这次运行不是正在进行的接活，不能用这些工具')
    }

    /** Takes effect once the user can't take the job back any more. */
    async function commit<Result extends object>(
      act: (ctx: WorkContext) => Promise<Result>,
      effectOf: (result: Result) => TakeoverEffect | null,
    ): Promise<Result> {
      // Checked first, so a call without a valid takeover never reaches `commit`.
      const run = requireRun()
      return work.takeovers.commit(run.takeoverId, async () => {
        // Runs when the takeover service calls it, not before. If it throws, no effect is
        // returned.
        const result = await act(work.takeoverServiceContext(run))
        // The effect is read from the result, as only that tells whether something has changed;
        // null means that nothing counts as done.
        return { result, effect: effectOf(result) }
      })
    }

    const service = () => work.continuousWorkService
    return declareWorkTools(log, SERVER, [
      {
        name: 'read_room_requests',
        description:
          '读取用户在被接手的会话里说过的话，以及在旁边对 Oza 说过的话，从早到晚。只有用户本人的话；约定只能以它们为依据。',
        input: roomRequests,
        isReadOnly: true,
        // Reads without `commit`, but still needs the run, whose scope decides which conversation
        // is read.
        call: ({ limit }) => work.readRoomRequests(requireRun().scope, { limit }),
      },
      {
        name: 'claim_session_work',
        description:
          '把这个会话里正在做的事变成由 Oza 跟进的工作。contract 写完整的约定，basisQuotes 逐字引用用户的原话作依据。平台会核对原话；等这一轮结束后才接手。一次接活只提交一次。',
        input: claimSessionWorkInputSchema,
        // A session whose work is 'already_bound' yields no effect, since this call has claimed
        // nothing; otherwise the work id is the reference.
        call: (input) =>
          commit(
            (ctx) => service().claimSessionWork(ctx, input),
            (result) =>
              refOf(result, 'status') === 'already_bound'
                ? null
                : { type: 'claim', ref: refOf(result, 'workId') },
          ),
      },
      {
        name: 'list_session_materials',
        description:
          '列出这个会话里可以随工作交给别的空间的文件：会话发布过的单个文件成果，和用户在触发这次接活的话里 @ 到的文件。每份有一个 ref，draft_handoff 只认它。',
        isReadOnly: true,
        // Being async turns a throw from `requireRun` into a rejected promise.
        call: async () => service().listSessionMaterials(work.takeoverServiceContext(requireRun())),
      },
      {
        name: 'draft_handoff',
        description:
          '起草把这里的一部分工作交给别的空间。先用 list_work_targets 得到 routingId 和依据。它只发出一张确认卡，用户点了“交给它”才会交出。',
        input: draftHandoffInputSchema,
        // The effect is the draft, not the handoff: the work moves once the user confirms the
        // card.
        call: (input) =>
          commit(
            (ctx) => service().draftHandoff(ctx, input),
            (result) => ({ type: 'handoff_draft', ref: refOf(result, 'draftId') }),
          ),
      },
      {
        name: 'revise_work',
        description: `只能改这个会话里在跟的、或刚交付的工作。${REVISE_DESCRIPTION}`,
        input: reviseWorkInputSchema,
        // 'wk_1' at revision 2 gives 'wk_1:2'; a missing part is dropped together with its colon.
        // An 'unchanged' result has no effect, though the assistant still gets it as its answer.
        call: (input) =>
          commit(
            (ctx) => service().reviseWork(ctx, input),
            (result) =>
              refOf(result, 'status') === 'unchanged'
                ? null
                : {
                    type: 'revision',
                    ref: [refOf(result, 'workId'), refOf(result, 'revision')].filter(Boolean).join(':'),
                  },
          ),
      },
    ])
  }
}

/**
 * Reads a field that the result type may not have. Missing and null give null; other values become
 * text, so 2 gives '2' and 0 gives '0'.
 */
function refOf(result: object, field: string): string | null {
  const value = (result as Record<string, unknown>)[field]
  return value === undefined || value === null ? null : String(value)
}
