/*
 * Looks for a newer version by timer or on request, keeps the outcome as one status and starts the
 * installation. Timers and `checkForUpdates` share `checkOnce`, so one check runs at a time, and
 * each change of status goes through `show`, which stores it and pushes it to the main window. The
 * updater is loaded by the first check that may look, so `installUpdate` has work only after a
 * check has ended in `ready`.
 */
import type { Variables } from '../../server/base/processes/processes.ts'
import type { ShellEnvironment } from '../environment.ts'
import { describeError } from '../logs/describeError.ts'
import type { PlatformUpdater } from '../platform/platform.ts'
import type { Quitting } from '../quitting/index.ts'
import type { EmbeddedServer } from '../server/index.ts'
import type { DesktopSettings, DesktopSettingsFile } from '../settings/index.ts'
import type { MainWindow } from '../window/index.ts'

export interface UpdatesNeeds {
  settings: Pick<DesktopSettings, 'readDesktopSettingsWithRecovery'>
  window: Pick<MainWindow, 'getMainWindow'>
  quitting: Pick<Quitting, 'beginQuitting'>
  server: Pick<EmbeddedServer, 'stopEmbeddedServer'>
}

export interface UpdateStatus {
  state: 'off' | 'idle' | 'checking' | 'ready'
  /** The fetched version that waits to be installed. */
  version: string | null
}

/** Looks for newer versions now and then. What goes wrong is logged, and the next look tries again. */
export interface Updates {
  initAutoUpdater(): void
  getUpdaterStatus(): UpdateStatus
  checkForUpdates(): Promise<UpdateStatus>
  /** False when there is nothing to install; otherwise the application ends and comes back new. */
  installUpdate(): boolean
}

const FIRST_CHECK_DELAY_MS = 15_000
const CHECK_INTERVAL_MS = 4 * 60 * 60 * 1000

export function createUpdates(env: ShellEnvironment, needs: UpdatesNeeds): Updates {
  const { platform, variables, closing } = env
  const { logMain } = env.logs
  let updater: PlatformUpdater | null = null
  let status: UpdateStatus = { state: 'off', version: null }
  let checking: Promise<void> | null = null

  function show(next: UpdateStatus): void {
    status = next
    // Without a main window the push is skipped; the stored status can still be asked for.
    needs.window.getMainWindow()?.push('updater:status', status)
  }

  async function check(): Promise<void> {
    // Once an update is ready, no later check or changed setting takes it back.
    if (status.state === 'ready') return
    try {
      // Read anew for each check, so a changed setting counts from the next one on.
      const settings = await needs.settings.readDesktopSettingsWithRecovery()
      if (!platform.loadUpdater || !isAutoUpdateEnabled(settings, variables, platform.isPackaged)) {
        if (status.state !== 'off') show({ state: 'off', version: null })
        return
      }
      // If loading rejects, `updater` stays null and the next check loads again.
      updater ??= await platform.loadUpdater()
      show({ state: 'checking', version: null })
      const update = await updater.fetchUpdate()
      show(update ? { state: 'ready', version: update.version } : { state: 'idle', version: null })
    } catch (error) {
      logMain('WARN', `Update check failed: ${describeError(error)}`)
      // Leaves `checking` behind after a failure, so the page isn't left waiting.
      show({ state: 'idle', version: null })
    }
  }

  /** Two looks at once would fetch the same update twice. */
  function checkOnce(): Promise<void> {
    // Whoever asks during a check gets its promise; clearing it at the end lets the next call
    // start a new one.
    checking ??= check().finally(() => {
      checking = null
    })
    return checking
  }

  return {
    initAutoUpdater() {
      const first = setTimeout(() => void checkOnce(), FIRST_CHECK_DELAY_MS)
      const next = setInterval(() => void checkOnce(), CHECK_INTERVAL_MS)
      closing.add('the update checker', () => {
        clearTimeout(first)
        clearInterval(next)
      })
    },
    getUpdaterStatus: () => status,
    async checkForUpdates() {
      await checkOnce()
      return status
    },
    installUpdate() {
      if (!updater || status.state !== 'ready') return false
      // The updater comes last, because its call ends the application.
      needs.quitting.beginQuitting()
      needs.server.stopEmbeddedServer()
      updater.quitAndInstall()
      return true
    },
  }
}

export function isAutoUpdateEnabled(
  desktopSettings: DesktopSettingsFile | null,
  variables: Variables,
  isPackaged: boolean,
): boolean {
  // Only the exact values count: '1' and `false` switch updates off, while 'true' or 0 leave them
  // on.
  if (variables.KAVRO_DISABLE_AUTO_UPDATE === '1' || desktopSettings?.autoUpdate === false) return false
  return isPackaged
}
