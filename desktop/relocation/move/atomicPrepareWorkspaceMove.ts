import { randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import { rename } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { readFolder } from '../../../server/base/files/readFolder.ts'
import {
  type MigrationRequest,
  type MigrationResult,
  migrateWorkspaceRootState,
} from '../../../server/workspaces/place/rootState.ts'
import { copyTree } from './copyWorkspaceTree.ts'
import { removeTree } from './removeTree.ts'

export interface WorkspaceMove {
  sourceRoot: string
  targetRoot: string
  copy?: (source: string, staging: string) => Promise<void>
  /** Fails when something is missing in the copy. */
  verify?: (source: string, staging: string) => Promise<void>
  migrate?: (request: Required<MigrationRequest>) => Promise<MigrationResult>
  /** Runs when the new data is in its place. */
  onCommitted?: (moved: MovedWorkspace) => Promise<void>
}

export interface MovedWorkspace {
  sourceRoot: string
  targetRoot: string
  migration: MigrationResult
}

/** What a file manager leaves in a folder that a person calls empty. */
export const IGNORABLE_TARGET_ENTRIES: ReadonlySet<string> = new Set([
  ...['.DS_Store', '.localized', '.directory', 'Thumbs.db', 'desktop.ini'],
])

/**
 * Prepares a complete copy of the data folder beside the target and puts it there in one step. Until then the
 * target stays as it was, and the source is only read.
 */
export async function atomicPrepareWorkspaceMove({
  copy = copyTree,
  verify = async () => {},
  migrate = migrateWorkspaceRootState,
  onCommitted = async () => {},
  ...roots
}: WorkspaceMove): Promise<MovedWorkspace> {
  const sourceRoot = resolve(roots.sourceRoot)
  const targetRoot = resolve(roots.targetRoot)
  if (!roots.sourceRoot || !roots.targetRoot || sourceRoot === targetRoot) {
    throw new Error('搬家需要两个不同的工作空间根目录')
  }
  await assertEmpty(targetRoot)

  const nonce = `${process.pid}-${Date.now()}-${randomBytes(4).toString('hex')}`
  const sibling = (kind: string) =>
    join(dirname(targetRoot), `.${basename(targetRoot)}.kavro-${kind}-${nonce}`)
  const staging = sibling('stage')
  const targetBackup = sibling('empty')
  try {
    await copy(sourceRoot, staging)
    await verify(sourceRoot, staging)
    const migration = await migrate({ sourceRoot, targetRoot, workspaceDir: staging, mode: 'move' })
    if (existsSync(targetRoot)) await rename(targetRoot, targetBackup)
    // Copying takes its time, and the person may have put something there meanwhile.
    await assertEmpty(targetBackup)
    await rename(staging, targetRoot)
    const moved = { sourceRoot, targetRoot, migration }
    await onCommitted(moved)
    // It is as good as empty.
    await removeTree(targetBackup).catch(() => {})
    return moved
  } catch (error) {
    if (existsSync(targetBackup) && !existsSync(targetRoot))
      await rename(targetBackup, targetRoot).catch(() => {})
    // Nothing may hide why it failed.
    await removeTree(staging).catch(() => {})
    throw error
  }
}

async function assertEmpty(folder: string): Promise<void> {
  const names = await readFolder(folder)
  if (names.some((name) => !IGNORABLE_TARGET_ENTRIES.has(name))) throw new Error('搬家目标目录不为空')
}
