/*
 * Checks once, some time after a page was loaded, whether its root shows any text, and puts a
 * recovery panel there if not. `installBlankRootRecovery` stays in the shell and hands the two
 * functions below to `window.run`, so these reach the page through their argument alone.
 */
import { setTimeout as pause } from 'node:timers/promises'
import { messageOf } from '../../server/base/errors.ts'
import type { DesktopLogs } from '../logs/desktopLogs.ts'
import type { PlatformWindow } from '../platform/platform.ts'

const RENDERER_ROOT_READY_TIMEOUT_MS = 20_000

/** A page that loaded but never showed anything gets words and a button instead of staying white. */
export async function installBlankRootRecovery(
  window: PlatformWindow,
  { logMain }: Pick<DesktopLogs, 'logMain'>,
  probePageStatus: (pageUrl: string) => Promise<string>,
  timeoutMs = RENDERER_ROOT_READY_TIMEOUT_MS,
): Promise<void> {
  // Without a reference, this wait doesn't keep the process alive.
  await pause(timeoutMs, undefined, { ref: false })
  if (!window.isOpen()) return
  try {
    // The window may have closed while the script ran, so it is asked again.
    if ((await window.run(isRootFilled)) || !window.isOpen()) return
    const status = await probePageStatus(window.url())
    logMain('ERROR', `Renderer root stayed blank for ${timeoutMs}ms | pageStatus=${status}`)
    await window.run(showRecoveryPanel)
  } catch (error) {
    logMain('ERROR', `Renderer blank-root probe failed: ${messageOf(error)}`)
  }
}

interface PageElement {
  id: string
  innerHTML: string
  textContent: string | null
  childElementCount: number
  addEventListener(event: 'click', listener: () => void): void
}

interface PageScope {
  document: {
    getElementById(id: string): PageElement | null
    createElement(name: string): PageElement
    body: { append(element: PageElement): void }
  }
  location: { reload(): void }
}

function isRootFilled({ document }: PageScope): boolean {
  const root = document.getElementById('root')
  // Needs a child element and visible text: a root with an empty wrapper or only whitespace counts
  // as blank.
  return !!root && root.childElementCount > 0 && (root.textContent ?? '').trim() !== ''
}

function showRecoveryPanel({ document, location }: PageScope): void {
  let root = document.getElementById('root')
  // The page may have no root at all; the panel then gets a new one.
  if (!root) {
    root = document.createElement('div')
    root.id = 'root'
    document.body.append(root)
  }
  root.innerHTML = `<main style="max-width:32rem;margin:20vh auto;padding:2rem;font:15px/1.7 system-ui,sans-serif">
    <h1 style="font-size:1.4rem">界面未能完成加载</h1>
    <p>后台服务仍在运行。你可以重新载入界面；若问题持续出现，请在「诊断与日志」中查看桌面日志。</p>
    <button id="kavro-reload" type="button">重新载入</button>
  </main>`
  // The button exists only after `innerHTML` is set, so its listener comes last.
  document.getElementById('kavro-reload')?.addEventListener('click', () => location.reload())
}
