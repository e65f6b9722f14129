/*
 * Reads a plugin's folder and tells what is wrong with it, or what it holds. `validatePlugin`
 * gathers complaints, while `readPlugin` builds the description without judging it, so callers
 * validate first. Both go through the same optional manifest and the same scan for components.
 * Nothing is cached or written: each call looks at the disk anew.
 */
import { readdir, stat } from 'node:fs/promises'
import { basename, join, parse } from 'node:path'
import { isJsonObject } from '../../base/data/jsonValues.ts'
import { codeOf, messageOf } from '../../base/errors.ts'
import { pathExists } from '../../base/files/pathExists.ts'
import { readSmallFile } from '../../base/files/readSmallFile.ts'

/** What a plugin says of itself; other fields stay with it. */
export interface PluginManifest {
  name: string
  version: string
  description: string
  author: unknown
  homepage?: unknown
  repository?: unknown
  license?: unknown
  tags?: unknown
  /** "marketplace" for one that came from there. */
  source?: unknown
  mcpServers?: unknown
  /**
   * Fields unknown here must survive, since the manifest is written back whole;
   * `injectedMcpServers` is one of them.
   */
  [field: string]: unknown
}

interface Component<Type extends string = string> {
  name: string
  path: string
  type: Type
}

/**
 * For kinds of which a folder has at most one, so no name is needed; null when it has none.
 */
type Part<Type extends string> = Omit<Component<Type>, 'name'> | null

export interface PluginComponents {
  /** With the commands that older plugins bring. */
  skills: Component<'skill' | 'command'>[]
  agents: Component<'agent'>[]
  hooks: Part<'hook'>
  mcp: Part<'mcp'>
  lsp: Part<'lsp'>
}

export interface Plugin {
  name: string
  version: string
  description: string
  author: unknown
  homepage: unknown
  repository: unknown
  license: unknown
  path: string
  /**
   * With the defaults filled in, so writing it back also writes those.
   */
  manifest: PluginManifest
  components: PluginComponents
  /** Until the plugin is loaded again. */
  enabled: boolean
  /**
   * The birth time of the folder, not a date from the manifest.
   */
  installedAt: Date
}

export const MANIFEST_PATH = join('.claude-plugin', 'plugin.json')

/**
 * Neither dots nor slashes pass, so a name joined to the plugins folder gives one folder directly
 * in it.
 */
const NAME = /^[A-Za-z0-9-]+$/
/**
 * `1.2.3`, `1.2.3-beta.1` and `1.2.3+5` pass; `1.2` and `v1.2.3` don't.
 */
const VERSION = /^\d+\.\d+\.\d+(-[\w.-]+)?(\+[\w.-]+)?$/

/** Everything that is wrong with a folder; nothing for a plugin. */
export async function validatePlugin(folder: string): Promise<string[]> {
  if (!(await pathExists(folder))) return ['Plugin directory does not exist']
  const errors: string[] = []
  // Null means that there is no manifest, which is allowed. A broken one gives undefined and
  // leaves an error behind, and that tells the two apart below.
  const manifest = await readJsonFile(join(folder, MANIFEST_PATH)).catch((error) => {
    errors.push(`Invalid plugin.json format: ${messageOf(error)}`)
  })
  if (manifest) {
    const { name, version } = manifest
    if (!name) errors.push('Missing required field in plugin.json: name')
    else if (typeof name !== 'string' || !NAME.test(name))
      errors.push('Invalid plugin name format (must be alphanumeric with hyphens)')
    // A missing version passes, and `readPlugin` then fills in `0.0.0`. A number such as 1 is
    // checked as text and fails.
    if (version && !VERSION.test(String(version))) {
      errors.push('Invalid version format (must follow semantic versioning)')
    }
  } else if (errors.length === 0 && !NAME.test(basename(folder))) {
    // The folder's name matters only without a manifest, because `readPlugin` then takes it as the
    // plugin's name.
    errors.push('Invalid plugin directory name format (must be alphanumeric with hyphens)')
  }
  const { skills, agents, hooks, mcp, lsp } = await scanPluginComponents(folder)
  // One component of any kind is enough; commands are already counted among the skills.
  if (skills.length + agents.length === 0 && !hooks && !mcp && !lsp) {
    errors.push('No supported components found (skills/commands/agents/hooks/mcp/lsp)')
  }
  return errors
}

