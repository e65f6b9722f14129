import { readdir, rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { createKeyedTurns } from '../../../base/async/createTurns.ts'
import { countBy } from '../../../base/data/countBy.ts'
import type { Environment } from '../../../base/environment.ts'
import { AppError, messageOf } from '../../../base/errors.ts'
import type { Mail } from '../index.ts'
import type { Admission, Admit, Admitted } from './admission/admit.ts'
import type { Answered, Answers } from './answers.ts'
import type { AuthCodes } from './codes/authCodes.ts'
import type { Arrival, ArrivalState, Arrivals } from './fetching/arrivals.ts'
import type { InboundMail } from './fetching/inboundMail.ts'
import { LARGEST_MAIL, readArrival } from './fetching/readArrival.ts'
import type { MailLocations } from './locations/mailLocations.ts'
import { createOutage, isPassing } from './outage.ts'
import { createSlots } from './slots.ts'
import { storeToSystemEmailDirectory } from './systemInbox.ts'
import type { MailTasks } from './tasks/executeTask.ts'
import type { MailTask } from './tasks/mailTask.ts'
import { senderFolderOf } from './tasks/senderFolder.ts'
import type { MailThreads } from './threads/threads.ts'

interface Parts {
  arrivals: Arrivals
  codes: Pick<AuthCodes, 'updateUsageStats' | 'validateAuthCode'>
  finishReply: Mail['finishReply']
  locations: MailLocations
  admit: Admit
  answers: Answers
  tasks: MailTasks
  threadsOf(workspacePath: string): MailThreads
}

/** What a start has to know of a mail that was let in and isn't answered. */
interface Kept extends Pick<MailTask, 'begunIn' | 'contact' | 'emailId' | 'laidOut' | 'threadId'> {
  answered: Answered
  workspacePath: string
}

/** Of the mails that are being worked on. */
export type TaskCounts = Record<MailTask['status'] | 'total', number>
/** How far a task has come: its sender was answered, or the server takes it away, or the AI service is down. */
type End = 'over' | 'cut off' | 'put off'

const HOUR_MS = 3_600_000
const DAY_MS = 24 * HOUR_MS
/** In an hour a person writes no more; a machine that answers each of our answers soon does. */
const MOST_REPLIES = 8
const MOST_MAILS = 30
const RUNS_AT_ONCE = 3

export type HandleMail = ReturnType<typeof createHandleMail>

/** The road of one mail, from its file on the disk to the answer. */
export function createHandleMail(
  env: Pick<Environment, 'closing' | 'log' | 'paths' | 'stateFiles' | 'variables'>,
  { arrivals, codes, finishReply, locations, admit, answers, tasks, threadsOf }: Parts,
) {
  const { log, paths } = env
  const inThread = createKeyedTurns()
  const inSlot = createSlots(RUNS_AT_ONCE)
  const outage = createOutage()
  const stopping = new AbortController()
  /** Until the installation changes hands. */
  let inHand = new AbortController()
  const active = new Map<string, MailTask>()
  /** Their work has failed on our side: somebody has to take them up again. */
  const failed = new Map<string, Answered['mailbox']>()

  const folderOf = (id: string) => join(paths.getSystemEmailDir(), 'arrivals', id)

  /** Nothing of it is needed any more; its files are where they belong. */
  async function finish(id: string): Promise<void> {
    arrivals.update(id, { state: 'done', task: null })
    await rm(folderOf(id), { recursive: true, force: true }).catch((error) =>
      log.warn('[Mail] What was fetched of a mail stays:', messageOf(error)),
    )
  }

  /** From wherever it stands; whoever is called again after a failure does nothing twice. */
  async function processEmail(arrival: Arrival, mailbox: Answered['mailbox']): Promise<void> {
    const { id, state, tries } = arrival
    if (state === 'done') return
    if (state === 'admitted') return settle(arrival)
    // The last process was killed when it had answered.
    if (await finishReply(id)) return finish(id)
    if (state === 'waiting') return goOn(arrival)
    arrivals.update(id, { tries: tries + 1 })
    try {
      await takeIn(arrival, mailbox)
    } catch (error) {
      // Only what ends the whole process counts against a mail.
      arrivals.update(id, { tries })
      throw error
    }
  }

  async function takeIn(arrival: Arrival, mailbox: Answered['mailbox']): Promise<void> {
    const { id } = arrival
    const { mail, isWhole } = await readArrival(env, arrival, folderOf(id))
    const about = { id, message_id: mail.messageId, sender: mail.from, verdict: mail.senderAuth.verdict }
    arrivals.update(id, { ...about, is_reply: Number(isReply(mail)) })
    if (arrivals.hasTwin(about, new Date(Date.now() - DAY_MS))) return finish(id)

    const file = (reason: string, isAuthFailed: boolean) =>
      storeToSystemEmailDirectory(env, locations, mail, { arrivalId: id, reason, isAuthFailed })
    const fault = isWhole ? null : arrival.size > LARGEST_MAIL ? 'too_large' : 'not_readable'
    const admission = withinLimits(id, mail, await admit(mail, { ownAddress: mailbox.address, fault }))
    if (admission.outcome === 'filed') {
      await file(admission.reason, admission.isAuthFailed)
      return finish(id)
    }
    const answered = answeredBy(mail, mailbox)
    arrivals.update(id, { is_answered: 1 })
    if (admission.outcome === 'refused') {
      await file(admission.problem, false)
      // The next mail doesn't wait for a slow server.
      void answers
        .sendErrorReply(answered, admission.problem, admission.details, id)
        .then(() => finish(id))
        .catch((error) => {
          log.error('[Mail] A mail was not brought to its end:', id, error)
          failed.set(id, mailbox)
        })
      return
    }
    const { workspacePath, authCode } = admission.workspace
    const task = await open(arrival, mail, mailbox, admission)
    if (!keep(task, answered, 'waiting')) return
    // From here on nobody takes it in once more.
    await codes.updateUsageStats(workspacePath, authCode.code)
    begin(task, answered, answers.sendImmediateConfirmation(answered))
  }

  /** False when nobody is owed an answer any more. */
  function keep(task: MailTask, answered: Answered, state: ArrivalState): boolean {
    const { begunIn, contact, emailId, laidOut, threadId, workspace } = task
    const { workspacePath } = workspace
    const kept: Kept = { answered, begunIn, contact, emailId, laidOut, threadId, workspacePath }
    return arrivals.moveAdmitted(task.id, state, JSON.stringify(kept))
  }

  /** Nobody waits for its end. */
  function begin(task: MailTask, answered: Answered, confirmed: Promise<unknown>): void {
    const { id } = task
    active.set(id, task)
    void work(task, answered, confirmed)
      .catch((error) => {
        log.error('[Mail] A mail was not brought to its end:', id, error)
        failed.set(id, answered.mailbox)
      })
      .finally(() => active.delete(id))
  }

  /** For a start: its sender knows that it has arrived, and the agent may have begun. */
  async function goOn(arrival: Arrival): Promise<void> {
    const { id, arrived_at: arrivedAt } = arrival
    const { answered, workspacePath, ...kept } = JSON.parse(arrival.task!) as Kept
    const thread = await threadsOf(workspacePath).findThreadById(answered.from, kept.threadId)
    const workspace = await codes.validateAuthCode(thread?.authCode ?? '')
    if (!workspace.valid && workspace.reason === 'VALIDATION_ERROR') throw new Error(workspace.error)
    if (!workspace.valid) {
      await answers.sendErrorReply(answered, workspace.reason, '', id)
      return finish(id)
    }
    const { mail } = await readArrival(env, arrival, folderOf(id))
    begin({ ...newTask(id, arrivedAt), ...kept, workspace, email: mail }, answered, Promise.resolve())
  }

  /** Who writes too much hears so once, and then nothing more. */
  function withinLimits(id: string, mail: InboundMail, admission: Admission): Admission {
    if (admission.outcome === 'filed') return admission
    const { all, replies } = arrivals.countAnswered({ id, sender: mail.from }, new Date(Date.now() - HOUR_MS))
    const excess = Math.max(all - MOST_MAILS, isReply(mail) ? replies - MOST_REPLIES : -1)
    if (excess < 0) return admission
    return excess === 0
      ? { outcome: 'refused', problem: 'TOO_MANY_MAILS', details: '' }
      : { outcome: 'filed', reason: 'too_many_mails', isAuthFailed: false }
  }

  async function open(
    { id, arrived_at: arrivedAt }: Arrival,
    mail: InboundMail,
    mailbox: Answered['mailbox'],
    admitted: Admitted,
  ): Promise<MailTask> {
    const { workspace, found, contact } = admitted
    const { code: authCode } = workspace.authCode
    const emailId = await threadsOf(workspace.workspacePath).addEmailToThread(found, mail, {
      authCode,
      service: mailbox.address,
    })
    const { threadId } = found
    return { ...newTask(id, arrivedAt), emailId, threadId, workspace, email: mail, contact }
  }

  /** Everybody else's mails are handled meanwhile; those of its thread wait. */
  async function work(task: MailTask, answered: Answered, confirmed: Promise<unknown>): Promise<void> {
    const { email, threadId, workspace } = task
    const thread = `${workspace.workspacePath}\0${email.from}\0${threadId}`
    const signal = AbortSignal.any([stopping.signal, inHand.signal])
    const end = await inThread(thread, async () => {
      for (;;) {
        await outage.isOver(signal)
        const end = await inSlot(async () => {
          if (signal.aborted) return 'cut off'
          // Others have found it out while this one waited for its turn.
          return outage.isOn() ? 'put off' : execute(task, answered, confirmed, signal)
        })
        if (end !== 'put off') return end
      }
    })
    if (end === 'over') await finish(task.id)
  }

  async function execute(
    task: MailTask,
    answered: Answered,
    confirmed: Promise<unknown>,
    signal: AbortSignal,
  ): Promise<End> {
    const { email, threadId, workspace, id } = task
    const recipients = [email.from]
    // A kill from here on is told to the sender: nobody knows how far the agent has come.
    if (!keep(task, answered, 'admitted')) return 'over'
    try {
      await assertStillOpen(task)
      // The mail before may have begun it.
      const thread = await threadsOf(workspace.workspacePath).findThreadById(email.from, threadId)
      task.conversationId = thread?.conversationId ?? null
      if (!(await tasks.executeTask(task, signal))) return putAside(task, answered, 'cut off')
      outage.noteAnswer(id)
    } catch (error) {
      if (signal.aborted) return putAside(task, answered, 'cut off')
      if (isPassing(error) && outage.mayWait(id, task.arrivedAt)) {
        log.warn('[Mail] A mail waits until the AI service answers again:', id, messageOf(error))
        return putAside(task, answered, 'put off')
      }
      log.warn('[Mail] The task of a mail has failed:', id, messageOf(error))
      const errorMessage = task.error ?? (error instanceof AppError ? error.message : '')
      await confirmed
      const { messageId } = await answers.sendErrorReply(answered, 'TASK_EXECUTION_FAILED', errorMessage, id)
      const errorType = 'TASK_EXECUTION_FAILED'
      const outcome = 'auto_send_failed'
      await tasks.finalizeAudit(task, { recipients, messageId, outcome, errorType, errorMessage })
      return 'over'
    }
    await confirmed
    const openFolder = senderFolderOf(workspace.workspacePath, email.from, threadId)
    const { messageId, problem } = await answers.sendSuccessReply(answered, task, openFolder)
    if (messageId) {
      const reply = { messageId, body: task.result!.replyContent || null, service: answered.mailbox.address }
      await tasks.untilSettled(task)
      await threadsOf(workspace.workspacePath)
        .addSystemReplyToThread(email.from, threadId, reply)
        .catch((error) => log.warn('[Mail] An answer is not in its thread:', messageOf(error)))
    }
    await tasks.finalizeAudit(task, {
      recipients,
      messageId,
      outcome: problem ? 'auto_send_failed' : 'auto_send',
      ...(problem && { errorType: problem }),
    })
    return 'over'
  }

  /** Whoever takes it up again, this process or the next, finds how far it has come. */
  function putAside(task: MailTask, answered: Answered, end: 'cut off' | 'put off'): End {
    task.status = 'pending'
    task.error = null
    keep(task, answered, 'waiting')
    return end
  }

  /** While it has waited, its workspace or its code may have been closed. */
  async function assertStillOpen({ workspace }: MailTask): Promise<void> {
    const check = await codes.validateAuthCode(workspace.authCode.code)
    if (check.valid && check.projectName === workspace.projectName) return
    throw new AppError('AUTH_CODE_NOT_FOUND', '授权码在处理之前已经失效')
  }

  /** An agent was at work when the last process was killed, or its answer got lost: the sender hears once that none comes. */
  async function settle(arrival: Arrival): Promise<void> {
    const { id, task } = arrival
    const { answered, workspacePath, threadId } = JSON.parse(task!) as Kept
    const threads = threadsOf(workspacePath)
    const isAnswered = await finishReply(id)
    const thread = await threads.findThreadById(answered.from, threadId)
    if (thread?.status === 'active' || thread?.status === 'processing') {
      const status = isAnswered ? 'completed' : 'failed'
      await threads.updateThreadMetadata(answered.from, threadId, { status })
    }
    if (!isAnswered) await answers.sendErrorReply(answered, 'TASK_INTERRUPTED', '', id)
    await finish(id)
  }

  return {
    folderOf,
    processEmail,
    /** Each once. */
    takeFailed() {
      const taken = [...failed]
      failed.clear()
      return taken
    },
    countTasks(): TaskCounts {
      const none = { pending: 0, processing: 0, completed: 0, failed: 0 }
      return { total: active.size, ...none, ...countBy([...active.values()], ({ status }) => status) }
    },
    /** Of what was fetched and belongs to no mail any more. */
    async removeOrphans(): Promise<void> {
      const needed = new Set(arrivals.listUnfinished().map(({ id }) => id))
      for (const id of await readdir(folderOf('')).catch(() => [])) {
        if (!needed.has(id)) await rm(folderOf(id), { recursive: true, force: true })
      }
    },

    /** People may rename a folder for which mails wait. */
    followWorkspace(
      formerly: string,
      { projectName, folder }: { projectName: string; folder: string },
    ): void {
      for (const { workspace } of active.values()) {
        if (workspace.workspacePath !== formerly) continue
        Object.assign(workspace, { projectName, workspaceId: basename(folder), workspacePath: folder })
      }
    },

    /** An agent that was interrupted would be asked once more, on behalf of whoever comes next. */
    letGo(): void {
      inHand.abort('installation-released')
      inHand = new AbortController()
    },

    /** Whoever waits for an answer gets it from the next process, which goes on with what this one puts aside. */
    stop: () => stopping.abort('server-stopping'),
  }
}

const newTask = (id: string, arrivedAt: string) => ({
  id,
  arrivedAt,
  conversationId: null,
  begunIn: null,
  laidOut: null,
  status: 'pending' as const,
  result: null,
  error: null,
  audit: {},
  completedAt: null,
})

const isReply = ({ inReplyTo, references }: InboundMail) => inReplyTo !== null || references.length > 0

const answeredBy = (mail: InboundMail, mailbox: Answered['mailbox']): Answered => ({
  from: mail.from,
  subject: mail.subject,
  messageId: mail.messageId,
  references: mail.references,
  mailbox,
})
