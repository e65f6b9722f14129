/*
 * Registers the routes that list, switch and create branches, and that read or set the upstream of
 * the current one. Each handler first takes its required texts, then gets the repository from
 * `getRepoContext`, which throws before any command here can run. Branch and remote names from a
 * request pass `assertSafeRef` before they become git arguments. The handlers share no state; what
 * they answer comes from git each time.
 */
import type { FastifyPluginAsync } from 'fastify'
import { assertSafeRef } from '../../../base/git/safeRef.ts'
import {
  getCurrentBranch,
  listBranches,
  listRemoteNames,
  mainRemote,
  readUpstream,
} from '../repositories/branches.ts'
import type { Repositories } from '../repositories/repositories.ts'
import { fieldsOf, GIT_PATH, telling200, textsOf } from './gitRequest.ts'

/** The branches of a repository, and how the current one stands against its counterpart. */
export function createBranchRoutes({ getRepoContext }: Repositories): FastifyPluginAsync {
  return async (app) => {
    app.get(`${GIT_PATH}/branches`, telling200, async (request) => {
      const { project } = textsOf(request, ['project'], 'Project name is required')
      const { git } = await getRepoContext(project, fieldsOf(request).repoPath)
      return { branches: await listBranches(git) }
    })

    // By default git silently overwrites an ignored file that the target branch tracks;
    // `--no-overwrite-ignore` makes it refuse the switch instead.
    app.post(`${GIT_PATH}/checkout`, async (request) => {
      const { project, branch } = textsOf(
        request,
        ['project', 'branch'],
        'Project name and branch are required',
      )
      const { git } = await getRepoContext(project, fieldsOf(request).repoPath)
      // Without the mark at the end, a file of that name would lose its changes.
      const output = await git([
        'checkout',
        '--no-overwrite-ignore',
        assertSafeRef(branch, 'branch name'),
        '--',
      ])
      return { success: true, output }
    })

    app.post(`${GIT_PATH}/create-branch`, async (request) => {
      const { project, branch } = textsOf(
        request,
        ['project', 'branch'],
        'Project name and branch name are required',
      )
      const { git } = await getRepoContext(project, fieldsOf(request).repoPath)
      // The new branch starts at the current commit and is checked out at once, so unsaved changes
      // come along. Git fails if the name is taken.
      return { success: true, output: await git(['checkout', '-b', assertSafeRef(branch, 'branch name')]) }
    })

    app.get(`${GIT_PATH}/remote-status`, telling200, async (request) => {
      const { project } = textsOf(request, ['project'], 'Project name is required')
      const { git } = await getRepoContext(project, fieldsOf(request).repoPath)
      const branch = await getCurrentBranch(git)
      const upstream = await readUpstream(git, branch)
      // Without an upstream there is nothing to count against, so `ahead` and `behind` are left
      // out and only the main remote is named, or null if there is none.
      if (!upstream) {
        const remoteName = mainRemote(await listRemoteNames(git))
        return {
          hasRemote: remoteName !== null,
          hasUpstream: false,
          branch,
          remoteName,
          message: 'No remote tracking branch configured',
        }
      }
      const { trackingBranch, remoteName, ahead, behind } = upstream
      // Two commits ahead and one behind is not up to date; neither is being only ahead. Both
      // counts must be 0.
      return {
        hasRemote: true,
        hasUpstream: true,
        branch,
        remoteBranch: trackingBranch,
        remoteName,
        ahead,
        behind,
        isUpToDate: ahead === 0 && behind === 0,
      }
    })

    app.post(`${GIT_PATH}/set-upstream`, async (request) => {
      const { project, remote, branch } = textsOf(
        request,
        ['project', 'remote', 'branch'],
        'Project name, remote name, and branch are required',
      )
      const { git } = await getRepoContext(project, fieldsOf(request).repoPath)
      // `team` and `main` become `team/main`. Each part is checked by itself, and git fails unless
      // it already knows that branch.
      const tracked = `${assertSafeRef(remote, 'remote name')}/${assertSafeRef(branch, 'branch name')}`
      const output = await git(['branch', `--set-upstream-to=${tracked}`])
      // Git may succeed without printing anything, and the caller still gets a text.
      return { success: true, output: output || 'Upstream branch set successfully' }
    })
  }
}
