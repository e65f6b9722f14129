import { lstat, lstatSync, type Stats } from 'node:fs'
import { opendir, readdir } from 'node:fs/promises'
import { basename, join, resolve, sep } from 'node:path'
import { mapInOrder } from '../../base/async/mapInOrder.ts'
import type { Environment } from '../../base/environment.ts'
import { isPlainName, isRealPathInside } from '../../base/files/pathInside.ts'
import { readFolder } from '../../base/files/readFolder.ts'
import { isMultiUserMode } from '../../base/installation/multiUserMode.ts'
import { NOBODY, type UserId, userIdText } from '../../base/installation/userId.ts'
import { leadsToSystemFolder } from '../catalogue/projectKey.ts'
import { readMany } from './readMany.ts'

/** Where the agent program files the sessions of a user. */
export interface TranscriptFolders {
  /** Everybody who may have sessions here, also whoever has none any more. */
  listSessionUsers(): Promise<string[]>
  /**
   * The one in the user's own agent home, with a folder for each folder that the agent worked in, followed by those
   * that belong to no account: of work without an organisation, and of earlier releases.
   */
  getReadableClaudeProjectsDirs(userId?: UserId): string[]
  /**
   * Whose conversations a user sees: their own, and those that belong to no account. The empty name stands for an
   * earlier release, which knew no users.
   */
  getReadableOwners(userId?: UserId): [string, ...string[]]
  /** Where an owner's things lie that are kept under a workspace's key. */
  getKeyedFolder(projectName: string, owner: string): string
  /** The folders that are named by a workspace's key. */
  getProjectDirCandidates(projectName: string, userId?: UserId): string[]
  /** Where the agent program files what it begins below these folders, and perhaps below others. */
  findFoldersBelow(folders: readonly string[], userId?: UserId): Promise<string[]>
  /** Not for one that a link leads to: agents write in their user's home, and could put it there. */
  isAtHome(folder: string): Promise<boolean>
  /** One transcript of each folder that the user can read, of whatever workspace. */
  findFirstTranscripts(userId?: UserId): Promise<string[]>
}

export function createTranscriptFolders(env: Environment): TranscriptFolders {
  const projectsDirOf = (owner: string) =>
    owner === EARLIER_RELEASE
      ? join(env.paths.getAppHomeDir(), '.claude', 'projects')
      : env.paths.getUserClaudeProjectsDir(owner)

  const getReadableOwners: TranscriptFolders['getReadableOwners'] = (userId) => {
    const own = userIdText(userId) ?? NOBODY
    // Nobody can tell any more whose sessions the shared ones are.
    if (isMultiUserMode(env.variables)) return [own]
    return own === NOBODY ? [own, EARLIER_RELEASE] : [own, NOBODY, EARLIER_RELEASE]
  }

  const getReadableClaudeProjectsDirs = (userId?: UserId) => getReadableOwners(userId).map(projectsDirOf)

  /** A workspace with a long name has a key that is too long for a folder. */
  const folderNameOf = (key: string) =>
    Buffer.byteLength(key) > LONGEST_NAME_BYTES ? basename(env.paths.getProjectStateDir(key)) : key

  async function listFolders(userId: UserId): Promise<string[]> {
    const folders = getReadableClaudeProjectsDirs(userId).map(async (dir) => {
      const entries = await readdir(dir, { withFileTypes: true }).catch(() => [])
      return entries.filter((entry) => entry.isDirectory()).map((entry) => join(dir, entry.name))
    })
    return (await Promise.all(folders)).flat()
  }

  return {
    async listSessionUsers() {
      const entries = await readdir(join(env.paths.getSystemDir(), 'users'), { withFileTypes: true }).catch(
        () => [],
      )
      return entries.filter((entry) => entry.isDirectory()).map(({ name }) => name)
    },

    getReadableClaudeProjectsDirs,

    getReadableOwners,
    getKeyedFolder: (projectName, owner) => join(projectsDirOf(owner), folderNameOf(projectName)),

    getProjectDirCandidates(projectName, userId) {
      if (!isPlainName(projectName)) return []
      const other = projectName.startsWith('-') ? projectName.replace(/^-+/, '') : `-${projectName}`
      return getReadableClaudeProjectsDirs(userId).flatMap((dir) =>
        [projectName, other].filter(isPlainName).map((name) => join(dir, folderNameOf(name))),
      )
    },

    async findFoldersBelow(folders, userId) {
      if (folders.length === 0) return []
      const starts = folders.map((folder) => `${plainName(folder)}-`.slice(0, LONGEST))
      return (await listFolders(userId)).filter((found) =>
        starts.some((start) => basename(found).startsWith(start)),
      )
    },

    async isAtHome(folder) {
      // Whoever keeps them on another disk may.
      return (
        (await isRealPathInside(resolve(folder, '../../..'), folder)) ||
        !(await leadsToSystemFolder(env, folder))
      )
    },

    async findFirstTranscripts(userId) {
      const first = await mapInOrder(await listFolders(userId), FOLDERS_AT_ONCE, firstTranscriptIn)
      return first.filter((path) => path !== null)
    },
  }
}

