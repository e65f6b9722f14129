import type { ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { setTimeout as pause } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { messageOf } from '../../server/base/errors.ts'
import { endProcess } from '../../server/base/processes/processes.ts'
import { NODE_FLAGS } from '../../server/nodeFlags.ts'
import type { ShellEnvironment } from '../environment.ts'
import type { Runtimes } from '../runtimes/index.ts'
import type { DesktopSettings } from '../settings/index.ts'
import {
  normalizeConfiguredPort,
  type PackagedConfiguration,
  readDesktopCloudOAuthConfig,
} from '../settings/packagedConfiguration.ts'
import { classifyEmbeddedServerExit } from './classifyEmbeddedServerExit.ts'
import { findFreePort, isPortFree } from './ports.ts'
import { serverVariables } from './serverVariables.ts'
import { waitForServerReady } from './waitForServerReady.ts'

export interface EmbeddedServerNeeds {
  settings: Pick<
    DesktopSettings,
    | 'getWorkspacePath'
    | 'getDefaultWorkspacePath'
    | 'readDesktopSettingsWithRecovery'
    | 'writeDesktopSettings'
  >
  runtimes: Pick<Runtimes, 'managedRuntimeCache' | 'restorePresetMcpRuntimes'>
  relocation: { repairWorkspaceRootDrift(workspacePath: string, phase: string): unknown }
  quitting: { isQuitting(): boolean; quitWithoutServer(): void }
}

/** The application server as a child process. The shell is its only supervisor. */
export interface EmbeddedServer {
  /** Starts it on the data folder in force and resolves when it answers. A failed start leaves no child. */
  startEmbeddedServer(): Promise<void>
  /** Sends the signal and returns; what doesn't end is killed. */
  stopEmbeddedServer(): void
  /** Resolves when it has ended, or after the limit. */
  stopEmbeddedServerAndWait(timeoutMs?: number): Promise<void>
  /** Starts it again on a data folder that was just written into the settings. */
  restartEmbeddedServer(): Promise<void>
  /**
   * Claims the server for a restart or a move of the data folder; meanwhile its end counts as expected. Null
   * when somebody else has it, otherwise what gives it back.
   */
  beginRestart(): (() => void) | null
  getServerBaseUrl(): string
  /** Null while there is nobody to answer. */
  getReadyPort(): number | null
}

const FORCE_KILL_MS = 8000
const STOP_TIMEOUT_MS = 12_000
/** A server that ends by itself more often than this is not started again. */
const RESTART_APART_MS = 60_000
/** How long the last words of an ended server may take to arrive. */
const LAST_WORDS_MS = 500

export function createEmbeddedServer(
  env: ShellEnvironment,
  needs: EmbeddedServerNeeds,
  {
    program = fileURLToPath(new URL('./serverProgram.js', import.meta.url)),
    forceKillMs = FORCE_KILL_MS,
    readyTimeoutMs = undefined as number | undefined,
  } = {},
): EmbeddedServer {
  const { logMain } = env.logs
  let serverProcess: ChildProcess | null = null
  let serverPort: number | null = null
  let serverReady = false
  /** The data folder of the last start that succeeded. */
  let lastWorkspacePath: string | null = null
  let isRestarting = false
  let stopping: ChildProcess | null = null
  let forceKillTimer: NodeJS.Timeout | undefined
  let lastRestartAt = Number.NEGATIVE_INFINITY
  /** A start that nobody has asked for, until it is over. */
  let comingBack = Promise.resolve()

  async function startEmbeddedServer(): Promise<void> {
    const { config } = await readDesktopCloudOAuthConfig(env.platform.folders.resources)
    const port = await choosePort(config)
    const workspacePath = await needs.settings.getWorkspacePath()
    if (needs.quitting.isQuitting()) throw new Error('The application is quitting.')

    const child = env.processes.start(process.execPath, [...NODE_FLAGS, program], {
      cwd: env.applicationDir,
      variables: serverVariables(env, {
        port,
        workspacePath,
        managedRuntime: needs.runtimes.managedRuntimeCache,
        config,
      }),
    })
    // Without an id it couldn't even be started, and there is nobody to wait for.
    if (child.pid !== undefined) serverProcess = child
    const lastError = env.logs.attachServerLogs(child)
    child.once('exit', (code, signal) => onExit(child, code, signal))

    const polling = new AbortController()
    const failure = failOnEnd(child, lastError)
    try {
      await Promise.race([waitForServerReady(port, readyTimeoutMs, polling.signal), failure])
      // It may have answered and ended at once.
      if (serverProcess !== child) await failure
    } catch (error) {
      polling.abort()
      await endEmbeddedServer(STOP_TIMEOUT_MS)
      throw error
    }
    serverPort = port
    serverReady = true
    lastWorkspacePath = workspacePath
    await rememberPort(port)
  }

  /** The page's storage, and with it the sign-in, belongs to its address: the port stays when it can. */
  async function choosePort(config: PackagedConfiguration | null): Promise<number> {
    const fixed = normalizeConfiguredPort(config?.desktopPort)
    if (fixed !== null) {
      // Otherwise the other program could answer in the server's place.
      if (await isPortFree(fixed)) return fixed
      throw new Error(`端口 ${fixed} 已被其他程序占用，后台服务无法启动。`)
    }
    const { lastServerPort } = (await needs.settings.readDesktopSettingsWithRecovery()) ?? {}
    for (const last of [serverPort, lastServerPort]) {
      if (typeof last === 'number' && last >= 1024 && last <= 65535 && (await isPortFree(last))) return last
    }
    return findFreePort()
  }

  /** Only of a server that has answered: a failed start must not cost the page what it has stored. */
  async function rememberPort(port: number): Promise<void> {
    try {
      const { readDesktopSettingsWithRecovery, writeDesktopSettings } = needs.settings
      const settings = await readDesktopSettingsWithRecovery()
      if (settings?.lastServerPort !== port) await writeDesktopSettings({ lastServerPort: port })
    } catch (error) {
      logMain('WARN', `The server's port could not be remembered: ${messageOf(error)}`)
    }
  }

  async function failOnEnd(child: ChildProcess, lastError: () => string): Promise<never> {
    const closed = once(child, 'close').catch(() => {})
    const [code, signal] = await once(child, 'exit')
    await Promise.race([closed, pause(LAST_WORDS_MS, undefined, { ref: false })])
    const how = signal ? `信号 ${signal}` : `退出码 ${code}`
    const lines = [`后台服务在启动时退出（${how}）。`, lastError(), `日志：${env.logs.serverLogPath}`]
    throw new Error(lines.filter((line) => line !== '').join('\n\n'))
  }

  function onExit(child: ChildProcess, code: number | null, signal: NodeJS.Signals | null): void {
    const wasReady = serverReady && serverProcess === child
    if (serverProcess === child) {
      serverProcess = null
      serverReady = false
      clearTimeout(forceKillTimer)
    }
    const isQuitting = needs.quitting.isQuitting()
    const exit = classifyEmbeddedServerExit({ code, signal, isRestarting, isQuitting })
    logMain(exit.level, `Embedded server exited | code=${code} | signal=${signal ?? 'none'}`)
    // A start that fails tells so itself.
    if (!wasReady) return
    if (exit.shouldQuit) needs.quitting.quitWithoutServer()
    else if (!isRestarting && !isQuitting && stopping !== child) comingBack = startAgain()
  }

  /** Somebody else has ended the server in good order, and the page still needs it. */
  async function startAgain(): Promise<void> {
    const isSoon = performance.now() - lastRestartAt < RESTART_APART_MS
    lastRestartAt = performance.now()
    try {
      if (isSoon) throw new Error('It has ended again within a minute')
      logMain('WARN', 'Starting the embedded server again')
      await startEmbeddedServer()
    } catch (error) {
      // Whoever has the server by now starts it anew.
      if (needs.quitting.isQuitting() || isRestarting) return
      logMain('ERROR', `Embedded server could not be started again: ${messageOf(error)}`)
      needs.quitting.quitWithoutServer()
    }
  }

  function stopEmbeddedServer(): void {
    const child = serverProcess
    if (!child || stopping === child) return
    stopping = child
    try {
      child.kill('SIGTERM')
      logMain('INFO', 'Sent SIGTERM to embedded server')
    } catch (error) {
      logMain('ERROR', `Failed to stop embedded server gracefully: ${messageOf(error)}`)
    }
    forceKillTimer = setTimeout(() => {
      if (serverProcess !== child) return
      logMain('WARN', 'Forced embedded server shutdown with SIGKILL')
      endProcess(child, 0).catch((error) => {
        logMain('ERROR', `Failed to force kill embedded server: ${messageOf(error)}`)
      })
    }, forceKillMs)
  }

  /** Also when it was told to stop before: the next server must not open the same databases beside it. */
  async function stopEmbeddedServerAndWait(timeoutMs = STOP_TIMEOUT_MS): Promise<void> {
    await comingBack
    await endEmbeddedServer(timeoutMs)
  }

  async function endEmbeddedServer(timeoutMs: number): Promise<void> {
    if (!serverProcess) return
    const limit = new AbortController()
    const exited = once(serverProcess, 'exit')
    stopEmbeddedServer()
    await Promise.race([exited, pause(timeoutMs, undefined, { signal: limit.signal })]).catch(() => {})
    limit.abort()
  }

  /**
   * The folder in the settings can't be used, and only a running server can change the settings: without this
   * no later start would succeed either.
   */
  async function returnToLastWorkspace(): Promise<void> {
    const { getWorkspacePath, getDefaultWorkspacePath, writeDesktopSettings } = needs.settings
    const last = lastWorkspacePath
    // Whoever quits meanwhile has broken off the start, and keeps the new folder.
    if (needs.quitting.isQuitting() || last === null || last === (await getWorkspacePath())) return
    logMain('WARN', `Returning to the last workspace | workspace=${last}`)
    await writeDesktopSettings({ workspaceRootPath: last === getDefaultWorkspacePath() ? '' : last })
    await startEmbeddedServer()
  }

  function beginRestart(): (() => void) | null {
    if (isRestarting) return null
    isRestarting = true
    return () => {
      isRestarting = false
    }
  }

  return {
    startEmbeddedServer,
    stopEmbeddedServer,
    stopEmbeddedServerAndWait,
    beginRestart,

    async restartEmbeddedServer() {
      const finish = beginRestart()
      if (!finish) return
      try {
        const workspacePath = await needs.settings.getWorkspacePath()
        logMain('INFO', `Restarting embedded server for workspace switch | workspace=${workspacePath}`)
        await stopEmbeddedServerAndWait()
        await needs.relocation.repairWorkspaceRootDrift(workspacePath, 'restart')
        await needs.runtimes.restorePresetMcpRuntimes(workspacePath)
        await startEmbeddedServer()
        logMain('INFO', 'Embedded server restarted for workspace switch')
      } catch (error) {
        await returnToLastWorkspace().catch((failure) => {
          logMain('ERROR', `Embedded server could not return to its last workspace: ${messageOf(failure)}`)
        })
        throw error
      } finally {
        finish()
      }
    },

    getServerBaseUrl: () => `http://127.0.0.1:${serverPort}`,
    getReadyPort: () => (serverReady ? serverPort : null),
  }
}
