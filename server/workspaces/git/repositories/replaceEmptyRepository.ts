import { cp, lstat, readdir, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { codeOf } from '../../../base/errors.ts'
import { entryAt } from '../../../base/files/pathExists.ts'
import type { IsUntouched } from '../../../base/files/rememberFiles.ts'
import { removeUntouched } from '../../files/removeUntouched.ts'

/** What the workspace already has under the name of something in the clone, and may not lose. */
export async function findEntriesInTheWay(
  projectPath: string,
  tempDir: string,
  allowedFiles: readonly string[],
): Promise<string[]> {
  const inTheWay: string[] = []
  for (const name of await readdir(tempDir)) {
    if (name === '.git' || allowedFiles.includes(name)) continue
    const isThere = await lstat(join(projectPath, name)).then(
      () => true,
      () => false,
    )
    if (isThere) inTheWay.push(name)
  }
  return inTheWay
}

/**
 * Moves a clone, with its repository, into a workspace whose own repository is still empty. What somebody has saved there
 * since stays, as a change to what was cloned.
 */
export async function replaceEmptyRepository(
  projectPath: string,
  tempDir: string,
  isUntouched: IsUntouched,
): Promise<void> {
  await rm(join(projectPath, '.git'), { recursive: true, force: true })
  for (const name of await readdir(tempDir)) {
    const target = join(projectPath, name)
    const isFree = !(await entryAt(target)) || (await removeUntouched(target, isUntouched))
    if (isFree) await move(join(tempDir, name), target)
  }
}

/** Some workspaces lie on a disk of their own. */
export async function move(from: string, to: string): Promise<void> {
  await rename(from, to).catch(async (error) => {
    if (codeOf(error) !== 'EXDEV') throw error
    await cp(from, to, { recursive: true, verbatimSymlinks: true })
  })
}
