/*
 * Computes the new text of the stored project configurations and hands it back without writing.
 * Keys go through the mappings, everything else through `replace`, and a file whose text would
 * stay the same is left out.
 */
import { isDeepStrictEqual } from 'node:util'
import type { ProjectMapping } from './buildProjectMappings.ts'
import { configFilePaths } from './dataFolderLayout.ts'
import { stripLeadingDash } from './identityNames.ts'
import { type ProjectConfig, readProjectConfig } from './projectConfigFile.ts'
import type { Replace } from './replaceAllKnown.ts'

/** Works out what will stand in the configuration files, and fails before anything has changed. */
export async function prepareProjectConfigs(
  dataFolder: string,
  mappings: readonly ProjectMapping[],
  replace: Replace,
): Promise<{ path: string; text: string }[]> {
  const changed: { path: string; text: string }[] = []
  for (const path of configFilePaths(dataFolder)) {
    const stored = await readProjectConfig(path)
    if (!stored) continue
    const text = `${JSON.stringify(rewriteProjectConfig(stored.config, mappings, replace), null, 2)}\n`
    if (text !== stored.text) changed.push({ path, text })
  }
  return changed
}

/** The configuration with the current key and folder of every workspace. */
function rewriteProjectConfig(
  config: ProjectConfig,
  mappings: readonly ProjectMapping[],
  replace: Replace,
): ProjectConfig {
  const currentKeys = new Map<string, string>()
  for (const { newProjectName, aliasNames } of mappings) {
    // The current name leads to itself, so a configuration that was already rewritten comes out
    // with the same keys.
    for (const key of [newProjectName, ...aliasNames]) currentKeys.set(key, newProjectName)
  }
  const next = new Map<string, unknown>()
  for (const [storedKey, entry] of Object.entries(config)) {
    const key = stripLeadingDash(storedKey)
    const current = currentKeys.get(key)
    // Keeps a leading dash: from `-old-root-Sales` the slice leaves `-`, and the current name
    // follows it. A key that no mapping knows may still hold an old value, so it goes through
    // `replace`.
    const newKey = current === undefined ? replace(storedKey) : storedKey.slice(0, -key.length) + current
    const value = replaceTexts(entry, replace)
    // An old and a current key can meet here. Equal entries become one; different ones stop the
    // run, since keeping either would lose the other.
    if (next.has(newKey) && !isDeepStrictEqual(next.get(newKey), value)) {
      throw new Error(`项目配置迁移发生冲突：${newKey}`)
    }
    next.set(newKey, value)
  }
  return Object.fromEntries(next)
}

/** At any depth, in names as well as in values. */
function replaceTexts(value: unknown, replace: Replace): unknown {
  if (typeof value === 'string') return replace(value)
  if (Array.isArray(value)) return value.map((item) => replaceTexts(item, replace))
  if (typeof value !== 'object' || value === null) return value
  return Object.fromEntries(
    Object.entries(value).map(([name, inner]) => [replace(name), replaceTexts(inner, replace)]),
  )
}
