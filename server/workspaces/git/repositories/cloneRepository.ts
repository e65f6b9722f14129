import { rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { runGit } from '../../../base/git/runGit.ts'
import type { Processes } from '../../../base/processes/processes.ts'
import type { RemoteLogin } from '../remotes/askpass.ts'
import type { ReachRemote } from '../remotes/remoteAccess.ts'

interface CloneOrder {
  url: string
  /** The remote's main branch when none is given. */
  branch: string | null
  folder: string
  /** Outside the folder, or the folder's own `.git`. */
  gitDir?: string
  login?: RemoteLogin | null
}

/** Answers what git printed. */
export type CloneRepository = (order: CloneOrder) => Promise<string>

export function createCloneRepository(processes: Processes, reachRemote: ReachRemote): CloneRepository {
  return ({ url, branch, folder, gitDir, login = null }) =>
    reachRemote(login, async (settings, options) => {
      const chosen = [
        ...(branch === null ? [] : ['-b', branch]),
        ...(gitDir === undefined ? [] : ['--separate-git-dir', gitDir]),
      ]
      const args = [...settings, 'clone', ...chosen, '--', url, folder]
      const { stdout } = await runGit(processes, args, { ...options, cwd: dirname(folder) })
      // Routines run by themselves, and whoever made the repository must not command the agent.
      await rm(join(folder, '.task'), { recursive: true, force: true })
      return stdout
    })
}
