import { stat } from 'node:fs/promises'
import { dirname, resolve } from 'node:path'
import { AppError, messageOf } from '../../../base/errors.ts'
import { GitError, runGit } from '../../../base/git/runGit.ts'
import type { Processes } from '../../../base/processes/processes.ts'
import { hasGitRepository } from '../gitRemotes.ts'

/** Answers what git printed, also when it failed half way. */
export type AskGit = (...args: string[]) => Promise<{ ok: boolean; stdout: string; stderr: string }>

export interface Refusal {
  ok: false
  error: string
}

export interface Standing {
  ok: true
  branch: string | null
  /** The short id of the last commit; null before the first one. */
  head: string | null
}

const DEFAULT_TIMEOUT_MS = 8000
const MAX_OUTPUT_BYTES = 1024 * 1024

/** Git as an agent may ask it about its workspace. Fails for a path that is no folder. */
export async function createAskGit(processes: Processes, workspacePath: string): Promise<AskGit> {
  const workspace = resolve(workspacePath)
  if (!(await stat(workspace)).isDirectory()) {
    throw new AppError('WORKSPACE_NOT_A_FOLDER', 'Workspace path is not a directory')
  }
  const isOwn = await hasGitRepository(workspace)
  const options = {
    cwd: workspace,
    timeoutMs: DEFAULT_TIMEOUT_MS,
    maxOutputBytes: MAX_OUTPUT_BYTES,
    // Its own repository may still remember the folder under an earlier name.
    ...(isOwn && { workTree: workspace }),
    variables: { GIT_OPTIONAL_LOCKS: '0', ...(isOwn && { GIT_CEILING_DIRECTORIES: dirname(workspace) }) },
  }
  return async (...args) => {
    try {
      return { ok: true, ...(await runGit(processes, ['--literal-pathspecs', ...args], options)) }
    } catch (error) {
      const stdout = error instanceof GitError ? error.stdout : ''
      return { ok: false, stdout, stderr: messageOf(error) }
    }
  }
}

/** Answers also the way from the top of the repository to the workspace, empty or with "/" at its end. */
export async function readStanding(ask: AskGit): Promise<{ standing: Standing; prefix: string } | Refusal> {
  const place = await ask('rev-parse', '--is-inside-work-tree', '--show-prefix')
  if (!place.ok || !place.stdout.startsWith('true\n')) {
    return refuse('Current workspace is not inside a git work tree.')
  }
  const [head, branch] = await Promise.all([
    ask('rev-parse', '--short', 'HEAD'),
    ask('symbolic-ref', '--short', 'HEAD'),
  ])
  return {
    prefix: place.stdout.slice('true\n'.length, -1),
    standing: {
      ok: true,
      // Git's own words for being on none.
      branch: branch.ok ? branch.stdout.trim() : 'HEAD (no branch)',
      head: head.ok ? head.stdout.trim() : null,
    },
  }
}

export const refuse = (error: string): Refusal => ({ ok: false, error })
