import type { FastifyPluginAsync } from 'fastify'
import { functionAtFirstUse, functionsAtFirstUse } from '../../base/async/atFirstUse.ts'
import type { Environment } from '../../base/environment.ts'
import { answerErrors } from '../../base/http/errorAnswers.ts'
import { createGitGateway, type GitGateway } from './gateway/gitGateway.ts'
import { createAskpass } from './remotes/askpass.ts'
import { createReachRemote } from './remotes/remoteAccess.ts'
import { createRemoteCredentials } from './remotes/remoteCredentials.ts'
import { createRemoteLogins } from './remotes/remoteLogins.ts'
import type { ProjectGitStorage } from './repositories/projectGitStorage.ts'
import type { RepositoriesNeeds } from './repositories/repositories.ts'
import { createGitWorkTree } from './repositories/workTree.ts'
import { createBranchRoutes } from './routes/branchRoutes.ts'
import { type CloneNeeds, createCloneRoutes } from './routes/cloneRoutes.ts'
import { tellFailure } from './routes/gitRequest.ts'
import { createHistoryRoutes } from './routes/historyRoutes.ts'
import { createProtect, type ProtectionNeeds } from './routes/protect.ts'
import { createRemoteRoutes } from './routes/remoteRoutes.ts'
import { createSetupRoutes } from './routes/setupRoutes.ts'
import { createSyncRoutes } from './routes/syncRoutes.ts'
import { createWorkingTreeRoutes } from './routes/workingTreeRoutes.ts'

export type { GitGateway } from './gateway/gitGateway.ts'

export type GitNeeds = RepositoriesNeeds & CloneNeeds & ProtectionNeeds

/** The workspaces' own repositories: people work with them, agents may look. */
export interface Git extends GitGateway, Pick<ProjectGitStorage, 'takeOutRepositories'> {
  /** Makes the folder of a new workspace a work tree; fails on a machine without git. */
  createGitWorkTree(folder: string): Promise<void>
  routes: FastifyPluginAsync
}

export function createGit(env: Environment, needs: GitNeeds): Git {
  const reachRemote = createReachRemote(env.variables, createAskpass(env))
  const cloneRepository = functionAtFirstUse(async () =>
    (await import('./repositories/cloneRepository.ts')).createCloneRepository(env.processes, reachRemote),
  )
  const storage = functionsAtFirstUse(async () =>
    (await import('./repositories/projectGitStorage.ts')).createProjectGitStorage(env, cloneRepository),
  )
  const repositories = functionsAtFirstUse(async () =>
    (await import('./repositories/repositories.ts')).createRepositories(env, needs, storage),
  )
  // In a copied folder agents would change the files of the one from which it was made.
  env.arrivals.workspace.add(({ projectName, folder }) =>
    storage.followMovedRepository({ projectName, repoRoot: folder, repoPath: '' }),
  )
  const credentials = createRemoteCredentials(env)
  env.departures.workspace.add(({ projectName }) => credentials.forgetRemoteCredentials(projectName))
  env.departures.owner.add(() => credentials.forgetRemoteCredentials())
  const logins = createRemoteLogins(env, reachRemote, credentials)
  const protect = createProtect(needs)

  return {
    ...createGitGateway(env.processes),
    createGitWorkTree: (folder) => createGitWorkTree(env, folder),
    takeOutRepositories: storage.takeOutRepositories,

    async routes(app) {
      answerErrors(app, 'plain', env.log)
      await app.register(async (git) => {
        git.setErrorHandler(tellFailure)
        await git.register(createWorkingTreeRoutes(repositories, protect))
        await git.register(createHistoryRoutes(env, repositories))
        await git.register(createBranchRoutes(repositories))
        await git.register(createSyncRoutes(repositories, reachRemote, logins))
        await git.register(createRemoteRoutes(env, repositories, credentials, logins))
        await git.register(createSetupRoutes(env, repositories, storage))
        await git.register(
          createCloneRoutes(env, needs, { repositories, storage, cloneRepository, credentials, protect }),
        )
      })
    },
  }
}
