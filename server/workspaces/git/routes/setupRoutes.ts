/*
 * Answers requests to start a repository, to list those of a workspace, to analyse a project and
 * to check the SSH keys. Starting one runs in turn for each folder: storage and user settings must
 * succeed, while the branch name, remote, first commit and upstream go through `attempt`, which
 * logs a failure and lets the request succeed. The analysis also works for a folder without a
 * repository.
 */
import { stat } from 'node:fs/promises'
import { join, relative, sep } from 'node:path'
import type { FastifyPluginAsync } from 'fastify'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { detectProjectType } from '../detectProjectType.ts'
import { gitFailed } from '../errors.ts'
import { getRemoteInfo, hasGitRepository } from '../gitRemotes.ts'
import { sshTestHost } from '../remotes/hostingServices.ts'
import { checkSSHKeyExists, testSSHConnection } from '../remotes/sshConnection.ts'
import { getCurrentBranch, hasCommits } from '../repositories/branches.ts'
import { findWorkspaceGitRepos } from '../repositories/findWorkspaceGitRepos.ts'
import { assertSafeRemoteUrl } from '../repositories/guards.ts'
import type { ProjectGitStorage } from '../repositories/projectGitStorage.ts'
import type { Repositories, Repository } from '../repositories/repositories.ts'
import { ensureGitUserConfig } from '../repositories/workTree.ts'
import { fieldsOf, GIT_PATH, textsOf } from './gitRequest.ts'

const PROJECT_REQUIRED = 'Project name is required'

