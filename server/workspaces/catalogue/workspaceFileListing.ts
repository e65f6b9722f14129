import type { Dirent } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { extname, join } from 'node:path'
import { SYSTEM_STATE_DIRS } from '../../base/systemPaths.ts'
import { workspaceNotReadable } from './errors.ts'
import {
  FILE_DISCOVERY_HINT_KEYS,
  type FileDiscoveryKey,
  type FileDiscoveryNeeds,
  hintsOfListing,
  type ToolPackHints,
} from './fileDiscoveryHints.ts'

const DEFAULT_LIMIT = 200
const MOST_FILES = 2000
const DEFAULT_DEPTH = 6
const DEEPEST = 20
/** A workspace of a million files answers with what was found by then. */
const MOST_ENTRIES = 100_000

/** Installed packages, build results and the like: folders whose files nobody looks for by name. */
const EXCLUDED_DIRS = new Set([
  ...SYSTEM_STATE_DIRS,
  ...['node_modules', '.git', '.venv', 'venv', '__pycache__', '.workspace', '.next', '.idea', '.vscode'],
])

/** The filters as a tool or the query of a URL gives them: numbers may be texts. */
export interface ListWorkspaceFilesOptions {
  workspacePath: string
  limit?: number | string | undefined
  /** How many folders deep; 1 is the workspace folder itself. */
  maxDepth?: number | string | undefined
  fileTypes?: string[] | undefined
  nameContains?: string | undefined
  pathContains?: string | undefined
  includeExcludedDirs?: string[] | undefined
  includeDirectories?: boolean | undefined
  showHidden?: boolean | undefined
}

export interface ListedItem {
  /** Relative to the workspace, with "/". */
  path: string
  name: string
  type: 'file' | 'directory'
  /** Lower case, with its dot. */
  extension: string
  size: number
  modifiedAt: string
}

export interface WorkspaceFileListing {
  workspacePath: string
  files: ListedItem[]
  summary: { count: number; truncated: boolean }
  recommendedToolPack: FileDiscoveryKey | null
  toolPackHints: ToolPackHints
}

/** Finds files by name, the shallow ones first. It never follows a link. */
export async function listWorkspaceFiles(
  needs: FileDiscoveryNeeds,
  options: ListWorkspaceFilesOptions,
): Promise<WorkspaceFileListing> {
  const { workspacePath } = options
  const limit = withinBounds(options.limit, DEFAULT_LIMIT, MOST_FILES)
  const maxDepth = withinBounds(options.maxDepth, DEFAULT_DEPTH, DEEPEST)
  const isWanted = createFilter(options)
  const opened = new Set(options.includeExcludedDirs ?? [])
  const isOpen = (name: string) =>
    opened.has(name) || (!EXCLUDED_DIRS.has(name) && (options.showHidden || !name.startsWith('.')))

  const found: { path: string; entry: Dirent }[] = []
  let seen = 0
  let folders = ['']
  for (let depth = 1; depth <= maxDepth && folders.length > 0 && !isFull(); depth++) {
    const below: string[] = []
    for (const folder of folders) {
      if (isFull()) break
      for (const entry of await readFolder(workspacePath, folder)) {
        seen++
        const path = folder === '' ? entry.name : `${folder}/${entry.name}`
        if (entry.isDirectory()) {
          if (!isOpen(entry.name)) continue
          below.push(path)
          if (options.includeDirectories && isWanted(path, entry)) found.push({ path, entry })
        } else if (entry.isFile() && isWanted(path, entry)) {
          found.push({ path, entry })
        }
      }
    }
    folders = below
  }

  function isFull(): boolean {
    return found.length > limit || seen > MOST_ENTRIES
  }

  const files = await Promise.all(found.slice(0, limit).map((item) => describe(workspacePath, item)))
  const present = files.filter((file) => file !== null)
  const toolPackHints = hintsOfListing(
    needs,
    present.filter((file) => file.type === 'file').map((file) => file.path),
  )
  return {
    workspacePath,
    files: present,
    summary: { count: present.length, truncated: isFull() },
    recommendedToolPack: FILE_DISCOVERY_HINT_KEYS.find((key) => toolPackHints[key]) ?? null,
    toolPackHints,
  }
}

function createFilter(options: ListWorkspaceFilesOptions): (path: string, entry: Dirent) => boolean {
  const extensions = (options.fileTypes ?? []).map(
    (type) => `.${type.trim().replace(/^\./, '').toLowerCase()}`,
  )
  const name = options.nameContains?.trim().toLowerCase() ?? ''
  const path = options.pathContains?.trim().toLowerCase() ?? ''
  return (itsPath, entry) => {
    if (!options.showHidden && entry.name.startsWith('.')) return false
    if (entry.isFile() && extensions.length > 0 && !extensions.includes(extname(entry.name).toLowerCase())) {
      return false
    }
    return entry.name.toLowerCase().includes(name) && itsPath.toLowerCase().includes(path)
  }
}

async function readFolder(workspacePath: string, folder: string): Promise<Dirent[]> {
  try {
    const entries = await readdir(join(workspacePath, folder), { withFileTypes: true })
    return entries.sort((a, b) => (a.name < b.name ? -1 : 1))
  } catch (cause) {
    // A folder below that can't be read hides only its own files.
    if (folder !== '') return []
    throw workspaceNotReadable(cause)
  }
}

async function describe(
  workspacePath: string,
  { path, entry }: { path: string; entry: Dirent },
): Promise<ListedItem | null> {
  try {
    const { size, mtime } = await stat(join(workspacePath, path))
    const type = entry.isDirectory() ? 'directory' : 'file'
    const extension = type === 'file' ? extname(entry.name).toLowerCase() : ''
    return { path, name: entry.name, type, extension, size, modifiedAt: mtime.toISOString() }
  } catch {
    return null
  }
}

function withinBounds(value: number | string | undefined, usual: number, most: number): number {
  const number = Math.trunc(Number(value))
  return number > 0 ? Math.min(number, most) : usual
}
