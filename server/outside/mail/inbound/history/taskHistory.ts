import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { countBy } from '../../../../base/data/countBy.ts'
import { isJsonObject } from '../../../../base/data/jsonValues.ts'
import type { Environment } from '../../../../base/environment.ts'
import { isPlainName, isRealPathInside } from '../../../../base/files/pathInside.ts'
import type { Catalogue } from '../../../../workspaces/catalogue/index.ts'
import type { MailThread } from '../threads/threads.ts'

interface TaskHistoryNeeds {
  catalogue: Pick<Catalogue, 'listProjectsMetadata'>
}

interface Listing {
  status: string
  search: string
  workspace: string
  limit: number
  offset: number
}

interface FoundThread {
  /** The folder's name. */
  workspace: string
  workspacePath: string
  folder: string
  thread: MailThread
}

/** What mails have given to do in all workspaces, as it stands in the threads there. */
export function createTaskHistory({ stateFiles }: Pick<Environment, 'stateFiles'>, needs: TaskHistoryNeeds) {
  async function* walk(taskId?: string): AsyncGenerator<FoundThread> {
    for (const { id: workspace, fullPath: workspacePath } of await needs.catalogue.listProjectsMetadata()) {
      const root = join(workspacePath, '.email-inbox', 'user-threads')
      for (const sender of await readdir(root).catch(() => [])) {
        const names = taskId ? [taskId] : await readdir(join(root, sender)).catch(() => [])
        for (const name of names) {
          const folder = join(root, sender, name)
          const thread = await stateFiles.read(join(folder, 'thread.json')).catch(() => null)
          if (!isJsonObject(thread) || !Array.isArray(thread.emails)) continue
          yield { workspace, workspacePath, folder, thread: thread as unknown as MailThread }
        }
      }
    }
  }

  async function find(taskId: string): Promise<FoundThread | null> {
    if (!isPlainName(taskId)) return null
    for await (const found of walk(taskId)) return found
    return null
  }

  async function getEmailTaskDetail(taskId: string) {
    const found = await find(taskId)
    if (!found) return null
    const { emails, participants, subject, userEmail } = found.thread
    const shown = emails.map((email) => ({ ...email, subject, from: userEmail }))
    return { ...describe(found), emails: shown, participants }
  }

  return {
    getEmailTaskDetail,

    async getEmailTasks({ status, search, workspace, limit, offset }: Listing) {
      const wanted = search.toLowerCase()
      const tasks: ReturnType<typeof listed>[] = []
      for await (const found of walk()) {
        if (workspace && found.workspace !== workspace) continue
        const task = listed(found)
        const texts = [task.subject, task.userEmail, task.email.body, task.workspaceName]
        const fits = status === 'all' || status === task.status
        if (fits && texts.some((text) => text?.toLowerCase().includes(wanted))) tasks.push(task)
      }
      const timeOf = (task: (typeof tasks)[number]) => Date.parse(task.lastMessageAt || task.createdAt)
      tasks.sort((one, other) => timeOf(other) - timeOf(one))
      const total = tasks.length
      return { items: tasks.slice(offset, offset + limit), total, hasMore: offset + limit < total }
    },

    async deleteEmailTask(taskId: string): Promise<boolean> {
      const found = await find(taskId)
      if (!found || !(await isRealPathInside(found.workspacePath, found.folder))) return false
      await rm(found.folder, { recursive: true, force: true })
      return true
    },

    async getEmailStats() {
      const threads: FoundThread[] = []
      for await (const found of walk()) threads.push(found)
      return {
        total: threads.length,
        byStatus: countBy(threads, (found) => describe(found).status),
        byWorkspace: countBy(threads, ({ workspace }) => workspace),
        messageCount: threads.reduce((sum, { thread }) => sum + (thread.messageCount || 0), 0),
      }
    },
  }
}

function describe({ workspace, thread }: FoundThread) {
  const { threadId, conversationId, userEmail, authCode, subject, messageCount, createdAt, lastMessageAt } =
    thread
  return {
    id: threadId,
    threadId,
    conversationId,
    userEmail,
    authCode,
    subject,
    status: thread.status || 'completed',
    messageCount,
    createdAt,
    lastMessageAt,
    workspaceName: workspace,
    workspaceId: workspace,
    autoSend: typeof thread.autoSend === 'boolean' ? thread.autoSend : true,
    sentBy: thread.sentBy || 'ai',
    audit: thread.lastAudit ?? null,
  }
}

const listed = (found: FoundThread) => {
  const { subject, userEmail, emails } = found.thread
  return { ...describe(found), email: { subject, from: userEmail, body: emails[0]?.body ?? '' } }
}
