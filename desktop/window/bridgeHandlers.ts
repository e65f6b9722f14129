/*
 * Registers one answer per bridge channel and passes each request on to the shell's parts given in
 * `needs`. Payloads come from the page as unknown values and are turned into strings before use.
 * Where a handler catches an error, `failure` logs it in full and the page gets a short text.
 * Relocation is the one request with an aftermath: its window is rebuilt once the answer has been
 * returned.
 */
import { isRecord } from '../../contracts/isRecord.ts'
import { stringOf, textOf } from '../../server/base/data/jsonValues.ts'
import { messageOf } from '../../server/base/errors.ts'
import type { ShellEnvironment } from '../environment.ts'
import { describeError } from '../logs/describeError.ts'
import type { PlatformWindow } from '../platform/platform.ts'
import type { EmbeddedServer } from '../server/index.ts'
import type { DesktopSettings } from '../settings/index.ts'
import type { Updates } from '../updates/index.ts'
import type { MainWindow } from './index.ts'

export interface BridgeNeeds {
  server: Pick<EmbeddedServer, 'restartEmbeddedServer' | 'getServerBaseUrl'>
  settings: Pick<DesktopSettings, 'getWorkspacePath' | 'getRecentWorkspacePaths'>
  window: Pick<MainWindow, 'getMainWindow' | 'rebuildMainWindowAfterRelocation'>
  signIn: { createKavroAuthWindow(): Promise<void> }
  updates: Pick<Updates, 'getUpdaterStatus' | 'checkForUpdates' | 'installUpdate'>
  relocation: {
    inspectWorkspaceTarget(targetPath: string, mode: string): Promise<object>
    relocateWorkspace(request: {
      mode: string
      targetPath: string
    }): Promise<{ success: boolean; mode?: string }>
  }
}

/** Answers what the page asks through its bridge. Whatever fails is an answer with words for the user. */
export function answerPageBridge(env: ShellEnvironment, needs: BridgeNeeds): void {
  const { platform } = env
  const { logMain } = env.logs

  platform.answer('dialog:select-directory', async () => {
    // The chooser belongs to the window in focus; the main window, which may be null, is the
    // second choice.
    const parent = platform.focusedWindow() ?? needs.window.getMainWindow()
    try {
      const path = await platform.chooseFolder({ buttonLabel: '选择文件夹', parent })
      // No path means that the user canceled, which is neither logged nor given an error text.
      return path ? { success: true, canceled: false, path } : { success: false, canceled: true, path: '' }
    } catch (error) {
      return failure('Folder chooser failed', error, '选择文件夹失败')
    }
  })

  platform.answer('shell:open-path', async ([targetPath]) => {
    // Surrounding spaces are dropped: ' /a ' opens '/a', and a path of spaces alone is refused
    // below.
    const path = textOf(targetPath)
    if (path === '') return { success: false, error: '路径不能为空' }
    try {
      // A failure can come in two ways, as a returned text or as a thrown error, and both end in
      // the same form of answer.
      const error = await platform.openPath(path)
      return error ? { success: false, error } : { success: true, path }
    } catch (error) {
      return { success: false, error: messageOf(error) || '打开路径失败' }
    }
  })

  platform.answer('workspace:context', async () => {
    try {
      return {
        success: true,
        workspacePath: await needs.settings.getWorkspacePath(),
        recentWorkspacePaths: await needs.settings.getRecentWorkspacePaths(),
      }
    } catch (error) {
      return failure('Workspace context failed', error, '读取数据位置失败')
    }
  })

  platform.answer('workspace:apply', async () => {
    try {
      // The restart comes first, so the path and address in the answer are those that hold after
      // it.
      await needs.server.restartEmbeddedServer()
      return {
        success: true,
        workspacePath: await needs.settings.getWorkspacePath(),
        baseUrl: needs.server.getServerBaseUrl(),
      }
    } catch (error) {
      return failure('Workspace apply failed', error, '应用工作空间失败')
    }
  })

  platform.answer('workspace:inspect-target', async ([payload]) => {
    // A missing payload is inspected too, as mode 'open' with an empty path.
    const { targetPath, mode } = targetOf(payload)
    try {
      return await needs.relocation.inspectWorkspaceTarget(targetPath, mode)
    } catch (error) {
      // Inspection answers have their own form, with `ok`, `code` and `warnings`, so only the text
      // of the usual failure is taken over.
      const { error: message } = failure('Workspace inspect failed', error, '检查目录失败')
      return { ok: false, code: 'inspect-failed', message, warnings: [] }
    }
  })

  platform.answer('workspace:relocate', async ([payload], sender) => {
    try {
      // A refused relocation is returned as it is, and the window stays.
      const result = await needs.relocation.relocateWorkspace(targetOf(payload))
      // The answer goes out first: the page that waits for it is about to be replaced.
      if (result.success) setImmediate(() => void rebuildWindow(result.mode ?? '', sender))
      return result
    } catch (error) {
      return failure('Workspace relocate crashed', error, '切换数据位置失败')
    }
  })

  platform.answer('kavro-auth:start-login', async () => {
    try {
      await needs.signIn.createKavroAuthWindow()
      return { success: true }
    } catch (error) {
      return failure('Kavro auth window failed', error, '打开登录窗口失败')
    }
  })

  platform.answer('updater:get-status', () => needs.updates.getUpdaterStatus())
  // The answer waits for the check to end, so it holds the outcome rather than 'checking'.
  platform.answer('updater:check-now', () => needs.updates.checkForUpdates())
  platform.answer('updater:quit-and-install', () =>
    needs.updates.installUpdate() ? { success: true } : { success: false, error: '没有可以安装的更新。' },
  )

  // Runs after the request has been answered, so nobody receives its rejection. It must catch its
  // errors itself and tell the user through an error box.
  async function rebuildWindow(mode: string, sender: PlatformWindow): Promise<void> {
    try {
      await needs.window.rebuildMainWindowAfterRelocation(mode, sender)
    } catch (error) {
      logMain('ERROR', `Main window rebuild failed after relocation: ${describeError(error)}`)
      // Awaited, so that the message comes before a possible quit.
      await platform.showErrorBox(
        'KavroTembry 窗口恢复失败',
        '数据位置已切换，但窗口重建失败。请重新启动应用。',
      )
      // Without a window nobody could end the application to start it again.
      if (!needs.window.getMainWindow()) platform.quit()
    }
  }

  // The log gets the described error, the page only its message, or `otherwise` when that message
  // is empty.
  function failure(what: string, error: unknown, otherwise: string) {
    logMain('ERROR', `${what}: ${describeError(error)}`)
    return { success: false, error: messageOf(error) || otherwise }
  }
}

function targetOf(payload: unknown): { mode: string; targetPath: string } {
  // The default holds only for a missing mode. For example, `{ targetPath: '/x' }` gives mode
  // 'open' and '/x', and a payload that is no record counts as an empty one.
  const { mode = 'open', targetPath } = isRecord(payload) ? payload : {}
  return { mode: stringOf(mode), targetPath: stringOf(targetPath) }
}
