import { rm } from 'node:fs/promises'
import { basename, join, resolve } from 'node:path'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { isPlainName } from '../../base/pathInside.ts'
import { folderNotDeleted, notDeleted, projectNotEmpty, refusal } from './errors.ts'
import type { ProjectConfigFile } from './projectConfig.ts'
import { stringOf } from './projectEntry.ts'
import { assertRemovable } from './removableFolder.ts'
import { type UserId, userIdText } from './workspace.ts'
import type { WorkspaceList } from './workspaceList.ts'

interface RoomScope {
  workspaceId: string
  userId: string
  conversationId?: string
}

/** `ok` false, with a reason, when the records are still there. */
type RoomDeletion = { ok: boolean; reason?: string | null }

export interface DeletionNeeds {
  sessions: {
    getSessions(
      projectName: string,
      limit: number,
      offset: number,
      userId: string | null,
      options: { archived: 'include' },
    ): Promise<{ total: number }>
    /** Exactly the transcripts that belong to this workspace alone. Fails when a folder can't be read. */
    getWorkspaceTranscriptFiles(projectName: string, userId: string | null): Promise<string[]>
    /** The folder in which the user's own agent keeps one folder of transcripts for each workspace key. */
    getScopedClaudeProjectsDir(userId: string | null): string
    getSessionTranscriptFiles(
      projectName: string,
      sessionId: string,
      userId: string | null,
    ): Promise<string[]>
    parseJsonlSessions(file: string): Promise<{ id: string }[]>
    removeSessionMetadata(projectName: string, sessionId: string, userId: string | null): Promise<boolean>
    clearProjectDirectoryCache(): void
  }
  rooms: {
    isSessionRoomEnabled(): boolean
    /** Stops the rooms' work in a session, or in a whole workspace, and keeps new work out until released. */
    abortSessionRoom(scope: RoomScope, workspace?: boolean): () => void
    sessionRoomStore: {
      deleteSession(input: { scope: RoomScope }): RoomDeletion
      deleteWorkspace(input: { scope: RoomScope }): RoomDeletion
    }
  }
  playbooks: {
    /** Refuses the workspace root and the assistant's workspace. */
    planWorkspaceLifecycle(input: LifecycleInput): Promise<{ id: string }>
    /**
     * Takes the workspace out of the organisation, then calls `purge`: after "delete" it removes sessions and
     * folder, after "archive" it keeps them and only takes the workspace off the list.
     */
    executeWorkspaceLifecycle(
      input: LifecycleInput & { planId: string; purge: () => Promise<true> },
    ): Promise<unknown>
  }
}

interface LifecycleInput {
  workspaceId: string
  action: 'archive' | 'delete'
  userId: string
}

export interface DeleteOptions {
  /** The folder goes too; without it the workspace is archived. */
  deleteWorkspace?: boolean
  /** Also a workspace that has sessions. */
  force?: boolean
  userId?: UserId
}

export interface WorkspaceDeletion {
  /** Whether it has no session at all, archived ones included; false when that can't be told. */
  isProjectEmpty(projectName: string, userId?: UserId): Promise<boolean>
  clearProjectSessions(projectName: string, userId?: UserId): Promise<number>
  deleteProject(projectName: string, options?: DeleteOptions): Promise<unknown>
  deleteProjectFiles(projectName: string, options?: DeleteOptions): Promise<true>
  deleteSession(projectName: string, sessionId: string, userId?: UserId): Promise<void>
}

