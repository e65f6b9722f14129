import { GitError, type GitRunOptions } from '../../../base/git/runGit.ts'
import type { Variables } from '../../../base/processes/processes.ts'
import { type AnswerQuestions, type RemoteLogin, secretOf } from './askpass.ts'

/**
 * Runs a git command that reaches a remote: `run` adds the settings to its arguments. Without a login git uses
 * its own means, keys or a credential store; where they don't suffice it fails instead of asking.
 */
export type ReachRemote = (
  login: RemoteLogin | null,
  run: (settings: readonly string[], options: GitRunOptions) => Promise<string>,
) => Promise<string>

/** A transfer may take its time; one that hangs must end some day. */
const LIMIT_MS = 60 * 60 * 1000
const SILENT_FOR_SECONDS = 60

/** What the person has set up for keys, certificates and proxies. */
const OWN_MEANS =
  /^(SSH_AUTH_SOCK|SSH_AGENT_PID|GIT_(SSH|SSL|HTTP|PROXY)\w*|SSL_CERT_\w+|CURL_CA_BUNDLE|DBUS_SESSION_BUS_ADDRESS|XDG_\w+|(https?|all|no)_proxy)$/i

/** What git and ssh need on their way to a remote, in addition to what every child process gets. */
export function remoteVariables(variables: Variables): Variables {
  return {
    GIT_HTTP_LOW_SPEED_LIMIT: '1',
    GIT_HTTP_LOW_SPEED_TIME: String(SILENT_FOR_SECONDS),
    // A credential manager would open a window and wait for somebody to look at it.
    GCM_INTERACTIVE: 'never',
    ...Object.fromEntries(Object.entries(variables).filter(([name]) => OWN_MEANS.test(name))),
  }
}

export function createReachRemote(variables: Variables, answerQuestions: AnswerQuestions): ReachRemote {
  return async (login, run) => {
    const options = { timeoutMs: LIMIT_MS, variables: remoteVariables(variables) }
    if (!login) return run([], options)
    const answers = await answerQuestions(login)
    // The person's credential store would be asked first, and would be given the secret to keep.
    const settings = ['-c', 'credential.helper=']
    const hide = (text: string) => withoutSecret(text, secretOf(login))
    try {
      return hide(await run(settings, { ...options, variables: { ...options.variables, ...answers } }))
    } catch (error) {
      if (!(error instanceof GitError)) throw error
      throw new GitError(hide(error.message), error.exitCode, hide(error.stdout), hide(error.stderr))
    }
  }
}

/** A token can stand in for a name, and git quotes names, as they are or as part of an address. */
function withoutSecret(text: string, secret: string): string {
  if (secret === '') return text
  return text.replaceAll(secret, 'REDACTED').replaceAll(encodeURIComponent(secret), 'REDACTED')
}
