/*
 * Clones a remote repository, either into a new workspace folder or into an existing workspace
 * that has no commits. Both routes separate the login from the address, clone with it, make sure
 * that commits have an author, and save the credential for later. The first route leaves the
 * placing of files to `storage`, then registers and announces the folder. The second clones into a
 * staging folder and only then, in one turn per workspace, checks again, clears the old git state
 * and moves the files in.
 */
import { mkdir, stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import type { FastifyPluginAsync } from 'fastify'
import type { Environment } from '../../../base/environment.ts'
import { codeOf, messageOf } from '../../../base/errors.ts'
import { rememberFiles } from '../../../base/files/rememberFiles.ts'
import { withStaging } from '../../../base/files/replaceFolder.ts'
import { assertSafeRef } from '../../../base/git/safeRef.ts'
import type { Catalogue } from '../../catalogue/index.ts'
import { encodeProjectKey, isProjectScanCandidate } from '../../catalogue/projectKey.ts'
import { badRequest, describeFailure, entriesInTheWay, invalid, type KnownFailure } from '../errors.ts'
import { hasGitRepository } from '../gitRemotes.ts'
import { takeLoginOut } from '../remotes/loginInAddress.ts'
import type { RemoteCredential, RemoteCredentials } from '../remotes/remoteCredentials.ts'
import { resolveRemoteAuth } from '../remotes/remoteLogins.ts'
import { isEmptyRepository } from '../repositories/branches.ts'
import type { CloneRepository } from '../repositories/cloneRepository.ts'
import { gitIn } from '../repositories/gitIn.ts'
import { assertSafeRemoteUrl, resolveRepoPath } from '../repositories/guards.ts'
import type { ProjectGitStorage } from '../repositories/projectGitStorage.ts'
import { findEntriesInTheWay, replaceEmptyRepository } from '../repositories/replaceEmptyRepository.ts'
import type { Repositories } from '../repositories/repositories.ts'
import { ensureGitUserConfig } from '../repositories/workTree.ts'
import { credentialOf, fieldsOf, GIT_PATH, optionalText, textsOf } from './gitRequest.ts'
import type { Protect } from './protect.ts'

export interface CloneNeeds {
  catalogue: Pick<Catalogue, 'registerNewFolder' | 'broadcastProjectsUpdated'>
}

interface Parts {
  repositories: Repositories
  storage: ProjectGitStorage
  cloneRepository: CloneRepository
  credentials: RemoteCredentials
  protect: Protect
}

/** What every new workspace is given, and a clone may bring its own of. */
const REPLACEABLE = ['README.md', 'NEXT_STEPS.md', '.gitignore']

/**
 * Each entry holds a pattern, a short error and a longer explanation. Both routes pass the list to
 * `describeFailure` along with `Clone failed` as the general text.
 */
const CLONE_FAILURES: readonly KnownFailure[] = [
  [/not found/, 'Repository not found', 'The repository URL does not exist or you do not have access to it.'],
  [/Permission denied/, 'Authentication failed', 'Permission denied. Check your credentials or SSH keys.'],
  [
    /Could not resolve host/,
    'Network error',
    'Unable to connect to the repository host. Check your internet connection.',
  ],
]

/** Brings a remote repository here, as a new workspace or into one that has nothing to lose. */
export function createCloneRoutes(env: Environment, needs: CloneNeeds, parts: Parts): FastifyPluginAsync {
  const { repositories, storage, cloneRepository, credentials, protect } = parts

  /** A folder anywhere else would never be shown as a workspace. */
  function newWorkspaceFolder(name: string): string {
    // With a home of `/srv/w`, the name `app` gives `/srv/w/app`, while `.system/x` is refused
    // because its parent is not the home folder.
    const home = env.paths.getAppHomeDir()
    const folder = resolveRepoPath(home, name)
    if (folder === home || (dirname(folder) === home && isProjectScanCandidate(basename(folder))))
      return folder
    throw invalid('repository path')
  }

  /** For the next pull. The files are here, whatever comes of it. */
  async function saveCredential(project: string, url: string, credential: RemoteCredential | null) {
    if (!credential || credential.authType === 'none') return
    // Saved under `origin` with the address that has no login in it. An error is logged and goes
    // no further, so the route still reports success.
    await credentials.saveRemoteCredential(project, 'origin', url, credential).catch((error) => {
      env.log.error('The credential for a cloned repository could not be saved:', messageOf(error))
    })
  }

  return async (app) => {
    app.post(`${GIT_PATH}/clone-new-project`, async (request, reply) => {
      const { url, projectName } = textsOf(
        request,
        ['url', 'projectName'],
        'Repository URL and project name are required',
      )
      const branch = optionalText(fieldsOf(request).branch)
      try {
        // The folder name and the address are checked before anything is created on disk.
        const repoRoot = newWorkspaceFolder(projectName)
        const { address, credential } = takeLoginOut(assertSafeRemoteUrl(url), credentialOf(request))
        await mkdir(env.paths.getAppHomeDir(), { recursive: true })
        const output = await storage.cloneProjectGitRepository({
          projectName,
          repoRoot,
          repoPath: '',
          url: address,
          branch: branch && assertSafeRef(branch, 'branch name'),
          login: resolveRemoteAuth(env.variables, address, credential),
        })
        // Comes after the clone because it writes to the repository's own settings; a name or
        // address that git already finds is left alone.
        await ensureGitUserConfig(gitIn(env.processes, repoRoot))
        // The request gives only a folder name here, so the key under which the credential is kept
        // is derived from the new path.
        await saveCredential(encodeProjectKey(repoRoot), address, credential)
        // The clone is complete by now, so a failed registration is only a warning and the answer
        // stays a success.
        await needs.catalogue.registerNewFolder(repoRoot).catch((error) => {
          env.log.warn(`The clone ${repoRoot} could not be registered as a workspace:`, messageOf(error))
        })
        reply.send({
          success: true,
          output,
          projectPath: repoRoot,
          projectName,
          message: 'New project created from repository successfully',
        })
      } catch (error) {
        // Someone else may have taken the folder name, for instance a second clone sent at the
        // same moment; that is the caller's conflict and gets a 400.
        if (codeOf(error) === 'EEXIST') throw badRequest('Project directory already exists')
        throw describeFailure(error, CLONE_FAILURES, 'Clone failed')
      }
      // Runs after the answer has been sent, and only on success, since the `catch` above throws.
      // Returning `reply` tells Fastify that the handler has answered by itself.
      await needs.catalogue.broadcastProjectsUpdated('project-added')
      return reply
    })

    app.post(`${GIT_PATH}/clone`, async (request) => {
      const { project, url } = textsOf(request, ['project', 'url'], 'Project name and URL are required')
      const { repoPath, branch } = fieldsOf(request)
      // `locate` rather than `getRepoContext`, because the workspace may have no repository yet.
      const repository = await repositories.locate(project, repoPath)
      const { repoRoot, git } = repository
      // Throws for a missing folder before any time is spent on the transfer.
      await stat(repoRoot)
      // Passes for a folder without a repository as well as for a repository without commits.
      const assertWithoutCommits = async () => {
        if ((await hasGitRepository(repoRoot)) && !(await isEmptyRepository(git))) {
          throw badRequest('The repository of this workspace already has commits')
        }
      }
      // Spares a transfer that would be refused anyway. The same check runs again later, as this
      // one is outdated once the remote has answered.
      await assertWithoutCommits()
      const { address, credential } = takeLoginOut(assertSafeRemoteUrl(url), credentialOf(request))
      const chosen = optionalText(branch) && assertSafeRef(branch, 'branch name')
      const login = resolveRemoteAuth(env.variables, address, credential)

      // Near the workspace, so that mostly a move is enough to bring the files there.
      return withStaging(join(env.paths.getAppHomeDir(), 'clone'), async (staging) => {
        const folder = join(staging, 'files')
        const output = await cloneRepository({ url: address, branch: chosen, folder, login }).catch(
          (error) => {
            throw describeFailure(error, CLONE_FAILURES, 'Clone failed')
          },
        )
        // The transfer stays outside the turn, so a slow remote does not hold it. Everything that
        // looks at or changes the workspace's files is inside.
        return env.stateFiles.inTurn(join(repoRoot, '.git'), async () => {
          // Looks before anything is changed: a file `src` in the workspace and a folder `src` in
          // the clone end the request here, with the old repository still in place.
          const inTheWay = await findEntriesInTheWay(repoRoot, folder, REPLACEABLE)
          if (inTheWay.length > 0) throw entriesInTheWay(inTheWay)
          // Notes the replaceable files as they are now. If somebody edits `README.md` after this,
          // `replaceEmptyRepository` keeps that version instead of the cloned one.
          const isUntouched = await rememberFiles(REPLACEABLE.map((name) => join(repoRoot, name)))
          await protect(request, project, 'auto pre-clone')
          // While the remote answered, somebody may have committed here, or cloned in a second tab.
          await assertWithoutCommits()
          // The order matters: this removes git state for good, so it must follow the last check
          // for commits. The clone's own `.git` then moves in, and only after that can
          // `initProjectGitRepository` work on the new repository.
          await storage.removeProjectGitState(repoRoot)
          await replaceEmptyRepository(repoRoot, folder, isUntouched)
          await storage.initProjectGitRepository(repository)
          await ensureGitUserConfig(git)
          await saveCredential(project, address, credential)
          return { success: true, output, message: 'Repository cloned into the workspace successfully' }
        })
      })
    })
  }
}
