import type { RunGit } from './gitIn.ts'

export interface Upstream {
  /** As git shows it, such as `origin/main`. */
  trackingBranch: string
  remoteName: string
  ahead: number
  behind: number
}

/** Also the name of a branch without a commit; "HEAD" when the repository is on none. */
export async function getCurrentBranch(git: RunGit): Promise<string> {
  return (await git(['branch', '--show-current'])).trim() || 'HEAD'
}

export const hasCommits = (git: RunGit) => hasCommit(git, 'HEAD')

/** Somebody is still choosing between two versions of a file. */
export const isMerging = (git: RunGit) => hasCommit(git, 'MERGE_HEAD')

async function hasCommit(git: RunGit, name: string): Promise<boolean> {
  return git(['rev-parse', '--verify', '--quiet', name]).then(
    () => true,
    () => false,
  )
}

/** True when nothing would be lost with it: no commit on any branch, and no stash. */
export async function isEmptyRepository(git: RunGit): Promise<boolean> {
  return (await git(['for-each-ref', '--count=1'])) === '' && !(await hasCommits(git))
}

/** What the branch follows; null when it follows nothing, or what it followed is gone. */
export async function readUpstream(git: RunGit, branch: string): Promise<Upstream | null> {
  const fields = ['upstream:short', 'upstream:remotename', 'upstream:track,nobracket']
  const format = fields.map((field) => `%(${field})`).join('%00')
  const output = await git(['for-each-ref', `--format=${format}`, `refs/heads/${branch}`])
  const [trackingBranch = '', remoteName = '', standing = ''] = output.split('\n')[0]!.split('\0')
  if (trackingBranch === '' || standing === 'gone') return null
  const count = (word: string) => Number(new RegExp(`${word} (\\d+)`).exec(standing)?.[1] ?? 0)
  return { trackingBranch, remoteName, ahead: count('ahead'), behind: count('behind') }
}

/** Local branches, then those of the remotes; a branch of `origin` counts as the local one of its name. */
export async function listBranches(git: RunGit): Promise<string[]> {
  // A remote's own pointer to its main branch stands for another branch.
  const output = await git(['for-each-ref', '--format=%(symref)%00%(refname)', 'refs/heads', 'refs/remotes'])
  const names = output
    .split('\n')
    .filter((line) => line.startsWith('\0'))
    .map((line) => line.slice(1).replace(/^refs\/(heads\/|remotes\/origin\/|(?=remotes\/))/, ''))
  return names.length > 0 ? [...new Set(names)] : ['main']
}

export async function listRemoteNames(git: RunGit): Promise<string[]> {
  return (await git(['remote'])).split('\n').filter((name) => name.trim() !== '')
}

/** The remote to talk to where nothing says which. */
export function mainRemote(names: readonly string[]): string | null {
  return names.includes('origin') ? 'origin' : (names[0] ?? null)
}
