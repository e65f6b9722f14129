import { rm } from 'node:fs/promises'
import { relative, resolve, sep } from 'node:path'
import type { Live } from '../../agent/live/index.ts'
import type { Runs } from '../../agent/runs/index.ts'
import type { AppPaths } from '../../base/appPaths.ts'
import type { Environment } from '../../base/environment.ts'
import { pathExists } from '../../base/pathExists.ts'
import { isPathInside, isPlainName, resolveLinks } from '../../base/pathInside.ts'
import { type UserId, userIdText } from '../../base/userId.ts'
import type { Routines } from '../../office/routines/index.ts'
import type { Connectors } from '../../outside/connectors/index.ts'
import type { Artifacts } from '../../records/artifacts/index.ts'
import type { Deliveries } from '../../records/deliveries/index.ts'
import type { Versions } from '../../records/versions/index.ts'
import type { Git } from '../git/index.ts'
import type { Sessions } from '../sessions/index.ts'
import type { Snapshots } from '../snapshots/index.ts'
import { folderNotDeleted, projectNotEmpty, refusal, sessionsLeft } from './errors.ts'
import { type ProjectConfig, type ProjectConfigFile, stringOf } from './projectConfig.ts'
import type { WorkspaceList } from './workspaceList.ts'

export interface DeletionNeeds {
  runs: Pick<Runs, 'clearRuns' | 'listActiveConversations'>
  live: Pick<Live, 'removeRunScratchDir'>
  sessions: Pick<Sessions, 'getSessions' | 'holdingWorkspace' | 'clearSessions' | 'forgetWorkspace'>
  versions: Pick<Versions, 'forgetWorkspaceFiles'>
  deliveries: Pick<Deliveries, 'forgetDeliveries'>
  routines: Pick<Routines, 'registerTaskWorkspace' | 'removeTaskWorkspace'>
  snapshots: Pick<Snapshots, 'forgetProtectionPoints'>
  git: Pick<Git, 'forgetRemoteCredentials' | 'prepareRemoval'>
  artifacts: Pick<Artifacts, 'forgetArtifacts'>
  connectors: Pick<Connectors, 'forgetWorkspaceConnectors'>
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
}

export function createWorkspaceDeletion(
  env: Environment,
  needs: DeletionNeeds,
  parts: Pick<ProjectConfigFile, 'updateProjectConfig'> & Pick<WorkspaceList, 'resolveProjectFullPath'>,
): WorkspaceDeletion {
  const { updateProjectConfig, resolveProjectFullPath } = parts

  async function countSessions(projectName: string, userId: UserId): Promise<number> {
    const { total } = await needs.sessions.getSessions(projectName, 1, 0, userId, { archived: 'include' })
    return total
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

  async function purge(projectName: string, options: DeleteOptions): Promise<void> {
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
    const ownFolder = entry?.originalPath ? resolve(stringOf(entry.originalPath)) : null
    if (deleteWorkspace && ownFolder) await assertRemovable(env.paths, ownFolder, folder, config)
    if (folder) await needs.routines.removeTaskWorkspace({ projectName, workspacePath: folder })
    await needs.runs.clearRuns({ projectName })
    if (!deleteWorkspace) return leaveDeletionMark(projectName, folder)

    if (force) {
      env.log.info(`Force deleting project ${projectName}`)
      if (!(await needs.sessions.clearSessions(projectName, userId))) throw sessionsLeft(projectName)
    }
    await needs.sessions.forgetWorkspace(projectName, userId)
    if (!ownFolder) return leaveDeletionMark(projectName, folder)
    const removeRepositories = await needs.git.prepareRemoval(ownFolder)
    await removeFolder(ownFolder)
    await needs.live.removeRunScratchDir({ userId: userIdText(userId), workingDir: ownFolder })
    // A new workspace in the same place must begin with nothing of this one.
    needs.versions.forgetWorkspaceFiles(projectName)
    await needs.deliveries.forgetDeliveries(projectName)
    await needs.snapshots.forgetProtectionPoints(projectName, ownFolder)
    await removeRepositories()
    needs.git.forgetRemoteCredentials(projectName)
    await needs.artifacts.forgetArtifacts(projectName)
    await needs.connectors.forgetWorkspaceConnectors(ownFolder)
    await updateProjectConfig((config) => {
      delete config[projectName]
    })
  }

  /** False also when that can't be told. */
  async function isProjectEmpty(projectName: string, userId: UserId): Promise<boolean> {
    // The first words of a conversation are not written down yet.
    if (needs.runs.listActiveConversations().some((run) => run.projectName === projectName)) return false
    try {
      return (await countSessions(projectName, userId)) === 0
    } catch (error) {
      env.log.error(`Error checking if project ${projectName} is empty:`, error)
      return false
    }
  }

  async function deleteProjectFiles(projectName: string, options: DeleteOptions): Promise<true> {
    try {
      await needs.sessions.holdingWorkspace(projectName, options.userId, () => purge(projectName, options))
    } catch (error) {
      env.log.error(`Error deleting project ${projectName}:`, error)
      // It is still there, and goes on with what it did.
      await needs.routines.registerTaskWorkspace(projectName).catch(() => {})
      throw error
    }
    return true
  }

  return {
    async deleteProject(projectName, options = {}) {
      if (!options.force && !(await isProjectEmpty(projectName, options.userId))) throw projectNotEmpty()
      if (!isPlainName(projectName)) throw refusal('INVALID_PROJECT_NAME')
      const input = {
        workspaceId: projectName,
        userId: userIdText(options.userId) ?? 'default',
        action: options.deleteWorkspace ? ('delete' as const) : ('archive' as const),
      }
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
  for (const entry of Object.values(config)) {
    const other = stringOf(entry.originalPath)
    const isWithin = other !== '' && other !== folder && isPathInside(folder, other)
    if (isWithin && !entry.deleted && (await pathExists(other))) refuse(`${other} is a workspace of its own`)
  }
}
