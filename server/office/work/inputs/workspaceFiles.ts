/*
 * Finds files in a workspace and takes the fingerprint of their contents. A requested path is
 * followed to its real place first, and the checks for inside, system state, kind and size are
 * made on that place. A bare name that isn't found directly is searched for below the root, and a
 * single match goes through the same checks again. Refusals are errors with details, of which
 * "missing" decides whether a search follows.
 */
import { createHash } from 'node:crypto'
import { createReadStream, type Dirent } from 'node:fs'
import { readdir, realpath, stat } from 'node:fs/promises'
import { join, relative, resolve, sep } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { WorkError } from '../../../../contracts/work/workError.ts'
import { isPathInside } from '../../../base/files/pathInside.ts'
import { SYSTEM_STATE_DIRS, SYSTEM_STATE_FILES } from '../../../base/files/systemPaths.ts'

const MAX_INPUT_FILE_BYTES = 512 * 1024 * 1024
const SEARCH_MAX_DEPTH = 8
const SEARCH_MAX_ENTRIES = 20_000
const SHOWN_MATCHES = 5

export interface WorkspaceFile {
  /** Below the workspace, with "/" on every platform. */
  relativePath: string
  realPath: string
}

const unusable = (message: string, details: Record<string, unknown>) =>
  new WorkError('WORK_INPUT_UNAVAILABLE', message, details)

/** A file that the workspace itself holds, judged by where its path really leads. */
export async function resolveWorkspaceFile(workspacePath: string, requested: string): Promise<WorkspaceFile> {
  const root = await realpath(workspacePath).catch(() => null)
  if (root === null) throw unusable('目标工作空间的目录不在了', { path: requested })
  const name = requested.trim()
  if (name === '' || name.includes('\0')) throw unusable('文件路径无效', { path: requested })
  // Links are resolved before the check for inside, so one that leads out is refused by its goal,
  // and one that stays inside yields the path of its goal.
  const realPath = await realpath(resolve(root, name)).catch(() => null)
  if (realPath === null) throw notFound(requested)
  if (!isPathInside(root, realPath)) throw unusable('文件不在目标工作空间内', { path: requested })

  const relativePath = relative(root, realPath).split(sep).join('/')
  // Some disks take capital letters for small ones.
  const folder = relativePath.split('/')[0]!.toLowerCase()
  if (SYSTEM_STATE_DIRS.includes(folder) || SYSTEM_STATE_FILES.includes(relativePath.toLowerCase())) {
    throw unusable('系统目录里的文件不能作为工作输入', { path: requested })
  }
  const file = await stat(realPath)
  if (!file.isFile()) throw unusable(`不是文件：${requested}`, { path: requested })
  if (file.size > MAX_INPUT_FILE_BYTES) throw unusable(`文件过大：${requested}`, { path: requested })
  return { relativePath, realPath }
}

const notFound = (requested: string) =>
  unusable(`找不到文件：${requested}`, { path: requested, missing: true })

/** The same for a bare name that lies somewhere below the workspace, as people call their files. */
export async function locateWorkspaceFile(workspacePath: string, requested: string): Promise<WorkspaceFile> {
  try {
    return await resolveWorkspaceFile(workspacePath, requested)
  } catch (error) {
    const isMissing = error instanceof WorkError && error.details.missing === true
    // Only a missing bare name is worth a search. Any other refusal, or a path with a slash in it,
    // stands as it is.
    if (!isMissing || /[\\/]/.test(requested.trim())) throw error
  }
  const name = requested.trim()
  const matches = await findByName(await realpath(workspacePath), name)
  if (matches.length === 0) throw notFound(name)
  if (matches.length > 1) {
    const details = { path: requested, matches: matches.slice(0, SHOWN_MATCHES) }
    throw unusable(`空间里有几份同名的「${name}」，请用户说清是哪一份`, details)
  }
  return resolveWorkspaceFile(workspacePath, matches[0]!)
}

/** Level by level: what lies near the top is what people mean, should there be too much to look at. */
async function findByName(root: string, name: string): Promise<string[]> {
  const matches: string[] = []
  let folders = ['']
  let entriesLeft = SEARCH_MAX_ENTRIES
  // The root is depth 0, so files below as many as eight nested folders are still found.
  for (let depth = 0; depth <= SEARCH_MAX_DEPTH && folders.length > 0; depth++) {
    const below: string[] = []
    for (const folder of folders) {
      // A folder that can't be read counts as empty and doesn't end the search.
      const entries: Dirent[] = await readdir(join(root, folder), { withFileTypes: true }).catch(() => [])
      for (const entry of entries) {
        // Stops after 20,000 entries, or once a sixth match is found; one more than is shown is
        // plenty to know that the name is ambiguous. Matches found up to then are still returned.
        if (entriesLeft-- <= 0 || matches.length > SHOWN_MATCHES) return matches
        const path = folder ? `${folder}/${entry.name}` : entry.name
        // A link isn't a file to this check, so the search passes over links.
        if (entry.isFile() && entry.name === name) matches.push(path)
        // Hidden folders aren't entered, but a hidden file in a folder that is searched can match.
        const isOfInterest = !entry.name.startsWith('.') && entry.name !== 'node_modules'
        if (entry.isDirectory() && isOfInterest) below.push(path)
      }
    }
    folders = below
  }
  return matches
}

/** The form in which a file's contents are pinned. */
export async function sha256File(path: string): Promise<string> {
  const hash = createHash('sha256')
  // Streamed, so a file near the limit of 512 MiB needn't fit into memory.
  await pipeline(createReadStream(path), hash)
  return `sha256:${hash.digest('hex')}`
}
