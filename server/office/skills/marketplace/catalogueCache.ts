import { join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { AppError, messageOf } from '../../../base/errors.ts'
import { pathExists } from '../../../base/files/pathExists.ts'
import { replaceFolder } from '../../../base/files/replaceFolder.ts'
import { runGit } from '../../../base/git/runGit.ts'
import { redactUrlSecrets } from '../../../base/text/redaction.ts'
import { remoteVariables } from '../../../workspaces/git/remotes/remoteAccess.ts'
import { prepareSshAccess } from './sshAccess.ts'

export interface CacheStatus {
  configured: boolean
  repoUrl: string
  cacheDir: string
  cacheExists: boolean
  /** When this process last brought it up to date. */
  lastSync: string | null
  isStale: boolean
}

/** A copy of the catalogue's repository, for as long as nobody looks whether there is a newer one. */
export interface CatalogueCache {
  getCacheStatus(): Promise<CacheStatus>
  /** Makes sure that there is a copy, and a fresh one where that is possible and asked for. */
  ensureCache(options?: { forceRefresh?: boolean }): Promise<void>
  /** Runs work on the copy while it stays as it is. */
  withCache<T>(work: (cacheDir: string) => Promise<T>): Promise<T>
}

const FRESH_FOR_MS = 5 * 60 * 1000
const TRANSFER_LIMIT_MS = 120_000
const QUESTION_LIMIT_MS = 60_000

/** No user name, password or port. */
const ADDRESS = /^(git@[\w.-]+:|https?:\/\/[\w.-]+\/)[\w./-]+\.git$/

export function createCatalogueCache(env: Environment): CatalogueCache {
  const { log, paths, stateFiles, variables } = env
  const tag = '[SkillMarketplace]'
  const repoUrl = () => variables.SKILLS_MARKETPLACE_REPO_URL ?? ''
  const cacheDir = () => join(paths.getCacheDir(), 'skills-marketplace')
  let refreshedAt: number | null = null
  let upcoming: Promise<void> | undefined

  const isStale = () => refreshedAt === null || Date.now() - refreshedAt > FRESH_FOR_MS
  const cacheExists = () => pathExists(join(cacheDir(), '.git'))
  const withCache: CatalogueCache['withCache'] = (work) =>
    stateFiles.inTurn(cacheDir(), () => work(cacheDir()))

  /** Whoever asks before it has begun gets the result of the same one. */
  function refresh(): Promise<void> {
    upcoming ??= withCache(async (folder) => {
      upcoming = undefined
      await fetchCatalogue(folder)
      refreshedAt = Date.now()
    })
    return upcoming
  }

  /** The new state is fetched beside the old one, which serves until then, and still does when that fails. */
  async function fetchCatalogue(folder: string): Promise<void> {
    const address = repoUrl()
    const reach = {
      ...remoteVariables(variables),
      ...(await prepareSshAccess(env, address)),
      // The root itself may lie in somebody's repository, whose settings are not for us.
      GIT_CEILING_DIRECTORIES: paths.getAppHomeDir(),
    }
    const git = async (cwd: string, timeoutMs: number, ...args: string[]) =>
      (await runGit(env.processes, args, { cwd, timeoutMs, variables: reach })).stdout.trim()

    const question = ['ls-remote', '--symref', address, 'HEAD', 'refs/heads/*']
    const { branch, commit } = defaultBranch(await git(paths.getSystemDir(), QUESTION_LIMIT_MS, ...question))
    const ask = (...args: string[]) => git(folder, QUESTION_LIMIT_MS, ...args).catch(() => null)
    const present = await ask('rev-parse', 'HEAD')
    if (commit === present && (await ask('status', '--porcelain')) === '') return
    await replaceFolder(folder, async (staging) => {
      const run = (...args: string[]) => git(staging, TRANSFER_LIMIT_MS, ...args)
      await run('init', '--quiet')
      // What hasn't changed needn't come over the network again.
      const before = present && (await run('fetch', '--depth=1', folder, 'HEAD').catch(() => null))
      await run('fetch', '--depth=1', '--no-tags', address, branch)
      await run('checkout', '--quiet', '--force', '--detach', 'FETCH_HEAD')
      const changes =
        before === null ? '' : await run('diff', '--name-only', present!, 'HEAD').catch(() => '')
      log.info(`${tag} Pull completed, ${changes.split('\n').filter(Boolean).length} files changed`)
    })
  }

  return {
    withCache,

    async getCacheStatus() {
      return {
        configured: repoUrl() !== '',
        repoUrl: redactUrlSecrets(repoUrl()),
        cacheDir: cacheDir(),
        cacheExists: await cacheExists(),
        lastSync: refreshedAt === null ? null : new Date(refreshedAt).toISOString(),
        isStale: isStale(),
      }
    },

    async ensureCache({ forceRefresh = false } = {}) {
      const address = repoUrl()
      if (address === '') {
        throw new AppError('MARKETPLACE_NOT_CONFIGURED', 'SKILLS_MARKETPLACE_REPO_URL 环境变量未配置')
      }
      if (!ADDRESS.test(address)) {
        const message = 'SKILLS_MARKETPLACE_REPO_URL 格式无效，应为 SSH 或 HTTPS 格式'
        throw new AppError('MARKETPLACE_UNAVAILABLE', message)
      }
      if (!forceRefresh && !isStale() && (await cacheExists())) return
      try {
        await refresh()
      } catch (error) {
        log.error(`${tag} Cache operation failed:`, messageOf(error))
        throw new AppError('MARKETPLACE_UNAVAILABLE', messageOf(error), { cause: error })
      }
    },
  }
}

/** What the remote calls its head; where it calls nothing that exists so, the branch that is most likely meant. */
function defaultBranch(remote: string): { branch: string; commit: string } {
  const head = /^ref: (refs\/heads\/\S+)\tHEAD$/m.exec(remote)?.[1]
  const branches = new Map(
    [...remote.matchAll(/^([0-9a-f]+)\t(refs\/heads\/\S+)$/gm)].map((line) => [line[2]!, line[1]!]),
  )
  const [only] = branches.size === 1 ? branches.keys() : []
  for (const branch of [head, 'refs/heads/main', 'refs/heads/master', only]) {
    const commit = branch && branches.get(branch)
    if (commit) return { branch, commit }
  }
  throw new Error('无法解析 Marketplace 默认分支')
}
