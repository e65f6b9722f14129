import { createHash, randomBytes } from 'node:crypto'
import { cp, mkdir, rename, rm, stat } from 'node:fs/promises'
import { dirname, join, relative, resolve, sep } from 'node:path'
import { sanitizeSystemPathSegment } from '../../../base/appPaths.ts'
import { createKeyedTurns } from '../../../base/async/createTurns.ts'
import type { Environment } from '../../../base/environment.ts'
import { AppError, messageOf } from '../../../base/errors.ts'
import { writeFileAtomic } from '../../../base/files/atomicFile.ts'
import { entryAt, pathExists } from '../../../base/files/pathExists.ts'
import { isPathInside, resolveLinks } from '../../../base/files/pathInside.ts'
import { readSmallFile } from '../../../base/files/readSmallFile.ts'
import { withStaging } from '../../../base/files/replaceFolder.ts'
import { runGit } from '../../../base/git/runGit.ts'
import type { RemoteLogin } from '../remotes/askpass.ts'
import type { CloneRepository } from './cloneRepository.ts'
import { findWorkspaceGitRepos } from './findWorkspaceGitRepos.ts'
import { move } from './replaceEmptyRepository.ts'
import { hidePrivateState } from './workTree.ts'

/** A folder that is a repository, or shall become one. */
export interface RepositoryPlace {
  /** Names the project state folder that takes the git directory. */
  projectName: string
  repoRoot: string
  /** From the workspace to the folder, with "/" between the names; empty for the workspace itself. */
  repoPath: string
}

/**
 * Keeps the git directories of workspaces out of them, among the system's own files. The folder itself holds
 * only a `.git` file that leads there; that file alone decides which git directory belongs to a folder.
 */
export interface ProjectGitStorage {
  /** Answers what git printed. A repository that the folder has already is taken over with its history. */
  initProjectGitRepository(place: RepositoryPlace): Promise<string>
  /** Fails for a folder that exists. It appears when all of it is there, so that a kill leaves no part of one. */
  cloneProjectGitRepository(
    place: RepositoryPlace & { url: string; branch: string | null; login: RemoteLogin | null },
  ): Promise<string>
  removeProjectGitState(repoRoot: string): Promise<void>
  /** Lays the git directories of a workspace into its folder, which lies elsewhere already: they go with it. */
  takeOutRepositories(workspacePath: string, movedTo: string): Promise<void>
  /**
   * Finds the git directory again after the workspace or the whole data folder has moved. A copy of a folder gets one of
   * its own.
   */
  followMovedRepository(place: RepositoryPlace): Promise<void>
}

