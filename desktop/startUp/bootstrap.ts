/*
 * Takes the application through its start in a fixed order: the data folder is confirmed and
 * repaired, the runtimes are restored, the server starts on that folder, and only then does the
 * window open. Each step relies on those before it, so an error skips the rest and leads to one
 * shared ending. The returned promise resolves in that case too; the platform is told to quit.
 */
import { messageOf } from '../../server/base/errors.ts'
import type { ShellEnvironment } from '../environment.ts'
import { describeError } from '../logs/describeError.ts'
import type { Quitting } from '../quitting/index.ts'
import type { Runtimes } from '../runtimes/index.ts'
import type { EmbeddedServer } from '../server/index.ts'
import type { DesktopSettings } from '../settings/index.ts'
import type { Updates } from '../updates/index.ts'
import type { MainWindow } from '../window/index.ts'
import { applyDevDockIcon } from './applyDevDockIcon.ts'
import { confirmWorkspaceAvailability } from './confirmWorkspaceAvailability.ts'

export interface BootstrapNeeds {
  settings: Pick<DesktopSettings, 'getConfiguredWorkspacePath' | 'getWorkspacePath'>
  runtimes: Pick<Runtimes, 'restoreDesktopRuntimeSeed' | 'restorePresetMcpRuntimes'>
  /**
   * Waited for, but its result isn't used here.
   */
  relocation: { repairWorkspaceRootDrift(workspacePath: string, phase: string): unknown }
  server: Pick<EmbeddedServer, 'startEmbeddedServer'>
  window: Pick<MainWindow, 'clearDesktopServiceWorkers' | 'createMainWindow'>
  quitting: Pick<Quitting, 'isQuitting' | 'beginQuitting'>
  updates: Pick<Updates, 'initAutoUpdater'>
}

/** From a ready desktop to the open window. Whatever fails is told in one box, and the application ends. */
export async function bootstrap(env: ShellEnvironment, needs: BootstrapNeeds): Promise<void> {
  const { platform } = env
  const { logMain } = env.logs
  platform.removeApplicationMenu()
  applyDevDockIcon(env)
  try {
    logMain('INFO', `Bootstrap started | appData=${platform.folders.appData} | logsDir=${env.logs.folder}`)
    // Asked before the folder is touched, since the later steps may write to it. Declining is no
    // failure and shows no error box.
    if (!(await confirmWorkspaceAvailability(env, needs.settings))) {
      needs.quitting.beginQuitting()
      platform.quit()
      return
    }
    needs.runtimes.restoreDesktopRuntimeSeed()
    const workspacePath = await needs.settings.getWorkspacePath()
    await needs.relocation.repairWorkspaceRootDrift(workspacePath, 'startup')
    await needs.runtimes.restorePresetMcpRuntimes(workspacePath)
    await needs.server.startEmbeddedServer()
    // Workers left from an earlier run could answer the page's requests in the server's place, so
    // they go before a page is loaded.
    await needs.window.clearDesktopServiceWorkers()
    await needs.window.createMainWindow()
    // Comes last, so a start that fails never gets as far as updates.
    needs.updates.initAutoUpdater()
  } catch (error) {
    // Whoever quits during the start has broken it off.
    if (needs.quitting.isQuitting()) return
    // The log and the terminal get the full description, the box only the message.
    logMain('ERROR', describeError(error))
    env.terminal.err(`${describeError(error)}\n`)
    // A box that can't be shown is logged and passed over, or the application would stay without a
    // window and never quit.
    await platform
      .showErrorBox('KavroTembry 启动失败', messageOf(error))
      .catch((failure) => logMain('ERROR', `Error box could not be shown: ${messageOf(failure)}`))
    platform.quit()
  }
}
