/*
 * Plays a platform in memory: windows, dialogs and openers record what they are asked and answer
 * from fields that a test can set. A window's request reaches the handlers registered through
 * answer, as if its page had asked. Quitting keeps the order of a real end: listeners may hold it,
 * then windows close, the steps run, and ended resolves. Only the folders are real, below a new
 * temporary root.
 */
import { mkdirSync, mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Platform, PlatformSession, PlatformWindow, Question, WindowOptions } from './platform.ts'

/** A desktop without a screen. It keeps what the shell did, and acts as its user. */
export interface FakePlatform extends Platform {
  /** Everything below it may be removed in the end. */
  root: string
  /** Every window so far, the closed ones too. */
  windows: FakeWindow[]
  /** The storage that was cleared: session, origin and kinds. */
  cleared: string[]
  errorBoxes: { title: string; text: string }[]
  questions: Question[]
  /** Which button the user chooses for a question; the first one unless a test says otherwise. */
  choose: (question: Question) => number | Promise<number>
  /**
   * What chooseFolder answers; null is a dismissed dialog.
   */
  chosenFolder: string | null
  /**
   * Paths and links share this list, in the order in which they were opened.
   */
  opened: string[]
  /**
   * While this is empty, openPath records its path and succeeds. Other text is returned as the
   * failure, and the path is not recorded. Links don't depend on it.
   */
  openError: string
  /** Starts the application once more; answers whether its window came to the front. */
  startAgain(): Promise<boolean>
  /** Resolves when the application has ended. */
  ended: Promise<void>
  hasEnded(): boolean
}

export interface FakeWindow extends PlatformWindow {
  options: WindowOptions
  loaded: string[]
  pushed: { channel: string; message: unknown }[]
  timesInFront: number
  /** The global scope in which the shell's scripts run. */
  page: unknown
  /** What the page asks through its bridge. */
  request(channel: string, ...args: unknown[]): Promise<unknown>
}

/**
 * The changes are laid over the finished object last, so a test can replace single members of the
 * platform with its own.
 */
export function createFakePlatform(changes: Partial<Platform> = {}): FakePlatform {
  const root = mkdtempSync(join(tmpdir(), 'desktop-test-'))
  // Creates the folder at once and returns its full path. Folders that exist already, such as home
  // when its subfolders are made, are no error.
  const folder = (name: string) => {
    mkdirSync(join(root, name), { recursive: true })
    return join(root, name)
  }
  const beforeQuit: ((hold: () => void) => void)[] = []
  const onQuit: (() => Promise<void>)[] = []
  const handlers = new Map<string, (args: unknown[], sender: PlatformWindow) => unknown>()
  const end = Promise.withResolvers<void>()
  // Starting again answers false until ready has handed over the real function.
  let showWindow = async () => false
  let isQuitting = false
  let hasEnded = false

  const session = (name: string): PlatformSession => ({
    name,
    async clearStorage(origin, kinds) {
      // One line for each call, such as `default`, the origin and `localStorage cacheStorage`,
      // joined by spaces.
      platform.cleared.push([name, origin, ...kinds].join(' '))
    },
  })

  const platform: FakePlatform = {
    root,
    isPackaged: false,
    os: 'linux',
    folders: {
      home: folder('home'),
      appData: folder('home/.config'),
      userData: folder('home/.config/app'),
      documents: folder('home/Documents'),
      desktop: folder('home/Desktop'),
      downloads: folder('home/Downloads'),
      temporary: folder('temporary'),
      resources: folder('resources'),
    },
    windows: [],
    cleared: [],
    errorBoxes: [],
    questions: [],
    choose: () => 0,
    chosenFolder: null,
    opened: [],
    openError: '',
    startAgain: () => showWindow(),
    ended: end.promise,
    hasEnded: () => hasEnded,

    async ready(show) {
      showWindow = show
      return true
    },
    removeApplicationMenu() {},
    quit() {
      // Set by a listener that holds, and read after all of them were asked. A held attempt leaves
      // isQuitting false, so a test can quit again.
      let isHeld = false
      if (isQuitting) return
      for (const listener of beforeQuit) {
        listener(() => {
          isHeld = true
        })
      }
      if (isHeld) return
      isQuitting = true
      // Runs on after quit has returned, so a test has to await ended. Windows close one after
      // another before the first step, and hasEnded is true by the time ended resolves.
      void (async () => {
        for (const window of platform.windows) await window.close()
        for (const step of onQuit) await step()
        hasEnded = true
        end.resolve()
      })()
    },
    onBeforeQuit: (listener) => void beforeQuit.push(listener),
    onQuit: (step) => void onQuit.push(step),

    async createWindow(options) {
      let isOpen = true
      const window: FakeWindow = {
        options,
        session: options.session,
        loaded: [],
        pushed: [],
        timesInFront: 0,
        page: {},
        isOpen: () => isOpen,
        // The address is the last one asked for, since nothing is really loaded or redirected.
        url: () => window.loaded.at(-1) ?? 'about:blank',
        async load(url) {
          window.loaded.push(url)
        },
        run: (async (script: (page: unknown, ...args: unknown[]) => unknown, ...args: unknown[]) =>
          script(window.page, ...args)) as PlatformWindow['run'],
        push: (channel, message) => void window.pushed.push({ channel, message }),
        async bringToFront() {
          window.timesInFront += 1
        },
        async close() {
          // Quitting also closes windows that were closed before, and closed must be reported once
          // only.
          if (!isOpen) return
          isOpen = false
          options.on.closed?.()
        },
        async request(channel, ...args) {
          // Looked up at each request, so a handler may be registered after the window was made.
          // Without one the promise rejects, as on the real platform.
          const handler = handlers.get(channel)
          if (!handler) throw new Error(`Nobody answers ${channel}`)
          return handler(args, window)
        },
      }
      platform.windows.push(window)
      return window
    },
    focusedWindow: () => null,
    defaultSession: session('default'),
    createTemporarySession: session,

    async showErrorBox(title, text) {
      platform.errorBoxes.push({ title, text })
    },
    async ask(question) {
      platform.questions.push(question)
      // Read at each question, so a test can change the choice between two of them. The question
      // is recorded first and can be inspected while the choice is pending.
      return platform.choose(question)
    },
    chooseFolder: async () => platform.chosenFolder,
    async openPath(path) {
      if (platform.openError === '') platform.opened.push(path)
      return platform.openError
    },
    async openLink(url) {
      platform.opened.push(url)
    },
    // A second handler for the same channel replaces the first.
    answer: (channel, handler) => void handlers.set(channel, handler),
    ...changes,
  }
  return platform
}
