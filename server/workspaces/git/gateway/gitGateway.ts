import type { Processes } from '../../../base/processes/processes.ts'
import { parseStatus } from '../repositories/parseStatus.ts'
import { createAskGit, type Refusal, readStanding, refuse, type Standing } from './askGit.ts'

interface GitSummary extends Standing {
  clean: boolean
  aheadBehind: { ahead: number; behind: number }
  changedFileCount: number
  counts: { staged: number; unstaged: number; untracked: number; renamed: number; conflicted: number }
  files: { path: string; indexStatus: string; worktreeStatus: string; rawStatus: string }[]
  truncated: boolean
  workspaceRelativeRepoRoot: string | null
  repoRootInsideWorkspace: boolean
}

interface RecentCommits extends Standing {
  commits: { hash: string; shortHash: string; authoredAt: string; authorName: string; subject: string }[]
  limit: number
}

interface DiffSummary extends Standing {
  staged: boolean
  summary: string
  fileCount: number
  files: { status: string; path: string }[]
  truncated: boolean
}

/**
 * What an agent may know of the repository that its workspace lies in: short lists, never contents. A problem
 * with the repository is an answer; only a workspace path that is no folder fails.
 */
export interface GitGateway {
  getGitSummary(input: { workspacePath: string; maxFiles?: unknown }): Promise<GitSummary | Refusal>
  getRecentCommits(input: { workspacePath: string; limit?: unknown }): Promise<RecentCommits | Refusal>
  getDiffSummary(input: {
    workspacePath: string
    staged?: unknown
    maxFiles?: unknown
  }): Promise<DiffSummary | Refusal>
}

const MAX_RECENT_COMMITS = 50
const MAX_DIFF_FILES = 200
/** The rest of a larger repository is not the agent's business. */
const WORKSPACE_PATHSPEC = ['--', '.']

export function createGitGateway(processes: Processes): GitGateway {
  return {
    async getGitSummary({ workspacePath, maxFiles }) {
      const ask = await createAskGit(processes, workspacePath)
      const place = await readStanding(ask)
      if ('error' in place) return place
      const status = await ask('status', '--porcelain=v1', '-b', '-z', ...WORKSPACE_PATHSPEC)
      // Without an answer nobody may take the workspace for unchanged; half an answer is of use.
      if (!status.ok && status.stdout === '') return refuse(status.stderr)

      const [first, ...changes] = parseStatus(status.stdout)
      const shown = changes.slice(0, limitNumber(maxFiles, 50, MAX_DIFF_FILES))
      const count = (isCounted: (x: string, y: string) => boolean) =>
        changes.filter(({ code }) => isCounted(code[0]!, code[1]!)).length
      const distance = (word: string) =>
        Number(new RegExp(`\\[.*${word} (\\d+).*\\]$`).exec(first?.path ?? '')?.[1] ?? 0)
      return {
        ...place.standing,
        clean: changes.length === 0,
        aheadBehind: { ahead: distance('ahead'), behind: distance('behind') },
        changedFileCount: changes.length,
        counts: {
          staged: count((x) => x !== ' ' && x !== '?'),
          unstaged: count((_, y) => y !== ' ' && y !== '?'),
          untracked: count((x, y) => x === '?' && y === '?'),
          renamed: count((x, y) => x === 'R' || y === 'R'),
          conflicted: count((x, y) => x === 'U' || y === 'U' || (x === y && (x === 'A' || x === 'D'))),
        },
        files: shown.map(({ path, code }) => ({
          path: path.slice(place.prefix.length) || '.',
          indexStatus: code[0]!,
          worktreeStatus: code[1]!,
          rawStatus: code,
        })),
        truncated: shown.length < changes.length || !status.ok,
        workspaceRelativeRepoRoot: place.prefix === '' ? '.' : null,
        repoRootInsideWorkspace: place.prefix === '',
      }
    },

    async getRecentCommits({ workspacePath, limit }) {
      const ask = await createAskGit(processes, workspacePath)
      const place = await readStanding(ask)
      if ('error' in place) return place
      const wanted = limitNumber(limit, 10, MAX_RECENT_COMMITS)
      const format = '--pretty=format:%H%x09%h%x09%ad%x09%an%x09%s'
      const log = await ask(
        'log',
        `--max-count=${wanted}`,
        '--date=iso-strict',
        '--no-show-signature',
        format,
        ...WORKSPACE_PATHSPEC,
      )
      if (!log.ok) return refuse(log.stderr || 'Failed to read recent commits.')
      const commits = log.stdout
        .split('\n')
        .filter(Boolean)
        .map((line) => {
          const [hash = '', shortHash = '', authoredAt = '', authorName = '', ...subject] = line.split('\t')
          return { hash, shortHash, authoredAt, authorName, subject: subject.join('\t') }
        })
      return { ...place.standing, commits, limit: wanted }
    },

    async getDiffSummary({ workspacePath, staged: wantsStaged, maxFiles }) {
      const ask = await createAskGit(processes, workspacePath)
      const place = await readStanding(ask)
      if ('error' in place) return place
      const staged = wantsStaged === true
      const diff = ['diff', '--relative', ...(staged ? ['--cached'] : [])]
      const [statistics, names] = await Promise.all([
        ask(...diff, '--shortstat', ...WORKSPACE_PATHSPEC),
        ask(...diff, '--name-status', '-z', ...WORKSPACE_PATHSPEC),
      ])
      if (!statistics.ok || !names.ok) {
        return refuse(
          (!statistics.ok && statistics.stderr) || (!names.ok && names.stderr) || 'Failed to summarize diff.',
        )
      }
      const changes = parseNameStatus(names.stdout).slice(0, MAX_DIFF_FILES)
      const files = changes.slice(0, limitNumber(maxFiles, 80, MAX_DIFF_FILES))
      return {
        ...place.standing,
        staged,
        summary: statistics.stdout.trim() || 'No diff.',
        fileCount: changes.length,
        files,
        truncated: files.length < changes.length,
      }
    },
  }
}

function limitNumber(value: unknown, fallback: number, max: number): number {
  const wanted = Math.trunc(Number(value))
  return Number.isFinite(wanted) && wanted > 0 ? Math.min(wanted, max) : fallback
}

/** Of a renamed file, whose old name stands in front, only the new name is told. */
function parseNameStatus(output: string): { status: string; path: string }[] {
  const changes: { status: string; path: string }[] = []
  const fields = output.split('\0').slice(0, -1).values()
  for (const status of fields) {
    if (/^[RC]/.test(status)) fields.next()
    changes.push({ status, path: fields.next().value ?? '' })
  }
  return changes
}
