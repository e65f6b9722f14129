import { join } from 'node:path'
import { writeFileAtomic } from '../../base/atomicFile.ts'
import type { Environment } from '../../base/environment.ts'
import { runGit } from '../../base/git/runGit.ts'
import { hidePrivateState } from '../git/repositories/privateState.ts'

export interface GitWorkTreeNeeds {
  git: {
    /** Who signs commits where the user has set no identity. */
    getDefaultGitAuthor(): { name: string; email: string }
  }
}

export interface GitWorkTree {
  /** Makes the folder a git work tree in which a commit needs no further setting, and takes nothing of the system's. */
  createGitWorkTree(folder: string): Promise<void>
  /** Sets a missing name or address for this folder alone; an existing one stays. */
  ensureGitUserConfig(folder: string): Promise<void>
}

export function createGitWorkTrees(env: Environment, needs: GitWorkTreeNeeds): GitWorkTree {
  const git = (folder: string, ...args: string[]) => runGit(env.processes, args, { cwd: folder })

  async function ensureGitUserConfig(folder: string): Promise<void> {
    const { name, email } = needs.git.getDefaultGitAuthor()
    for (const [key, value] of Object.entries({ 'user.name': name, 'user.email': email })) {
      // Git fails for a key that nobody has set.
      const { stdout } = await git(folder, 'config', key).catch(() => ({ stdout: '' }))
      if (stdout.trim() === '') await git(folder, 'config', key, value)
    }
  }

  return {
    ensureGitUserConfig,
    async createGitWorkTree(folder) {
      await git(folder, '-c', 'init.defaultBranch=main', 'init', '--quiet')
      await writeFileAtomic(join(folder, '.git', 'info', 'exclude'), hidePrivateState())
      await ensureGitUserConfig(folder)
    },
  }
}
