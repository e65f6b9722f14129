import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import { isJsonObject, textOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { isPlainName } from '../../base/files/pathInside.ts'
import { projectConfigDamaged, refusal } from './errors.ts'

/**
 * What is configured about one workspace. Other subsystems and newer releases keep fields of their own
 * here, and people edit the file by hand: a field is read with `textOf` and its like, and never dropped.
 */
export type ProjectEntry = Record<string, unknown>

/** Entries by workspace key, in the order in which they were added. */
export type ProjectConfig = Record<string, ProjectEntry>

/** Trimmed texts, without blanks and repetitions. */
export function textsOf(value: unknown): string[] {
  return Array.isArray(value) ? [...new Set(value.map(textOf))].filter(Boolean) : []
}

/** Whether somebody, or a creating flow, has made this folder a workspace. */
export function isConfigured(entry: ProjectEntry): boolean {
  return Boolean(entry.displayName || entry.description || entry.manuallyAdded || entry.autoCreated)
}

const FILE_NAME = 'project-config.json'

/** The file that keeps what is configured about every workspace. */
export interface ProjectConfigFile {
  /**
   * Everything that can be read: a missing or damaged file answers no entries. The answer is shared by all
   * callers, and frozen.
   */
  loadProjectConfig(): Promise<ProjectConfig>
  /**
   * The only way to change the file. The change gets the latest entries and alters them in place; when it
   * throws, nothing is written. A file that is there but can't be read is refused, never overwritten.
   */
  updateProjectConfig<T>(change: (config: ProjectConfig) => T | Promise<T>): Promise<T>
}

export function createProjectConfigFile(env: Environment, onChange: () => void): ProjectConfigFile {
  let lastComplaint = ''
  /** Each request about a workspace asks for the entries; they are parsed once for each state of the file. */
  const lastRead = new Map<string, { version: string | null; config: ProjectConfig }>()
  const currentPath = () => join(env.paths.getSorvaneDir(), FILE_NAME)
  /** Where an earlier installation kept it: merged under the current file, and never written. */
  const legacyPath = () => join(env.paths.getClaudeDir(), FILE_NAME)

  async function readLeniently(path: string): Promise<ProjectConfig | null> {
    try {
      const version = await versionOf(path)
      const known = lastRead.get(path)
      if (known?.version === version) return known.config
      const config = toConfig(await env.stateFiles.read(path))
      for (const entry of Object.values(config)) Object.freeze(entry)
      lastRead.set(path, { version, config: Object.freeze(config) })
      return config
    } catch (error) {
      // Every look-up reads the file; one line says enough until something else is wrong.
      if (messageOf(error) !== lastComplaint) {
        lastComplaint = messageOf(error)
        env.log.warn('The workspace configuration could not be read:', lastComplaint)
      }
      return null
    }
  }

  async function migrate(legacy: ProjectConfig): Promise<void> {
    try {
      await env.stateFiles.update(currentPath(), (current) =>
        isEmpty(toConfig(current)) ? legacy : undefined,
      )
    } catch (error) {
      env.log.warn('The earlier workspace configuration could not be taken over:', messageOf(error))
    }
  }

  return {
    async loadProjectConfig() {
      const [current, legacy] = await Promise.all([readLeniently(currentPath()), readLeniently(legacyPath())])
      if (current && isEmpty(current) && legacy && !isEmpty(legacy)) await migrate(legacy)
      return current && (!legacy || isEmpty(legacy)) ? current : Object.freeze(merge(legacy, current))
    },

    async updateProjectConfig<T>(change: (config: ProjectConfig) => T | Promise<T>): Promise<T> {
      let answer: T | undefined
      await env.stateFiles.update(currentPath(), async (current) => {
        const legacy = structuredClone(await readLeniently(legacyPath()))
        const config = merge(legacy, toConfig(current))
        const before = JSON.stringify(config)
        answer = await change(config)
        // Who changes nothing needs no room on the disk.
        return JSON.stringify(config) === before ? undefined : config
      })
      onChange()
      return answer as T
    },
  }
}

/** The key may come from a URL. */
export function assertKey(key: string): void {
  if (!isPlainName(key) || key === '__proto__') throw refusal('INVALID_PROJECT_NAME')
}

/** The entry to change, created when there is none. */
export function entryToChange(config: ProjectConfig, key: string): ProjectEntry {
  assertKey(key)
  const entry = config[key] ?? {}
  config[key] = entry
  return entry
}

/** Changes with every replacement of the file; null when there is none. */
async function versionOf(path: string): Promise<string | null> {
  const facts = await stat(path, { bigint: true }).catch(() => null)
  return facts && `${facts.ino}-${facts.mtimeNs}-${facts.size}`
}

function toConfig(value: unknown): ProjectConfig {
  if (value === undefined) return merge()
  if (!isJsonObject(value)) throw projectConfigDamaged()
  return merge(
    Object.fromEntries(Object.entries(value).filter(([, entry]) => isJsonObject(entry))) as ProjectConfig,
  )
}

/** Without a prototype, so that a workspace called "constructor" has no entry until it gets one. */
function merge(...configs: (ProjectConfig | null)[]): ProjectConfig {
  return Object.assign(Object.create(null) as ProjectConfig, ...configs)
}

function isEmpty(config: ProjectConfig): boolean {
  return Object.keys(config).length === 0
}
