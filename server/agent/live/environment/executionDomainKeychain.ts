import { mkdir, rename } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { codeOf, messageOf } from '../../../base/errors.ts'
import { writeJsonFileAtomic } from '../../../base/files/atomicFile.ts'
import { pathExists } from '../../../base/files/pathExists.ts'
import { createLogger } from '../../../base/log.ts'

export type KeychainOutcome = 'skipped' | 'ready' | 'created' | 'failed'

/**
 * Agents run with a home folder of their own, in which macOS finds no keychain: the first program that wants
 * one would make the system ask the user, whose answer can leave a keychain behind that no agent can open.
 * So each such home gets one that needs no password. The user's own is never touched.
 */
export interface ExecutionDomainKeychain {
  /** Prepares the keychain of an agent's home once, and keeps it open. Never fails. */
  ensureExecutionDomainKeychain(homeDir: string): Promise<{ status: KeychainOutcome }>
}

interface ToolResult {
  ok: boolean
  code: number | string
  stderr: string
}

interface HomeState {
  settled: boolean
  lastUnlockAt: number
  outcome: Promise<{ status: KeychainOutcome }>
}

const SECURITY_TIMEOUT_MS = 10_000
const RELOCK_GUARD_INTERVAL_MS = 10 * 60_000
const STDERR_CHARS = 300
const NO_PASSWORD = ['-p', '']

export function createExecutionDomainKeychain(
  env: Pick<Environment, 'log' | 'processes'>,
  { platform = process.platform, tool = '/usr/bin/security', now = Date.now } = {},
): ExecutionDomainKeychain {
  const log = createLogger('ExecutionDomainKeychain', env.log)
  const homes = new Map<string, HomeState>()

  /**
   * Only commands that name the keychain's path: others can bring up the very dialog that is to be avoided.
   * The tool finds the keychains of whoever is `HOME`, so it gets nothing else of the server's environment.
   */
  async function runSecurity(args: string[], homeDir: string): Promise<ToolResult> {
    const nothing = Object.keys(env.processes.baseVariables()).map((name) => [name, undefined])
    try {
      const { code, stderr, timedOut } = await env.processes.run(tool, args, {
        variables: { ...Object.fromEntries(nothing), PATH: '/usr/bin:/bin:/usr/sbin:/sbin', HOME: homeDir },
        timeoutMs: SECURITY_TIMEOUT_MS,
      })
      const said = stderr.toString('utf8').trim().slice(0, STDERR_CHARS)
      return { ok: code === 0, code: timedOut ? 'timeout' : (code ?? 'error'), stderr: said }
    } catch (error) {
      return { ok: false, code: codeOf(error) ?? 'error', stderr: messageOf(error).slice(0, STDERR_CHARS) }
    }
  }

  const unlock = (home: string) => runSecurity(['unlock-keychain', ...NO_PASSWORD, keychainOf(home)], home)

  async function prepareKeychain(home: string): Promise<KeychainOutcome> {
    const keychain = keychainOf(home)
    await mkdir(dirname(keychain), { recursive: true })
    if (await pathExists(keychain)) {
      const opened = await unlock(home)
      if (opened.ok) {
        if (!(await pathExists(markerOf(home)))) await mark(home, 'adopted')
        return 'ready'
      }
      const aside = `${keychain}.aside-${now()}`
      await rename(keychain, aside)
      const file = basename(aside)
      log.warn('existing keychain could not be unlocked; moved aside', { code: opened.code, file })
    }

    const created = await runSecurity(['create-keychain', ...NO_PASSWORD, keychain], home)
    if (!created.ok) return failed('create failed', created)
    // Without options it is never locked, neither after a time nor when the computer sleeps.
    const set = await runSecurity(['set-keychain-settings', keychain], home)
    if (!set.ok) log.warn('set-keychain-settings failed', describe(set))
    const opened = await unlock(home)
    if (!opened.ok) return failed('unlock after create failed', opened)
    await mark(home, 'created')
    log.info('execution-domain keychain created')
    return 'created'
  }

  function failed(words: string, result: ToolResult): 'failed' {
    log.warn(words, describe(result))
    return 'failed'
  }

  const mark = (home: string, origin: 'adopted' | 'created') =>
    writeJsonFileAtomic(markerOf(home), { origin, at: new Date(now()).toISOString() })

  function begin(home: string): HomeState {
    const state: HomeState = {
      settled: false,
      lastUnlockAt: now(),
      outcome: prepareKeychain(home)
        .catch((error: unknown) => {
          log.warn('prepare failed', messageOf(error))
          return 'failed' as const
        })
        .then((status) => {
          state.settled = true
          state.lastUnlockAt = now()
          // The next agent tries again: one slow start must not bring the dialog back for good.
          if (status === 'failed') homes.delete(home)
          return { status }
        }),
    }
    homes.set(home, state)
    return state
  }

  async function unlockAgain(home: string, state: HomeState): Promise<void> {
    state.lastUnlockAt = now()
    const opened = await unlock(home)
    if (!opened.ok) log.warn('periodic unlock failed', describe(opened))
  }

  return {
    async ensureExecutionDomainKeychain(homeDir) {
      if (platform !== 'darwin' || !homeDir) return { status: 'skipped' }
      const home = resolve(homeDir)
      const known = homes.get(home)
      if (known?.settled && now() - known.lastUnlockAt >= RELOCK_GUARD_INTERVAL_MS)
        void unlockAgain(home, known)
      return (known ?? begin(home)).outcome
    },
  }
}

const keychainOf = (home: string) => join(home, 'Library', 'Keychains', 'login.keychain-db')
const markerOf = (home: string) => join(home, '.kavro-keychain.json')
const describe = ({ code, stderr }: ToolResult) => ({ code, stderr })
