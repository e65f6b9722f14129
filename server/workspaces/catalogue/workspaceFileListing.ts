import type { Dirent } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { extname, join } from 'node:path'
import type { Intents } from '../../agent/intents/index.ts'
import { isJsonObject, stringOf, textOf } from '../../base/data/jsonValues.ts'
import { DOCUMENT_EXTENSIONS, SPREADSHEET_EXTENSIONS } from '../../base/fileKinds/readableFiles.ts'
import { opennessOf, SYSTEM_STATE_DIRS } from '../../base/files/systemPaths.ts'
import { workspaceNotReadable } from './errors.ts'

const DEFAULT_LIMIT = 200
const MOST_FILES = 2000
const DEFAULT_DEPTH = 6
const DEEPEST = 20
/** A workspace of a million files answers with what was found by then. */
const MOST_ENTRIES = 100_000

/** Installed packages, build results and the like: folders whose files nobody looks for by name. */
const EXCLUDED_DIRS = new Set([
  ...SYSTEM_STATE_DIRS,
  'node_modules',
  '.git',
  '.venv',
  'venv',
  '__pycache__',
  '.workspace',
  '.next',
  '.idea',
  '.vscode',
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

interface ListedItem {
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
        if (opennessOf(path) === 'closed') continue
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

/** Signs the hints that come from a listing of a workspace's files. */
export const WORKSPACE_FILE_DISCOVERY_HINT_SOURCE = 'workspace_file_discovery'

/**
 * The tool packs whose need shows in file names, the more demanding one first. Anybody can put a file into
 * a workspace, so a listing may never ask for any other pack.
 */
const FILE_DISCOVERY_HINT_KEYS = ['document', 'spreadsheet'] as const

type FileDiscoveryKey = (typeof FILE_DISCOVERY_HINT_KEYS)[number]

const EXTENSIONS: Record<FileDiscoveryKey, readonly string[]> = {
  document: DOCUMENT_EXTENSIONS,
  spreadsheet: SPREADSHEET_EXTENSIONS,
}

/** A hint names a few examples, not the whole folder. */
const EXAMPLES = 20

export interface FileDiscoveryNeeds {
  intents: Pick<Intents, 'buildRuntimeHint' | 'fileEvidence'>
}

/** Hints by the tool pack that the next run should have. */
export type ToolPackHints = Partial<Record<FileDiscoveryKey, object>>

/** What a listing tells the next run: which packs its files need. */
function hintsOfListing(needs: FileDiscoveryNeeds, paths: readonly string[]): ToolPackHints {
  const hints: ToolPackHints = {}
  for (const key of FILE_DISCOVERY_HINT_KEYS) {
    const matched = paths.filter((path) => EXTENSIONS[key].includes(extname(path).toLowerCase()))
    if (matched.length === 0) continue
    hints[key] = needs.intents.buildRuntimeHint(key, {
      matchedBy: WORKSPACE_FILE_DISCOVERY_HINT_SOURCE,
      reason: `${key} files found in the workspace`,
      evidence: {
        matchedFiles: matched.slice(0, EXAMPLES),
        matchedExtensions: [...new Set(matched.map((path) => extname(path).toLowerCase()))],
      },
      at: null,
    })
  }
  return hints
}

/** The hints of a receipt in the form in which a conversation keeps them; null when there is nothing to keep. */
export function persistableFileDiscoveryHints(
  needs: FileDiscoveryNeeds,
  toolPackHints: unknown,
  { at = new Date() }: { at?: Date | string } = {},
): ToolPackHints | null {
  if (!isJsonObject(toolPackHints)) return null
  const kept: ToolPackHints = {}
  for (const key of FILE_DISCOVERY_HINT_KEYS) {
    const hint = toolPackHints[key]
    if (!isJsonObject(hint) || hint.availableNextRun !== true) continue
    kept[key] = needs.intents.buildRuntimeHint(key, {
      matchedBy: textOf(hint.matchedBy) || WORKSPACE_FILE_DISCOVERY_HINT_SOURCE,
      reason: stringOf(hint.reason) || null,
      // Older receipts carry their files at the top.
      evidence: needs.intents.fileEvidence(isJsonObject(hint.evidence) ? hint.evidence : hint),
      at,
    })
  }
  return Object.keys(kept).length > 0 ? kept : null
}
