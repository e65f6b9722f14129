/*
 * Searches a workspace for artifact files and reads the artifacts out of the JSON ones. Within an
 * artifact folder the extension decides what counts, elsewhere the whole file name does. The walk
 * goes depth first and is bounded by a depth and a number of files, both passed through
 * limitNumber because callers may send anything.
 */
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { JsonRecord } from '../../../base/data/jsonValues.ts'
import { fileExtension } from '../../../base/fileKinds/fileKinds.ts'
import { SYSTEM_STATE_DIRS } from '../../../base/files/systemPaths.ts'
import { looksLikeArtifact, unwrapArtifactCandidates } from '../gateway/envelope.ts'
import { ensureWithinWorkspace, readJsonFile } from '../gateway/workspacePaths.ts'

export interface FileScan {
  maxDepth?: unknown
  maxFiles?: unknown
}

const MAX_ARTIFACT_FILES = 300
const DEFAULT_SCAN_DEPTH = 4
const SYSTEM_DIRS = new Set([...SYSTEM_STATE_DIRS, '.git', 'node_modules', '.venv', '__pycache__'])
const ARTIFACT_FOLDERS = ['artifacts', '.artifacts']
/**
 * Takes artifact-plan.json and sales.artifact.csv, but not artifacts.json, which has no separator
 * after the word.
 */
const ARTIFACT_FILE_PATTERN = /(?:^artifact[-_.].*|[-_.]artifact)\.(?:json|md|html|png|csv|xlsx)$/i
const SHOWN_IN_FOLDER = [
  ...['.json', '.md', '.html', '.png', '.jpg', '.jpeg', '.webp', '.gif'],
  ...['.mp4', '.webm', '.csv', '.xls', '.xlsx'],
]

/** A caller's number, within what is allowed; the usual one for what is none. */
export function limitNumber(value: unknown, usual: number, most: number): number {
  // "7.9" gives 7, and 500 with a most of 300 gives 300. Zero, negative numbers and words give the
  // usual one.
  const number =
    value === null || value === undefined || value === '' ? Number.NaN : Math.trunc(Number(value))
  return number > 0 ? Math.min(number, most) : usual
}

/** The files of a workspace that somebody may have made as artifacts, each once. */
export async function collectArtifactFiles(workspace: string, options: FileScan): Promise<string[]> {
  const maxDepth = limitNumber(options.maxDepth, DEFAULT_SCAN_DEPTH, 8)
  const maxFiles = limitNumber(options.maxFiles, MAX_ARTIFACT_FILES, MAX_ARTIFACT_FILES)
  const found = new Set<string>()

  async function walk(folder: string, depth: number, isArtifactFolder: boolean): Promise<void> {
    // The workspace itself is depth 0, so a maxDepth of 4 still lists folders four levels down.
    if (depth > maxDepth) return
    // A folder that cannot be read counts as empty and does not end the walk. Symbolic links are
    // neither directory nor file here, so they are passed over.
    for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
      if (found.size >= maxFiles) return
      const { name } = entry
      const path = join(folder, name)
      if (entry.isDirectory()) {
        // Once set, this holds for the folders further down too.
        const isOne = isArtifactFolder || ARTIFACT_FOLDERS.includes(name)
        if (!SYSTEM_DIRS.has(name)) await walk(path, depth + 1, isOne)
      } else if (entry.isFile()) {
        const counts = isArtifactFolder
          ? SHOWN_IN_FOLDER.includes(fileExtension(name))
          : ARTIFACT_FILE_PATTERN.test(name)
        if (counts) found.add(await ensureWithinWorkspace(workspace, path))
      }
    }
  }

  await walk(workspace, 0, false)
  return [...found]
}

/** The artifacts that a file holds; none for any other file. */
export async function readArtifactsOf(path: string): Promise<JsonRecord[]> {
  const value = fileExtension(path) === '.json' ? await readJsonFile(path) : undefined
  return looksLikeArtifact(value) ? unwrapArtifactCandidates(value) : []
}
