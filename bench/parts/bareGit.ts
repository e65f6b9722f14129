import { execFile } from 'node:child_process'
import { promisify } from 'node:util'

const run = promisify(execFile)

/** Git alone, on a folder but with a repository beside it, and without settings of anybody's. */
export interface BareGit {
  run(...args: string[]): Promise<void>
}

export async function createBareGit(repository: string, folder: string): Promise<BareGit> {
  const env = {
    PATH: process.env.PATH,
    HOME: repository,
    GIT_CONFIG_NOSYSTEM: '1',
    GIT_DIR: repository,
    GIT_WORK_TREE: folder,
  }
  const git: BareGit = {
    async run(...args) {
      await run('git', args, { cwd: folder, env, maxBuffer: 64 * 1024 * 1024 })
    },
  }
  await git.run('init', '--quiet')
  await git.run('config', 'user.name', 'somebody')
  await git.run('config', 'user.email', 'somebody@example.com')
  // It would run in the background, into the next measurement.
  await git.run('config', 'gc.auto', '0')
  await git.run('add', '-A')
  await git.run('commit', '--quiet', '-m', 'everything')
  return git
}
