import { lstat, lstatSync, type Stats } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { basename, dirname, join, resolve, sep } from 'node:path'
import type { Environment } from '../../base/environment.ts'
import { codeOf } from '../../base/errors.ts'
import { isPlainName, isRealPathInside } from '../../base/files/pathInside.ts'
import { isMultiUserMode } from '../../base/installation/multiUserMode.ts'
import { type UserId, userIdText } from '../../base/installation/userId.ts'
import { leadsToSystemFolder } from '../catalogue/projectKey.ts'

/** Where the agent program files the sessions of a user. */
export interface TranscriptFolders {
  /** Everybody who may have sessions here, also whoever has none any more. */
  listSessionUsers(): Promise<string[]>
  /** In the user's own agent home; one folder in it for each folder that the agent worked in. */
  getScopedClaudeProjectsDir(userId?: UserId): string
  /** The same, followed by those that belong to no account: of work without an organisation, and of earlier releases. */
  getReadableClaudeProjectsDirs(userId?: UserId): string[]
  /** In each of these the folder for what is kept under a workspace's key; the first is the user's own. */
  getKeyedFolders(projectName: string, userId?: UserId): [string, ...string[]]
  /** The folders that are named by a workspace's key. */
  getProjectDirCandidates(projectName: string, userId?: UserId): string[]
  /** Where the agent program files what it begins below these folders, and perhaps below others. */
  findFoldersBelow(folders: readonly string[], userId?: UserId): Promise<string[]>
  /** Leaves out those that a link leads to: agents write in their user's home, and could put it there. */
  keepThoseAtHome<File extends { path: string }>(files: File[]): Promise<File[]>
  /** Every transcript that the user can read, of whatever workspace. */
  listAllSessionJsonlFiles(userId?: UserId): Promise<string[]>
}

export function createTranscriptFolders(env: Environment): TranscriptFolders {
  const getScopedClaudeProjectsDir = (userId?: UserId) =>
    env.paths.getUserClaudeProjectsDir(userIdText(userId) ?? undefined)

  const getReadableClaudeProjectsDirs = (userId?: UserId) => {
    const own = getScopedClaudeProjectsDir(userId)
    // Nobody can tell any more whose sessions the shared one holds.
    if (isMultiUserMode(env.variables)) return [own]
    const unattended = getScopedClaudeProjectsDir()
    return [...new Set([own, unattended, join(env.paths.getAppHomeDir(), '.claude', 'projects')])]
  }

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

    getScopedClaudeProjectsDir,
    getReadableClaudeProjectsDirs,

    getKeyedFolders(projectName, userId) {
      const folders = getReadableClaudeProjectsDirs(userId).map((dir) => join(dir, folderNameOf(projectName)))
      return folders as [string, ...string[]]
    },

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

    async keepThoseAtHome(files) {
      const elsewhere = new Set<string>()
      for (const folder of new Set(files.map(({ path }) => dirname(path)))) {
        const isAtHome = await isRealPathInside(resolve(folder, '../../..'), folder)
        // Whoever keeps them on another disk may.
        if (!isAtHome && (await leadsToSystemFolder(env, folder))) elsewhere.add(folder)
      }
      return elsewhere.size === 0 ? files : files.filter(({ path }) => !elsewhere.has(dirname(path)))
    },

    async listAllSessionJsonlFiles(userId) {
      const folders = await listFolders(userId)
      return (await Promise.all(folders.map((folder) => transcriptsIn(folder).catch(() => [])))).flat()
    },
  }
}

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

export interface TranscriptFile {
  path: string
  /** The file's name without its ending: the session whose transcript it is. */
  sessionId: string
  /** When it was last written to, in milliseconds. */
  changedAt: number
  size: number
}

/** None for a folder that isn't there. */
export async function transcriptsIn(folder: string, isWanted = isTranscriptName): Promise<string[]> {
  const names = await readdir(folder).catch((error) => {
    if (codeOf(error) === 'ENOENT') return []
    throw error
  })
  return names.filter(isWanted).map((name) => folder + sep + name)
}

/** Earlier releases of the agent program filed what its helpers did beside the sessions: those are left out. */
export function isTranscriptName(name: string): boolean {
  return name.endsWith(ENDING) && !name.startsWith('agent-')
}

/** For so long the answers are awaited on the spot. */
const PATIENCE_MS = 10

/** In the order given; what is no file, is empty, or has just gone is left out. */
export async function describeFiles(paths: string[]): Promise<TranscriptFile[]> {
  // A workspace has thousands of them. While the system knows the answers, handing a question to another thread
  // takes longer than the answer; when it has to ask the disk, nobody else may wait for it.
  const found: (TranscriptFile | undefined)[] = []
  const deadline = performance.now() + PATIENCE_MS
  while (found.length < paths.length && performance.now() < deadline) {
    found.push(describeNow(paths[found.length]!))
  }
  if (found.length < paths.length) found.push(...(await describeLater(paths.slice(found.length))))
  return found.filter((file) => file !== undefined)
}

function describeNow(path: string): TranscriptFile | undefined {
  try {
    return describe(path, lstatSync(path, { throwIfNoEntry: false }))
  } catch {
    return undefined
  }
}

/** With callbacks, which take a fifth of the time that promises need. */
function describeLater(paths: string[]): Promise<(TranscriptFile | undefined)[]> {
  return new Promise((resolve) => {
    const found: (TranscriptFile | undefined)[] = new Array(paths.length)
    let left = paths.length
    for (const [index, path] of paths.entries()) {
      lstat(path, (error, status) => {
        if (!error) found[index] = describe(path, status)
        if (--left === 0) resolve(found)
      })
    }
  })
}

function describe(path: string, status: Stats | undefined): TranscriptFile | undefined {
  if (!status?.isFile() || status.size === 0) return undefined
  const sessionId = path.slice(path.lastIndexOf(sep) + 1, -ENDING.length)
  return { path, sessionId, changedAt: status.mtimeMs, size: status.size }
}
