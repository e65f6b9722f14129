/*
 * Turns a project name and a folder path from a request into a `Repository` whose `git` already
 * runs in the right folder. `getRepoContext` builds on `locate`, which builds on
 * `getActualProjectPath`, and each step throws an error of its own when its check fails. A caller
 * that gets a result can therefore go straight on to git commands.
 */
import { stat } from 'node:fs/promises'
import { relative, sep } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { isRealPathInside } from '../../../base/files/pathInside.ts'
import type { Catalogue } from '../../catalogue/index.ts'
import { folderNotFound, invalid, notARepository, projectNotFound } from '../errors.ts'
import { hasGitRepository } from '../gitRemotes.ts'
import type { RunGit } from './gitIn.ts'
import { resolveRepoPath } from './guards.ts'
import type { ProjectGitStorage, RepositoryPlace } from './projectGitStorage.ts'
import { type WallNeeds, walledGitIn } from './walledGit.ts'

export interface RepositoriesNeeds extends WallNeeds {
  catalogue: Pick<Catalogue, 'resolveProjectFullPath'>
}

export interface Repository extends RepositoryPlace {
  git: RunGit
}

/** Turns what a request names, a workspace and a folder in it, into a repository. */
export interface Repositories {
  getActualProjectPath(project: string): Promise<string>
  /** The folder may be anything, or missing. */
  locate(project: string, repoPath: unknown): Promise<Repository>
  /** Fails for a folder that isn't the top of a repository. */
  getRepoContext(project: string, repoPath: unknown): Promise<Repository>
}

export function createRepositories(
  env: Environment,
  needs: RepositoriesNeeds,
  { followMovedRepository }: Pick<ProjectGitStorage, 'followMovedRepository'>,
): Repositories {
  async function getActualProjectPath(project: string): Promise<string> {
    const folder = await needs.catalogue.resolveProjectFullPath(project)
    if (folder === null) throw projectNotFound()
    return folder
  }

  async function locate(project: string, repoPath: unknown): Promise<Repository> {
    const workspacePath = await getActualProjectPath(project)
    const repoRoot = resolveRepoPath(workspacePath, repoPath)
    // A link may lead to a repository that isn't the workspace's.
    if (!(await isRealPathInside(workspacePath, repoRoot))) throw invalid('repository path')
    // For a workspace `/w/app` and a root `/w/app/libs/x`, `repoPath` is `libs/x`, with forward
    // slashes on every platform; the workspace itself gives an empty path. Nothing has looked at
    // the disk for a repository yet.
    return {
      projectName: project,
      repoRoot,
      repoPath: relative(workspacePath, repoRoot).split(sep).join('/'),
      git: walledGitIn(env, needs, repoRoot),
    }
  }

  return {
    getActualProjectPath,
    locate,
    async getRepoContext(project, repoPath) {
      const repository = await locate(project, repoPath)
      const isFolder = await stat(repository.repoRoot).then(
        (status) => status.isDirectory(),
        () => false,
      )
      // A failed `stat` counts as no folder, so a missing path and a plain file give the same
      // error.
      if (!isFolder) throw folderNotFound(repository.repoRoot)
      if (!(await hasGitRepository(repository.repoRoot))) throw notARepository()
      // Awaited before the repository is handed out, so no git command of the caller runs ahead of
      // it.
      await followMovedRepository(repository)
      return repository
    },
  }
}
