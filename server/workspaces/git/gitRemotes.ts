import { lstat } from 'node:fs/promises'
import { join } from 'node:path'
import { runGit } from '../../base/git/runGit.ts'
import type { Processes } from '../../base/processes/processes.ts'

const TIMEOUT_MS = 10_000

export interface GitRemote {
  name: string
  fetch?: string
  push?: string
}

/** True for a repository's own folder and for the pointer file of a work tree or submodule. */
export async function hasGitRepository(folder: string): Promise<boolean> {
  return lstat(join(folder, '.git')).then(
    () => true,
    () => false,
  )
}

/** An address as the page may show it. With a password beside it, the name may be a token. */
export const withoutLogin = (url: string) => url.replace(/:\/\/[^\s/?#:@]*:[^\s/?#]*@/, '://')

/** The remotes that a folder's repository knows; none when there is no repository or no git. */
export async function getRemoteInfo(folder: string, processes: Processes): Promise<GitRemote[]> {
  try {
    const options = { cwd: folder, timeoutMs: TIMEOUT_MS }
    return parseRemotes((await runGit(processes, ['remote', '-v'], options)).stdout)
  } catch {
    return []
  }
}

/** Lines such as `origin	https://host/repo.git (fetch)`; what may follow the parentheses is left out. */
function parseRemotes(output: string): GitRemote[] {
  const remotes = new Map<string, GitRemote>()
  for (const line of output.split('\n')) {
    const [, name, url, kind] = /^(\S+)\s+(.+?)\s+\((fetch|push)\)/.exec(line) ?? []
    if (!name || !url || !kind) continue
    const remote = remotes.get(name) ?? { name }
    remotes.set(name, remote)
    remote[kind as 'fetch' | 'push'] = withoutLogin(url)
  }
  return [...remotes.values()]
}
