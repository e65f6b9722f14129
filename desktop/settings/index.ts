import { rename } from 'node:fs/promises'
import { join } from 'node:path'
import { codeOf, messageOf } from '../../server/base/errors.ts'
import { writeJsonFileAtomic } from '../../server/base/files/atomicFile.ts'
import {
  desktopSettingsPaths,
  normalizeWorkspaceRootPath,
} from '../../server/host/settings/desktopSettings.ts'
import type { ShellEnvironment } from '../environment.ts'

/** The file is the server's too, and whatever else stands in it is kept. */
export interface DesktopSettingsFile {
  workspaceRootPath?: unknown
  recentWorkspacePaths?: unknown
  /** False when the user wants no updates. */
  autoUpdate?: unknown
  /** Keeps the page at its address, and with it what the page has stored. */
  lastServerPort?: unknown
  [other: string]: unknown
}

/** Where the data folder lies and which ones were used before, read from the file at every call. */
export interface DesktopSettings {
  /** Restores a lost file from its copy; null when there is neither. */
  readDesktopSettingsWithRecovery(): Promise<DesktopSettingsFile | null>
  /** Changes what the patch names. Fails when the file can't be written. */
  writeDesktopSettings(patch: DesktopSettingsFile): Promise<DesktopSettingsFile>
  /** Absolute, with "~" as the home folder; empty for no path. */
  normalizeWorkspacePath(input: unknown): string
  getRecentWorkspacePaths(): Promise<string[]>
  /** The stored list with these in front. */
  buildRecentWorkspacePaths(...candidates: unknown[]): Promise<string[]>
  /** Empty while the default folder is used. */
  getConfiguredWorkspacePath(): Promise<string>
  getDefaultWorkspacePath(): string
  /** The folder that the next start of the server gets. */
  getWorkspacePath(): Promise<string>
}

const RECENT_WORKSPACE_LIMIT = 8

export function createDesktopSettings({ platform, stateFiles, logs }: ShellEnvironment): DesktopSettings {
  const { home, userData } = platform.folders
  const { primary, backup } = desktopSettingsPaths(userData, home)
  const normalizeWorkspacePath = (input: unknown) => normalizeWorkspaceRootPath(input, home)

  async function read(path: string): Promise<DesktopSettingsFile | null> {
    try {
      const stored = await stateFiles.read(path)
      return typeof stored === 'object' && !Array.isArray(stored) ? (stored as DesktopSettingsFile) : null
    } catch (error) {
      logs.logMain('WARN', `${path} could not be read: ${messageOf(error)}`)
      // Its place will be taken, and somebody may still want what is left of it.
      if (codeOf(error) === 'STATE_FILE_DAMAGED') {
        await rename(path, `${path}.damaged-${new Date().toISOString().replaceAll(':', '-')}`).catch(() => {})
      }
      return null
    }
  }

  async function readOrRestore(): Promise<DesktopSettingsFile | null> {
    const settings = await read(primary)
    if (settings) return settings
    const copy = await read(backup)
    if (!copy) return null
    try {
      await writeJsonFileAtomic(primary, copy)
      logs.logMain('WARN', `desktop-settings.json missing; restored from backup: ${backup}`)
    } catch (error) {
      logs.logMain('WARN', `desktop-settings.json missing; using backup without restore: ${messageOf(error)}`)
    }
    return copy
  }

  const readDesktopSettingsWithRecovery = () => stateFiles.inTurn(primary, readOrRestore)

  async function getRecentWorkspacePaths(): Promise<string[]> {
    const stored = (await readDesktopSettingsWithRecovery())?.recentWorkspacePaths
    return distinctPaths(Array.isArray(stored) ? stored : [])
  }

  function distinctPaths(candidates: unknown[]): string[] {
    const paths = candidates.map(normalizeWorkspacePath).filter((path) => path !== '')
    return [...new Set(paths)].slice(0, RECENT_WORKSPACE_LIMIT)
  }

  const getConfiguredWorkspacePath = async () =>
    normalizeWorkspacePath((await readDesktopSettingsWithRecovery())?.workspaceRootPath)

  // Outside the settings folder, which is removed with the application.
  const getDefaultWorkspacePath = () => join(home, 'KavroTembry')

  return {
    readDesktopSettingsWithRecovery,
    writeDesktopSettings: (patch) =>
      stateFiles.inTurn(primary, async () => {
        const merged = { ...(await readOrRestore()), ...patch }
        await writeJsonFileAtomic(primary, merged)
        try {
          await writeJsonFileAtomic(backup, merged)
        } catch (error) {
          logs.logMain('WARN', `desktop-settings.json backup write failed: ${messageOf(error)}`)
        }
        return merged
      }),
    normalizeWorkspacePath,
    getRecentWorkspacePaths,
    buildRecentWorkspacePaths: async (...candidates) =>
      distinctPaths([...candidates, ...(await getRecentWorkspacePaths())]),
    getConfiguredWorkspacePath,
    getDefaultWorkspacePath,
    getWorkspacePath: async () => (await getConfiguredWorkspacePath()) || getDefaultWorkspacePath(),
  }
}
