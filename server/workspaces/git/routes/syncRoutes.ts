/*
 * Adds the routes that fetch, pull, push and publish. A request is checked, its repository opened
 * and a remote chosen from the branch's upstream or the list of remotes; then git runs inside
 * reachRemote, which supplies settings and options for that one call. Fetch, pull and push first
 * look up the saved login, while publish passes none. Pull is a fetch followed by a merge that is
 * taken back when it conflicts. What git reports on failure is matched against the tables at the
 * top to give the user a title and an explanation.
 */
import type { FastifyPluginAsync } from 'fastify'
import { assertSafeRef } from '../../../base/git/safeRef.ts'
import { badRequest, describeFailure, gitFailed, type KnownFailure } from '../errors.ts'
import type { ReachRemote } from '../remotes/remoteAccess.ts'
import type { RemoteLogins } from '../remotes/remoteLogins.ts'
import {
  getCurrentBranch,
  isMerging,
  listRemoteNames,
  mainRemote,
  readUpstream,
} from '../repositories/branches.ts'
import type { Repositories, Repository } from '../repositories/repositories.ts'
import { ensureGitUserConfig } from '../repositories/workTree.ts'
import { fieldsOf, GIT_PATH, textsOf } from './gitRequest.ts'

const NO_REMOTE = 'No remote repository configured. Add a remote with: git remote add origin <url>'
const OFFLINE = 'Unable to connect to remote repository. Check your internet connection.'

/**
 * Each row holds a pattern for git's message, the title and the explanation. A refused sign-in is
 * not listed, so a fetch reports it under the general title with git's own words; pull adds that
 * row itself.
 */
const FETCH_FAILURES: readonly KnownFailure[] = [
  [/Could not resolve host/, 'Fetch failed', OFFLINE],
  [/fatal: 'origin' does not appear to be a git repository/, 'Fetch failed', NO_REMOTE],
]

/**
 * Shared by push and publish. Unlike the fetch table, the last pattern fits a remote of any name.
 */
const CONNECTION_FAILURES: readonly KnownFailure[] = [
  [/Could not resolve host/, 'Network error', OFFLINE],
  [/Permission denied/, 'Authentication failed', 'Permission denied. Check your credentials or SSH keys.'],
  [
    /fatal:.*does not appear to be a git repository/,
    'Remote not configured',
    'Remote repository not properly configured. Check your remote URL.',
  ],
]

const PUBLISH_FAILURES: readonly KnownFailure[] = [
  [
    /rejected/,
    'Publish rejected',
    'The remote branch already exists and has different commits. Use push instead.',
  ],
  ...CONNECTION_FAILURES,
]

/**
 * Git says "Authentication failed" when a login is turned down, and "could not read Username" when
 * it needs one and cannot ask. The advice is to remove the remote first because adding a name that
 * exists is refused.
 */
const SIGN_IN_REFUSED: KnownFailure = [
  /Authentication failed|could not read (Username|Password)/,
  'Authentication failed',
  'The remote did not accept the sign-in. Remove the remote, then add it again with a user name and a token or password.',
]

/**
 * "rejected" is git's word for a push that would drop commits on the remote: it has "theirs", this
 * side has "ours", and neither contains the other.
 */
const PUSH_FAILURES: readonly KnownFailure[] = [
  SIGN_IN_REFUSED,
  [/rejected/, 'Push rejected', 'The remote has commits that are not here yet. Pull first, then push again.'],
  ...CONNECTION_FAILURES,
]

