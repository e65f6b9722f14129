import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { GitError, runGit } from '../../base/git/runGit.ts'

/** Keeps repositories small: git packs what has piled up, when there is enough of it. */
export interface Maintenance {
  /** Nobody waits for it, and it disturbs no reader or writer. */
  start(repoDir: string): void
  /** Before the repository is moved. */
  stop(repoDir: string): Promise<void>
}

export function createMaintenance({ processes, log }: Environment): Maintenance {
  const running = new Map<string, { abort: AbortController; ended: Promise<void> }>()

  async function pack(repoDir: string, signal: AbortSignal): Promise<void> {
    const args = [
      // Not as a daemon, which would outlive the server.
      ...['-c', 'gc.autoDetach=false'],
      // Large packs stay as they are, and one processor has to do: the agent is likely at work.
      ...['-c', 'gc.bigPackThreshold=64m', '-c', 'pack.threads=1'],
      ...['gc', '--auto', '--quiet'],
    ]
    try {
      if (!(await hasMuchToPack(repoDir))) return
      await runGit(processes, args, { gitDir: repoDir, cwd: repoDir, signal })
    } catch (error) {
      const wasEnded = signal.aborted || (error instanceof GitError && error.exitCode === null)
      if (!wasEnded) log.warn('[Snapshots] a repository could not be packed:', messageOf(error))
    } finally {
      running.delete(repoDir)
    }
  }

  return {
    start(repoDir) {
      if (running.has(repoDir)) return
      const abort = new AbortController()
      running.set(repoDir, { abort, ended: pack(repoDir, abort.signal) })
    },
    async stop(repoDir) {
      const work = running.get(repoDir)
      work?.abort.abort()
      await work?.ended
    },
  }
}

/**
 * A git that was killed, or for which the disk was too small, leaves half a pack behind: as large as the
 * workspace at times, and another one with every try. If git is packing right now, it starts again another time.
 */
export async function removeTornPacks(repoDir: string): Promise<void> {
  const folder = join(repoDir, 'objects', 'pack')
  for (const name of await readdir(folder).catch(() => [])) {
    if (name.startsWith('tmp_')) await rm(join(folder, name), { force: true }).catch(() => {})
  }
}

/** By git's own measure, which it would otherwise have to be started for after every protection point. */
async function hasMuchToPack(repoDir: string): Promise<boolean> {
  const listing = (folder: string) => readdir(join(repoDir, 'objects', folder)).catch(() => [])
  const [packs, sample] = await Promise.all([listing('pack'), listing('17')])
  return packs.filter((name) => name.endsWith('.pack')).length > 50 || sample.length > 6700 / 256
}
