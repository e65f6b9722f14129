import { AppError } from '../../base/errors.ts'
import { assertSafeRef } from '../../base/git/safeRef.ts'
import type { SnapshotRepository } from './repository.ts'
import { readHead, stageWorkspace } from './staging.ts'
import { getIgnoredSnapshotPaths, toGitPath } from './workspacePaths.ts'

const SUMMARY_FILES = 100
const PATCH_LIMIT = 512 * 1024

export interface DiffFile {
  path: string
  /** A added, D deleted, M modified, T type changed; a renamed file is one D and one A. */
  status: string
  binary: boolean
  insertions: number
  deletions: number
}

export interface DiffSummary {
  /** The first of them; the totals count all. */
  files: DiffFile[]
  totalFiles: number
  totalInsertions: number
  totalDeletions: number
  truncated: boolean
}

export interface FilePatch {
  path: string
  truncated: boolean
  /** Of the whole patch, in bytes. */
  size: number
  patch: string
}

/**
 * What changed between two protection points, or since one of them when no second is given. The latter
 * writes to the index.
 */
export async function diffWorkspaceSnapshot(
  repository: SnapshotRepository,
  refA: string | null | undefined,
  refB?: string | null,
  { maxFiles = SUMMARY_FILES }: { maxFiles?: number | undefined } = {},
): Promise<DiffSummary> {
  if (!refA) {
    throw new AppError('REF_REQUIRED', 'refA is required for snapshot diff', { statusCode: 400 })
  }
  const newer = refB ? assertSafeRef(refB) : (await stageWorkspace(repository)).tree
  // A turn in which nothing happened has the same point before and after it.
  const isSame = newer === refA && (await readHead(repository))?.commit === refA
  const all = isSame ? [] : await compare(repository, assertSafeRef(refA), newer)
  const ignored = await getIgnoredSnapshotPaths(
    repository,
    all.map(({ path }) => path),
  )
  const files = all.filter(({ path }) => !ignored.has(path))
  return {
    files: files.slice(0, maxFiles).map((file) => ({ ...file, path: file.path.toWellFormed() })),
    totalFiles: files.length,
    totalInsertions: files.reduce((sum, { insertions }) => sum + insertions, 0),
    totalDeletions: files.reduce((sum, { deletions }) => sum + deletions, 0),
    truncated: files.length > maxFiles,
  }
}

async function compare(repository: SnapshotRepository, older: string, newer: string): Promise<DiffFile[]> {
  const args = ['diff', '--raw', '--numstat', '-z', '--no-renames', older, newer, '--']
  const fields = await repository.list(args)
  const firstCount = fields.findIndex((field, at) => at % 2 === 0 && !field.startsWith(':'))
  const statusOf = new Map(
    inPairs(fields.slice(0, firstCount)).map(([change, path]) => [path, change.split(' ').at(-1)![0]!]),
  )
  return fields.slice(firstCount).flatMap((line) => parseNumstatLine(line, statusOf))
}

/** Every path in which one protection point differs from another, also those that are ignored by now. */
export async function listSnapshotChanges(
  repository: SnapshotRepository,
  refA: string,
  refB: string,
): Promise<{ status: string; path: string }[]> {
  const args = ['diff', '--name-status', '-z', '--no-renames', assertSafeRef(refA), assertSafeRef(refB), '--']
  return inPairs(await repository.list(args)).map(([status, path]) => ({
    status: status[0]!,
    path: path.toWellFormed(),
  }))
}

/** The changes of one file between two protection points, as a unified patch. */
export async function getSnapshotFilePatch(
  repository: SnapshotRepository,
  refA: string,
  refB: string,
  filePath: unknown,
  { maxBytes = PATCH_LIMIT }: { maxBytes?: number | undefined } = {},
): Promise<FilePatch> {
  const path = toGitPath(repository.workspacePath, filePath)
  const args = ['diff', '--no-renames', assertSafeRef(refA), assertSafeRef(refB), '--', path]
  const patch = await repository.read(args)
  const bytes = Buffer.from(patch)
  if (bytes.length <= maxBytes) return { path, truncated: false, size: bytes.length, patch }
  // Without the first bytes of a character whose rest is cut off.
  const start = new TextDecoder().decode(bytes.subarray(0, maxBytes), { stream: true })
  return { path, truncated: true, size: bytes.length, patch: start }
}

function parseNumstatLine(line: string, statusOf: Map<string, string>): DiffFile[] {
  const [insertions = '', deletions = '', ...rest] = line.split('\t')
  const path = rest.join('\t')
  if (path === '') return []
  const binary = insertions === '-' || deletions === '-'
  const count = (text: string) => (binary ? 0 : Number.parseInt(text, 10) || 0)
  return [
    {
      path,
      status: statusOf.get(path) ?? 'M',
      binary,
      insertions: count(insertions),
      deletions: count(deletions),
    },
  ]
}

function inPairs(fields: string[]): [string, string][] {
  const pairs: [string, string][] = []
  for (let at = 0; at + 1 < fields.length; at += 2) pairs.push([fields[at]!, fields[at + 1]!])
  return pairs
}