export function createWorkspaceDeletion(
  env: Environment,
  needs: DeletionNeeds,
  parts: Pick<ProjectConfigFile, 'updateProjectConfig'> & Pick<WorkspaceList, 'resolveProjectFullPath'>,
): WorkspaceDeletion {
  const { updateProjectConfig, resolveProjectFullPath } = parts

  async function holdingRooms<T>(scope: RoomScope, work: () => Promise<T>): Promise<T> {
    const release = needs.rooms.abortSessionRoom(scope, scope.conversationId === undefined)
    try {
      return await work()
    } finally {
      release()
    }
  }

  function deleteRooms(scope: RoomScope): void {
    if (!needs.rooms.isSessionRoomEnabled()) return
    const { ok, reason } = needs.rooms.sessionRoomStore.deleteWorkspace({ scope })
    if (!ok) throw notDeleted(`the rooms of ${scope.workspaceId}`, reason)
  }

  async function countSessions(projectName: string, userId: UserId): Promise<number> {
    const options = { archived: 'include' } as const
    return (await needs.sessions.getSessions(projectName, 1, 0, userIdText(userId), options)).total
  }

  /** Removes the workspace's own transcripts; folders of transcripts may be shared with other workspaces. */
  async function clearSessions(projectName: string, scope: RoomScope, userId: UserId) {
    let removed = 0
    let complete = true
    try {
      for (const file of await needs.sessions.getWorkspaceTranscriptFiles(projectName, userIdText(userId))) {
        await removeTranscript(file)
        env.log.info('Cleared session file:', file)
        removed++
      }
    } catch (error) {
      env.log.warn(`Cannot clear every session of ${projectName}:`, messageOf(error))
      complete = false
    }
    // What is left can be cleared by a later try, which needs the rooms.
    if (complete) deleteRooms(scope)
    env.log.info(`Cleared ${removed} session files from project ${projectName}`)
    return { removed, complete }
  }

  /** Takes the workspace off the list although its folder stays, so that the next scan doesn't bring it back. */
  async function leaveDeletionMark(projectName: string, folder: string | null): Promise<void> {
    await updateProjectConfig((config) => {
      const { displayName, description, originalPath } = config[projectName] ?? {}
      config[projectName] = {
        displayName,
        description,
        originalPath: stringOf(originalPath) || folder,
        deleted: true,
        deletedAt: new Date().toISOString(),
      }
    })
  }

  async function purge(projectName: string, scope: RoomScope, options: DeleteOptions): Promise<void> {
    const { deleteWorkspace = false, force = false, userId } = options
    if (!force && !(await isProjectEmpty(projectName, userId))) {
      throw projectNotEmpty(await countSessions(projectName, userId))
    }
    const folder = await resolveProjectFullPath(projectName)
    if (folder === env.paths.getMivoDir()) throw refusal('SYSTEM_WORKSPACE')
    // A change that changes nothing: when the file can't be written, this fails before anything is gone.
    const entry = await updateProjectConfig((config) => config[projectName])
    if (!folder && !entry) throw refusal('PROJECT_NOT_FOUND')
    if (!deleteWorkspace) return leaveDeletionMark(projectName, folder)

    const ownFolder = entry?.originalPath ? resolve(stringOf(entry.originalPath)) : null
    if (ownFolder) await assertRemovable(env.paths, ownFolder, folder)
    if (force) {
      env.log.info(`Force deleting project ${projectName}`)
      const { complete } = await clearSessions(projectName, scope, userId)
      if (!complete) throw notDeleted(`every session of ${projectName}`)
    }
    const transcripts = join(needs.sessions.getScopedClaudeProjectsDir(userIdText(userId)), projectName)
    await rm(transcripts, { recursive: true, force: true })
    deleteRooms(scope)
    if (!ownFolder) return leaveDeletionMark(projectName, folder)
    await removeFolder(ownFolder)
    await updateProjectConfig((config) => {
      delete config[projectName]
    })
  }

  async function isProjectEmpty(projectName: string, userId?: UserId): Promise<boolean> {
    try {
      return (await countSessions(projectName, userId)) === 0
    } catch (error) {
      env.log.error(`Error checking if project ${projectName} is empty:`, error)
      return false
    }
  }

  async function deleteProjectFiles(projectName: string, options: DeleteOptions = {}): Promise<true> {
    const scope = workspaceScope(projectName, options.userId)
    try {
      await holdingRooms(scope, () => purge(projectName, scope, options))
    } catch (error) {
      env.log.error(`Error deleting project ${projectName}:`, error)
      throw error
    }
    needs.sessions.clearProjectDirectoryCache()
    return true
  }

  return {
    isProjectEmpty,
    deleteProjectFiles,

    async clearProjectSessions(projectName, userId) {
      const scope = workspaceScope(projectName, userId)
      try {
        return (await holdingRooms(scope, () => clearSessions(projectName, scope, userId))).removed
      } catch (error) {
        env.log.error(`Error clearing sessions for project ${projectName}:`, error)
        throw error
      }
    },

    async deleteProject(projectName, options = {}) {
      if (!options.force && !(await isProjectEmpty(projectName, options.userId))) throw projectNotEmpty()
      const { workspaceId, userId } = workspaceScope(projectName, options.userId)
      const input = { workspaceId, userId, action: options.deleteWorkspace ? 'delete' : 'archive' } as const
      const plan = await needs.playbooks.planWorkspaceLifecycle(input)
      const purge = () => deleteProjectFiles(projectName, options)
      return needs.playbooks.executeWorkspaceLifecycle({ ...input, planId: plan.id, purge })
    },

    async deleteSession(projectName, sessionId, userId) {
      if (!isPlainName(sessionId)) throw refusal('INVALID_SESSION_ID')
      const user = userIdText(userId)
      const scope = { ...workspaceScope(projectName, userId), conversationId: sessionId }
      await holdingRooms(scope, async () => {
        // Once it is recorded as deleted, nobody finds its files any more.
        const files = await needs.sessions.getSessionTranscriptFiles(projectName, sessionId, user)
        const own = await Promise.all(files.map((file) => belongsTo(sessionId, file)))
        const { ok, reason } = needs.rooms.sessionRoomStore.deleteSession({ scope })
        if (!ok) throw notDeleted(`the session ${sessionId}`, reason)
        await needs.sessions.removeSessionMetadata(projectName, sessionId, user)
        for (const [index, file] of files.entries()) {
          if (own[index]) await removeTranscript(file).catch((error) => env.log.warn('Left behind:', error))
        }
      })
    },
  }

  /** Transcripts of earlier releases may hold several sessions; those stay for the sake of the others. */
  async function belongsTo(sessionId: string, file: string): Promise<boolean> {
    if (basename(file) !== `${sessionId}.jsonl`) return false
    return (await needs.sessions.parseJsonlSessions(file)).every((session) => session.id === sessionId)
  }
}

/** With the folder beside it, in which the agent program keeps what the session's helpers did. */
async function removeTranscript(file: string): Promise<void> {
  await rm(file.slice(0, -'.jsonl'.length), { recursive: true, force: true })
  await rm(file, { force: true })
}

async function removeFolder(folder: string): Promise<void> {
  try {
    // A link is removed, never what it points to.
    await rm(folder, { recursive: true, force: true })
  } catch (error) {
    throw folderNotDeleted(folder, error)
  }
}

function workspaceScope(projectName: string, userId: UserId): RoomScope {
  if (!isPlainName(projectName)) throw refusal('INVALID_PROJECT_NAME')
  return { workspaceId: projectName, userId: userIdText(userId) ?? 'default' }
}
