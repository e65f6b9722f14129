import { join } from 'node:path'
import type { JsonRecord } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import type { DesktopSettingsFile } from './desktopSettings.ts'
import {
  DEFAULT_DESKTOP_SETTINGS,
  type DesktopState,
  ensureSettingsShape,
  type GlobalSettings,
  withoutFormerModel,
} from './globalSettings.ts'

/** Short, so that what another process writes is soon seen. */
const SETTINGS_CACHE_TTL_MS = 2000

interface LoadedSettings {
  settings: GlobalSettings
  /** False when the document is there but could not be read: the settings are then only the defaults. */
  intact: boolean
}

/** What a change answers: settings in any state of completeness, or undefined to leave the document alone. */
type Change = (current: GlobalSettings) => Promise<JsonRecord | undefined> | JsonRecord | undefined

export type SettingsDocument = ReturnType<typeof createSettingsDocument>

/** The settings document on disk, with the desktop shell's values laid into every read. */
export function createSettingsDocument(env: Environment, desktopFile: DesktopSettingsFile) {
  let cached: { startedAt: number; result: Promise<LoadedSettings> } | null = null

  const path = () => join(env.paths.getSorvaneDir(), 'app-settings.json')

  async function desktopState(): Promise<DesktopState> {
    if (!desktopFile.isDesktop()) return null
    const effectiveWorkspaceRootPath = (env.variables.WORKSPACE_PATH ?? '').trim()
    return { ...(await desktopFile.load()), effectiveWorkspaceRootPath }
  }

  /** The log follows at once; what else people set is read by whoever needs it. */
  function apply(settings: GlobalSettings): GlobalSettings {
    env.setLogLevel(settings.diagnostics.logLevel)
    return settings
  }

  async function read(): Promise<LoadedSettings> {
    const desktop = await desktopState()
    try {
      return {
        settings: apply(ensureSettingsShape(await env.stateFiles.read(path()), desktop)),
        intact: true,
      }
    } catch (error) {
      env.log.warn('[Settings] The defaults apply, because the settings could not be read:', messageOf(error))
      return { settings: ensureSettingsShape({}, desktop), intact: false }
    }
  }

  /** Always gives settings; callers within a short time share one read. */
  function load(): Promise<LoadedSettings> {
    if (!cached || Date.now() - cached.startedAt >= SETTINGS_CACHE_TTL_MS) {
      cached = { startedAt: Date.now(), result: read() }
    }
    return cached.result
  }

  return {
    load,
    loadGlobalSettings: async () => (await load()).settings,
    /** What stands there, also of a later release, and what this one makes of it. */
    async readStored() {
      const stored = await env.stateFiles.read(path())
      return [stored, ensureSettingsShape(stored, null)]
    },

    /**
     * Changes the document from what it holds now, one change at a time, and answers the new settings. A
     * document that can't be read fails the change; one that holds no JSON is set aside or refused.
     */
    async change(edit: Change, damaged: 'refuse' | 'setAside' = 'setAside'): Promise<GlobalSettings> {
      let settings: GlobalSettings | undefined
      await env.stateFiles.update(
        path(),
        async (stored) => {
          const current = ensureSettingsShape(stored, await desktopState())
          const next = await edit(current)
          const changed = { ...next, updatedAt: new Date().toISOString() }
          settings = next
            ? withoutFormerModel(ensureSettingsShape(changed, await desktopState()), current.agent)
            : current
          // The shell's values live in its own file.
          return next && { ...settings, desktop: DEFAULT_DESKTOP_SETTINGS }
        },
        { damaged, known: (stored) => ensureSettingsShape(stored, null) },
      )
      cached = null
      return apply(settings!)
    },

    async saveDesktopBootstrapSettings(input: JsonRecord) {
      const saved = await desktopFile.save(input)
      cached = null
      return saved
    },
  }
}
