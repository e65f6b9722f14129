/*
 * Keeps a map from the id of a mail or thread to its place, and moves, reads and deletes the files
 * behind it. `loadIndex` has to come first: it fills the map from the index file, adds inbox
 * folders the index lacks and drops what is too old. Changes reach the map at once and the disk
 * after a quiet period, or on closing. Contents are not held here but read from the inbox or the
 * workspace on every search.
 */
import { existsSync } from 'node:fs'
import { mkdir, readdir, rename, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { listOf, recordOf, stringOf, textOf } from '../../../../base/data/jsonValues.ts'
import type { Environment } from '../../../../base/environment.ts'
import { AppError, messageOf } from '../../../../base/errors.ts'
import { writeJsonFileAtomic } from '../../../../base/files/atomicFile.ts'
import { pathExists } from '../../../../base/files/pathExists.ts'
import { assertRealPathInside } from '../../../../base/files/pathInside.ts'
import type { FindWorkspace } from '../findWorkspace.ts'
import { senderFolderOf } from '../tasks/senderFolder.ts'
import { calculateEmailDirection } from '../threads/direction.ts'
import { type MailThread, threadFolderOf } from '../threads/threads.ts'
import { mailFolderName } from './mailFolderName.ts'
import { isMailLocation, type MailLocation, SYSTEM_INBOX } from './mailLocation.ts'

/**
 * Without `size` or `hasAttachments` the record gets 0 and false.
 */
export interface ReceivedMail {
  threadId: string
  userEmail: string
  subject: string
  receivedAt: string
  size?: number
  hasAttachments?: boolean
}

/**
 * `workspaceId` decides how files are found: `SYSTEM_INBOX` means the inbox, anything else is
 * looked up as a workspace. `location` is just recorded, so the two have to agree.
 */
export type MailPlace = Pick<MailLocation, 'location' | 'workspaceId' | 'status'> &
  Partial<Pick<MailLocation, 'reason' | 'aiDecisionProcess'>>

/**
 * The conditions are combined. An empty `threadIds` finds nothing, while leaving it out searches
 * all records.
 */
interface Search {
  threadIds?: readonly string[]
  status?: MailLocation['status']
  subjectContains?: string
  limit?: number
  offset?: number
}

interface BulkResult {
  success: number
  failed: number
  errors: { threadId: string; error: string }[]
}

/** A mail or a thread as the pages show it. */
export type MailContent = Pick<
  MailThread,
  | 'createdAt'
  | 'emails'
  | 'lastMessageAt'
  | 'messageCount'
  | 'participants'
  | 'status'
  | 'subject'
  | 'threadId'
>

/**
 * How long the index must stay unchanged before it is written.
 */
const QUIET_MS = 5000
const DAY_MS = 86_400_000
const RETENTION_DAYS = 90

/**
 * Also thrown when the record exists but its file holds no mail or thread.
 */
const notFound = (threadId: string) =>
  new AppError('MAIL_NOT_FOUND', `Thread ${threadId} not found in index`, { statusCode: 404 })

export type MailLocations = ReturnType<typeof createMailLocations>

/** Says of every mail that has come in where it is kept; its words stay there. */
export function createMailLocations(
  { closing, log, paths, stateFiles }: Pick<Environment, 'closing' | 'log' | 'paths' | 'stateFiles'>,
  findWorkspace: FindWorkspace,
) {
  const indexFile = () => join(paths.getSystemDir(), 'email-index.json')
  const inbox = () => join(paths.getSystemEmailDir(), '.email-inbox')
  // The key equals the `threadId` of its record. Replacing a record keeps its position, which
  // `list` shows.
  const records = new Map<string, MailLocation>()
  let timer: NodeJS.Timeout | null = null

  // Covers a pending write too, so that timer is cleared first. A change made while the file is
  // being written sets a new timer and is written later.
  async function persistIndexImmediately(): Promise<void> {
    clearTimeout(timer ?? undefined)
    timer = null
    const all = [...records.values()]
    // `loadIndex` reads back `emailLocationIndex` alone; the other lists are derived from the same
    // records.
    await writeJsonFileAtomic(indexFile(), {
      version: '1.0',
      emailLocationIndex: [...records],
      workspaceEmails: [...Map.groupBy(all, ({ workspaceId }) => workspaceId)].map(([workspaceId, own]) => [
        workspaceId,
        own.map(({ threadId }) => threadId),
      ]),
      unassignedEmails: all.filter(({ status }) => status !== 'assigned').map(({ threadId }) => threadId),
      lastUpdated: new Date().toISOString(),
    })
  }

  /** Many mails at once are written once. */
  function persistIndexAsync(): void {
    // Starts the wait anew: changes at 0 and 3 seconds give one write at 8 seconds.
    clearTimeout(timer ?? undefined)
    // `unref` lets the process end without waiting for the timer; the closing step below writes
    // what is pending.
    timer = setTimeout(() => {
      persistIndexImmediately().catch((error) =>
        log.warn('[Mail] Where the mails are could not be written:', messageOf(error)),
      )
    }, QUIET_MS).unref()
  }
  closing.add('the index of the mails', async () => {
    if (timer) await persistIndexImmediately()
  })

  // Replaces the whole record of that id, and with a new `indexedAt` its retention starts again.
  function recordEmailLocation(mail: ReceivedMail, place: MailPlace): void {
    const { threadId, userEmail, subject, receivedAt, size = 0, hasAttachments = false } = mail
    records.set(threadId, {
      threadId,
      userEmail,
      subject,
      location: place.location,
      workspaceId: place.workspaceId,
      status: place.status,
      ...(place.reason && { reason: place.reason }),
      receivedAt,
      indexedAt: new Date().toISOString(),
      emailSize: size,
      hasAttachments,
      aiDecisionProcess: place.aiDecisionProcess ?? null,
    })
    persistIndexAsync()
  }

  // A folder name made by `mailFolderName` passes through it unchanged, so both an id and a folder
  // name lead here: `<a>` and `a` give the same file. `findUnlisted` relies on that.
  const storedMail = (threadId: string) => join(inbox(), mailFolderName(threadId), 'email.json')

  /** A kill may have been quicker than the index. */
  async function findUnlisted(): Promise<void> {
    // Keys may be raw ids, so they are compared as folder names: `<a>` covers the folder `a`.
    const listed = new Set([...records.keys()].map(mailFolderName))
    for (const folder of await readdir(inbox()).catch(() => [])) {
      if (listed.has(folder)) continue
      const mail = recordOf(await stateFiles.read(storedMail(folder)).catch(() => null))
      // A folder without a readable mail is passed over and stays on the disk.
      if (!stringOf(mail.messageId)) continue
      // The folder name becomes the id, since two mails with the same `messageId` can lie in
      // different folders and would replace each other in the map.
      recordEmailLocation(
        {
          threadId: folder,
          userEmail: stringOf(mail.from),
          subject: stringOf(mail.subject),
          receivedAt: stringOf(mail.receivedAt),
          hasAttachments: Number(mail.attachmentCount) > 0,
        },
        {
          location: 'system-directory',
          workspaceId: SYSTEM_INBOX,
          status: mail.status === 'auth_failed' ? 'auth_failed' : 'unassigned',
          reason: textOf(mail.reason),
        },
      )
    }
  }

  async function loadIndex(): Promise<void> {
    // A damaged index counts as empty; the step after it brings back the mails of the system
    // inbox.
    const stored = await stateFiles.read(indexFile()).catch((error) => {
      log.warn('[Mail] The index of the mails is damaged and is made anew:', messageOf(error))
      return null
    })
    for (const entry of listOf(recordOf(stored).emailLocationIndex)) {
      const location = listOf(entry)[1]
      if (isMailLocation(location)) records.set(location.threadId, location)
    }
    // Needs the stored records in place, or known mails would be recorded as new, with a new
    // `indexedAt`.
    await findUnlisted()
    await cleanupOldIndex()
  }

  async function cleanupOldIndex(): Promise<void> {
    // A record indexed 91 days ago goes, one of 89 days stays. Without a valid `indexedAt` it
    // stays too, because a comparison with NaN is false.
    const oldest = Date.now() - RETENTION_DAYS * DAY_MS
    // Since when it is here: the date of a mail is what its sender says.
    const old = [...records.values()].filter(({ indexedAt }) => Date.parse(indexedAt) < oldest)
    // For a thread in a workspace just the record goes; its files remain.
    for (const { threadId, workspaceId } of old) {
      // What lies there would be found again.
      if (workspaceId === SYSTEM_INBOX) await removeStored(threadId)
      records.delete(threadId)
    }
    if (old.length > 0) persistIndexAsync()
  }

  // Takes the whole folder of the mail; one that is gone already is no error.
  const removeStored = (threadId: string) =>
    rm(dirname(storedMail(threadId)), { recursive: true, force: true })

  // Shows a stored mail as a thread with one message, so that the pages can treat both alike.
  async function readSystemDirectoryEmail({ threadId, userEmail }: MailLocation): Promise<MailContent> {
    const mail = recordOf(await stateFiles.read(storedMail(threadId)))
    if (!stringOf(mail.messageId)) throw notFound(threadId)
    const [from, receivedAt] = [stringOf(mail.from) || userEmail, stringOf(mail.receivedAt)]
    const to = listOf(mail.to).map(stringOf)
    const date = stringOf(mail.date) || receivedAt
    const subject = stringOf(mail.subject)
    // The first recipient serves as the address of the mailbox. The direction and its reason are
    // set after the spread below, so they replace the calculated ones.
    const address = to[0] ?? ''
    return {
      threadId,
      subject,
      messageCount: 1,
      status: 'unassigned',
      createdAt: date,
      lastMessageAt: receivedAt,
      participants: { user: from, service: to },
      emails: [
        {
          emailId: threadId,
          messageId: stringOf(mail.messageId),
          from,
          to,
          cc: [],
          bcc: [],
          subject,
          date,
          receivedAt,
          body: stringOf(mail.body),
          ...calculateEmailDirection({ from, to, cc: [], bcc: [] }, from, address),
          direction: 'inbound',
          directionReason: '未分配邮件',
          attachments: [],
        },
      ],
    }
  }

  const folderIn = (workspacePath: string, { userEmail, threadId }: MailLocation) =>
    threadFolderOf(workspacePath, userEmail, mailFolderName(threadId))

  const filesIn = (workspacePath: string, { userEmail, threadId }: MailLocation) =>
    senderFolderOf(workspacePath, userEmail, mailFolderName(threadId))

  // Throws when the workspace or the file is missing; `searchEmails` turns that into null content.
  async function readContent(record: MailLocation): Promise<MailContent> {
    if (record.workspaceId === SYSTEM_INBOX) return readSystemDirectoryEmail(record)
    const { fullPath } = await findWorkspace(record.workspaceId)
    const thread = await stateFiles.read(join(folderIn(fullPath, record), 'thread.json'))
    if (!thread) throw notFound(record.threadId)
    // The stored thread has more fields, such as `authCode`, which are not handed on.
    const { threadId, subject, messageCount, status, createdAt, lastMessageAt, emails, participants } =
      thread as MailThread
    return {
      threadId,
      subject,
      messageCount,
      status,
      createdAt,
      lastMessageAt,
      emails: emails ?? [],
      participants,
    }
  }

  /** Takes the mail itself along: what people have assigned has to be there. */
  async function moveFiles(record: MailLocation, workspacePath: string): Promise<void> {
    const target = folderIn(workspacePath, record)
    await assertRealPathInside(workspacePath, target)
    if (record.workspaceId === SYSTEM_INBOX) {
      const content = await readSystemDirectoryEmail(record)
      // The fields after the spread win: `unassigned` becomes `active`, and the id `<a>` becomes
      // the folder name `a`, while the index keeps `<a>`.
      const thread: MailThread = {
        ...content,
        threadId: mailFolderName(record.threadId),
        status: 'active',
        conversationId: null,
        workspaceId: workspacePath.split(/[\\/]/).at(-1)!,
        userEmail: record.userEmail,
        authCode: '',
        autoSend: false,
        sentBy: 'ai',
        lastAudit: null,
      }
      // Written before the inbox folder goes: a kill in between leaves the mail twice rather than
      // not at all.
      await writeJsonFileAtomic(join(target, 'thread.json'), thread)
      return removeStored(record.threadId)
    }
    const { fullPath } = await findWorkspace(record.workspaceId)
    if (fullPath === workspacePath) return
    // Its files first: a thread that was moved is not looked for again.
    for (const locate of [filesIn, folderIn]) {
      const [from, to] = [locate(fullPath, record), locate(workspacePath, record)]
      // Nothing to take along, or an earlier attempt has moved it already; a repeated move thus
      // carries on with the rest.
      if (!(await pathExists(from))) continue
      await assertRealPathInside(workspacePath, to)
      // `rename` does not create the parent folder.
      await mkdir(dirname(to), { recursive: true })
      await rename(from, to)
    }
  }

  function require(threadId: string): MailLocation {
    const record = records.get(threadId)
    if (!record) throw notFound(threadId)
    return record
  }

  // The record changes after the files have moved, so a failure leaves it pointing to the former
  // place.
  async function moveEmailToWorkspace(threadId: string, workspaceId: string): Promise<void> {
    const record = require(threadId)
    const { fullPath } = await findWorkspace(workspaceId)
    await moveFiles(record, fullPath)
    // The retention starts again when people assign a mail.
    const indexedAt = new Date().toISOString()
    records.set(threadId, { ...record, workspaceId, location: 'workspace', status: 'assigned', indexedAt })
    persistIndexAsync()
  }

  async function deleteEmail(threadId: string): Promise<void> {
    const record = require(threadId)
    if (record.workspaceId === SYSTEM_INBOX) await removeStored(threadId)
    else {
      // When the workspace cannot be found, the record is still deleted.
      const workspace = await findWorkspace(record.workspaceId).catch(() => null)
      const folder = workspace && folderIn(workspace.fullPath, record)
      if (folder) {
        await assertRealPathInside(workspace.fullPath, folder)
        await rm(folder, { recursive: true, force: true })
      }
    }
    records.delete(threadId)
    persistIndexAsync()
  }

  // Works through the ids one after the other, and a failure does not stop the rest. An id given
  // twice for deletion counts once as success and once as failed.
  async function forEach(
    threadIds: readonly string[],
    work: (threadId: string) => Promise<void>,
  ): Promise<BulkResult> {
    const result: BulkResult = { success: 0, failed: 0, errors: [] }
    for (const threadId of threadIds) {
      try {
        await work(threadId)
        result.success++
      } catch (error) {
        result.failed++
        result.errors.push({ threadId, error: messageOf(error) })
      }
    }
    return result
  }

  // Drops records and leaves files alone.
  function forgetWorkspace(workspaceId: string): void {
    const own = [...records.values()].filter((record) => record.workspaceId === workspaceId)
    for (const { threadId } of own) records.delete(threadId)
    if (own.length > 0) persistIndexAsync()
  }

  /** People have renamed its folder, which has taken the threads along. Another one may have its former name. */
  function followWorkspace(before: string, folder: string): void {
    // Call it after the renaming: a record follows if its thread folder exists under the new path.
    // The others keep the former name, which may belong to a new workspace.
    const own = [...records.values()].filter(
      (record) => record.workspaceId === before && existsSync(folderIn(folder, record)),
    )
    for (const record of own) records.set(record.threadId, { ...record, workspaceId: basename(folder) })
    if (own.length > 0) persistIndexAsync()
  }

  return {
    loadIndex,
    cleanupOldIndex,
    recordEmailLocation,
    list: () => [...records.values()],
    /** A mail of the system inbox whose file is gone; null for any other one. */
    async findLost(threadId: string): Promise<MailLocation | null> {
      const record = records.get(threadId)
      // A record in a workspace gives null without a look at the disk.
      const isLost = record?.workspaceId === SYSTEM_INBOX && !(await pathExists(storedMail(threadId)))
      return isLost ? record : null
    },

    async searchEmails({ threadIds, status, subjectContains = '', limit = 50, offset = 0 }: Search) {
      const subject = subjectContains.toLowerCase()
      // Ids without a record are left out silently.
      const found = (threadIds ? threadIds.flatMap((id) => records.get(id) ?? []) : [...records.values()])
        .filter((record) => !status || record.status === status)
        .filter((record) => record.subject.toLowerCase().includes(subject))
        .sort((one, other) => Date.parse(other.receivedAt) - Date.parse(one.receivedAt))
      const items: (MailLocation & { content: MailContent | null })[] = []
      // Files are read for the requested page alone, and an unreadable one keeps its item, with
      // null as content.
      for (const record of found.slice(offset, offset + limit)) {
        items.push({ ...record, content: await readContent(record).catch(() => null) })
      }
      // With offset 50 and limit 50, 100 matches give false and 101 give true.
      return { items, total: found.length, hasMore: offset + limit < found.length }
    },

    bulkMoveEmails: (threadIds: readonly string[], workspaceId: string) =>
      forEach(threadIds, (threadId) => moveEmailToWorkspace(threadId, workspaceId)),
    bulkDeleteEmails: (threadIds: readonly string[]) => forEach(threadIds, deleteEmail),

    /** Its folder is gone, with the threads in it. */
    forgetWorkspace,
    followWorkspace,

    /** Those of whoever had the installation are no business of the next one. */
    async forgetInbox(): Promise<void> {
      // The folder has to go as well, or `findUnlisted` would list its mails again at the next
      // start.
      forgetWorkspace(SYSTEM_INBOX)
      await rm(inbox(), { recursive: true, force: true })
    },
  }
}
