import { existsSync } from 'node:fs'
import type { ShellEnvironment } from '../environment.ts'
import type { DesktopSettings } from '../settings/index.ts'

/**
 * True to go on. A data folder that is missing may lie on a disk that isn't connected: nobody but the user can
 * decide to begin anew in its place.
 */
export async function confirmWorkspaceAvailability(
  { platform, logs: { logMain } }: ShellEnvironment,
  settings: Pick<DesktopSettings, 'getConfiguredWorkspacePath'>,
): Promise<boolean> {
  const folder = await settings.getConfiguredWorkspacePath()
  if (folder === '' || existsSync(folder)) return true
  logMain('WARN', `Configured workspace missing on disk: ${folder}`)
  const choice = await platform.ask({
    kind: 'warning',
    title: '工作空间目录不存在',
    message: `设置中的工作空间目录不存在：\n${folder}`,
    detail:
      '目录可能被移动、删除，或所在磁盘未挂载。选择"继续"将在该路径重新初始化一个空工作空间；若数据在别处，请退出后先恢复目录再启动。',
    buttons: ['继续并初始化', '退出应用'],
  })
  if (choice === 1) {
    logMain('INFO', 'User chose to quit due to missing workspace directory')
    return false
  }
  logMain('INFO', `User chose to reinitialize missing workspace: ${folder}`)
  return true
}
