import { readdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { SYSTEM_STATE_DIRS } from '../../base/files/systemPaths.ts'
import { runGit } from '../../base/git/runGit.ts'

const NOT_SEARCHED = new Set([...SYSTEM_STATE_DIRS, 'node_modules', '.git'])

export interface RepositoryStatus {
  path: string
  /** It has changes that are in none of its own commits. */
  dirty: boolean
  error?: string
}

/** The folders of the workspace, itself included, that are git repositories; not those inside another one. */
export async function findGitRepos(workspacePath: string): Promise<string[]> {
  const found: string[] = []
  const toVisit = [workspacePath]
  for (let folder = toVisit.pop(); folder !== undefined; folder = toVisit.pop()) {
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
    if (entries.some(({ name }) => name === '.git')) {
      found.push(folder)
      continue
    }
    for (const entry of entries) {
      // A link is no directory here.
      if (entry.isDirectory() && !NOT_SEARCHED.has(entry.name)) toVisit.push(join(folder, entry.name))
    }
  }
  return found
}

export async function getRepoStatus(
  { processes }: Pick<Environment, 'processes'>,
  folder: string,
): Promise<RepositoryStatus> {
  const variables = {
    // The user's own git may be at work there.
    GIT_OPTIONAL_LOCKS: '0',
    // A damaged repository must not be answered for by the one around it.
    GIT_CEILING_DIRECTORIES: dirname(folder),
  }
  try {
    const { stdout } = await runGit(processes, ['status', '--porcelain'], { cwd: folder, variables })
    return { path: folder, dirty: stdout.trim() !== '' }
  } catch (error) {
    return { path: folder, dirty: false, error: messageOf(error) }
  }
}