/**
 * Fails when the manifest can't be parsed; without one, the defaults alone describe the plugin.
 */
export async function readPlugin(folder: string): Promise<Plugin> {
  const found = (await readJsonFile(join(folder, MANIFEST_PATH))) ?? {}
  const defaults = { name: basename(folder), version: '0.0.0', description: '', author: null }
  // The manifest comes last and wins. One with just the name `notes` and version `1.2.0`, in a
  // folder `unpacked`, gives `notes` and `1.2.0`, with an empty description and a null author.
  const manifest = { ...defaults, ...found } as PluginManifest
  const { name, version, description, author, homepage, repository, license } = manifest
  return {
    name,
    version,
    description,
    author,
    homepage,
    repository,
    license,
    path: folder,
    manifest,
    components: await scanPluginComponents(folder),
    enabled: true,
    installedAt: (await stat(folder)).birthtime,
  }
}

/**
 * Goes by the presence of files; the contents of skills, agents and hooks are not read.
 */
async function scanPluginComponents(folder: string): Promise<PluginComponents> {
  const part = async <Type extends string>(type: Type, ...way: string[]): Promise<Part<Type>> => {
    const path = join(folder, ...way)
    return (await pathExists(path)) ? { path, type } : null
  }
  // Looks only directly in the folder and minds the case of endings: `commands/tidy.md` becomes
  // `tidy`, while `commands/tidy.MD` is passed over.
  const files = async <Type extends string>(name: string, type: Type, endings: string[]) =>
    (await namesIn(join(folder, name)))
      .filter((file) => endings.includes(parse(file).ext))
      .map((file) => ({ name: parse(file).name, path: join(folder, name, file), type }))

  const skills: PluginComponents['skills'] = []
  // A folder can itself be a skill. Its path then names the `SKILL.md` file, whereas skills under
  // `skills` have the path of their folder.
  const own = await part('skill', 'SKILL.md')
  if (own) skills.push({ name: basename(folder), ...own })
  for (const name of await namesIn(join(folder, 'skills'))) {
    const path = join(folder, 'skills', name)
    if (await pathExists(join(path, 'SKILL.md'))) skills.push({ name, path, type: 'skill' })
  }
  return {
    skills: [...skills, ...(await files('commands', 'command', ['.md']))],
    agents: await files('agents', 'agent', ['.json', '.md']),
    hooks: await part('hook', 'hooks', 'hooks.json'),
    mcp: (await part('mcp', '.mcp.json')) ?? (await mcpOfManifest(folder)),
    lsp: await part('lsp', '.lsp.json'),
  }
}

/**
 * Asked only when there is no `.mcp.json`. A broken manifest counts as no servers here, since
 * `validatePlugin` reports it by itself; an empty `mcpServers` counts as none too.
 */
async function mcpOfManifest(folder: string): Promise<Part<'mcp'>> {
  const path = join(folder, MANIFEST_PATH)
  const { mcpServers } = (await readJsonFile(path).catch(() => null)) ?? {}
  return isJsonObject(mcpServers) && Object.keys(mcpServers).length > 0 ? { path, type: 'mcp' } : null
}

/** Null when there is none; fails for one that holds something else. */
export async function readJsonFile(path: string): Promise<Record<string, unknown> | null> {
  let text: string
  try {
    text = await readSmallFile(path)
  } catch (error) {
    // ENOTDIR arises when a part of the way is a file, so nothing can lie there either. Other
    // failures, such as missing rights, go to the caller.
    if (codeOf(error) === 'ENOENT' || codeOf(error) === 'ENOTDIR') return null
    throw error
  }
  // `JSON.parse` rejects a leading byte order mark, which some editors write.
  const value: unknown = JSON.parse(text.replace(/^\uFEFF/, ''))
  if (!isJsonObject(value)) throw new Error('It holds no object')
  return value
}

/**
 * A folder that is missing or can't be read gives an empty list, so the scan needs no check
 * beforehand.
 */
async function namesIn(folder: string): Promise<string[]> {
  return readdir(folder).catch(() => [])
}
