/*
 * Joins the parts that deal with workspaces into one object. The factory creates each part once,
 * in the order in which they need each other: the list cache and the config file, then the
 * follower of renamed folders, then records and the list, and after them creation and deletion.
 * The config file and the follower share one cache invalidation, so that a change in either makes
 * the cached list stale. At the end the parts are spread into the result, while the routes get a
 * selection of their own.
 */
import { resolve } from 'node:path'
import type { FastifyPluginAsync } from 'fastify'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import type { UserId } from '../../base/installation/userId.ts'
import type { Snapshots } from '../snapshots/index.ts'
import { type CreationNeeds, createWorkspaceCreation, type WorkspaceCreation } from './creation.ts'
import { createWorkspaceDeletion, type DeletionNeeds, type WorkspaceDeletion } from './deletion.ts'
import { refusal } from './errors.ts'
import { createFollowFolders, type FollowFolders, type FollowFoldersNeeds } from './followFolders.ts'
import { createInventoryRoute, type InventoryNeeds } from './inventory.ts'
import { createEnsureMivoOutputStyles, type OutputStylesNeeds } from './outputStyles.ts'
import { createProjectConfigFile, type ProjectConfigFile } from './projectConfig.ts'
import {
  createBroadcastProjectsUpdated,
  createProjectListCache,
  type ProjectListCache,
  type ProjectsUpdatedNeeds,
} from './projectListCache.ts'
import { createProjectRoutes } from './projectRoutes.ts'
import { createServiceConfigs, type ServiceConfigs } from './serviceConfig.ts'
import { createWatchWorkspaceFolders, type WatchWorkspaceFolders } from './watchFolders.ts'
import { createWelcome } from './welcome.ts'
import { createWorkspaceRecords, type Workspace, type WorkspaceRecordsNeeds } from './workspace.ts'
import {
  type FileDiscoveryNeeds,
  type ListWorkspaceFilesOptions,
  listWorkspaceFiles,
  persistableFileDiscoveryHints,
  type ToolPackHints,
  type WorkspaceFileListing,
} from './workspaceFileListing.ts'
import { createWorkspaceList, type WorkspaceList, type WorkspaceListNeeds } from './workspaceList.ts'

export type { Workspace } from './workspace.ts'
export type { ListWorkspaceFilesOptions, WorkspaceFileListing } from './workspaceFileListing.ts'
export type { WorkspaceList } from './workspaceList.ts'

/**
 * Each part declares its own needs, and the intersection lets the factory hand `needs` over whole.
 * A new part that needs something adds its type here.
 */
export type CatalogueNeeds = WorkspaceRecordsNeeds &
  WorkspaceListNeeds &
  ProjectsUpdatedNeeds &
  OutputStylesNeeds &
  CreationNeeds &
  DeletionNeeds &
  InventoryNeeds &
  FollowFoldersNeeds &
  FileDiscoveryNeeds & { snapshots: Pick<Snapshots, 'warmSnapshotRepo'> }

/** Which folders are workspaces, what is configured about each, and how they come and go. */
export interface Catalogue
  extends ProjectConfigFile,
    Pick<FollowFolders, 'findKeyAtRest' | 'keepName'>,
    ProjectListCache,
    Omit<WorkspaceList, 'collectListedProjects' | 'findUnusedFolders'>,
    WorkspaceCreation,
    WorkspaceDeletion,
    ServiceConfigs,
    Pick<FollowFolders, 'untilFollowed'> {
  /** The list of `getProjects` without sessions, always read anew and without any side effect. */
  listProjectsMetadata(userId?: UserId): Promise<Workspace[]>
  /** The folder of a workspace that a client names by its path; fails for any other folder. */
  resolveAuthorizedProjectPath(input: { projectPath: unknown; userId?: UserId }): Promise<string>
  listWorkspaceFiles(options: ListWorkspaceFilesOptions): Promise<WorkspaceFileListing>
  persistableFileDiscoveryHints(hints: unknown, options?: { at?: Date | string }): ToolPackHints | null
  /** Sends every open page its user's workspaces anew, with what has changed. */
  broadcastProjectsUpdated(changeType: string): Promise<void>
  watchWorkspaceFolders: WatchWorkspaceFolders
  /** For whoever gives folders other names: those that are workspaces take their things along, behind the caller's back. */
  followRenamed(): Promise<void>
  /** Prepares a workspace's protection points in the background, at its first use in this process. */
  warmSnapshotRepoOnce(projectName: string): void
  /**
   * Holds the inventory route alone. Its caller has no session, so the route checks each request
   * itself.
   */
  openRoutes: FastifyPluginAsync
  routes: FastifyPluginAsync
}

