import type { Dirent } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { codeOf, messageOf } from '../../../base/errors.ts'
import { opennessOf } from '../../../base/files/systemPaths.ts'
import type { Log } from '../../../base/log.ts'

/** More entries of one folder are not looked at. */
const MOST_ENTRIES = 1000
/** A folder below that holds more is shown, but stays closed. */
const MOST_CHILDREN = 500

/** Installed packages, build results and caches, which nobody looks for in a file panel. */
const NEVER_SHOWN = new Set([
  ...['node_modules', 'dist', 'build', '__pycache__', '.pytest_cache', '.mypy_cache', '.tox', '.coverage'],
  ...['.nyc_output', 'coverage', 'tmp', 'temp', 'cache', '.cache', '.npm', '.yarn'],
])
const SHOWN_THOUGH_HIDDEN = new Set(['.env', '.gitignore', '.gitkeep', '.htaccess'])

export interface FileTreeNode {
  name: string
  /** Absolute. */
  path: string
  /** A link is a file here, whatever it leads to. */
  type: 'directory' | 'file'
  size: number
  modified: string
  /** Always the same: pages show a column for it. */
  permissions: '755'
  permissionsRwx: 'rwxr-xr-x'
  /** Absent where the tree ends. */
  children?: FileTreeNode[]
  tooManyFiles?: true
  relativePath?: string
}

/** What a folder holds, down to a depth. An unreadable folder is an empty one. */
export async function getFileTree(
  log: Log,
  dirPath: string,
  maxDepth = 10,
  currentDepth = 0,
  showHidden = true,
): Promise<FileTreeNode[]> {
  let entries: Dirent[]
  try {
    entries = await readdir(dirPath, { withFileTypes: true })
  } catch (error) {
    if (!isForbidden(error)) log.error('Could not list a folder:', messageOf(error))
    return []
  }
  const shown = entries.slice(0, MOST_ENTRIES).filter(({ name }) => isShown(name, showHidden))
  const nodes = await Promise.all(shown.map((entry) => describe(dirPath, entry)))
  if (currentDepth < maxDepth) {
    // One folder after the other: a wide tree would keep all other file access waiting.
    for (const node of nodes) {
      if (node.type === 'directory') {
        Object.assign(node, await readChildren(log, node.path, maxDepth, currentDepth + 1, showHidden))
      }
    }
  }
  return nodes.sort(foldersFirst)
}

/**
 * The same nodes with the way from the workspace folder to each, by which a message mentions a file, and without what
 * the system keeps for itself.
 */
export function addFileTreeRelativePaths(
  fileList: readonly FileTreeNode[],
  currentPath = '',
): FileTreeNode[] {
  return fileList.flatMap((node) => {
    const relativePath = currentPath === '' ? node.name : `${currentPath}/${node.name}`
    if (opennessOf(relativePath) === 'closed') return []
    const children = node.children && addFileTreeRelativePaths(node.children, relativePath)
    return { ...node, relativePath, ...(children && { children }) }
  })
}

const PIECE_LENGTH = 64 * 1024

/** The tree as JSON, in pieces: to make one text of all the files of a large workspace keeps everybody else waiting. */
export async function* toJsonPieces(nodes: readonly FileTreeNode[]): AsyncGenerator<string> {
  let piece = ''
  for (const part of jsonParts(nodes)) {
    piece += part
    if (piece.length < PIECE_LENGTH) continue
    yield piece
    piece = ''
    await nextTurn()
  }
  yield piece
}

function* jsonParts(nodes: readonly FileTreeNode[]): Generator<string> {
  yield '['
  for (const [index, { children, ...node }] of nodes.entries()) {
    const own = JSON.stringify(node)
    yield index === 0 ? '' : ','
    if (!children) yield own
    else {
      yield `${own.slice(0, -1)},"children":`
      yield* jsonParts(children)
      yield '}'
    }
  }
  yield ']'
}

function isShown(name: string, showHidden: boolean): boolean {
  return !NEVER_SHOWN.has(name) && (showHidden || !name.startsWith('.') || SHOWN_THOUGH_HIDDEN.has(name))
}

async function describe(folder: string, entry: Dirent): Promise<FileTreeNode> {
  const path = join(folder, entry.name)
  const status = await stat(path).catch(() => null)
  return {
    name: entry.name,
    path,
    type: entry.isDirectory() ? 'directory' : 'file',
    size: entry.isFile() ? (status?.size ?? 0) : 0,
    modified: (status?.mtime ?? new Date()).toISOString(),
    permissions: '755',
    permissionsRwx: 'rwxr-xr-x',
  }
}

async function readChildren(
  log: Log,
  folder: string,
  maxDepth: number,
  depth: number,
  showHidden: boolean,
): Promise<Pick<FileTreeNode, 'children' | 'tooManyFiles'>> {
  const names = await readdir(folder).catch(() => [])
  if (names.length === 0) return { children: [] }
  if (names.length > MOST_CHILDREN) return { children: [], tooManyFiles: true }
  return { children: await getFileTree(log, folder, maxDepth, depth, showHidden) }
}

const isForbidden = (error: unknown) => ['EACCES', 'EPERM'].includes(codeOf(error) ?? '')

function foldersFirst(a: FileTreeNode, b: FileTreeNode): number {
  if (a.type !== b.type) return a.type === 'directory' ? -1 : 1
  return a.name.localeCompare(b.name)
}
