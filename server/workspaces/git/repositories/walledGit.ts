import type { Live } from '../../../agent/live/index.ts'
import type { Environment } from '../../../base/environment.ts'
import { type GitRunOptions, startsPrograms } from '../../../base/git/runGit.ts'
import { gitIn, type RunGit } from './gitIn.ts'

export interface WallNeeds {
  live: Pick<Live, 'isWalled' | 'behindWall'>
}

/** What git does in the background would end half way, with the wall around its command. */
const TIDY_LATER = ['-c', 'gc.auto=0', '-c', 'maintenance.auto=false']
const TIDY = ['-c', 'gc.autoDetach=false', 'gc', '--auto', '--quiet']
const LEAVES_LITTER = ['commit', 'merge', 'fetch']

/**
 * Git for a repository in a workspace. Agents write its settings too, and these name programs that a commit or a
 * transfer starts: such a program sees no more than the agents do.
 */
export function walledGitIn(env: Environment, { live }: WallNeeds, repoRoot: string): RunGit {
  const git = gitIn(env.processes, repoRoot)
  return async (args, options) => {
    if (!startsPrograms(args) || !live.isWalled()) return git(args, options)
    const sight = {
      variables: {},
      // Of what is kept for workspaces it needs nothing but the repository, to which the folder itself leads.
      projectName: null,
      workspacePath: repoRoot,
    }
    const around: GitRunOptions['around'] = (program) => live.behindWall(program, sight)
    const output = await git([...TIDY_LATER, ...args], { ...options, around })
    if (LEAVES_LITTER.some((name) => args.includes(name))) void git(TIDY, { around }).catch(() => {})
    return output
  }
}
