/*
 * Keeps mail threads as JSON files in the workspace, in a folder derived from the sender's
 * address. identifyThread comes first: it searches by mark, message id and subject, or else
 * derives an id. Its answer goes to addEmailToThread, which creates or extends the thread. Later
 * updates go through `change`, which compares the stored owner with the given address. Failures to
 * write the access log, metadata or mail records are logged and passed over; those of adding a
 * mail, a reply or a conversation id reach the caller.
 */
import { createHash, randomBytes } from 'node:crypto'
import { mkdir, readdir } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { isJsonObject } from '../../../../base/data/jsonValues.ts'
import type { Environment } from '../../../../base/environment.ts'
import { AppError, messageOf } from '../../../../base/errors.ts'
import { appendLine } from '../../../../base/files/appendLine.ts'
import { assertRealPathInside, isPlainName } from '../../../../base/files/pathInside.ts'
import type { InboundMail } from '../fetching/inboundMail.ts'
import type { TaskAudit } from '../tasks/mailTask.ts'
import { calculateEmailDirection, type MailDirection } from './direction.ts'
import { emailToSafeDirName } from './safeAddress.ts'
import { extractOriginalSubject, extractThreadIdFromSignature, hasReplyPrefix } from './threadMarks.ts'

/** One mail of a thread. The contents of its attachments lie elsewhere. */
export interface ThreadEmail extends MailDirection {
  emailId: string
  /**
   * Compared with the ids that a later mail answers, and used to notice a mail that is handled
   * twice.
   */
  messageId: string | null
  type?: 'system_reply'
  from: string
  to: string[]
  cc?: string[]
  bcc?: string[]
  subject: string
  body: string | null
  /**
   * What the mail itself states, whereas `receivedAt` is taken from the clock here when the entry
   * is made.
   */
  date: string
  receivedAt: string
  sentAt?: string
  attachments?: { filename: string; contentType: string; size: number }[]
  inReplyTo?: string | null
  /**
   * False on the first mail of a thread; updateConversationId sets it on whichever entry is last
   * at that moment.
   */
  hasConversationId?: boolean
  resumedConversation?: boolean
}

/** What one sender and the assistant have written to each other about one matter, as `thread.json` keeps it. */
export interface MailThread {
  threadId: string
  conversationId: string | null
  workspaceId: string
  /**
   * The owner. It must equal the address of the caller exactly, or the thread is neither found nor
   * changed.
   */
  userEmail: string
  authCode: string
  subject: string
  participants: { user: string; service: string[] }
  status: string
  autoSend: boolean
  sentBy: string
  lastAudit: TaskAudit | null
  /**
   * Goes up with mails from addEmailToThread. A system reply joins `emails` without raising it, so
   * the two lengths may differ.
   */
  messageCount: number
  createdAt: string
  /**
   * Moved on by incoming mails, not by system replies; the time limit for matching subjects counts
   * from here.
   */
  lastMessageAt: string
  updatedAt?: string
  emails: ThreadEmail[]
}

/**
 * In the order in which the ways are tried.
 */
type MatchMethod = 'signature' | 'messageId' | 'subject' | 'new'

export interface FoundThread {
  threadId: string
  /** Null for one that is new. */
  thread: MailThread | null
  /**
   * May be 'new' although `thread` is set, when a mail is handled again and its derived id already
   * exists.
   */
  matchMethod: MatchMethod
}

const INBOX = '.email-inbox'
/** After that, the same subject is another matter. */
const SAME_SUBJECT_MS = 48 * 3_600_000

export const threadFolderOf = (workspacePath: string, address: string, threadId: string) =>
  join(workspacePath, INBOX, 'user-threads', emailToSafeDirName(address), threadId)

export const newEmailId = () => `email-${Date.now()}-${randomBytes(4).toString('hex')}`

export type MailThreads = ReturnType<typeof createMailThreads>

