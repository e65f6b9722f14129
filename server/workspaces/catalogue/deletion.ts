import { rename, rm } from 'node:fs/promises'
import { dirname, relative, resolve, sep } from 'node:path'
import type { Progress } from '../../agent/progress/index.ts'
import type { Runs } from '../../agent/runs/index.ts'
import type { AppPaths } from '../../base/appPaths.ts'
import { stringOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { codeOf, messageOf } from '../../base/errors.ts'
import { entryAt, pathExists } from '../../base/files/pathExists.ts'
import { isPathInside, isPlainName, resolveLinks } from '../../base/files/pathInside.ts'
import { removeEmptyFolders } from '../../base/files/removeEmptyFolders.ts'
import { NOBODY, type UserId, userIdText } from '../../base/installation/userId.ts'
import type { Routines } from '../../office/routines/index.ts'
import type { Git } from '../git/index.ts'
import type { Sessions } from '../sessions/index.ts'
import type { Snapshots } from '../snapshots/index.ts'
import { folderNotDeleted, projectNotEmpty, refusal, sessionsLeft } from './errors.ts'
import type { FollowFolders } from './followFolders.ts'
import type { ProjectConfig, ProjectConfigFile } from './projectConfig.ts'
import {
  assertMovable,
  bringBack,
  digestOf,
  emptyRemnant,
  findRemnants,
  isLink,
  remnantOf,
  takeAway,
} from './remnants.ts'
import { folderIdOf } from './renamedArchives.ts'
import type { WorkspaceList } from './workspaceList.ts'

export interface DeletionNeeds {
  runs: Pick<Runs, 'clearRuns' | 'listActiveConversations'>
  sessions: Pick<
    Sessions,
    | 'getSessions'
    | 'getWorkspaceTranscriptFiles'
    | 'listSessionUsers'
    | 'holdingWorkspace'
    | 'clearSessions'
    | 'forgetWorkspace'
  >
  routines: Pick<Routines, 'registerTaskWorkspace' | 'removeTaskWorkspace'>
  snapshots: Pick<Snapshots, 'forgetProtectionPoints'>
  git: Pick<Git, 'takeOutRepositories'>
  progress: {
    taskExecutionStore: Pick<Progress['taskExecutionStore'], 'deleteProject'>
    progressEventStore: Pick<Progress['progressEventStore'], 'deleteProject'>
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

interface DeleteOptions {
  /** The folder goes too; without it the workspace is archived. */
  deleteWorkspace?: boolean
  /** Also a workspace that has sessions. */
  force?: boolean
  userId?: UserId
}

export interface WorkspaceDeletion {
  /** A workspace with sessions, archived ones included, goes only by force. */
  deleteProject(projectName: string, options?: DeleteOptions): Promise<unknown>
  /** Whether a folder is a workspace or has one in it, archived or not: whoever deletes it deletes more than files. */
  holdsWorkspace(folder: string): Promise<boolean>
  /** For a start: finishes what the last process was deleting when it was killed. */
  finishDeletions(): Promise<void>
}

interface Leaving {
  projectName: string
  folder: string
  /** Where the folder lies until nothing is left of the workspace. */
  remnant: string
  userId: UserId
}

export function createWorkspaceDeletion(
  env: Environment,
  needs: DeletionNeeds,
  parts: Pick<ProjectConfigFile, 'loadProjectConfig' | 'updateProjectConfig'> &
    Pick<WorkspaceList, 'resolveProjectFullPath'> &
    Pick<FollowFolders, 'findPresentKey'>,
): WorkspaceDeletion {
  const { loadProjectConfig, updateProjectConfig, resolveProjectFullPath } = parts

  /** A workspace is everybody's who works in it, and a deletion takes what each of them has there. */
  const usersOf = async (userId: UserId) =>
    new Set([userIdText(userId) ?? NOBODY, NOBODY, ...(await needs.sessions.listSessionUsers())])

  async function countSessions(projectName: string, userId: UserId): Promise<number> {
    const files = new Set<string>()
    for (const user of await usersOf(userId)) {
      for (const file of await needs.sessions.getWorkspaceTranscriptFiles(projectName, user)) files.add(file)
    }
    return files.size
  }

  async function hasSessions(projectName: string, userId: UserId): Promise<boolean> {
    for (const user of await usersOf(userId)) {
      const { total } = await needs.sessions.getSessions(projectName, 1, 0, user, { archived: 'include' })
      if (total > 0) return true
    }
    return false
  }

  /** Takes the workspace off the list although its folder stays, so that the next scan doesn't bring it back. */
  async function leaveDeletionMark(projectName: string, folder: string | null): Promise<void> {
    const present = folder && (await folderIdOf(folder))
    await updateProjectConfig((config) => {
      const { displayName, description, originalPath, folderId: before } = config[projectName] ?? {}
      const folderId = present || stringOf(before)
      config[projectName] = {
        displayName,
        description,
        originalPath: stringOf(originalPath) || folder,
        ...(folderId && { folderId }),
        deleted: true,
        deletedAt: new Date().toISOString(),
      }
    })
  }

  /** Answers what is leaving when the folder goes, too. */
  async function purge(projectName: string, options: DeleteOptions): Promise<Leaving | null> {
    const { deleteWorkspace = false, force = false, userId } = options
    if (!force && !(await isProjectEmpty(projectName, userId))) {
      throw projectNotEmpty(await countSessions(projectName, userId))
    }
    const folder = await resolveProjectFullPath(projectName)
    if (folder === env.paths.getMivoDir()) throw refusal('SYSTEM_WORKSPACE')
    // A change that changes nothing: when the file is damaged, this fails before anything is gone.
    const config = await updateProjectConfig((config) => config)
    const entry = config[projectName]
    if (!folder && !entry) throw refusal('PROJECT_NOT_FOUND')
    const ownFolder = entry?.originalPath ? resolve(stringOf(entry.originalPath)) : null
    if (deleteWorkspace && ownFolder) await assertRemovable(env.paths, ownFolder, folder, config)
    if (folder) {
      const isArchived = !deleteWorkspace
      await needs.routines.removeTaskWorkspace({ projectName, workspacePath: folder, isArchived })
    }
    await needs.runs.clearRuns({ projectName })
    if (!deleteWorkspace) {
      await leaveDeletionMark(projectName, folder)
      return null
    }

    const clearSessions = async () => {
      if (!force) return
      env.log.info(`Force deleting project ${projectName}`)
      for (const user of await usersOf(userId)) {
        if (!(await needs.sessions.clearSessions(projectName, user))) throw sessionsLeft(projectName)
      }
    }
    if (!ownFolder) {
      await clearSessions()
      for (const user of await usersOf(userId)) await needs.sessions.forgetWorkspace(projectName, user)
      await leaveDeletionMark(projectName, folder)
      return null
    }
    const leaving = { projectName, folder: ownFolder, remnant: remnantOf(ownFolder, userId), userId }
    const refuse = (error: unknown) => {
      throw folderNotDeleted(ownFolder, error)
    }
    await forget(leaving, async () => {
      // A workspace that stays keeps its conversations.
      await assertMovable(ownFolder, leaving.remnant).catch(refuse)
      await clearSessions()
      await takeAway(ownFolder, leaving.remnant).catch(refuse)
    })
    return leaving
  }

  /** A new workspace in the same place must begin with nothing of this one. Whatever is gone already is no error. */
  async function forget(leaving: Leaving, begin: () => Promise<void> = async () => {}): Promise<void> {
    const { projectName, folder, remnant, userId } = leaving
    const removeFolder = async () => {
      await begin()
      if (await isLink(remnant)) return
      try {
        await needs.git.takeOutRepositories(folder, remnant)
        // Before anything is written: the disk may be full.
        await emptyRemnant(remnant)
      } catch (error) {
        // What can't be removed lies where people see it.
        await rename(remnant, folder)
        throw folderNotDeleted(folder, error)
      }
    }
    await needs.snapshots.forgetProtectionPoints(projectName, folder, removeFolder).catch((error) => {
      throw codeOf(error) === 'SNAPSHOT_LOCK_TIMEOUT' ? refusal('PROTECTION_POINTS_BUSY', error) : error
    })
    const users = [...(await usersOf(userId))]
    for (const user of users) await needs.sessions.forgetWorkspace(projectName, user, folder)
    await env.departures.workspace.tell({ projectName, folder, users })
  }

  async function forgetProgress(projectName: string, userId: UserId): Promise<void> {
    for (const user of await usersOf(userId)) {
      try {
        await needs.progress.taskExecutionStore.deleteProject(projectName, user)
      } catch (error) {
        env.log.warn('[TaskExecutions] project delete degraded:', messageOf(error))
      }
      await needs.progress.progressEventStore.deleteProject(projectName, user)
    }
  }

  /** Takes the workspace out of the organisation, too; the last trace to go is the one that a start looks for. */
  async function carryOut(
    projectName: string,
    { userId, deleteWorkspace }: DeleteOptions,
    purge: () => Promise<Leaving | null>,
  ): Promise<unknown> {
    const action = deleteWorkspace ? ('delete' as const) : ('archive' as const)
    const input = { workspaceId: projectName, userId: userIdText(userId) ?? NOBODY, action }
    const { id: planId } = await needs.playbooks.planWorkspaceLifecycle(input)
    let leaving: Leaving | null = null
    const result = await needs.playbooks.executeWorkspaceLifecycle({
      ...input,
      planId,
      async purge() {
        leaving = await purge()
        return true
      },
    })
    if (deleteWorkspace) await forgetProgress(projectName, userId)
    if (leaving) await forgetEntry(leaving)
    return result
  }

  async function forgetEntry({ projectName, remnant }: Leaving): Promise<void> {
    await updateProjectConfig((config) => {
      delete config[projectName]
    })
    await rm(remnant, { recursive: true, force: true })
    // It stays as long as something of others lies in it.
    await removeEmptyFolders(env.paths.getProjectStateDir(projectName))
  }

  async function finishDeletion(
    remnant: string,
    userId: UserId,
    workspace: Pick<Leaving, 'projectName' | 'folder'> | undefined,
  ): Promise<void> {
    // What is kept under the key belongs to the folder that is there by now.
    if (!workspace || (await entryAt(workspace.folder))) {
      return rm(remnant, { recursive: true, force: true })
    }
    const leaving = { ...workspace, remnant, userId }
    await carryOut(workspace.projectName, { userId, deleteWorkspace: true }, async () => {
      await forget(leaving)
      return leaving
    })
  }

  /** False also when that can't be told. */
  async function isProjectEmpty(projectName: string, userId: UserId): Promise<boolean> {
    // The first words of a conversation are not written down yet.
    if (needs.runs.listActiveConversations().some((run) => run.projectName === projectName)) return false
    try {
      return !(await hasSessions(projectName, userId))
    } catch (error) {
      env.log.error(`Error checking if project ${projectName} is empty:`, error)
      return false
    }
  }

  async function deleteProjectFiles(projectName: string, options: DeleteOptions): Promise<Leaving | null> {
    try {
      const users = await usersOf(options.userId)
      return await needs.sessions.holdingWorkspace(projectName, users, () => purge(projectName, options))
    } catch (error) {
      env.log.error(`Error deleting project ${projectName}:`, error)
      // It is still there, and goes on with what it did.
      await needs.routines.registerTaskWorkspace(projectName).catch(() => {})
      throw error
    }
  }

  return {
    async deleteProject(asked, options = {}) {
      if (!options.force && !(await isProjectEmpty(asked, options.userId))) throw projectNotEmpty()
      if (!isPlainName(asked)) throw refusal('INVALID_PROJECT_NAME')
      const endWork = () => needs.runs.clearRuns({ projectName: asked })
      const projectName = await parts.findPresentKey(asked, endWork)
      // In a second tab somebody may be quicker.
      return env.stateFiles.inTurn(env.paths.getProjectStateDir(projectName), () =>
        carryOut(projectName, options, () => deleteProjectFiles(projectName, options)),
      )
    },

    holdsWorkspace: async (folder) => (await listWorkspacesIn(folder, await loadProjectConfig())).length > 0,

    async finishDeletions() {
      const entries = Object.entries(await loadProjectConfig())
      const workspaces = entries
        .filter(([, { originalPath }]) => stringOf(originalPath) !== '')
        .map(([projectName, { originalPath }]) => ({ projectName, folder: resolve(stringOf(originalPath)) }))
      for (const { folder } of workspaces) {
        await bringBack(folder).catch((error) =>
          env.log.error(`The workspace ${folder} could not be brought back:`, error),
        )
      }
      const parents = workspaces.map(({ folder }) => dirname(folder))
      for (const { path, digest, userId } of await findRemnants([env.paths.getAppHomeDir(), ...parents])) {
        const workspace = workspaces.find(({ folder }) => digestOf(folder) === digest)
        await finishDeletion(path, userId, workspace).catch((error) => {
          env.log.error(`What is left of ${workspace?.folder ?? path} could not be deleted:`, error)
        })
      }
    },
  }
}

/**
 * Refuses every folder that isn't a workspace's own, wherever its links lead: what the configuration names
 * as a workspace's folder is about to be removed with all that it holds. `shown` is the folder that people
 * see under the workspace's key.
 */
async function assertRemovable(
  paths: AppPaths,
  folder: string,
  shown: string | null,
  config: ProjectConfig,
): Promise<void> {
  const root = await resolveLinks(paths.getAppHomeDir())
  const mivo = await resolveLinks(paths.getMivoDir())
  const real = await resolveLinks(folder)
  const refuse = (reason: string) => {
    throw folderNotDeleted(folder, reason)
  }
  // `a-b` and `a/b` share a key: whoever deletes the one must not lose the other.
  if (shown !== null && shown !== folder) refuse(`the workspace shown is ${shown}`)
  if (real === root || !isPathInside(root, real)) refuse('it does not lie below the workspace root')
  if (isPathInside(mivo, real) || isPathInside(real, mivo)) refuse('it belongs to the assistant')
  const names = relative(root, real).split(sep)
  if (names.some((name) => name.startsWith('.'))) refuse('it belongs to the system')
  const within = (await listWorkspacesIn(folder, config)).find(({ path }) => path !== folder)
  if (!within) return
  refuse(`${within.path} is ${within.isArchived ? 'an archived workspace' : 'a workspace of its own'}`)
}

/** The folder itself counts, and so do archived ones: nobody sees them, but their files were to be kept. */
async function listWorkspacesIn(folder: string, config: ProjectConfig) {
  const found: { path: string; isArchived: boolean }[] = []
  for (const { originalPath, deleted } of Object.values(config)) {
    const path = stringOf(originalPath)
    if (path === '' || !isPathInside(folder, path) || !(await pathExists(path))) continue
    found.push({ path, isArchived: Boolean(deleted) })
  }
  return found
}