const EARLIER_RELEASE = ''

const LONGEST_NAME_BYTES = 255
const LONGEST = 200

/**
 * The name under which the agent program files the sessions that it started in a folder. Several folders
 * can have the same one: `a-b`, `a_b` and `a/b` for instance.
 */
export function agentFolderName(folder: string): string {
  const name = plainName(folder)
  return name.length <= LONGEST ? name : `${name.slice(0, LONGEST)}-${digest(folder)}`
}

const plainName = (folder: string) => folder.replace(/[^A-Za-z0-9]/g, '-')

function digest(text: string): string {
  let sum = 0
  for (let at = 0; at < text.length; at++) sum = (sum * 31 + text.charCodeAt(at)) | 0
  return Math.abs(sum).toString(36)
}

const ENDING = '.jsonl'
const FOLDERS_AT_ONCE = 16

export interface TranscriptFile {
  folder: string
  /** The file's name without its ending: the session whose transcript it is. */
  sessionId: string
  /** When it was last written to, in milliseconds. */
  changedAt: number
  size: number
  /** Until when the conversation goes, as soon as somebody has asked. */
  latest?: number
}

/** Made when it is needed: tens of thousands of them would take more memory than all the rest. */
export const pathOf = ({ folder, sessionId }: Pick<TranscriptFile, 'folder' | 'sessionId'>) =>
  folder + sep + sessionId + ENDING

/** None for a folder that isn't there. */
export async function transcriptNamesIn(folder: string, isWanted = isTranscriptName): Promise<string[]> {
  const names = await readFolder(folder)
  return names.filter(isWanted)
}

async function firstTranscriptIn(folder: string): Promise<string | null> {
  try {
    for await (const { name } of await opendir(folder)) if (isTranscriptName(name)) return folder + sep + name
  } catch {
    // Whoever removes it meanwhile has no conversations there.
  }
  return null
}

/** Earlier releases of the agent program filed what its helpers did beside the sessions: those are left out. */
export function isTranscriptName(name: string): boolean {
  return name.endsWith(ENDING) && !name.startsWith('agent-')
}

/** In the order given; what is no file, is empty, or has just gone is left out. */
export async function describeFiles(folder: string, names: readonly string[]): Promise<TranscriptFile[]> {
  const found = await readMany(names, (name, { onTheSpot }) =>
    onTheSpot ? describeNow(folder, name) : describeLater(folder, name),
  )
  return found.filter((file) => file !== undefined)
}

export function describeNow(folder: string, name: string): TranscriptFile | undefined {
  try {
    return describe(folder, name, lstatSync(folder + sep + name, { throwIfNoEntry: false }))
  } catch {
    return undefined
  }
}

/** With a callback, which takes a fifth of the time that a promise of the file system needs. */
const describeLater = (folder: string, name: string) =>
  new Promise<TranscriptFile | undefined>((resolve) => {
    lstat(folder + sep + name, (error, status) => resolve(error ? undefined : describe(folder, name, status)))
  })

function describe(folder: string, name: string, status: Stats | undefined): TranscriptFile | undefined {
  if (!status?.isFile() || status.size === 0) return undefined
  const sessionId = name.slice(0, -ENDING.length)
  return { folder, sessionId, changedAt: status.mtimeMs, size: status.size }
}
