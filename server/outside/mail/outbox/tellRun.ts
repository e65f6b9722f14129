import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { MailSummary, Routines } from '../../../office/routines/index.ts'
import type { MailRow } from './mailRow.ts'

export interface TellRunNeeds {
  routines: Pick<Routines, 'recordMailDelivery'>
}

/** Lets the run of a routine know what has become of its mail, as long as the run is still known. */
export type TellRun = (row: MailRow) => void

export function createTellRun({ log }: Pick<Environment, 'log'>, needs: TellRunNeeds): TellRun {
  return (row) => {
    const { source, state, run_id: runId, workspace_path: workspacePath } = row
    if (source !== 'routine' || state === 'sending' || !runId || !workspacePath) return
    try {
      needs.routines.recordMailDelivery({ workspacePath, runId, mail: summaryOf(row) })
    } catch (error) {
      log.warn('[Mail] A run does not know what became of its mail:', runId, messageOf(error))
    }
  }
}

/** What a run counts of its mail. One that was thrown away has reached nobody, and nobody waits for it. */
export function summaryOf({
  id,
  state,
  hold_reason: holdReason,
  error_code: errorCode,
}: MailRow): MailSummary {
  const outboxIds = [id]
  switch (state) {
    case 'sent':
      return { sent: 1, outboxIds }
    case 'held':
    case 'sending':
      return { held: 1, holdReason, outboxIds }
    case 'blocked':
      return { blocked: 1, holdReason: errorCode, outboxIds }
    case 'failed':
      return { failed: 1, holdReason: errorCode, outboxIds }
    default:
      return { holdReason: state, outboxIds }
  }
}
