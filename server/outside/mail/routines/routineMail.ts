/*
 * Turns the result of a run into a mail in the outbox and decides whether it stops there or leaves
 * at once. Recipients, policy, attachments and the hold reason are settled before the row is
 * written; only then are earlier waiting mails of the same routine expired, and a mail without a
 * reason to wait is handed to sendHeldMail. The caller gets a summary in every case, since
 * failures are turned into one as well.
 */
import { basename } from 'node:path'
import { holdHoursOf, type Routine, type RoutineOutput } from '../../../../contracts/routines/routine.ts'
import type { Progress } from '../../../agent/progress/index.ts'
import { listOf, textOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { routineFingerprint } from '../../../office/routines/definitions/confirmedRoutines.ts'
import { renderTemplate } from '../../../office/routines/execution/routineOutputs.ts'
import { isMarkedForReview } from '../../../office/routines/execution/runSummary.ts'
import type { MailSummary, RunStore } from '../../../office/routines/index.ts'
import type { Deliveries } from '../../../records/deliveries/index.ts'
import type { Mailbox } from '../../connectors/index.ts'
import { isRefusal } from '../errors.ts'
import type { HoldReason } from '../outbox/mailRow.ts'
import type { createOutbox } from '../outbox/outbox.ts'
import type { OutboxStore } from '../outbox/outboxStore.ts'
import { summaryOf } from '../outbox/tellRun.ts'
import type { OwnMailbox } from '../ownMailbox.ts'
import type { SendHeldMail } from '../sending/sendHeldMail.ts'
import { hasBlockedRecipient, readMailPolicy } from '../writing/mailPolicy.ts'
import { parseRecipients } from '../writing/recipients.ts'
import type { WantedAttachment, WriteMail } from '../writing/writeMail.ts'
import type { ResolveTrialRuns } from './trialRuns.ts'

export interface RoutineMailNeeds {
  deliveries: Pick<Deliveries, 'latestRefPerDelivery' | 'listRunDeliveryRefs'>
  progress: Pick<Progress, 'awaitRunDeliveryFinalization'>
}

interface Parts {
  store: OutboxStore
  ownMailbox: Pick<OwnMailbox, 'ownerId' | 'requireMailbox'>
  writeMail: WriteMail
  sendHeldMail: SendHeldMail
  resolveTrialRuns: ResolveTrialRuns
  expire: ReturnType<typeof createOutbox>['expire']
  now(): Date
}

/** The result of one run. */
interface RoutineResult {
  workspacePath: string
  projectName: string
  task: Routine
  runId: string
  runStore: Pick<RunStore, 'getRun'>
  resultContent: string
  finalText: string
  outputConfig: RoutineOutput
  outputFilePath: string | null
}

export const DEFAULT_HOLD_DEADLINE_HOURS = 48
const HOUR_MS = 3_600_000

/**
 * Mails the result of a routine to the recipients that its definition names. The first ones wait for a person, and so
 * does everything that somebody should look at first.
 */
export function createDeliverRoutineMail(
  { log, paths }: Pick<Environment, 'log' | 'paths'>,
  needs: RoutineMailNeeds,
  parts: Parts,
) {
  const { store, ownMailbox, now } = parts

  async function deliver(result: RoutineResult): Promise<MailSummary> {
    const { workspacePath, projectName: workspaceId, task, runId, outputConfig } = result
    // A second call for the same run answers with the mail that is already there, instead of
    // writing another.
    const known = store.findRoutineMail(runId)
    if (known) return summaryOf(known)
    const mailbox = await ownMailbox.requireMailbox()
    const ownerId = ownMailbox.ownerId()!
    const conversationId = result.runStore.getRun(runId)?.conversation_id ?? null
    // Each field may hold one address or a list: [given].flat() makes a list of both, and empty
    // entries drop out.
    const [to, cc] = [outputConfig.to, outputConfig.cc].map((given) => listOf([given].flat()).filter(Boolean))
    const recipients = await parseRecipients({ to, cc })
    // The same value goes into the trial count and onto the row, so that this mail can be matched
    // to its definition later.
    const definition = routineFingerprint(task, paths.getAppHomeDir())
    const isBlocked = hasBlockedRecipient(readMailPolicy(mailbox.config.mailPolicy), recipients)
    const { attachments, missing } = outputConfig.attachments
      ? await findAttachments(result)
      : { attachments: [], missing: [] }
    // Blocked wins over every reason to hold: such a row gets an error code instead and is never
    // handed to sendHeldMail here.
    const reason = isBlocked ? null : holdReasonOf(result, mailbox, ownerId, definition)
    // With 48 hours the deadline lies 48 × 3,600,000 = 172,800,000 ms after now().
    const deadline = now().getTime() + holdHoursOf(outputConfig, DEFAULT_HOLD_DEADLINE_HOURS) * HOUR_MS

    // Even a mail that may go by itself is written as 'held' first, since sendHeldMail claims only
    // rows that are held or failed.
    const row = await parts.writeMail(
      {
        source: 'routine',
        ownerId,
        mailbox,
        recipients,
        subject: renderTemplate(textOf(outputConfig.subject) || task.name, result),
        body: result.finalText,
        attachments,
        missing,
        origin: { workspaceId, workspacePath, conversationId, runId, routineId: task.id },
      },
      {
        state: isBlocked ? 'blocked' : 'held',
        hold_reason: reason,
        error_code: isBlocked ? 'recipient_blocked' : null,
        definition,
        deadline_at: new Date(deadline).toISOString(),
      },
    )
    // Not before: where this one can't be written, an earlier result is the only one that can still go out.
    for (const earlier of store.listWaiting(workspacePath, task.id)) {
      // The new row may be among those waiting, and must not expire itself.
      if (earlier.id !== row.id) parts.expire(earlier)
    }
    // What is held may be sent from now on, and its run has to end before: nothing waits between here and there.
    if (isBlocked || reason) return summaryOf(row)
    try {
      return summaryOf(await parts.sendHeldMail(row.id, 'routine'))
    } catch (error) {
      // While the row is still held, sendHeldMail turns a refusal into a failed row and returns
      // it. One that arrives here found the row moved on, for example to 'blocked' by a policy
      // that changed meanwhile, so the row is read afresh.
      if (isRefusal(error)) return summaryOf(store.get(row.id)!)
      throw error
    }
  }

  /** Null when it may go by itself. */
  function holdReasonOf(
    { workspacePath, resultContent, finalText, task, outputConfig }: RoutineResult,
    mailbox: Mailbox,
    ownerId: number,
    definition: string,
  ): HoldReason | null {
    // Text of nothing but whitespace counts as empty, too.
    if (!finalText.trim()) return 'empty_result'
    if (isMarkedForReview(resultContent)) return 'needs_review'
    const reason = store.whyNobodyMaySend(ownerId, readMailPolicy(mailbox.config.mailPolicy))
    if (reason) return reason
    // Where 3 trials are asked for, counts of 0, 1 and 2 still hold the mail and 3 lets it go;
    // where 0 are asked for, the first one passes.
    const trials = store.countTrials(ownerId, definition, workspacePath)
    return trials >= parts.resolveTrialRuns(task, outputConfig) ? null : 'trial'
  }

  async function findAttachments(result: RoutineResult) {
    const { projectName, runId, outputFilePath } = result
    // Deliveries may still be being registered when the run hands over its result, so the list is
    // read only after this wait. A timeout doesn't stop the mail; it is noted in missing below.
    const wait = await needs.progress.awaitRunDeliveryFinalization(runId)
    // The latest reference is picked before withdrawn ones are dropped. The other way round, an
    // earlier revision of a withdrawn delivery would be attached.
    const delivered = needs.deliveries
      .latestRefPerDelivery(needs.deliveries.listRunDeliveryRefs(projectName, runId))
      .filter(({ kind }) => kind !== 'withdraw')
    // The path names an exact revision, such as delivery:abc@2, and the name falls back to the
    // path where there is no title.
    const attachments: WantedAttachment[] = delivered.map(({ deliveryId, revision, title, path }) => ({
      path: `delivery:${deliveryId}@${revision}`,
      name: title ?? path,
    }))
    if (outputFilePath) attachments.unshift({ path: outputFilePath, name: basename(outputFilePath) })
    const missing = wait === 'timeout' ? ['本次成果的登记超时，可能还有文件没有列入'] : []
    return { attachments, missing }
  }

  // Doesn't reject on a failed delivery: without a connected mailbox, for instance, the refusal
  // from requireMailbox becomes { blocked: 1, holdReason: 'mailbox_not_connected' }, and no row
  // has been written by then.
  return async (result: RoutineResult): Promise<MailSummary> => {
    try {
      return await deliver(result)
    } catch (error) {
      // The run has done its work, and its result stays in the session.
      if (isRefusal(error)) return { blocked: 1, holdReason: error.code }
      log.error('[Mail] The result of a run could not be mailed:', result.runId, error)
      return { failed: 1, holdReason: 'send_failed' }
    }
  }
}
