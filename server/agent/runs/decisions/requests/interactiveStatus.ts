import { messageOf } from '../../../../base/errors.ts'
import type { Log } from '../../../../base/log.ts'
import type { StandardRunEvent } from '../../request/events/runEvent.ts'
import type { EmitCompatibilityEvent } from '../../request/events/wireMessages.ts'
import type { RunState } from '../../types.ts'

/** Tells the page of a run something; a page that can't be reached changes no decision. */
export type TellPage = (run: RunState, event: StandardRunEvent) => void

export const createTellPage =
  (log: Log, emitCompatibilityEvent: EmitCompatibilityEvent): TellPage =>
  (run, event) => {
    try {
      emitCompatibilityEvent(run.sink, event, run.meta)
    } catch (error) {
      log.warn('[Decision] the page could not be told:', messageOf(error))
    }
  }

/** Shows in the page's status line what the run waits for, or why it doesn't wait. */
export type EmitInteractiveStatus = (run: RunState, message: string) => void

export const createEmitInteractiveStatus =
  (tellPage: TellPage): EmitInteractiveStatus =>
  (run, message) =>
    tellPage(run, {
      type: 'status',
      providerConversationRef: run.latestProviderConversationRef,
      data: {
        message,
        can_interrupt: true,
        waiting_for_user: (run.progressRuntime?.decisions.count() ?? 0) > 0,
      },
    })