/** The threads of a workspace, a folder for each sender: nobody reaches those of another. */
export function createMailThreads(
  { log, stateFiles }: Pick<Environment, 'log' | 'stateFiles'>,
  workspacePath: string,
) {
  // Must stay the parent of what threadFolderOf gives, or listThreads would look in the wrong
  // place.
  const ownerFolder = (address: string) =>
    join(workspacePath, INBOX, 'user-threads', emailToSafeDirName(address))
  const fileOf = (address: string, threadId: string) =>
    join(threadFolderOf(workspacePath, address, threadId), 'thread.json')

  // Answers null alike for a bad name, a failed read, a malformed file and a thread with another
  // owner, so callers treat them all as not found.
  async function findThreadById(address: string, threadId: string): Promise<MailThread | null> {
    // The id may have been taken from the text of a mail, so it has to be a plain name before it
    // becomes part of a path.
    if (!isPlainName(threadId)) return null
    const thread = await stateFiles.read(fileOf(address, threadId)).catch(() => null)
    // The cast below rests on this check, which covers just the object and its list of mails.
    if (!isJsonObject(thread) || !Array.isArray(thread.emails)) return null
    return thread.userEmail === address ? (thread as unknown as MailThread) : null
  }

  async function listThreads(address: string): Promise<MailThread[]> {
    // A sender without a folder simply has no threads yet.
    const names = await readdir(ownerFolder(address)).catch(() => [])
    const threads: MailThread[] = []
    for (const name of names) {
      const thread = await findThreadById(address, name)
      if (thread) threads.push(thread)
    }
    return threads
  }

  // Tries the strongest sign first. A mark that leads to no thread of this sender is not the end:
  // the answered ids and the subject still get their turn.
  async function findKnown(mail: InboundMail): Promise<[MailThread, MatchMethod] | null> {
    const { from, inReplyTo, references, subject } = mail
    const marked = extractThreadIdFromSignature(mail.body)
    const signed = marked && (await findThreadById(from, marked))
    if (signed) return [signed, 'signature']
    // What it answers may be a confirmation, which is in no thread; the mails before it are.
    const answered = [inReplyTo ?? [], references].flat()
    // Spares reading all of the sender's threads when neither of the remaining ways can apply.
    if (answered.length === 0 && !hasReplyPrefix(subject)) return null

    const threads = await listThreads(from)
    // The id in `inReplyTo` goes before the references. Answering "<b>" with references "<a>" and
    // "<b>" tries b, a, b, and the first id found in a thread decides.
    for (const id of answered) {
      const replied = threads.find(({ emails }) => emails.some(({ messageId }) => messageId === id))
      if (replied) return [replied, 'messageId']
    }
    // Needed again: a mail that answers something gets this far without a prefix, and its subject
    // alone is not enough.
    if (!hasReplyPrefix(subject)) return null
    const original = extractOriginalSubject(subject)
    // A date that cannot be parsed gives NaN, which fails the comparison below and so rules the
    // thread out.
    const timeOf = (thread: MailThread) => Date.parse(thread.lastMessageAt || thread.createdAt)
    // Of several threads with the same subject the most recent wins. One last written to 47 hours
    // ago still counts, one of 49 hours ago does not.
    const [latest] = threads
      .filter((thread) => extractOriginalSubject(thread.subject) === original)
      .filter((thread) => Date.now() - timeOf(thread) <= SAME_SUBJECT_MS)
      .sort((one, other) => timeOf(other) - timeOf(one))
    return latest ? [latest, 'subject'] : null
  }

  /** Whatever it names, only a thread of its own sender. */
  async function identifyThread(mail: InboundMail): Promise<FoundThread> {
    const [thread, matchMethod] = (await findKnown(mail)) ?? [null, 'new' as const]
    if (thread) return { threadId: thread.threadId, thread, matchMethod }
    const threadId = generateThreadId(mail)
    // One that is handled again is in its thread already.
    return { threadId, thread: await findThreadById(mail.from, threadId), matchMethod }
  }

  /** Changes a thread of this sender, and that of nobody else. */
  async function change(
    address: string,
    threadId: string,
    alter: (thread: MailThread) => void,
  ): Promise<void> {
    // The owner is checked inside the update, on the very value that is about to be altered,
    // rather than on an earlier read.
    await stateFiles.update(
      fileOf(address, threadId),
      (current) => {
        const thread = current as MailThread | undefined
        // A thread that does not exist fails here too, with 'unknown' as its owner, so this path
        // cannot create one.
        if (thread?.userEmail !== address) {
          const owner = thread?.userEmail ?? 'unknown'
          throw new AppError(
            'FOREIGN_THREAD',
            `Security violation: thread owned by ${owner}, accessed by ${address}`,
          )
        }
        // `alter` works on the object in place and its result is ignored.
        alter(thread)
        return thread
      },
      { within: workspacePath },
    )
  }

  // For writes that the handling of a mail can do without: an error becomes a warning and the
  // caller goes on.
  async function evenWithout(what: string, work: () => Promise<unknown>): Promise<void> {
    try {
      await work()
    } catch (error) {
      log.warn(`[Mail] ${what} could not be written:`, messageOf(error))
    }
  }

  async function logThreadAccess(userEmail: string, threadId: string, action: 'create' | 'resume') {
    const file = join(workspacePath, INBOX, 'thread-access.log')
    await evenWithout('Who has used a thread', async () => {
      await assertRealPathInside(workspacePath, file)
      await appendLine(
        file,
        JSON.stringify({ timestamp: new Date().toISOString(), userEmail, threadId, action }),
      )
    })
  }

  return {
    identifyThread,
    findThreadById,

    /** Puts a mail into its thread, which begins with its first one, and answers the id that it has there. */
    async addEmailToThread(
      { threadId, thread: known }: FoundThread,
      mail: InboundMail,
      { authCode, service }: { authCode: string; service: string },
    ): Promise<string> {
      const { from } = mail
      // Replaced below by the older id if the mail already stands in the thread, so that its
      // record keeps the same file name.
      let emailId = newEmailId()
      const receivedAt = new Date().toISOString()
      const entry: ThreadEmail = {
        emailId,
        messageId: mail.messageId,
        from,
        to: mail.to,
        cc: mail.cc,
        bcc: mail.bcc,
        subject: mail.subject,
        body: mail.body,
        date: mail.date,
        receivedAt,
        ...calculateEmailDirection(mail, from, service),
        attachments: mail.attachments.map(({ filename, contentType, size }) => ({
          filename: filename || 'unnamed',
          contentType,
          size,
        })),
      }
      if (known) {
        // Reads the list afresh within the update, since `known` may be older than the file.
        await change(from, threadId, (thread) => {
          // That of the thread may be worth nothing any more.
          thread.authCode = authCode
          // Whoever put it there may have been killed right afterwards.
          const there = thread.emails.find(({ messageId }) => messageId === mail.messageId)
          // Leaves the entry, the count and the time alone, so handling a mail twice changes
          // nothing but the auth code.
          if (there) {
            emailId = there.emailId
            return
          }
          thread.emails.push({ ...entry, inReplyTo: mail.inReplyTo, resumedConversation: true })
          thread.messageCount++
          thread.lastMessageAt = receivedAt
        })
        await logThreadAccess(from, threadId, 'resume')
        return emailId
      }
      // The first mail fixes the owner and the subject, against which later replies are compared.
      const thread: MailThread = {
        threadId,
        conversationId: null,
        workspaceId: basename(workspacePath),
        userEmail: from,
        authCode,
        subject: mail.subject,
        participants: { user: from, service: mail.to },
        status: 'active',
        autoSend: true,
        sentBy: 'ai',
        lastAudit: null,
        messageCount: 1,
        createdAt: receivedAt,
        lastMessageAt: receivedAt,
        emails: [{ ...entry, hasConversationId: false }],
      }
      // Writes the new thread without regard to a current value, so `known` must be null only when
      // identifyThread has found none.
      await stateFiles.update(fileOf(from, threadId), () => thread, { within: workspacePath })
      await logThreadAccess(from, threadId, 'create')
      return emailId
    },

    // Null takes the conversation away again, and the last entry is marked accordingly.
    updateConversationId: (address: string, threadId: string, conversationId: string | null) =>
      change(address, threadId, (thread) => {
        thread.conversationId = conversationId
        const last = thread.emails.at(-1)
        if (last) last.hasConversationId = conversationId !== null
      }),

    addSystemReplyToThread: (
      address: string,
      threadId: string,
      reply: { messageId: string; body: string | null; service: string },
    ) =>
      change(address, threadId, ({ emails, subject }) => {
        // One moment serves as all three times of the entry.
        const now = new Date().toISOString()
        const mail = { from: reply.service, to: [address], cc: [], bcc: [] }
        // The fixed reason stands after the spread and so replaces the calculated one.
        emails.push({
          emailId: newEmailId(),
          messageId: reply.messageId,
          type: 'system_reply',
          from: reply.service,
          to: [address],
          subject,
          body: reply.body,
          date: now,
          receivedAt: now,
          sentAt: now,
          ...calculateEmailDirection(mail, address, reply.service),
          directionReason: 'AI system reply to user',
        })
      }),

    // `updates` is applied last and would override `updatedAt`. Even a refused change of a foreign
    // thread ends as a warning here.
    updateThreadMetadata: (address: string, threadId: string, updates: Partial<MailThread>) =>
      evenWithout('The state of a thread', () =>
        change(address, threadId, (thread) =>
          Object.assign(thread, { updatedAt: new Date().toISOString() }, updates),
        ),
      ),

    /** The record of one mail and of what has become of it. */
    saveEmailRecord: (address: string, threadId: string, emailId: string, record: object) =>
      evenWithout('The record of a mail', async () => {
        const folder = join(threadFolderOf(workspacePath, address, threadId), 'emails')
        // Has to come before mkdir, which would otherwise create folders along a path not yet
        // checked.
        await assertRealPathInside(workspacePath, folder)
        await mkdir(folder, { recursive: true })
        // Merges at the top level: fields of the new record win, and those it lacks stay from
        // earlier calls.
        await stateFiles.update(
          join(folder, `${emailId}.json`),
          (current) => ({ ...(isJsonObject(current) ? current : {}), ...record }),
          { within: workspacePath },
        )
      }),
  }
}

/** The same for the same mail. */
function generateThreadId({ from, messageId }: InboundMail): string {
  // The first 8 hex digits of the hash. Sender and message id both go in, so the same message id
  // from two senders gives different input.
  return `thread-${createHash('md5').update(`${from}-${messageId}`).digest('hex').slice(0, 8)}`
}
