import { join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { writeFileAtomic } from '../../../base/files/atomicFile.ts'
import { HANDED_IN_DIRS, SYSTEM_STATE_DIRS, SYSTEM_STATE_FILES } from '../../../base/files/systemPaths.ts'
import { runGit } from '../../../base/git/runGit.ts'
import { gitIn, type RunGit } from './gitIn.ts'

/** Who makes commits where the person has said nothing. */
const DEFAULT_AUTHOR = { name: 'Kavro User', email: 'user@localhost' } as const

/** Makes a folder a git work tree in which a commit needs no further setting, and takes nothing of the system's. */
export async function createGitWorkTree(env: Environment, folder: string): Promise<void> {
  await runGit(env.processes, ['-c', 'init.defaultBranch=main', 'init', '--quiet'], { cwd: folder })
  await writeFileAtomic(join(folder, '.git', 'info', 'exclude'), hidePrivateState())
  await ensureGitUserConfig(gitIn(env.processes, folder))
}

/** Lets a repository take commits where nobody has said who makes them. The person's own settings stay. */
export async function ensureGitUserConfig(git: RunGit): Promise<void> {
  for (const [key, value] of Object.entries(DEFAULT_AUTHOR)) {
    // Git fails for a key that nobody has set.
    await git(['config', `user.${key}`]).catch(() => git(['config', `user.${key}`, value]))
  }
}

/**
 * What the system and the agent program keep in a workspace can hold secrets, and a repository gets around.
 * Skills and agents in `.claude` may well be shared.
 */
const PRIVATE_STATE = [
  ...SYSTEM_STATE_FILES,
  ...SYSTEM_STATE_DIRS.filter((name) => name !== '.claude'),
  ...[...HANDED_IN_DIRS, '.claude/settings.local.json'],
]

/** A repository's own list of what git is to overlook, with that added. */
export function hidePrivateState(rules = ''): string {
  const known = rules.trimEnd().split('\n')
  return [...known, ...PRIVATE_STATE.filter((name) => !known.includes(name)), ''].join('\n').trimStart()
}