export function createCatalogue(env: Environment, needs: CatalogueNeeds): Catalogue {
  const ensureMivoOutputStyles = createEnsureMivoOutputStyles(env, needs)
  // `list` is declared further down and depends on this cache by way of `config` and `following`.
  // The arrow function breaks that circle by reading `list` only when it is called; a call before
  // `list` is initialised would throw a ReferenceError.
  const cache = createProjectListCache((userId) =>
    list.collectListedProjects(userId, { withSessions: true, sideEffects: true }),
  )
  const config = createProjectConfigFile(env, cache.invalidateProjectsCache)
  // Calls the invalidation when a folder starts to be followed, when links at its old names are
  // set up, and when it is done. It has to exist before `records` and `list`, which both receive
  // it.
  const following = createFollowFolders(env, needs, cache.invalidateProjectsCache)
  const records = createWorkspaceRecords(env, needs, ensureMivoOutputStyles, following)
  const list = createWorkspaceList(env, needs, config, records, following)
  const services = createServiceConfigs(env)
  const welcome = createWelcome(env, needs, following)
  const creation = createWorkspaceCreation(env, needs, {
    ...config,
    ...list,
    ...services,
    ...following,
    ensureMivoOutputStyles,
    welcome,
  })
  const deletion = createWorkspaceDeletion(env, needs, { ...config, ...list, ...following })
  const broadcastProjectsUpdated = createBroadcastProjectsUpdated(env, needs, cache)
  // Takes the two functions out that the `Catalogue` type omits. TypeScript does not report
  // surplus properties that come from a spread, so without this they would be reachable on the
  // result at run time.
  const { collectListedProjects, findUnusedFolders: _, ...lookups } = list

  const warmedSnapshotProjects = new Set<string>()
  function warmSnapshotRepoOnce(projectName: string): void {
    if (!projectName || warmedSnapshotProjects.has(projectName)) return
    // Noted before the work starts, so that a second call during the warm-up does not start
    // another. The name stays in the set after a failure too: that is logged, and this function
    // does not try again.
    warmedSnapshotProjects.add(projectName)
    // Nobody awaits this promise, so its rejection has to be handled here or it would be an
    // unhandled one.
    needs.snapshots.warmSnapshotRepo(projectName).catch((error: unknown) => {
      env.log.warn('Snapshot warm-up failed:', projectName, messageOf(error))
    })
  }

  // What the project routes may use: the whole `list`, with the two functions that `lookups`
  // lacks, but neither `services` nor `following`.
  const parts = {
    ...config,
    ...cache,
    ...list,
    ...creation,
    ...deletion,
    broadcastProjectsUpdated,
    warmSnapshotRepoOnce,
  }

  // Where two spreads have a property of the same name, the later one wins, so the order matters
  // as soon as names overlap.
  return {
    ...config,
    ...cache,
    ...lookups,
    ...creation,
    ...deletion,
    ...services,
    broadcastProjectsUpdated,
    watchWorkspaceFolders: createWatchWorkspaceFolders(env, needs, {
      ...config,
      ...list,
      ...following,
      welcome,
      broadcastProjectsUpdated,
    }),
    followRenamed: following.followRenamed,
    untilFollowed: following.untilFollowed,
    findKeyAtRest: following.findKeyAtRest,
    keepName: following.keepName,
    warmSnapshotRepoOnce,
    // Goes past the cache, whose loader asks for sessions and side effects.
    listProjectsMetadata: (userId) =>
      collectListedProjects(userId, { withSessions: false, sideEffects: false }),
    listWorkspaceFiles: (options) => listWorkspaceFiles(needs, options),
    persistableFileDiscoveryHints: (hints, options) => persistableFileDiscoveryHints(needs, hints, options),

    async resolveAuthorizedProjectPath({ projectPath, userId }) {
      // The path comes from a client and may be of any type. Both 42 and '' end here, while a
      // proper string that matches no workspace of this user gets the other refusal below.
      if (typeof projectPath !== 'string' || projectPath === '') {
        throw refusal('PROJECT_PATH_REQUIRED')
      }
      const project = await list.findProjectByWorkspacePath(projectPath, userId)
      // Answers with the path that the list has for the workspace, not with the client's spelling
      // of it.
      if (project) return resolve(project.fullPath)
      throw refusal('PROJECT_PATH_UNAUTHORIZED')
    },

    openRoutes: createInventoryRoute(env, needs, list),
    routes: createProjectRoutes(env, parts),
  }
}
