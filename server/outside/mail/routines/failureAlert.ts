/*
 * Mails the owner about a failed run and leaves a trace of the attempt with that run. The binding
 * of the owner's mailbox comes first, because its address is the only recipient; without a usable
 * one an event is appended and nothing is sent. Otherwise sendMessage takes the text, and its
 * result is kept as an artifact and then as an event.
 */
import type { Routine } from '../../../../contracts/routines/routine.ts'
import type { RunStore } from '../../../office/routines/index.ts'
import type { OwnMailbox } from '../ownMailbox.ts'
import type { SendMessage } from '../sending/sendMessage.ts'

interface FailedRun {
  workspaceId: string
  runId: string
  /** Null for one that was deleted meanwhile. */
  task: Routine | null
  errorMessage: string
  runStore: Pick<RunStore, 'addArtifact' | 'appendEvent'>
}

const NOT_BOUND = 'failure-alert-skipped:mailbox-not-bound'

/** Tells the owner by mail that a routine has failed; nobody else, whatever the routine says. */
export function createSendRoutineFailureAlert(parts: {
  ownMailbox: Pick<OwnMailbox, 'loadMailReadyForSuggestions' | 'resolveMailBinding'>
  sendMessage: SendMessage
}) {
  return async ({ workspaceId, runId, task, errorMessage, runStore }: FailedRun) => {
    const binding = await parts.ownMailbox.resolveMailBinding()
    // A binding alone is not enough: one whose status is 'error', or that has no secret, still has
    // an address but can't send.
    if (!binding || !(await parts.ownMailbox.loadMailReadyForSuggestions())) {
      runStore.appendEvent(runId, 'alert', NOT_BOUND)
      return { sent: false, reason: 'not_bound' }
    }
    const { address } = binding
    // For a deleted routine this is undefined, so the body says 'unknown' and the subject falls
    // back to the run id.
    const name = task?.name || task?.id
    const body = [
      `工作空间: ${workspaceId}`,
      `任务: ${name || 'unknown'}`,
      `运行: ${runId}`,
      `错误: ${errorMessage || 'unknown'}`,
      `时间: ${new Date().toISOString()}`,
    ].join('\n')
    const origin = { runId, routineId: task?.id ?? null }
    const result = await parts.sendMessage(
      { to: [address], subject: `任务失败告警: ${name || runId}`, body, origin },
      { source: 'self_notice', approvalSource: 'system' },
    )
    // Not every result carries an outbox id; null keeps the artifact's shape the same either way.
    const outboxId = 'outboxId' in result ? result.outboxId : null
    const content = JSON.stringify({ recipient: address, outboxId, sent: result.ok })
    runStore.addArtifact(runId, 'alert', null, content)
    runStore.appendEvent(runId, 'alert', result.ok ? 'failure-email-sent' : 'failure-email-failed')
    return { sent: result.ok, outboxId }
  }
}
