import { messageOf } from '../../server/base/errors.ts'
import type { ShellEnvironment } from '../environment.ts'
import type { EmbeddedServer } from '../server/index.ts'
import { readRunningCount } from '../server/readRunningCount.ts'
import type { MainWindow } from '../window/index.ts'

export interface QuittingNeeds {
  server: Pick<EmbeddedServer, 'getReadyPort' | 'stopEmbeddedServer' | 'stopEmbeddedServerAndWait'>
  window: Pick<MainWindow, 'getMainWindow' | 'focusMainWindow'>
}

/** The way out: work that still runs is asked about, and the server is gone before the shell is. */
export interface Quitting {
  isQuitting(): boolean
  /** From here on nothing is asked, and the server's end is expected. */
  beginQuitting(): void
  /** Asks before every quit from now on. */
  guardQuits(): void
  /** Tells that the server has ended by itself, and quits. */
  quitWithoutServer(): void
}

export function createQuitting({ platform, logs }: ShellEnvironment, needs: QuittingNeeds): Quitting {
  const { logMain } = logs
  let isQuitting = false
  let quitConfirmed = false
  let quitPrompting = false

  async function confirmQuitWithRunningWork(): Promise<boolean> {
    const running = await readRunningCount(needs.server.getReadyPort())
    if (running === 0) return true
    const choice = await platform.ask({
      kind: 'question',
      message: `还有 ${running} 件在做，退出会停下它。`,
      buttons: ['不退出', '退出并停下'],
      parent: needs.window.getMainWindow(),
    })
    const isAgreed = choice === 1
    logMain('INFO', `Quit confirmation | running=${running} | choice=${isAgreed ? 'quit' : 'stay'}`)
    return isAgreed
  }

  async function askAndQuit(): Promise<void> {
    quitPrompting = true
    const isAgreed = await confirmQuitWithRunningWork().catch((error) => {
      logMain('WARN', `Quit confirmation failed: ${messageOf(error)}`)
      return true
    })
    if (isAgreed || !(await hasWindow())) {
      quitConfirmed = true
      platform.quit()
    }
    quitPrompting = false
  }

  /** Closing the window may be what asked, and without one nobody could end the application any more. */
  async function hasWindow(): Promise<boolean> {
    try {
      if (!needs.window.getMainWindow()) await needs.window.focusMainWindow()
      return true
    } catch (error) {
      logMain('ERROR', `Main window could not be opened again: ${messageOf(error)}`)
      return false
    }
  }

  function beginQuitting(): void {
    isQuitting = true
  }

  return {
    isQuitting: () => isQuitting,
    beginQuitting,

    guardQuits() {
      platform.onBeforeQuit((hold) => {
        if (!isQuitting && !quitConfirmed && needs.server.getReadyPort() !== null) {
          hold()
          if (!quitPrompting) void askAndQuit()
          return
        }
        beginQuitting()
        logMain('INFO', 'App before-quit received')
        needs.server.stopEmbeddedServer()
      })
      platform.onQuit(() => needs.server.stopEmbeddedServerAndWait())
    },

    quitWithoutServer() {
      const text = `后台服务意外结束，应用需要关闭。已保存的内容不受影响，重新启动应用即可继续。\n\n日志：${logs.serverLogPath}`
      platform
        .showErrorBox('KavroTembry 后台服务已停止', text)
        .catch((error) => logMain('ERROR', `Error box could not be shown: ${messageOf(error)}`))
        .finally(() => platform.quit())
    },
  }
}
