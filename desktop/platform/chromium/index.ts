/*
 * Builds the platform for a Linux desktop out of processes, sessions, dialogs and an opener. Page
 * requests reach their handler by channel name, looked up at the moment of asking, so handlers may
 * be registered after a window is open. Ending has two stages: the listeners in beforeQuit may
 * hold it, and after that windows close, the steps in onQuit run in turn, and closing shuts what
 * is left before exit is called.
 */
import { createClosing } from '../../../server/base/closing.ts'
import { pageProfileIn } from '../../../server/base/installation/desktopShell.ts'
import { createLog } from '../../../server/base/log.ts'
import { createProcesses, type Variables } from '../../../server/base/processes/processes.ts'
import type { Platform, PlatformWindow } from '../platform.ts'
import { desktopVariables } from './desktopVariables.ts'
import { createDialogs } from './dialogs.ts'
import { linuxFolders } from './linuxFolders.ts'
import { createOpener } from './opener.ts'
import { type ChromiumSession, createSession } from './sessions.ts'
import { claimSingleInstance } from './singleInstance.ts'
import { openWindow } from './window.ts'

/**
 * A Linux desktop, with the programs that it has: each window is a Chromium of its own without tabs and
 * address, dialogs are the desktop's.
 */
export function createChromiumPlatform(
  processVariables: Variables,
  exit: () => void = () => process.exit(),
): Platform {
  const log = createLog()
  const closing = createClosing(log)
  const processes = createProcesses(processVariables, closing)
  const variables = desktopVariables(processVariables)
  const folders = linuxFolders(processVariables)

  const beforeQuit: ((hold: () => void) => void)[] = []
  const onQuit: (() => Promise<void>)[] = []
  const handlers = new Map<string, (args: unknown[], sender: PlatformWindow) => unknown>()
  /** The open windows, each with its end. */
  const windows = new Map<PlatformWindow, Promise<void>>()
  let isQuitting = false

  const browser = { variables, temporary: folders.temporary }
  const defaultSession = createSession(processes, 'default', {
    ...browser,
    profile: pageProfileIn(folders.userData),
  })

  function quit(): void {
    // Signals and calls that come while the end is under way do nothing. A held attempt never gets
    // to set this flag, so the next one asks the listeners again.
    if (isQuitting) return
    let isHeld = false
    const hold = () => {
      isHeld = true
    }
    // Each listener is asked even if an earlier one has held. A hold has to come before its
    // listener returns, because the flag is read right after this loop.
    for (const listener of beforeQuit) listener(hold)
    if (isHeld) return
    isQuitting = true
    void end().finally(exit)
  }

  async function end(): Promise<void> {
    // The steps in onQuit wait until the windows are closed. One that fails to close doesn't keep
    // the others, or the steps, from their turn.
    await Promise.allSettled([...windows.keys()].map((window) => window.close()))
    for (const step of onQuit) {
      await step().catch((error) => log.error('The application did not end in order:', error))
    }
    await closing.closeAll()
  }

  async function answer(channel: string, args: unknown[], sender: PlatformWindow): Promise<unknown> {
    const handler = handlers.get(channel)
    if (!handler) throw new Error(`Nobody answers ${channel}`)
    return handler(args, sender)
  }

  return {
    isPackaged: false,
    os: 'linux',
    folders,
    defaultSession,
    createTemporarySession: (name) => createSession(processes, name, browser),

    async ready(showWindow) {
      for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
        process.on(signal, quit)
        closing.add(`the listener for ${signal}`, () => void process.off(signal, quit))
      }
      // During the end this answers a later start with false, so that start keeps trying until the
      // socket is free and then becomes the first.
      return claimSingleInstance(folders.userData, closing, async () => !isQuitting && showWindow())
    },
    // These windows come without one.
    removeApplicationMenu() {},
    quit,
    onBeforeQuit: (listener) => void beforeQuit.push(listener),
    onQuit: (step) => void onQuit.push(step),

    async createWindow(options) {
      const session = options.session as ChromiumSession
      const ownBrowser = await session.takeBrowser(options)
      // A browser whose window could not be set up would run on unseen and keep its session taken,
      // so it is ended before the error goes on.
      const window = await openWindow(ownBrowser, options, answer).catch(async (error) => {
        await ownBrowser.end()
        throw error
      })
      windows.set(window, ownBrowser.ended)
      void ownBrowser.ended.then(() => windows.delete(window))
      const parentEnd = options.parent && windows.get(options.parent)
      void parentEnd?.then(() => window.close())
      return window
    },
    // None of them tells whether it has the focus.
    focusedWindow: () => null,

    ...createDialogs(processes, variables, folders.home),
    ...createOpener({ ...processes.baseVariables(), ...variables }),

    answer: (channel, handler) => void handlers.set(channel, handler),
  }
}
