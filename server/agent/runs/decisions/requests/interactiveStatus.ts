import type { TellPage } from '../../request/runEvents.ts'
import type { RunState } from '../../types.ts'

/** Shows in the page's status line what the run waits for, or why it doesn't wait. */
export type EmitInteractiveStatus = (run: RunState, message: string) => void

export const createEmitInteractiveStatus =
  (tellPage: TellPage): EmitInteractiveStatus =>
  (run, message) =>
    tellPage(run, {
      type: 'status',
      providerConversationRef: run.sessionId,
      data: {
        message,
        can_interrupt: true,
        waiting_for_user: (run.progressRuntime?.decisions.count() ?? 0) > 0,
      },
    })
