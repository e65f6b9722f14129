/**
 * What the shell asks of the desktop that it runs on. Everything else it does by itself, so that it can be
 * tried without a screen and carried to another desktop by writing this once more.
 */
export interface Platform {
  /** False while the application runs from its sources. */
  isPackaged: boolean
  os: NodeJS.Platform
  folders: PlatformFolders
  /** Where there is an updater: it is loaded only when updates are wanted. */
  loadUpdater?: () => Promise<PlatformUpdater>
  dock?: { setIcon(path: string): void }

  /**
   * Resolves once windows can be opened. False when the application runs already and has brought its window to
   * the front, which `showWindow` does, answering whether there is one: this one has to end.
   */
  ready(showWindow: () => Promise<boolean>): Promise<boolean>
  removeApplicationMenu(): void

  /** Asks to quit, as the user does by closing the application. */
  quit(): void
  /** Called before every quit; `hold` keeps the application open this time. */
  onBeforeQuit(listener: (hold: () => void) => void): void
  /** What has to be over before the process ends. */
  onQuit(end: () => Promise<void>): void

  createWindow(options: WindowOptions): Promise<PlatformWindow>
  /** The window that the user works in, if it is one of ours. */
  focusedWindow(): PlatformWindow | null
  /** The lasting storage that windows share unless they are given another. */
  defaultSession: PlatformSession
  /** Storage in memory that is gone with its window. */
  createTemporarySession(name: string): PlatformSession

  /** Resolves when the user has dismissed it. */
  showErrorBox(title: string, text: string): Promise<void>
  /** The index of the chosen button. */
  ask(question: Question): Promise<number>
  /** Null when the user chose nothing. */
  chooseFolder(options: { buttonLabel: string; parent: PlatformWindow | null }): Promise<string | null>
  /** Opens a file or folder with the user's application for it; answers an error text, empty for success. */
  openPath(path: string): Promise<string>
  /** Opens an address in the user's browser. */
  openLink(url: string): Promise<void>

  /** Answers a named request of every page that has a bridge. */
  answer(channel: string, handler: (args: unknown[], sender: PlatformWindow) => unknown): void
}

export interface PlatformFolders {
  home: string
  /** Where applications keep their settings, each in a folder of its own. */
  appData: string
  /** This application's own one. */
  userData: string
  documents: string
  desktop: string
  downloads: string
  temporary: string
  /** What came with the application besides its program. */
  resources: string
}

export interface Question {
  kind: 'question' | 'warning'
  title?: string
  message: string
  detail?: string
  /** The first one is the default, and the answer when the question is dismissed. */
  buttons: [string, string]
  parent?: PlatformWindow | null
}

export type StorageKind = 'serviceWorkers' | 'cacheStorage' | 'localStorage'

export interface PlatformSession {
  name: string
  clearStorage(origin: string, kinds: StorageKind[]): Promise<void>
}

export interface WindowOptions {
  title: string
  width: number
  height: number
  minWidth: number
  minHeight: number
  /** Closes with it. */
  parent?: PlatformWindow | null
  session: PlatformSession
  /** Without one, the page has no way to the shell. */
  bridge?: PageBridge
  on: WindowEvents
}

export interface PageBridge {
  /** Under which name the page finds it. */
  name: string
  /** Makes the object. It runs in the page, so it can use nothing but its argument. */
  create: (channels: PageChannels) => object
  /** Whether pages of this origin are answered. */
  answers(origin: string): boolean
}

export interface PageChannels {
  request(channel: string, ...args: unknown[]): Promise<unknown>
  /** The answer takes the callback back. */
  subscribe(channel: string, callback: (message: unknown) => void): () => void
}

/** What happens in the window's main page, unless said otherwise. */
export interface WindowEvents {
  /** Before each navigation and each redirect, before anything is requested; `false` cancels it. */
  navigate?(url: string): boolean
  navigated?(url: string): void
  /** The page wanted to open a window. It never gets one. */
  newWindow?(url: string): void
  loadFailed?(failure: LoadFailure): void
  crashed?(): void
  console?(entry: { level: string; message: string; source: string; line: number }): void
  closed?(): void
}

export interface LoadFailure {
  code: string
  description: string
  url: string
  isMainFrame: boolean
}

export interface PlatformWindow {
  session: PlatformSession
  isOpen(): boolean
  /** The address that is shown. */
  url(): string
  /** Goes to the address. What fails in the page is told by `loadFailed`. */
  load(url: string): Promise<void>
  /** Runs a function in the page, with the page's global scope first. It can use nothing but its arguments. */
  run<Scope, Args extends unknown[], Result>(
    script: (page: Scope, ...args: Args) => Result,
    ...args: Args
  ): Promise<Awaited<Result>>
  /** Tells the page something that it may have subscribed to. */
  push(channel: string, message: unknown): void
  /** Shown, restored and in front of the others. */
  bringToFront(): Promise<void>
  /** Resolves when the window is gone. */
  close(): Promise<void>
}

export interface PlatformUpdater {
  /** Looks for a newer version and fetches it; null when there is none. */
  fetchUpdate(): Promise<{ version: string } | null>
  /** Ends the application and starts the fetched version. */
  quitAndInstall(): void
}