/** Exchanges commits with a remote. */
export function createSyncRoutes(
  { getRepoContext }: Repositories,
  reachRemote: ReachRemote,
  { findLogin }: RemoteLogins,
): FastifyPluginAsync {
  // Used by fetch and pull. It lets errors through undescribed, since the two callers give them
  // different titles. The name is checked because it stands as a bare argument, where a leading
  // dash would make it an option.
  async function fetchFrom(repository: Repository, remoteName: string): Promise<string> {
    const remote = assertSafeRef(remoteName, 'remote name')
    const login = await findLogin(repository, remote)
    // The settings go before the word fetch: git accepts its general options, such as -c, only
    // ahead of the subcommand.
    return reachRemote(login, (settings, options) => repository.git([...settings, 'fetch', remote], options))
  }

  return async (app) => {
    app.post(`${GIT_PATH}/fetch`, async (request) => {
      const { project } = textsOf(request, ['project'], 'Project name is required')
      const repository = await getRepoContext(project, fieldsOf(request).repoPath)
      const upstream = await readUpstream(repository.git, await getCurrentBranch(repository.git))
      // A branch that was never pushed has no upstream, yet a fetch still makes sense for it, so
      // the usual name is tried.
      const remoteName = upstream?.remoteName ?? 'origin'
      try {
        const output = await fetchFrom(repository, remoteName)
        return { success: true, output: output || 'Fetch completed successfully', remoteName }
      } catch (error) {
        throw describeFailure(error, FETCH_FAILURES, 'Fetch failed')
      }
    })

    app.post(`${GIT_PATH}/pull`, async (request) => {
      const { project } = textsOf(request, ['project'], 'Project name is required')
      const repository = await getRepoContext(project, fieldsOf(request).repoPath)
      const { git } = repository
      // Must be the first check. Further down, a merge in progress is taken as proof that this
      // pull started it and is aborted; one the user had begun would be lost with all conflicts
      // resolved so far.
      if (await isMerging(git)) throw badRequest('Finish the merge that is under way first')
      const upstream = await readUpstream(git, await getCurrentBranch(git))
      // No default here, unlike fetch: without a tracking branch there is nothing to merge.
      if (!upstream) throw badRequest('No remote tracking branch configured')
      const { remoteName, trackingBranch } = upstream
      // Caught apart from the merge, so that only trouble in reaching the remote is explained by
      // these tables.
      await fetchFrom(repository, remoteName).catch((error) => {
        throw describeFailure(error, [SIGN_IN_REFUSED, ...FETCH_FAILURES], 'Pull failed')
      })
      // Unless it is a fast-forward, the merge makes a commit, and git refuses to commit without a
      // name and an e-mail address.
      await ensureGitUserConfig(git)
      try {
        const tracked = assertSafeRef(trackingBranch, 'tracking branch')
        // --no-edit keeps git from opening an editor that nobody could close.
        // --no-overwrite-ignore makes it stop where it would otherwise silently replace an ignored
        // file.
        const output = await git(['merge', '--no-edit', '--no-overwrite-ignore', tracked])
        return { success: true, output, remoteName }
      } catch (error) {
        // Git may refuse before merging, for instance when unsaved changes would be overwritten.
        // Then nothing has changed and there is nothing to abort; calling abort would only hide
        // the real message behind an error of its own.
        if (!(await isMerging(git))) throw describeFailure(error, [], 'Pull failed')
        // Half a merge would leave marks in the middle of the user's documents.
        await git(['merge', '--abort'])
        // Reached only once the abort has worked, so "Nothing was merged" holds. If the abort
        // fails, its own error goes out instead.
        throw gitFailed(
          'Pull stopped',
          'The same places were changed here and on the remote. Nothing was merged.',
          error,
        )
      }
    })

    app.post(`${GIT_PATH}/push`, async (request) => {
      const { project } = textsOf(request, ['project'], 'Project name is required')
      const repository = await getRepoContext(project, fieldsOf(request).repoPath)
      const { git } = repository
      const branch = await getCurrentBranch(git)
      const upstream = await readUpstream(git, branch)
      const remoteName = upstream?.remoteName ?? mainRemote(await listRemoteNames(git))
      if (remoteName === null) throw badRequest(NO_REMOTE)
      try {
        const remote = assertSafeRef(remoteName, 'remote name')
        // The first push of main becomes "--set-upstream origin main". That records the upstream,
        // so the next one is just "origin" and git itself works out the branch.
        const what = upstream ? [remote] : ['--set-upstream', remote, assertSafeRef(branch, 'branch name')]
        const login = await findLogin(repository, remote, 'push')
        const output = await reachRemote(login, (settings, options) =>
          git([...settings, 'push', ...what], options),
        )
        return { success: true, output: output || 'Push completed successfully', remoteName, branch }
      } catch (error) {
        throw describeFailure(error, PUSH_FAILURES, 'Push failed')
      }
    })

    app.post(`${GIT_PATH}/publish`, async (request) => {
      const { project, branch } = textsOf(
        request,
        ['project', 'branch'],
        'Project name and branch are required',
      )
      const { git } = await getRepoContext(project, fieldsOf(request).repoPath)
      const current = await getCurrentBranch(git)
      // Only the checked-out branch can be published. The request names it all the same, so a page
      // that still shows another branch gets a refusal instead of pushing the wrong one.
      if (current !== branch) {
        throw badRequest(`Branch mismatch. Current branch is ${current}, but trying to publish ${branch}`)
      }
      // If the remotes cannot be listed, that counts as having none, and the user gets the advice
      // on adding one.
      const remoteName = mainRemote(await listRemoteNames(git).catch(() => []))
      if (remoteName === null) throw badRequest(NO_REMOTE)
      try {
        const target = [assertSafeRef(remoteName, 'remote name'), assertSafeRef(branch, 'branch name')]
        const output = await reachRemote(null, (settings, options) =>
          git([...settings, 'push', '--set-upstream', ...target], options),
        )
        return { success: true, output: output || 'Branch published successfully', remoteName, branch }
      } catch (error) {
        throw describeFailure(error, PUBLISH_FAILURES, 'Publish failed')
      }
    })
  }
}
