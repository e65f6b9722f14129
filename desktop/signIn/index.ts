/*
 * Opens a window on the server's login address and watches each address it goes to. Once one of
 * them carries the token back to the server's own page, the main window loads it instead and the
 * sign-in window is closed. A single variable holds the window that is opening or open; creating,
 * closing, failing and handing over all change it, so its order of changes matters.
 */
import { messageOf } from '../../server/base/errors.ts'
import type { ShellEnvironment } from '../environment.ts'
import type { PlatformWindow, WindowEvents } from '../platform/platform.ts'
import type { EmbeddedServer } from '../server/index.ts'
import type { MainWindow } from '../window/index.ts'
import { normalizeKavroCallbackAppUrl } from './normalizeKavroCallbackAppUrl.ts'

/**
 * Asked at each use and not kept, so the port, the address and the main window are the current
 * ones.
 */
export interface SignInNeeds {
  server: Pick<EmbeddedServer, 'getReadyPort' | 'getServerBaseUrl'>
  window: Pick<MainWindow, 'getMainWindow' | 'focusMainWindow'>
}

/** The window in which somebody signs in with the organisation's cloud. */
export interface SignIn {
  /** Opens it, or brings it to the front. Fails while the server isn't ready. */
  createKavroAuthWindow(): Promise<void>
  /** True when the address ended the sign-in, and the main window takes it over. */
  completeKavroDesktopLogin(url: string): boolean
}

export function createSignIn({ platform, logs }: ShellEnvironment, needs: SignInNeeds): SignIn {
  const { logMain } = logs
  // A promise rather than the window, so that a second request made during the opening finds it
  // too. Null when the next request has to open a new one.
  let kavroAuthWindow: Promise<PlatformWindow> | null = null

  async function createKavroAuthWindow(): Promise<void> {
    if (needs.server.getReadyPort() === null) throw new Error('KavroTembry 服务尚未就绪，请稍后重试。')
    if (kavroAuthWindow) return (await kavroAuthWindow).bringToFront()

    // The comparison matters after a hand-over: an old window may report its closing when a newer
    // one has already taken the variable, which must then stay.
    const forget = () => {
      if (kavroAuthWindow === opening) kavroAuthWindow = null
    }
    const opening = openWindow({ ...events, closed: forget })
    // Nothing is awaited between the check above and this line, so two requests can't both open a
    // window.
    kavroAuthWindow = opening
    try {
      const window = await opening
      const address = `${needs.server.getServerBaseUrl()}/api/auth/kavro/login`
      logMain('INFO', `Kavro auth window loading ${address}`)
      await window.load(address)
    } catch (error) {
      // Otherwise a failed opening would stay in the variable, and later requests would fail with
      // it.
      forget()
      throw error
    }
  }

  function openWindow(on: WindowEvents): Promise<PlatformWindow> {
    // A new one each time: what an earlier sign-in has left would choose the account.
    const session = platform.createTemporarySession(`kavro-cloud-oauth-${Date.now()}`)
    logMain('INFO', `Kavro auth window using isolated session ${session.name}`)
    return platform.createWindow({
      title: 'Kavro Cloud 登录',
      width: 520,
      height: 760,
      minWidth: 420,
      minHeight: 600,
      parent: needs.window.getMainWindow(),
      session,
      on,
    })
  }

  const events: WindowEvents = {
    // False holds the window back from the address. That happens just when the main window takes
    // it over, so the token isn't loaded here as well.
    navigate: (url) => !completeKavroDesktopLogin(url),
    // Too late to hold anything back, but an address that got this far can still be handed over.
    navigated(url) {
      logMain('INFO', `Kavro auth window navigated ${url}`)
      completeKavroDesktopLogin(url)
    },
    // Links that want a window of their own go to the platform, and only with http or https;
    // "javascript:alert(1)" is dropped.
    newWindow(url) {
      if (!/^https?:/i.test(url)) return
      platform.openLink(url).catch((error) => {
        logMain('WARN', `Link could not be opened: ${messageOf(error)}`)
      })
    },
    console({ level, message, source, line }) {
      const place = `${source || 'unknown'}:${line}`
      logMain('INFO', `Kavro auth console | level=${level} | ${message} | ${place}`)
    },
    loadFailed({ code, isMainFrame, url, description }) {
      const what = `code=${code} | isMainFrame=${isMainFrame} | url=${url} | error=${description}`
      logMain('ERROR', `Kavro auth load failed | ${what}`)
    },
  }

  function completeKavroDesktopLogin(url: string): boolean {
    const appUrl = normalizeKavroCallbackAppUrl(url, needs.server.getServerBaseUrl())
    const mainWindow = needs.window.getMainWindow()
    // Without an open main window nobody could take the token over, so the address is treated like
    // any other.
    if (!appUrl || !mainWindow?.isOpen()) return false
    logMain('INFO', `Kavro auth completed; loading app callback ${appUrl}`)
    // The caller needs its answer at once, so the hand-over runs on by itself and a failure is
    // only logged.
    handOver(mainWindow, appUrl).catch((error) => {
      logMain('ERROR', `Kavro auth callback could not be handed over: ${messageOf(error)}`)
    })
    return true
  }

  async function handOver(mainWindow: PlatformWindow, appUrl: string): Promise<void> {
    // Taken out before the first wait: a request that arrives meanwhile opens a new window instead
    // of raising the one about to close.
    const signInWindow = kavroAuthWindow
    kavroAuthWindow = null
    await mainWindow.load(appUrl)
    await needs.window.focusMainWindow()
    await (await signInWindow)?.close()
  }

  return { createKavroAuthWindow, completeKavroDesktopLogin }
}
