/*
 * Builds the outgoing side of mail once per call and wires it together. The outbox store, the
 * frozen files, the owner's mailbox, the `tell` callback and the clock travel in one `parts`
 * object, so writing, sending and retrying all work on the same rows and the same time. Sending
 * needs the outbox, the outbox needs the retries, and the retries need sending again, which is why
 * the order of the constants matters. Departing owners, conversations and workspaces take their
 * unsent mails with them. After a start, `startMailOutbox` takes up what the last process has
 * left, and `finishReply` does so for the answer of a single run.
 */
import type { FastifyPluginAsync } from 'fastify'
import { atFirstUse } from '../../base/async/atFirstUse.ts'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import type { Sockets } from '../../host/socket/index.ts'
import type { MailSummary } from '../../office/routines/index.ts'
import { AUTH_ERROR_MESSAGES } from './authErrors.ts'
import type { BindingReceiptsNeeds } from './organisation/bindingReceipts.ts'
import type { createProvisionMailTemplate, MailTemplatesNeeds } from './organisation/mailTemplates.ts'
import { createFrozenFiles } from './outbox/frozenFiles.ts'
import { createOutbox } from './outbox/outbox.ts'
import { createOutboxRoutes, type OutboxRoutesNeeds } from './outbox/outboxRoutes.ts'
import { createOutboxStore, type OutboxStoreNeeds } from './outbox/outboxStore.ts'
import { createTellRun, summaryOf, type TellRunNeeds } from './outbox/tellRun.ts'
import { createOwnMailbox, type OwnMailbox, type OwnMailboxNeeds } from './ownMailbox.ts'
import { createSendRoutineFailureAlert } from './routines/failureAlert.ts'
import {
  createDeliverRoutineMail,
  DEFAULT_HOLD_DEADLINE_HOURS,
  type RoutineMailNeeds,
} from './routines/routineMail.ts'
import { createResolveTrialRuns, type ResolveTrialRuns, type TrialRunsNeeds } from './routines/trialRuns.ts'
import { createRememberFiles, type RememberFilesNeeds } from './sending/rememberFiles.ts'
import { createRetries } from './sending/retries.ts'
import { createSendHeldMail, type SendingNeeds } from './sending/sendHeldMail.ts'
import { createSendMessage, type SendMessage } from './sending/sendMessage.ts'
import { createWriteForRest } from './sending/writeForRest.ts'
import type { AttachmentNeeds } from './writing/attachments.ts'
import { createDrafts, type DraftsNeeds } from './writing/drafts.ts'
import { createWriteMail } from './writing/writeMail.ts'

export { createInbound, type Inbound } from './inbound/index.ts'

/**
 * The whole object goes to the makers below, and each declares for itself which part of it it
 * uses. Only `sockets` is added here, because `tell` broadcasts.
 */
export type MailNeeds = AttachmentNeeds &
  BindingReceiptsNeeds &
  DraftsNeeds &
  MailTemplatesNeeds &
  OutboxRoutesNeeds &
  OutboxStoreNeeds &
  OwnMailboxNeeds &
  RememberFilesNeeds &
  RoutineMailNeeds &
  SendingNeeds &
  TellRunNeeds &
  TrialRunsNeeds & { sockets: Pick<Sockets, 'broadcastToAll'> }

/**
 * Mails that go out of the owner's mailbox. Each is written down first, exactly as it will leave; it leaves once, and
 * only after a yes: to the mail itself, or to the routine that has written it.
 */
export interface Mail
  extends Pick<
      OwnMailbox,
      | 'followOwnMailbox'
      | 'isMailSendAvailableSync'
      | 'loadMailReadyForSuggestions'
      | 'mailBindingEvents'
      | 'resolveMailBinding'
    >,
    ReturnType<typeof createDrafts>,
    Pick<ReturnType<typeof createOutbox>, 'startMailOutbox'> {
  AUTH_ERROR_MESSAGES: typeof AUTH_ERROR_MESSAGES
  sendMessage: SendMessage
  /**
   * For a start: whether the last process has written an answer for this run. One that a kill has kept from leaving leaves
   * now.
   */
  finishReply(runId: string): Promise<boolean>
  deliverRoutineMail: ReturnType<typeof createDeliverRoutineMail>
  sendRoutineFailureAlert: ReturnType<typeof createSendRoutineFailureAlert>
  resolveTrialRuns: ResolveTrialRuns
  /** The mailbox that the organisation wants its member to connect. */
  provisionMailTemplate: ReturnType<typeof createProvisionMailTemplate>
  /** From now on the organisation hears how far its member has come with it. */
  installMailBindingReceiptRelay(): Promise<void>
  /** What a run counts of the mail with its result; null when it has written none. */
  findRunMail(runId: string): MailSummary | null
  forgetTrials(routine: { workspacePath: string; routineId: string }): void
  DEFAULT_HOLD_DEADLINE_HOURS: number
  routes: FastifyPluginAsync
}

