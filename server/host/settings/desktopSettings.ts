import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { isJsonObject, type JsonRecord, listOf, parseJson, textOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { writeJsonFileAtomic } from '../../base/files/atomicFile.ts'
import { resolveLinks } from '../../base/files/pathInside.ts'
import { isForbiddenRoot } from '../../base/installation/forbiddenRoots.ts'
import { rootForbidden } from './errors.ts'

/** What the server reads of the file that the desktop shell reads before it starts the server. */
export interface DesktopBootstrapSettings {
  /** Absolute, or empty for the default place. */
  workspaceRootPath: string
  /** Null when the file doesn't say. */
  autoRestartService: boolean | null
  openWorkspaceOnLaunch: boolean | null
  /** Kept by the shell, only carried through here. */
  recentWorkspacePaths: unknown[]
}

export type DesktopSettingsFile = ReturnType<typeof createDesktopSettingsFile>

export function createDesktopSettingsFile({ variables, stateFiles, log }: Environment) {
  const home = () => (process.platform === 'win32' ? variables.USERPROFILE : variables.HOME) || homedir()
  const normalizeRoot = (value: unknown) => normalizeWorkspaceRootPath(value, home())

  /** Null unless the server runs under the desktop shell. */
  function paths() {
    const userDataDir = textOf(variables.KAVRO_DESKTOP_USER_DATA_DIR)
    return userDataDir ? desktopSettingsPaths(userDataDir, home()) : null
  }

  async function readLeniently(path: string): Promise<JsonRecord | null> {
    try {
      const stored = await stateFiles.read(path)
      return isJsonObject(stored) ? stored : null
    } catch (error) {
      log.warn(`[Settings] ${path} could not be read:`, messageOf(error))
      return null
    }
  }

  /** From the settings page somebody may choose any folder, and the shell starts the next server there. */
  async function assertUsable(root: string): Promise<void> {
    const forbidden = listOf(parseJson(variables.KAVRO_DESKTOP_FORBIDDEN_ROOTS ?? '')).map(String)
    const userData = textOf(variables.KAVRO_DESKTOP_USER_DATA_DIR)
    const folders = { home: home(), userData, forbidden }
    if (await isForbiddenRoot(await resolveLinks(root), folders)) throw rootForbidden()
  }

  const membersOf = (stored: JsonRecord): DesktopBootstrapSettings => ({
    workspaceRootPath: normalizeRoot(stored.workspaceRootPath),
    autoRestartService: booleanOf(stored.autoRestartService),
    openWorkspaceOnLaunch: booleanOf(stored.openWorkspaceOnLaunch),
    recentWorkspacePaths: Array.isArray(stored.recentWorkspacePaths) ? stored.recentWorkspacePaths : [],
  })

  return {
    isDesktop: () => paths() !== null,

    /** The file's values, else those of its copy, else nothing; restoring the file is the shell's work. */
    async load(): Promise<DesktopBootstrapSettings> {
      const files = paths()
      if (!files) return membersOf({})
      return membersOf((await readLeniently(files.primary)) ?? (await readLeniently(files.backup)) ?? {})
    },

    /** Changes what the input names; everything else in the file stays, whoever wrote it. */
    async save(input: JsonRecord): Promise<DesktopBootstrapSettings | null> {
      const files = paths()
      if (!files) return null
      const merged = await stateFiles.update(
        files.primary,
        async (stored) => {
          const before = isJsonObject(stored) ? stored : ((await readLeniently(files.backup)) ?? {})
          const current = membersOf(before)
          const given = input.workspaceRootPath
          const workspaceRootPath = given === undefined ? current.workspaceRootPath : normalizeRoot(given)
          const isNew = workspaceRootPath !== current.workspaceRootPath
          if (isNew && workspaceRootPath !== '') await assertUsable(workspaceRootPath)
          return {
            ...before,
            workspaceRootPath,
            autoRestartService: booleanOf(input.autoRestartService) ?? current.autoRestartService,
            openWorkspaceOnLaunch: booleanOf(input.openWorkspaceOnLaunch) ?? current.openWorkspaceOnLaunch,
            recentWorkspacePaths: Array.isArray(input.recentWorkspacePaths)
              ? input.recentWorkspacePaths
              : current.recentWorkspacePaths,
          }
        },
        { damaged: 'setAside' },
      )
      try {
        await stateFiles.inTurn(files.backup, () => writeJsonFileAtomic(files.backup, merged))
      } catch (error) {
        log.warn(`[Settings] ${files.backup} could not be written:`, messageOf(error))
      }
      return membersOf(merged)
    },
  }
}

/** The folder as an absolute path, "~" being the home folder; empty for no folder. */
export function normalizeWorkspaceRootPath(value: unknown, home: string): string {
  const path = textOf(value)
  if (path === '') return ''
  if (path === '~') return resolve(home)
  return resolve(path.startsWith('~/') ? join(home, path.slice(2)) : path)
}

const booleanOf = (value: unknown) => (typeof value === 'boolean' ? value : null)

/**
 * Where the desktop shell and the server keep their common settings file. Both programs must agree on the
 * two places; the copy lies outside the shell's user-data folder, so that it survives its loss.
 */
export function desktopSettingsPaths(userDataDir: string, home: string): { primary: string; backup: string } {
  const name = 'desktop-settings.json'
  return { primary: join(userDataDir, name), backup: join(home, '.kavro-tembry', name) }
}
