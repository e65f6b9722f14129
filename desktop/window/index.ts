import { messageOf } from '../../server/base/errors.ts'
import type { ShellEnvironment } from '../environment.ts'
import { describeError } from '../logs/describeError.ts'
import type { PlatformWindow } from '../platform/platform.ts'
import type { EmbeddedServer } from '../server/index.ts'
import { installBlankRootRecovery } from './blankRootRecovery.ts'
import { createDesktopBridge } from './desktopBridge.ts'
import { loadFailurePage } from './loadFailurePage.ts'
import { probeRendererPageStatus } from './probeRendererPageStatus.ts'

export interface MainWindowNeeds {
  server: Pick<EmbeddedServer, 'getServerBaseUrl'>
}

/** The one window in which the user works: the server's page, with a bridge to the shell. */
export interface MainWindow {
  /** Null before the start is over, and while the window is replaced. */
  getMainWindow(): PlatformWindow | null
  createMainWindow(): Promise<PlatformWindow>
  /** Opens it when there is none. */
  focusMainWindow(): Promise<void>
  /** After the data folder has changed, nothing of the old page may live on. */
  rebuildMainWindowAfterRelocation(mode: string, sender: PlatformWindow | null): Promise<void>
  /** A page that the server no longer has would otherwise come out of a cache. */
  clearDesktopServiceWorkers(window?: PlatformWindow | null): Promise<void>
}

export function createMainWindowKeeper(
  { platform, logs: { logMain } }: ShellEnvironment,
  needs: MainWindowNeeds,
): MainWindow {
  let mainWindow: PlatformWindow | null = null
  /** Once a window: a page that fails again would be replaced for ever. */
  const recovered = new WeakSet<PlatformWindow>()
  const baseUrl = () => needs.server.getServerBaseUrl()

  async function createMainWindow(): Promise<PlatformWindow> {
    let created: PlatformWindow | null = null
    const recover = (description: string) => {
      logMain('ERROR', `Main window failed to show its page | ${description}`)
      if (created) showRendererLoadFailure(created, description)
    }
    created = await platform.createWindow({
      title: 'KavroTembry',
      width: 1440,
      height: 900,
      minWidth: 960,
      minHeight: 640,
      session: platform.defaultSession,
      bridge: {
        name: 'desktopBridge',
        create: createDesktopBridge,
        answers: (origin) => origin === baseUrl(),
      },
      on: {
        navigate(url) {
          if (URL.parse(url)?.origin === baseUrl()) return true
          openOutside(url)
          return false
        },
        newWindow(url) {
          if (url.startsWith(`blob:${baseUrl()}/`)) created?.run(saveMade, url).catch(logLink)
          else openOutside(url)
        },
        loadFailed(failure) {
          if (failure.isMainFrame) recover(`${failure.description} | ${failure.url}`)
        },
        crashed: () => recover('界面进程意外结束。'),
        closed() {
          // A window that is being replaced is no longer the main one.
          if (mainWindow !== created) return
          mainWindow = null
          platform.quit()
        },
      },
    })
    mainWindow = created
    await created.load(`${baseUrl()}/app`)
    void installBlankRootRecovery(created, { logMain }, (url) => probeRendererPageStatus(url, baseUrl()))
    return created
  }

  function showRendererLoadFailure(window: PlatformWindow, errorDescription: string): void {
    if (!window.isOpen() || recovered.has(window)) return
    recovered.add(window)
    window.load(loadFailurePage(`${baseUrl()}/app`, errorDescription)).catch((error) => {
      logMain('ERROR', `Load-failure page could not be shown: ${describeError(error)}`)
    })
  }

  /** What doesn't belong to the server opens in the user's browser, and never beside the bridge. */
  function openOutside(url: string): void {
    if (!/^(https?|mailto):/i.test(url)) return
    platform.openLink(url).catch(logLink)
  }

  const logLink = (error: unknown) => logMain('WARN', `Link could not be opened: ${messageOf(error)}`)

  async function clearRendererAuthToken(window: PlatformWindow | null): Promise<void> {
    if (!window?.isOpen()) return
    try {
      await window.run(removeAuthToken)
    } catch (error) {
      logMain('WARN', `Renderer auth token script failed; clearing origin localStorage: ${messageOf(error)}`)
      await window.session.clearStorage(baseUrl(), ['localStorage'])
    }
  }

  async function clearDesktopServiceWorkers(window?: PlatformWindow | null): Promise<void> {
    const session = window?.session ?? platform.defaultSession
    await session.clearStorage(baseUrl(), ['serviceWorkers', 'cacheStorage'])
    logMain('INFO', 'Desktop Service Worker registrations and cache storage cleared')
  }

  return {
    getMainWindow: () => mainWindow,
    createMainWindow,
    clearDesktopServiceWorkers,

    async focusMainWindow() {
      await (mainWindow ?? (await createMainWindow())).bringToFront()
    },

    async rebuildMainWindowAfterRelocation(mode, sender) {
      const old = sender ?? mainWindow
      if (!['move', 'open', 'new'].includes(mode)) {
        throw new Error(`Unsupported workspace relocation mode: ${mode}`)
      }
      // Moved data brings its accounts along; other data has others.
      if (mode !== 'move') await clearRendererAuthToken(old)
      await clearDesktopServiceWorkers(old)
      mainWindow = null
      await old?.close()
      await createMainWindow()
      logMain('INFO', `Main window rebuilt after relocation | mode=${mode}`)
    },
  }
}

/** What the page has made itself has no address that another program could open: it becomes a download. */
function saveMade({ document }: { document: PageDocument }, url: string): void {
  Object.assign(document.createElement('a'), { href: url, download: '' }).click()
}

interface PageDocument {
  createElement(name: string): { click(): void }
}

function removeAuthToken({ localStorage }: { localStorage: { removeItem(key: string): void } }): void {
  localStorage.removeItem('auth-token')
}