export function createMail(env: Environment, needs: MailNeeds, now = () => new Date()): Mail {
  const store = createOutboxStore(needs, now)
  const files = createFrozenFiles(env)
  const ownMailbox = createOwnMailbox(env, needs)
  const tellRun = createTellRun(env, needs)

  /** Not a word of the mail: every open page hears it. */
  function tell(id: string): void {
    // The row is read afresh, so the run hears of the state as it is now. Without a row no run is
    // told, but the pages still are.
    const row = store.get(id)
    if (row) tellRun(row)
    needs.sockets.broadcastToAll({ type: 'mail-outbox-updated' })
  }

  // A maker that got a store or a clock of its own would fall out of step with the others, so all
  // of them get these.
  const parts = { store, files, ownMailbox, tell, now }
  const rememberFiles = createRememberFiles(env, needs, parts)
  const writeForRest = createWriteForRest(env, parts)
  // `onTheirWay` is made here and handed on to the outbox, so that both work with the same one.
  const { sendHeldMail, onTheirWay } = createSendHeldMail(env, needs, {
    ...parts,
    writeForRest,
    rememberFiles,
  })
  const retries = createRetries(env, {
    ...parts,
    sendHeldMail,
    // `sendMessage` is a constant declared further down. The arrow reads it only when a retry
    // calls it; handing it over directly would throw a ReferenceError here.
    sendMessage: (...message) => sendMessage(...message),
  })
  const outbox = createOutbox(env, { ...parts, onTheirWay, retries, writeForRest, rememberFiles })
  const writeMail = createWriteMail(needs, parts)
  // Later spreads win, so whatever the outbox returns takes precedence over a part of the same
  // name.
  const sending = { ...parts, ...outbox, writeMail, sendHeldMail }
  const resolveTrialRuns = createResolveTrialRuns(needs)
  const sendMessage = createSendMessage(sending)

  // Without a filter: when the owner goes, unsent mails of all workspaces are meant.
  env.departures.owner.add(() => outbox.forgetUnsent())
  env.departures.conversation.add(async ({ projectName, sessionIds }) => {
    for (const conversationId of sessionIds) {
      // Both ids are given, so that a conversation is looked for within its own project only. One
      // after another: a failure ends the loop and reaches whoever announced the departure.
      await outbox.forgetUnsent({ workspaceId: projectName, conversationId })
    }
  })
  env.departures.workspace.add(async ({ projectName }) => {
    // Awaited first: if the unsent mails cannot be forgotten, the workspace is not detached
    // either.
    await outbox.forgetUnsent({ workspaceId: projectName })
    store.detachWorkspace(projectName)
  })

  // `relayBindingReceipts` adds its listeners and a timer at each call, so a second call would
  // report everything twice. The module is loaded only when the relay is wanted.
  const relayReceipts = atFirstUse(async () => {
    const { relayBindingReceipts } = await import('./organisation/bindingReceipts.ts')
    relayBindingReceipts(env, needs, ownMailbox)
  })
  async function finishReply(runId: string): Promise<boolean> {
    const reply = store.findReply(runId)
    // A held mail with a reason, such as 'policy' or 'paused', waits for somebody's decision and
    // must not leave here. Held without one means that the process ended between writing the mail
    // down and sending it.
    const isCutOff = reply?.state === 'held' && reply.hold_reason === null
    if (isCutOff) {
      // A failure is only logged: the answer exists, and the caller must not have it written
      // again.
      await sendHeldMail(reply.id, 'system').catch((error) =>
        env.log.warn('[Mail] An answer waits for its owner:', reply.id, messageOf(error)),
      )
    }
    // True for a reply in whatever state, also for one whose sending has just failed; false only
    // when the run has no reply at all.
    return reply !== null
  }

  return {
    finishReply,
    followOwnMailbox: ownMailbox.followOwnMailbox,
    isMailSendAvailableSync: ownMailbox.isMailSendAvailableSync,
    loadMailReadyForSuggestions: ownMailbox.loadMailReadyForSuggestions,
    mailBindingEvents: ownMailbox.mailBindingEvents,
    resolveMailBinding: ownMailbox.resolveMailBinding,
    AUTH_ERROR_MESSAGES,
    ...createDrafts(needs, sending),
    sendMessage,
    deliverRoutineMail: createDeliverRoutineMail(env, needs, { ...sending, resolveTrialRuns }),
    sendRoutineFailureAlert: createSendRoutineFailureAlert({ ownMailbox, sendMessage }),
    resolveTrialRuns,
    async provisionMailTemplate(...template) {
      const { createProvisionMailTemplate } = await import('./organisation/mailTemplates.ts')
      return createProvisionMailTemplate(needs)(...template)
    },
    async installMailBindingReceiptRelay() {
      // Without the configuration this resolves having done nothing, and the one use of the relay
      // is not spent, so a later call can still start it.
      if (needs.cloud.isKavroOAuthConfigured()) await relayReceipts()
    },
    findRunMail(runId) {
      const row = store.findRoutineMail(runId)
      // A missing row is passed on as it is, without being summed up.
      return row && summaryOf(row)
    },
    forgetTrials: store.forgetTrials,
    DEFAULT_HOLD_DEADLINE_HOURS,
    async startMailOutbox() {
      // The mailbox comes first, and if following it fails, the outbox isn't started.
      await ownMailbox.followOwnMailbox()
      await outbox.startMailOutbox()
    },
    routes: createOutboxRoutes(env, needs, sending),
  }
}
