/*
 * Answers which folders below the root are workspaces, as a list and as single look-ups. Two
 * sources feed both: the folders directly below the root, and config entries registered by path.
 * Scanned folders come first, and a registered entry whose key belongs to a scanned folder is
 * skipped; list and look-ups must keep this same precedence or they would disagree. The record
 * builders decide whether a folder counts as a workspace, and session summaries are added only to
 * a full listing. Config and root are asked for anew at each call, so nothing is kept between
 * calls.
 */
import type { Dirent } from 'node:fs'
import { lstat, readdir } from 'node:fs/promises'
import { basename, dirname, join, relative, resolve } from 'node:path'
import { mapInOrder } from '../../base/async/mapInOrder.ts'
import { stringOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { pathExists } from '../../base/files/pathExists.ts'
import { isPathInside, resolveLinks } from '../../base/files/pathInside.ts'
import type { UserId } from '../../base/installation/userId.ts'
import type { Sessions } from '../sessions/index.ts'
import { refusal } from './errors.ts'
import type { FollowFolders } from './followFolders.ts'
import type { ProjectConfigFile } from './projectConfig.ts'
import {
  encodeProjectKey,
  isProjectScanCandidate,
  leadsToSystemFolder,
  scannedFolderName,
} from './projectKey.ts'
import { isManualProjectEntry, type Workspace, type WorkspaceRecords } from './workspace.ts'

const SUMMARIES_PER_WORKSPACE = 20
/** How many folders, and how many workspaces' transcripts, are read at the same time. */
const FOLDERS_AT_ONCE = 16
const SUMMARIES_AT_ONCE = 4

export interface WorkspaceListNeeds {
  sessions: Pick<Sessions, 'getSessionsSummary' | 'findFirstTranscripts'>
}

export interface WorkspaceList {
  /**
   * The folders below the root that are workspaces, then those registered by path. Only a listing with side
   * effects prepares the assistant's workspace on the way.
   */
  collectListedProjects(
    userId: UserId,
    options: { withSessions: boolean; sideEffects: boolean },
  ): Promise<Workspace[]>
  /** The workspace that the list shows under this key, without reading the other folders or any transcript. */
  findProjectByName(projectName: unknown, userId?: UserId): Promise<Workspace | null>
  /** The same for callers that can't go on without it: fails with 404. */
  getProjectByName(projectName: unknown, userId?: UserId): Promise<Workspace>
  findProjectByWorkspacePath(workspacePath: unknown, userId?: UserId): Promise<Workspace | null>
  /** Only the folder, also of a workspace that the list doesn't show because nobody has worked in it. */
  resolveProjectFullPath(projectName: unknown): Promise<string | null>
  /** The folders directly below the root, by their names, that become workspaces with their first file. */
  findUnusedFolders(): Promise<string[]>
  /** The folders of other workspaces that lie in this one. */
  findNestedWorkspaces(folder: string): Promise<string[]>
}

export function createWorkspaceList(
  env: Environment,
  needs: WorkspaceListNeeds,
  { loadProjectConfig }: Pick<ProjectConfigFile, 'loadProjectConfig'>,
  { buildScannedProject, buildManualProject }: WorkspaceRecords,
  { isSettled, isStandIn, readSteadily }: Pick<FollowFolders, 'isSettled' | 'isStandIn' | 'readSteadily'>,
): WorkspaceList {
  const pathOf = (name: string) => join(env.paths.getAppHomeDir(), name)

  // Fails when the root can't be read, and the callers differ in what they make of that: the list
  // logs it and goes on without scanned folders, a look-up goes on silently, and
  // `findUnusedFolders` passes the error on.
  async function scannedFolders(): Promise<string[]> {
    const entries: Dirent[] = await readdir(env.paths.getAppHomeDir(), { withFileTypes: true })
    // A link is no directory here: its folder belongs to whoever keeps it.
    return entries
      .filter((entry) => entry.isDirectory() || isStandIn(pathOf(entry.name)))
      .filter((entry) => isProjectScanCandidate(entry.name))
      .map((entry) => entry.name)
  }

  // `lstat` doesn't follow a link, so a link to a directory is refused here as it is in the scan.
  // A missing name makes it throw and gives false before `isStandIn` is asked.
  async function isScannedFolder(name: string): Promise<boolean> {
    try {
      return (await lstat(pathOf(name))).isDirectory() || isStandIn(pathOf(name))
    } catch {
      return false
    }
  }

  // Different paths can have the same key, as `a-b` and `a/b` do. These are the keys that no
  // registered entry may claim.
  function scannedKeys(names: string[]): Set<string> {
    return new Set(names.map((name) => encodeProjectKey(join(env.paths.getAppHomeDir(), name))))
  }

  async function withSummaries(projects: Workspace[], userId: UserId): Promise<Workspace[]> {
    // Holds the promise, not its result: workspaces summarised at the same time share one search
    // for the user's transcripts, and it starts only when a summary asks for it. If the search
    // fails, that failure is shared as well.
    let files: Promise<string[]> | undefined
    const findFirstTranscripts = () => {
      files ??= needs.sessions.findFirstTranscripts(userId)
      return files
    }
    return mapInOrder(projects, SUMMARIES_AT_ONCE, async (project) => {
      try {
        const summaries = await needs.sessions.getSessionsSummary(
          project.name,
          SUMMARIES_PER_WORKSPACE,
          0,
          userId,
          { findFirstTranscripts },
        )
        const { sessions = [], hasMore, total, isLightweight = true, hasArchived } = summaries
        const sessionMeta = { hasMore, total, isLightweight, hasArchived: hasArchived === true }
        return { ...project, sessions, sessionMeta }
      } catch (error) {
        // One workspace whose sessions fail must not cost the whole list, so it stays in with the
        // empty `sessions` of its record and without `sessionMeta`.
        env.log.warn(`Could not load sessions for project ${project.name}:`, messageOf(error))
        return project
      }
    })
  }

  // `folderName` is the one folder directly below the root that could match, or null when there is
  // none. Thus at most one scanned folder is built, and the registered entries are tried after it.
  async function lookUp(
    matches: (project: Pick<Workspace, 'name' | 'fullPath'>) => boolean,
    folderName: string | null,
    userId: UserId,
  ): Promise<Workspace | null> {
    const root = env.paths.getAppHomeDir()
    const options = { config: await loadProjectConfig(), userId, sideEffects: false }
    if (folderName !== null && isProjectScanCandidate(folderName) && (await isScannedFolder(folderName))) {
      const project = await buildScannedProject(folderName, options)
      // The folder name was only a candidate, so the finished record has to match as well.
      if (project && matches(project)) return project
    }
    // Filled at the first registered entry that matches. A look-up that matches none needs no
    // reading of the root.
    let handled: Set<string> | undefined
    for (const [name, entry] of Object.entries(options.config)) {
      if (!isManualProjectEntry(root, entry)) continue
      if (!matches({ name, fullPath: stringOf(entry.originalPath) })) continue
      handled ??= scannedKeys(await scannedFolders().catch(() => []))
      // A key that belongs to a scanned folder gives nothing here, even when that folder is no
      // workspace, since the list skips it too. The loop then goes on, because another entry may
      // have the same path.
      const project = handled.has(name) ? null : await buildManualProject(name, entry, options)
      if (project) return project
    }
    return null
  }

  const findListedProject: typeof lookUp = (...given) => readSteadily(() => lookUp(...given))

  const findProjectByName: WorkspaceList['findProjectByName'] = async (projectName, userId) => {
    if (typeof projectName !== 'string' || projectName === '') return null
    const folderName = scannedFolderName(env.paths.getAppHomeDir(), projectName)
    return findListedProject((project) => project.name === projectName, folderName, userId)
  }

  return {
    findProjectByName,

    collectListedProjects: (userId, { withSessions, sideEffects }) =>
      readSteadily(async () => {
        const root = env.paths.getAppHomeDir()
        const options = { config: await loadProjectConfig(), userId, sideEffects }
        const names = await scannedFolders().catch((error) => {
          env.log.warn(
            'Workspace directory not accessible, returning empty project list:',
            root,
            messageOf(error),
          )
          return []
        })
        // Sixteen folders are built at a time, and the results keep the order of `names`.
        const built = await mapInOrder(names, FOLDERS_AT_ONCE, (name) => buildScannedProject(name, options))
        const scanned = built.filter((project) => project !== null)

        // Taken from all scanned names, not just from those that became workspaces: a folder that
        // was turned down still keeps its key from a registered entry.
        const handled = scannedKeys(names)
        const manual: Workspace[] = []
        for (const [key, entry] of Object.entries(options.config)) {
          if (handled.has(key) || !isManualProjectEntry(root, entry)) continue
          const project = await buildManualProject(key, entry, options)
          if (project) manual.push(project)
        }
        // Registered workspaces get no summaries; they keep the empty `sessions` of their records.
        return [...(withSessions ? await withSummaries(scanned, userId) : scanned), ...manual]
      }),

    async getProjectByName(projectName, userId) {
      const project = await findProjectByName(projectName, userId)
      if (!project) throw refusal('PROJECT_NOT_FOUND')
      return project
    },

    async findProjectByWorkspacePath(workspacePath, userId) {
      if (typeof workspacePath !== 'string' || workspacePath === '') return null
      const root = env.paths.getAppHomeDir()
      const find = (path: string) => {
        // With the root `/w`, `/w/sales` gives `sales`, while `/w/deep/er` gives null and can
        // match only a registered entry.
        const folderName = dirname(path) === root ? basename(path) : null
        return findListedProject((project) => resolve(project.fullPath) === path, folderName, userId)
      }
      const path = resolve(workspacePath)
      const found = await find(path)
      if (found) return found
      // Who comes by another way means the same folder.
      const [realRoot, real] = await Promise.all(
        [root, path].map((each) => resolveLinks(each).catch(() => each)),
      )
      // Carries the real location back under the root as it is configured. If `/w` is a link to
      // `/data/w`, the path `/data/w/sales` becomes `sales` and then `/w/sales`. A path whose
      // links can't be resolved stays as it was given.
      const usual = join(root, relative(realRoot!, real!))
      // The same path has been looked up already, so a second attempt could add nothing.
      return usual === path ? null : find(usual)
    },

    async resolveProjectFullPath(projectName) {
      if (typeof projectName !== 'string' || projectName === '') return null
      const root = env.paths.getAppHomeDir()
      const entry = (await loadProjectConfig())[projectName]
      // Comes before the look at the disk, so a deleted workspace has no path even while its
      // folder is still there.
      if (entry?.deleted) return null
      const folderName = scannedFolderName(root, projectName)
      if (folderName !== null && (await isScannedFolder(folderName))) {
        // An unsettled folder gives null at once; the registered path under the same key isn't
        // tried instead.
        return (await isSettled(pathOf(folderName))) ? pathOf(folderName) : null
      }
      const registered = stringOf(entry?.originalPath)
      if (registered === '' || !(await pathExists(registered))) return null
      return (await leadsToSystemFolder(env, registered)) ? null : registered
    },

    async findUnusedFolders() {
      const config = await loadProjectConfig()
      // Any entry in the config, even a deleted one, takes a folder out of this answer.
      const unknown = (await scannedFolders()).filter(
        (name) => !config[encodeProjectKey(join(env.paths.getAppHomeDir(), name))],
      )
      const options = { config, userId: undefined, sideEffects: false }
      const built = await mapInOrder(unknown, FOLDERS_AT_ONCE, (name) => buildScannedProject(name, options))
      // `built` runs parallel to `unknown`, so the index leads from a missing record back to its
      // folder's name.
      return unknown.filter((_, index) => built[index] === null)
    },

    async findNestedWorkspaces(folder) {
      // Goes by the config alone, so a registered folder that is gone from the disk is named, too.
      return Object.values(await loadProjectConfig())
        .filter((entry) => isManualProjectEntry(env.paths.getAppHomeDir(), entry))
        .map((entry) => stringOf(entry.originalPath))
        .filter((other) => other !== folder && isPathInside(folder, other))
    },
  }
}