/** Brings repositories into being and tells what there is to work with. */
export function createSetupRoutes(
  env: Environment,
  { getActualProjectPath, locate, getRepoContext }: Repositories,
  { initProjectGitRepository }: ProjectGitStorage,
): FastifyPluginAsync {
  /** What is only good to have: the repository is there without it. */
  async function attempt(what: string, work: () => Promise<unknown>): Promise<boolean> {
    // Answers whether the work succeeded, so that a step can depend on the one before. Awaiting
    // inside the `try` catches both a rejected promise and an error thrown while the command is
    // put together.
    try {
      await work()
      return true
    } catch (error) {
      // The words in `what` have to fit into this sentence, as 'name the branch of' does.
      env.log.warn(`Could not ${what} a new repository:`, messageOf(error))
      return false
    }
  }

  /** With everything committed that the folder holds; answers what git printed. */
  async function initialize(repository: Repository, remoteUrl: unknown): Promise<string> {
    const { git } = repository
    const output = await initProjectGitRepository(repository)
    // Has to come before the first commit, which git refuses without a name and an email address.
    await ensureGitUserConfig(git)
    // One that was taken over stays on its branch, and what has changed there is for the user to commit.
    const isNew = !(await hasCommits(git))
    if (isNew) {
      const toMain = ['checkout', '-b', 'main']
      // A failed `checkout` isn't logged, as renaming the current branch may still do; only when
      // that fails too does the log hear of it.
      await git(toMain).catch(() => attempt('name the branch of', () => git(['branch', '-m', 'main'])))
    }
    if (remoteUrl !== null) {
      // The address is checked inside the work, so a refused one costs only the remote and not the
      // repository. The same holds when an `origin` exists already.
      await attempt('add the remote to', () =>
        git(['remote', 'add', 'origin', assertSafeRemoteUrl(remoteUrl)]),
      )
    }
    // The commit is made only if `add` succeeded. With nothing to commit git fails here, and the
    // repository counts as new again at the next `init`, because it still has no commits.
    const commit = () => git(['add', '.']).then(() => git(['commit', '-m', 'Initial commit']))
    // The order of the conditions matters: the commit is made for every new repository, and only
    // the upstream depends on a remote. With `remoteUrl` asked first, repositories without a
    // remote would stay without a first commit.
    if (isNew && (await attempt('commit the files to', commit)) && remoteUrl !== null) {
      await attempt('set the upstream of', () => git(['branch', '--set-upstream-to=origin/main']))
    }
    return output
  }

  return async (app) => {
    app.post(`${GIT_PATH}/init`, async (request) => {
      const { project } = textsOf(request, ['project'], PROJECT_REQUIRED)
      const { repoPath, withRemote, remoteUrl } = fieldsOf(request)
      const repository = await locate(project, repoPath)
      const { repoRoot } = repository
      // Throws when the folder doesn't exist, before anything is set up for it.
      await stat(repoRoot)
      // A remote is wanted only with an address: `withRemote` alone is answered with false and
      // adds none.
      const wantsRemote = Boolean(withRemote && remoteUrl)
      // Of two clicks the second finds the repository that the first has made.
      const output = await env.stateFiles.inTurn(join(repoRoot, '.git'), () =>
        initialize(repository, wantsRemote ? remoteUrl : null),
      )
      return {
        success: true,
        output,
        message: 'Git repository initialized successfully',
        withRemote: wantsRemote,
        remoteUrl: withRemote ? remoteUrl : null,
      }
    })

    app.get(`${GIT_PATH}/repositories`, async (request) => {
      const { project } = textsOf(request, ['project'], PROJECT_REQUIRED)
      const workspacePath = await getActualProjectPath(project)
      const repos = (await findWorkspaceGitRepos(workspacePath)).map((folder) => {
        // For the workspace itself `relative` gives an empty text, which becomes '.'. Other paths
        // are told with slashes on every system, so `docs\site` on Windows becomes `docs/site`.
        const relativePath = relative(workspacePath, folder).split(sep).join('/') || '.'
        return { relativePath, displayName: relativePath === '.' ? '项目根目录' : relativePath }
      })
      return { repos: repos.sort((a, b) => a.relativePath.localeCompare(b.relativePath)) }
    })

    app.get(`${GIT_PATH}/project-analysis`, async (request) => {
      const { project } = textsOf(request, ['project'], PROJECT_REQUIRED)
      const { repoRoot } = await locate(project, fieldsOf(request).repoPath)
      const projectType = await detectProjectType(repoRoot, env.log)
      const hasGit = await hasGitRepository(repoRoot)
      // Called only when there is a repository. Opening it and reading its branch share one
      // `catch`, so a failure in either gives null and the rest of the analysis is still answered.
      const readBranch = async () =>
        getCurrentBranch((await getRepoContext(project, fieldsOf(request).repoPath)).git)
      const currentBranch = hasGit
        ? await readBranch().catch((error) => {
            env.log.warn(`The branch of ${repoRoot} could not be read:`, messageOf(error))
            return null
          })
        : null
      const { suggestRemote, gitMode } = projectType.recommendation
      return {
        projectType,
        hasGit,
        currentBranch,
        remotes: hasGit ? await getRemoteInfo(repoRoot, env.processes) : [],
        recommendations: {
          shouldUseGit: projectType.type !== 'unknown',
          shouldUseRemote: suggestRemote,
          gitMode,
        },
      }
    })

    app.get(`${GIT_PATH}/ssh-status`, async () => {
      try {
        const keys = await checkSSHKeyExists(env)
        const hasSSHKeys = keys.length > 0
        // Without keys no connection is tried; null then says that there was no test, not that it
        // failed.
        const githubSSHTest = hasSSHKeys ? await testSSHConnection(env, sshTestHost(env.variables)) : null
        // Exactly one of the three recommendations below is true: setup without keys,
        // configuration when the test fails with keys, and use of SSH when it succeeds.
        const isKnown = githubSSHTest?.success === true
        // Of each key only the type and the path of its public half are passed on to the page.
        return {
          hasSSHKeys,
          sshKeys: keys.map(({ type, publicPath }) => ({ type, publicPath })),
          githubSSHTest,
          recommendations: {
            shouldUseSSH: isKnown,
            needsSetup: !hasSSHKeys,
            needsConfiguration: hasSSHKeys && !isKnown,
          },
        }
      } catch (error) {
        throw gitFailed('Failed to check SSH status', messageOf(error), error)
      }
    })
  }
}
