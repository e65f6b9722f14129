import { rm } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import type { Environment } from '../../base/environment.ts'
import { folderNotDeleted, notDeleted, projectNotEmpty, refusal } from './errors.ts'
import type { ProjectConfigFile } from './projectConfig.ts'
import { stringOf } from './projectEntry.ts'
import { assertRemovable } from './removableFolder.ts'
import {
  createSessionDeletion,
  type RoomScope,
  type SessionDeletionNeeds,
  workspaceScope,
} from './sessionDeletion.ts'
import { type UserId, userIdText } from './workspace.ts'
import type { WorkspaceList } from './workspaceList.ts'

export interface DeletionNeeds extends SessionDeletionNeeds {
  sessions: SessionDeletionNeeds['sessions'] & {
    getSessions(
      projectName: string,
      limit: number,
      offset: number,
      userId: string | null,
      options: { archived: 'include' },
    ): Promise<{ total: number }>
    /** The folder in which the user's own agent keeps one folder of transcripts for each workspace key. */
    getScopedClaudeProjectsDir(userId: string | null): string
    clearProjectDirectoryCache(): void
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
  const { holdingRooms, deleteRooms, clearSessions, deleteSession } = createSessionDeletion(env, needs)

  async function countSessions(projectName: string, userId: UserId): Promise<number> {
    const options = { archived: 'include' } as const
    return (await needs.sessions.getSessions(projectName, 1, 0, userIdText(userId), options)).total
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
    const config = await updateProjectConfig((config) => config)
    const entry = config[projectName]
    if (!folder && !entry) throw refusal('PROJECT_NOT_FOUND')
    if (!deleteWorkspace) return leaveDeletionMark(projectName, folder)

    const ownFolder = entry?.originalPath ? resolve(stringOf(entry.originalPath)) : null
    if (ownFolder) await assertRemovable(env.paths, ownFolder, folder, config)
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
    deleteSession,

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
  }
}

async function removeFolder(folder: string): Promise<void> {
  try {
    // A link is removed, never what it points to.
    await rm(folder, { recursive: true, force: true })
  } catch (error) {
    throw folderNotDeleted(folder, error)
  }
}
