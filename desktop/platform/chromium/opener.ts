import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { resolve } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { Variables } from '../../../server/base/processes/processes.ts'
import type { Platform } from '../platform.ts'

/** On some desktops the opener only ends with what it has opened. */
const OPENING_MS = 3000

const OPENER = 'xdg-open'
const FAILURES: Record<number, string> = {
  2: '文件或文件夹不存在',
  3: '没有找到可以打开它的应用程序',
}

/** Hands files and addresses to the user's own applications, which live on when the shell has ended. */
export function createOpener(variables: Variables) {
  async function open(target: string): Promise<string> {
    const child = spawn(OPENER, [target], { env: variables, stdio: 'ignore', detached: true })
    child.unref()
    const [code] = await Promise.race([once(child, 'exit'), pause(OPENING_MS, [0], { ref: false })])
    return code === 0 ? '' : (FAILURES[code] ?? '打开失败')
  }

  return {
    // An absolute path is never taken for an option or an address.
    openPath: (path) => open(resolve(path)),
    async openLink(url) {
      const error = await open(url)
      if (error) throw new Error(`${error}: ${url}`)
    },
  } satisfies Pick<Platform, 'openPath' | 'openLink'>
}
