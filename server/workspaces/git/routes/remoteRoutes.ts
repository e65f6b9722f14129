/*
 * Answers requests to add, remove, list and test the remotes of a repository, to change one to
 * SSH, and to list the saved credentials. A login travels apart from its address: adding a remote
 * splits the two, gives git the address and saves the login under project and remote name, where
 * removal and the connection test look for it. Remote names pass `assertSafeRef` before they
 * become part of a git command.
 */
import type { FastifyPluginAsync } from 'fastify'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { assertSafeRef } from '../../../base/git/safeRef.ts'
import { badRequest, describeFailure, type KnownFailure } from '../errors.ts'
import { getRemoteInfo, withoutLogin } from '../gitRemotes.ts'
import { convertHttpsToSsh } from '../remotes/hostingServices.ts'
import { takeLoginOut } from '../remotes/loginInAddress.ts'
import type { RemoteCredentials } from '../remotes/remoteCredentials.ts'
import type { RemoteLogins } from '../remotes/remoteLogins.ts'
import { assertSafeRemoteUrl } from '../repositories/guards.ts'
import type { Repositories } from '../repositories/repositories.ts'
import { credentialOf, fieldsOf, GIT_PATH, optionalText, telling200, textsOf } from './gitRequest.ts'

const REMOTE_REQUIRED = 'Project name and remote name are required'

/** Which remotes a repository has, and how git signs in to them. */
export function createRemoteRoutes(
  env: Environment,
  { getRepoContext }: Repositories,
  credentials: RemoteCredentials,
  { testRemoteConnection }: RemoteLogins,
): FastifyPluginAsync {
  /** Somebody may have added the remote by hand, with its login in the address, which the page doesn't see. */
  async function asStored(shown: string, project: string, { name, repoPath }: Record<string, unknown>) {
    // Without a name there is no remote to look up, so the address is taken as it was given.
    if (!optionalText(name)) return shown
    try {
      const { git } = await getRepoContext(project, repoPath)
      const stored = (await git(['remote', 'get-url', assertSafeRef(String(name), 'remote name')])).trim()
      // The stored address is used only if it equals the shown one once its login is left out.
      // Somebody who typed another address gets that one tested, and the stored login doesn't go
      // there.
      return withoutLogin(stored) === shown ? stored : shown
    } catch {
      // An unknown remote or a folder without a repository is no failure here: the test goes on
      // with the address from the page.
      return shown
    }
  }

  return async (app) => {
    app.post(`${GIT_PATH}/add-remote`, async (request) => {
      const { project, name, url } = textsOf(
        request,
        ['project', 'name', 'url'],
        'Project name, remote name and URL are required',
      )
      const { git } = await getRepoContext(project, fieldsOf(request).repoPath)
      let output: string
      let remote: ReturnType<typeof takeLoginOut>
      try {
        // Stands inside the `try`, so a refused address is described to the page in the same way
        // as a refusal by git.
        remote = takeLoginOut(assertSafeRemoteUrl(url), credentialOf(request))
        output = await git(['remote', 'add', assertSafeRef(name, 'remote name'), remote.address])
      } catch (error) {
        throw describeFailure(error, addFailures(name), 'Failed to add remote')
      }
      const { address, credential } = remote
      const hasAuth = credential && credential.authType !== 'none'
      if (hasAuth) {
        // Comes after git has added the remote, so a failed `remote add` leaves no credential
        // behind. When saving fails the remote is there already, which is why the failure is only
        // logged.
        await credentials.saveRemoteCredential(project, name, address, credential).catch((error) => {
          env.log.error(`The credential for the remote ${name} could not be saved:`, messageOf(error))
        })
      }
      // Without a credential the answer has no `hasAuth` at all, since spreading null adds
      // nothing; with the type 'none' it is false.
      return { success: true, output: output || 'Remote added successfully', ...(credential && { hasAuth }) }
    })

    app.post(`${GIT_PATH}/remove-remote`, async (request) => {
      const { project, name } = textsOf(request, ['project', 'name'], REMOTE_REQUIRED)
      const { git } = await getRepoContext(project, fieldsOf(request).repoPath)
      const output = await git(['remote', 'remove', assertSafeRef(name, 'remote name')])
      // Reached only when git has removed the remote: if git refuses, the credential stays with
      // the remote that is still there.
      await credentials.deleteRemoteCredential(project, name).catch((error) => {
        env.log.error(`The credential for the remote ${name} could not be deleted:`, messageOf(error))
      })
      return { success: true, output: output || 'Remote removed successfully' }
    })

    app.get(`${GIT_PATH}/remotes`, telling200, async (request) => {
      const { project } = textsOf(request, ['project'], 'Project name is required')
      try {
        const { repoRoot } = await getRepoContext(project, fieldsOf(request).repoPath)
        return { remotes: await getRemoteInfo(repoRoot, env.processes) }
      } catch (error) {
        // The page gets an empty list beside the error and can show it like any other. A missing
        // project name is checked before the `try` and is still answered with 400.
        return { remotes: [], error: messageOf(error) }
      }
    })

    app.post(`${GIT_PATH}/use-ssh`, async (request) => {
      const { project, name } = textsOf(request, ['project', 'name'], REMOTE_REQUIRED)
      const { git } = await getRepoContext(project, fieldsOf(request).repoPath)
      const remote = assertSafeRef(name, 'remote name')
      // Git ends its answer with a line break, which would otherwise become part of the address
      // that is converted and compared.
      const current = (await git(['remote', 'get-url', remote])).trim()
      const url = convertHttpsToSsh(env.variables, current)
      // An address that comes back unchanged means that no SSH form was found, and the remote is
      // left as it is.
      if (url === current) throw badRequest('No SSH address is known for this remote')
      await git(['remote', 'set-url', remote, url])
      return { success: true, url }
    })

    app.get(`${GIT_PATH}/credentials`, async (request) => {
      const { project } = textsOf(request, ['project'], 'Project name is required')
      return { credentials: await credentials.getProjectCredentials(project) }
    })

    app.post(`${GIT_PATH}/test-remote`, async (request) => {
      const { project } = textsOf(request, ['project'], 'Project name is required')
      const { name, url } = fieldsOf(request)
      // What is saved goes to the address that it was saved for, and to no other.
      const saved = optionalText(name) && (await credentials.getRemoteCredential(project, String(name)))
      // A `url` in the request isn't looked at once a saved credential is found.
      if (saved) return testRemoteConnection(saved.remoteUrl, saved)
      if (!optionalText(url)) throw badRequest('The name of a saved remote or a URL is required')
      return testRemoteConnection(
        await asStored(String(url), project, fieldsOf(request)),
        credentialOf(request),
      )
    })
  }
}

/**
 * Each entry holds a pattern for the text of a failure, a short name for it and advice for the
 * user; the advice on duplicates repeats the name that was asked for.
 */
function addFailures(name: string): KnownFailure[] {
  return [
    [
      /already exists/,
      'Remote already exists',
      `Remote '${name}' already exists. Use a different name or remove the existing remote first.`,
    ],
    [
      /not a valid URL/,
      'Invalid URL',
      'Please provide a valid Git repository URL (e.g., https://github.com/owner/repository.git)',
    ],
  ]
}
