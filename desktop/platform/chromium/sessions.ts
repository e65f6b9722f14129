import type { Processes, Variables } from '../../../server/base/processes/processes.ts'
import type { PlatformSession, StorageKind } from '../platform.ts'
import { type Browser, startBrowser } from './browser.ts'

/** One storage and, while it is in use, the one browser on it. */
export interface ChromiumSession extends PlatformSession {
  /** The browser for the session's window, started unless it runs already. */
  takeBrowser(look: Look): Promise<Browser>
}

interface Look {
  title: string
  width: number
  height: number
}

interface SessionStart {
  variables: Variables
  temporary: string
  /** Without one, everything is gone with the window. */
  profile?: string
}

const STORAGE_TYPES: Record<StorageKind, string> = {
  serviceWorkers: 'service_workers',
  cacheStorage: 'cache_storage',
  localStorage: 'local_storage',
}

const EMPTY_LOOK: Look = { title: 'KavroTembry', width: 1440, height: 900 }

export function createSession(processes: Processes, name: string, start: SessionStart): ChromiumSession {
  let running: Promise<Browser> | null = null
  let isTaken = false

  function getBrowser(look: Look): Promise<Browser> {
    running ??= startOwnBrowser(look)
    return running
  }

  async function startOwnBrowser(look: Look): Promise<Browser> {
    try {
      const browser = await startBrowser(processes, { ...start, ...look })
      // Before anybody else learns of its end: the next window may be wanted at once.
      void browser.ended.then(forget)
      return browser
    } catch (error) {
      forget()
      throw error
    }
  }

  function forget(): void {
    running = null
    isTaken = false
  }

  return {
    name,
    async takeBrowser(look) {
      if (isTaken) throw new Error(`The session ${name} has its window already`)
      isTaken = true
      return getBrowser(look)
    },
    async clearStorage(origin, kinds) {
      const { devtools, page } = await getBrowser(EMPTY_LOOK)
      const storageTypes = kinds.map((kind) => STORAGE_TYPES[kind]).join(',')
      await devtools.send('Storage.clearDataForOrigin', { origin, storageTypes }, page.session)
    },
  }
}
