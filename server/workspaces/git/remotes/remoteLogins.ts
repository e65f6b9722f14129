/*
 * Turns saved or typed credentials into the name and password that git presents to a remote.
 * `findLogin` asks git for the remote's address and looks the credential up by it;
 * `testRemoteConnection` takes both from its caller and tries them with `ls-remote`. Both leave
 * the choice of name and password to `resolveRemoteAuth`, and both answer a failure with a value
 * instead of throwing.
 */
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { runGit } from '../../../base/git/runGit.ts'
import type { Variables } from '../../../base/processes/processes.ts'
import { assertSafeRemoteUrl } from '../repositories/guards.ts'
import type { Repository } from '../repositories/repositories.ts'
import type { RemoteLogin } from './askpass.ts'
import { hostOf } from './hostingServices.ts'
import { takeLoginOut } from './loginInAddress.ts'
import type { ReachRemote } from './remoteAccess.ts'
import type { RemoteCredential, RemoteCredentials } from './remoteCredentials.ts'

export interface RemoteLogins {
  /** What is saved for a remote of the repository; null where git has to manage by its own means. */
  findLogin(repository: Repository, remoteName: string, use?: 'fetch' | 'push'): Promise<RemoteLogin | null>
  testRemoteConnection(url: string, credential: RemoteCredential | null): Promise<ConnectionTest>
}

type ConnectionTest = { success: boolean; message: string; details?: string }

const TEST_LIMIT_MS = 15_000

export function createRemoteLogins(
  env: Environment,
  reachRemote: ReachRemote,
  { getCredentialByUrl }: Pick<RemoteCredentials, 'getCredentialByUrl'>,
): RemoteLogins {
  return {
    async findLogin({ git, projectName }, remoteName, use = 'fetch') {
      try {
        // A remote can have a separate address for pushing, and the lookup goes by address, so
        // fetch and push may find different credentials.
        const forUse = use === 'push' ? ['--push'] : []
        const url = (await git(['remote', 'get-url', ...forUse, remoteName])).trim()
        return resolveRemoteAuth(env.variables, url, await getCredentialByUrl(projectName, url))
      } catch (error) {
        env.log.warn(`No saved credential for the remote ${remoteName}:`, messageOf(error))
        return null
      }
    },

    async testRemoteConnection(url, given) {
      try {
        const { address, credential } = takeLoginOut(assertSafeRemoteUrl(url), given)
        const login = resolveRemoteAuth(env.variables, address, credential)
        await reachRemote(login, async (settings, options) => {
          const place = { cwd: env.paths.getSystemDir(), timeoutMs: TEST_LIMIT_MS }
          // `--` keeps the address from being read as an option, and `HEAD` limits the answer to
          // one ref. A repository without commits prints nothing but still counts as reached,
          // since only a failure of git matters.
          const args = [...settings, 'ls-remote', '--', address, 'HEAD']
          // The root itself may lie in somebody's repository, whose settings are not for us.
          const variables = { ...options.variables, GIT_CEILING_DIRECTORIES: env.paths.getAppHomeDir() }
          // `place` and `variables` come last so that they win over what `options` brings;
          // `variables` already contains those of `options`.
          return (await runGit(env.processes, args, { ...options, ...place, variables })).stdout
        })
        return { success: true, message: 'Connection successful' }
      } catch (error) {
        return { success: false, message: 'Connection failed', details: messageOf(error) }
      }
    },
  }
}

/** The name and password that git gives when the remote asks; null where it isn't to be helped. */
export function resolveRemoteAuth(
  variables: Variables,
  url: string,
  saved: RemoteCredential | null,
): RemoteLogin | null {
  // Anything but https gets no login from here, so a password never goes over plain http, and ssh
  // addresses are left to their keys.
  if (!saved || !url.startsWith('https://') || !URL.canParse(url)) return null
  const { authType, username, credential } = saved
  if (authType === 'userpass') return { url, username: username ?? '', password: credential ?? '' }
  // A token that is null or empty means no login, whereas "userpass" above lets empty parts
  // through as empty strings.
  if (authType !== 'token' || !credential) return null
  const takesName = new URL(url).hostname.includes(hostOf(variables, 'KAVRO_GITEE_HOST'))
  // Where the host wants a name, the token is the password and a missing or empty name becomes
  // `oauth2`. Elsewhere the token itself stands as the user name, with an empty password.
  return takesName
    ? { url, username: username || 'oauth2', password: credential }
    : { url, username: credential, password: '' }
}