export function createProjectGitStorage(
  env: Environment,
  cloneRepository: CloneRepository,
): ProjectGitStorage {
  const isOurs = (gitDir: string) => isPathInside(env.paths.getSystemProjectsDir(), gitDir)
  const git = async (cwd: string, ...args: string[]) => (await runGit(env.processes, args, { cwd })).stdout
  const inTurn = createKeyedTurns()

  function getProjectGitDir({ projectName, repoPath }: RepositoryPlace): string {
    const stateDir = env.paths.getProjectStateDir(projectName || 'default')
    return repoPath === '' ? join(stateDir, 'git') : join(stateDir, 'git-repos', storageName(repoPath))
  }

  /** What lies at the usual place may still belong to a folder that was renamed since. */
  async function newGitDir(place: RepositoryPlace): Promise<string> {
    const usual = getProjectGitDir(place)
    await mkdir(dirname(usual), { recursive: true })
    return (await pathExists(usual)) ? `${usual}-${randomBytes(6).toString('hex')}` : usual
  }

  async function keepPrivateStateOut(gitDir: string): Promise<void> {
    const path = join(gitDir, 'info', 'exclude')
    // Written anew as a whole, so nothing of it may be left out.
    const all = { mostBytes: Number.POSITIVE_INFINITY }
    await writeFileAtomic(path, hidePrivateState(await readSmallFile(path, all).catch(() => '')))
  }

  /** The folder may still lie elsewhere. */
  async function pinProjectGitWorkTree(repoRoot: string, gitDir: string, folder = repoRoot): Promise<void> {
    const way = relative(repoRoot, gitDir).split(sep).join('/')
    await writeFileAtomic(join(folder, '.git'), `gitdir: ${way}\n`)
    await git(folder, `--git-dir=${gitDir}`, 'config', 'core.worktree', repoRoot)
  }

  /** The folder to which a git directory is pinned; empty for none. */
  async function readOwner(cwd: string, gitDir: string): Promise<string> {
    const pinned = await git(cwd, `--git-dir=${gitDir}`, 'config', 'core.worktree').catch(() => '')
    return pinned.replace(/\n$/, '')
  }

  /** The git directory that should be pinned to the folder but isn't; null when all is well. */
  async function findUnpinned(place: RepositoryPlace): Promise<string | null> {
    const { projectName, repoRoot } = place
    const named = await readGitDir(repoRoot)
    if (!named || !isOurs(named)) return null
    if (!(await pathExists(named))) {
      // In a moved data folder every workspace has a new key, and its state folder is called after it.
      const [, ...rest] = relative(env.paths.getSystemProjectsDir(), named).split(sep)
      const moved = join(env.paths.getProjectStateDir(projectName), ...rest)
      return (await pathExists(moved)) ? moved : null
    }
    // A further work tree of a repository, whose settings tell where the first one is.
    if (await pathExists(join(named, 'commondir'))) return null
    const owner = await readOwner(repoRoot, named)
    if (owner === repoRoot) return null
    const isShared = owner !== '' && (await readGitDir(owner)) === named
    if (!isShared) return named
    return (await resolveLinks(owner)) === (await resolveLinks(repoRoot)) ? null : copyGitDir(place, named)
  }

  /** Of two copies of a folder, the one that had the repository first keeps it: a commit here is none there. */
  function copyGitDir(place: RepositoryPlace, gitDir: string): Promise<string> {
    const isOwn = (path: string) => !path.endsWith('.lock') && path !== join(gitDir, 'worktrees')
    return withStaging(join(env.paths.getAppHomeDir(), 'repository'), async (staging) => {
      await cp(gitDir, staging, { recursive: true, verbatimSymlinks: true, filter: isOwn })
      const own = await newGitDir(place)
      await rename(staging, own)
      return own
    })
  }

  /** Several requests come at once. */
  const followMovedRepository = (place: RepositoryPlace) =>
    inTurn(place.repoRoot, async () => {
      const gitDir = await findUnpinned(place)
      if (gitDir === null) return
      await pinProjectGitWorkTree(place.repoRoot, gitDir).catch((error) =>
        env.log.warn(`The repository of ${place.repoRoot} could not be pinned again:`, messageOf(error)),
      )
    })

  return {
    followMovedRepository,

    async initProjectGitRepository(place) {
      const { repoRoot } = place
      await followMovedRepository(place)
      const present = await readGitDir(repoRoot)
      const isLost = present
        ? isOurs(present) && !(await pathExists(present))
        : await isEmptyFile(join(repoRoot, '.git'))
      if (isLost) await rm(join(repoRoot, '.git'))
      // The submodules of a repository wouldn't find it at another place.
      else if (present || (await pathExists(join(repoRoot, '.git', 'modules')))) return git(repoRoot, 'init')

      const gitDir = await newGitDir(place)
      const output = await git(repoRoot, 'init', '--separate-git-dir', gitDir)
      await keepPrivateStateOut(gitDir)
      await pinProjectGitWorkTree(repoRoot, gitDir)
      return output
    },

    async cloneProjectGitRepository({ url, branch, login, ...place }) {
      const { repoRoot } = place
      const assertFree = async () => {
        if (await entryAt(repoRoot)) throw new AppError('EEXIST', `${repoRoot} exists already`)
      }
      await assertFree()
      return withStaging(join(dirname(repoRoot), 'clone'), async (staging) => {
        const folder = join(staging, 'files')
        const cloned = join(staging, 'git')
        const output = await cloneRepository({ url, branch, folder, gitDir: cloned, login })
        await keepPrivateStateOut(cloned)
        // In a second tab somebody may be quicker, and both would use the same git directory.
        await env.stateFiles.inTurn(join(repoRoot, '.git'), async () => {
          await assertFree()
          const gitDir = await newGitDir(place)
          try {
            await move(cloned, gitDir)
            await pinProjectGitWorkTree(repoRoot, gitDir, folder)
            await rename(folder, repoRoot)
          } catch (error) {
            await rm(gitDir, { recursive: true, force: true })
            throw error
          }
        })
        return output
      })
    },

    async removeProjectGitState(repoRoot) {
      const gitDir = await readGitDir(repoRoot)
      if (gitDir && isOurs(gitDir)) await rm(gitDir, { recursive: true, force: true })
    },

    async takeOutRepositories(workspacePath, movedTo) {
      for (const folder of await findWorkspaceGitRepos(movedTo)) {
        const gitDir = await readGitDir(folder)
        if (!gitDir || !isOurs(gitDir)) continue
        // A copy of another folder leads to the repository of that one.
        const isOwn = (await readOwner(folder, gitDir)) === join(workspacePath, relative(movedTo, folder))
        if (!isOwn) continue
        const place = join(movedTo, `.git-${randomBytes(6).toString('hex')}`)
        // From another disk it can't come along.
        await rename(gitDir, place).catch(() => rm(gitDir, { recursive: true, force: true }))
      }
    },
  }
}

/** Where the folder's `.git` file leads; null when it has none, or a git directory of its own. */
async function readGitDir(folder: string): Promise<string | null> {
  const pointer = await readSmallFile(join(folder, '.git')).catch(() => '')
  const way = /^gitdir: (.+?)\r?\n?$/s.exec(pointer)?.[1]
  return way === undefined ? null : resolve(folder, way)
}

/** All that is left when the disk was full, or the power gone, right then. */
async function isEmptyFile(path: string): Promise<boolean> {
  const status = await stat(path).catch(() => null)
  return status?.isFile() === true && status.size === 0
}

/** `docs/site` is stored as `docs-site`; whatever else would be called that gets a digest. */
function storageName(repoPath: string): string {
  const name = repoPath.replaceAll('/', '-')
  const safe = sanitizeSystemPathSegment(name)
  if (safe === name && !repoPath.includes('-')) return safe
  return `${safe.slice(0, 107)}-${createHash('sha1').update(repoPath).digest('hex').slice(0, 12)}`
}
