import { randomUUID } from 'node:crypto'
import { mkdir, rm, stat, writeFile } from 'node:fs/promises'
import { basename, join, resolve } from 'node:path'
import { ASSISTANT_NAME, isLegacyMivoWorkspaceDisplayName } from '../../../contracts/assistantName.ts'
import { stringOf, textOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { ensureWorkspaceStateStructure } from '../../base/files/systemPaths.ts'
import type { UserId } from '../../base/installation/userId.ts'
import type { Git } from '../git/index.ts'
import { pathNotAFolder, pathNotFound, projectExists, projectNotCreated, refusal } from './errors.ts'
import type { FollowFolders } from './followFolders.ts'
import { buildWorkspaceNextSteps, buildWorkspaceReadme } from './newWorkspaceTexts.ts'
import type { EnsureMivoOutputStyles } from './outputStyles.ts'
import { entryToChange, type ProjectConfigFile, type ProjectEntry, textsOf } from './projectConfig.ts'
import { encodeProjectKey, leadsToSystemFolder } from './projectKey.ts'
import type { ServiceConfigs } from './serviceConfig.ts'
import type { Welcome } from './welcome.ts'
import { generateDisplayName, type Workspace } from './workspace.ts'
import type { WorkspaceList } from './workspaceList.ts'

export interface CreationNeeds {
  git: Pick<Git, 'createGitWorkTree'>
}

interface CreateOptions {
  type?: string
  userId?: UserId
  description?: string
  category?: string
  template?: string
  tags?: string[]
  capabilities?: string[]
}

export interface WorkspaceCreation {
  /**
   * Creates a folder with everything that a workspace starts with. The assistant's own workspace, asked for
   * by its name or type, is created once and found ever after.
   */
  createProjectAutomatically(
    name: string | null | undefined,
    displayName?: string | null,
    options?: CreateOptions,
  ): Promise<Workspace>
  /** Registers a folder that exists already. */
  addProjectManually(path: string, displayName?: string | null): Promise<AddedWorkspace>
  /** Makes a folder that was just created a workspace, also where an archived one used to be. */
  registerNewFolder(folder: string): Promise<void>
  /** A blank name brings the generated one back. */
  renameProject(projectName: string, displayName: string | null | undefined): Promise<true>
}

type AddedWorkspace = Pick<Workspace, 'id' | 'name' | 'path' | 'fullPath' | 'displayName' | 'sessions'> & {
  isManuallyAdded: true
}

type Parts = Pick<ProjectConfigFile, 'loadProjectConfig' | 'updateProjectConfig'> &
  Pick<WorkspaceList, 'findProjectByName' | 'findProjectByWorkspacePath'> &
  Pick<ServiceConfigs, 'saveServiceConfig'> &
  Pick<FollowFolders, 'isSettled'> & {
    ensureMivoOutputStyles: EnsureMivoOutputStyles
    welcome: Welcome
  }

export function createWorkspaceCreation(
  env: Environment,
  needs: CreationNeeds,
  {
    loadProjectConfig,
    updateProjectConfig,
    findProjectByName,
    findProjectByWorkspacePath,
    saveServiceConfig,
    isSettled,
    ensureMivoOutputStyles,
    welcome,
  }: Parts,
): WorkspaceCreation {
  async function listed(folder: string, userId: UserId): Promise<Workspace> {
    const project = await findProjectByName(encodeProjectKey(folder), userId)
    if (!project) throw projectNotCreated(folder)
    return project
  }

  async function prepareMivoProject(displayName: string, options: CreateOptions): Promise<Workspace> {
    const folder = env.paths.getMivoDir()
    const key = encodeProjectKey(folder)
    await mkdir(folder, { recursive: true })
    await ensureMivoOutputStyles(folder)
    // It is prepared before every duty; the file is written only when there is something to say.
    if (!isMivoEntryComplete((await loadProjectConfig())[key])) {
      await updateProjectConfig((config) => {
        const entry = entryToChange(config, key)
        if (!hasChosenName(entry)) entry.displayName = displayName || ASSISTANT_NAME
        if (options.description && !entry.description) entry.description = options.description
        Object.assign(entry, { type: 'mivo', autoCreated: true, originalPath: folder })
        delete entry.deleted
        delete entry.deletedAt
      })
    }
    return listed(folder, options.userId)
  }

  async function fillFolder(
    folder: string,
    facts: Parameters<typeof buildWorkspaceReadme>[0],
  ): Promise<void> {
    await writeFile(join(folder, 'README.md'), buildWorkspaceReadme(facts))
    await writeFile(join(folder, 'NEXT_STEPS.md'), buildWorkspaceNextSteps(facts))
    await mkdir(join(folder, '.output'))
    await ensureWorkspaceStateStructure(folder)
    await saveServiceConfig(folder, { workspaceName: facts.displayName })
    try {
      await needs.git.createGitWorkTree(folder)
    } catch (error) {
      // A machine without git still gets its workspace.
      env.log.warn(`The new workspace ${folder} has no git work tree:`, messageOf(error))
    }
  }

  return {
    async createProjectAutomatically(name, displayName, options = {}) {
      const givenName = textOf(displayName)
      if (isMivoName(name) || options.type === 'mivo') return prepareMivoProject(givenName, options)

      const identifier = createProjectIdentifier(name)
      const folder = join(env.paths.getAppHomeDir(), identifier.folderName)
      const said = {
        displayName: givenName || identifier.displayName,
        description: textOf(options.description) || undefined,
        category: textOf(options.category) || undefined,
        template: textOf(options.template) || undefined,
        tags: textsOf(options.tags),
        capabilities: textsOf(options.capabilities),
      }
      const key = encodeProjectKey(folder)
      // Named before it is there: what a kill leaves of it is on the list, and taken for no other.
      await updateProjectConfig((config) => {
        if (config[key]) throw projectExists(folder)
        Object.assign(entryToChange(config, key), {
          ...said,
          type: textOf(options.type) || 'custom',
          autoCreated: true,
          projectId: identifier.id,
          originalPath: folder,
        })
      })
      let isOurs = false
      try {
        // Fails for a folder that exists: it belongs to somebody.
        await mkdir(folder)
        isOurs = true
        const createdAt = new Date().toISOString()
        await fillFolder(folder, { ...identifier, ...said, folderPath: folder, createdAt })
      } catch (error) {
        if (isOurs) await rm(folder, { recursive: true, force: true })
        await updateProjectConfig((config) => {
          delete config[key]
        }).catch(() => {})
        throw error
      }
      await welcome(folder)
      return listed(folder, options.userId)
    },

    async addProjectManually(path, displayName) {
      const folder = resolve(path)
      const facts = await stat(folder).catch(() => null)
      if (!facts) throw pathNotFound(folder)
      if (!facts.isDirectory()) throw pathNotAFolder(folder)
      if (await leadsToSystemFolder(env, folder)) throw refusal('SYSTEM_FOLDER')
      const known = await findProjectByWorkspacePath(folder)
      if (known && known.fullPath !== folder) throw projectExists(known.fullPath)
      const key = encodeProjectKey(folder)
      const name = await updateProjectConfig((config) => {
        const known = config[key]
        // One that was taken off the list comes back under its name. `a-b` and `a/b` share a key.
        const isBack = known?.deleted && (stringOf(known.originalPath) || folder) === folder
        if (known && !isBack) throw projectExists(folder)
        const entry = entryToChange(config, key)
        delete entry.deleted
        delete entry.deletedAt
        const chosenName = textOf(displayName) || textOf(entry.displayName)
        Object.assign(entry, {
          manuallyAdded: true,
          originalPath: folder,
          ...(chosenName && { displayName: chosenName }),
        })
        return chosenName
      })
      // It may be a workspace that somebody has moved there.
      await isSettled(folder)
      await welcome(folder)
      return {
        id: basename(folder),
        name: key,
        path: folder,
        fullPath: folder,
        displayName: name || (await generateDisplayName(folder)),
        isManuallyAdded: true,
        sessions: [],
      }
    },

    async registerNewFolder(folder) {
      await updateProjectConfig((config) => {
        const entry = entryToChange(config, encodeProjectKey(folder))
        Object.assign(entry, { autoCreated: true, originalPath: folder })
        delete entry.deleted
        delete entry.deletedAt
      })
      await welcome(folder)
    },

    async renameProject(projectName, displayName) {
      const name = textOf(displayName)
      await updateProjectConfig((config) => {
        const entry = entryToChange(config, projectName)
        if (name) entry.displayName = name
        else delete entry.displayName
      })
      return true
    },
  }
}

function isMivoEntryComplete(entry: ProjectEntry | undefined): boolean {
  return Boolean(entry?.type === 'mivo' && entry.autoCreated && !entry.deleted && hasChosenName(entry))
}

function hasChosenName(entry: ProjectEntry): boolean {
  return textOf(entry.displayName) !== '' && !isLegacyMivoWorkspaceDisplayName(entry.displayName)
}

interface ProjectIdentifier {
  id: string
  /** The new folder directly below the workspace root. */
  folderName: string
  displayName: string
}

const LONGEST_PART = 20

/** Only the name itself means the assistant's workspace; "Mivo 报表" is a person's own. */
function isMivoName(name: unknown): boolean {
  return typeof name === 'string' && name.trim().toLowerCase() === 'mivo'
}

/** What a new workspace is called, on disk and on screen. */
export function createProjectIdentifier(
  name: string | null | undefined,
  id: string = randomUUID().slice(0, 8),
): ProjectIdentifier {
  const displayName = name?.trim()
  if (!displayName) return { id, folderName: `project-${id}`, displayName: `Project ${id.toUpperCase()}` }
  if (isMivoName(displayName)) return { id, folderName: 'mivo', displayName }
  return { id, folderName: `${folderPart(displayName)}-${id}`, displayName }
}

/** The letters that every file system and shell takes. The cut comes last and may leave a "-" at the end. */
function folderPart(name: string): string {
  const part = name
    .replace(/[^A-Za-z0-9_\s]/g, '')
    .replace(/\s+/g, '-')
    .replace(/^-+|-+$/g, '')
    .toLowerCase()
    .slice(0, LONGEST_PART)
  return part || 'project'
}
