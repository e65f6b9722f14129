import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { messageOf } from '../../server/base/errors.ts'
import type { ShellEnvironment } from '../environment.ts'

/** An installed application takes its icon from its bundle; one that runs from its sources has none. */
export function applyDevDockIcon({ platform, applicationDir, logs }: ShellEnvironment): void {
  if (platform.isPackaged || platform.os !== 'darwin' || !platform.dock) return
  const icon = join(applicationDir, 'build', 'icon-dock-macos-1024.png')
  if (!existsSync(icon)) return
  try {
    platform.dock.setIcon(icon)
  } catch (error) {
    logs.logMain('WARN', `Dev dock icon not applied: ${messageOf(error)}`)
  }
}
