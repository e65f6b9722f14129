import { type Dirent, existsSync, lstatSync, readdirSync } from 'node:fs'
import { join, relative } from 'node:path'
import { isJsonObject } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { readSmallFileSync } from '../../../base/files/readSmallFile.ts'
import { CLOUD_MANIFEST_FILE } from '../../../base/files/systemPaths.ts'
import type { SplitSkillFrontmatter } from '../frontmatter/skillFrontmatter.ts'
import { type Mapping, parseYamlMapping, scalarText } from '../frontmatter/yaml.ts'
import { leadsToSecrets } from './leadsToSecrets.ts'

const RESOURCE_FOLDERS = ['references', 'scripts', 'assets', 'templates']
const MAX_KNOWN_HEADS = 1000

export interface ParsedSkill {
  frontmatter: Mapping
  /** The instructions alone. */
  body: string
  /** The whole file, exactly as it is. */
  content: string
}

export interface CloudBadge {
  managedBy: 'cloud'
  /** The organisation forbids to remove the skill here. */
  cloudLocked: boolean
  cloudVersion: string | null
}

/** What lies in a folder of skills and in the folder of one. Nothing here fails: what can't be read is logged. */
export interface SkillFolders {
  /** The names of the skills in a folder. Links to skills count. */
  scanDirectory(folder: string): string[]
  /** Null when the folder holds no skill, or none that can be read. */
  parseSkillMd(folder: string): ParsedSkill | null
  extractFrontmatter(content: string): Omit<ParsedSkill, 'content'>
  readCloudBadge(folder: string): CloudBadge | null
  /** `SKILL.md` and every file of the resource folders, by their paths in the skill's folder. */
  getSkillResources(folder: string): string[]
  hasResources(folder: string): boolean
}

export function createSkillFolders(
  env: Pick<Environment, 'log' | 'paths' | 'variables'>,
  splitSkillFrontmatter: SplitSkillFrontmatter,
): SkillFolders {
  const complain = (what: string, error: unknown) =>
    env.log.error(`[SkillRegistry] Error ${what}: ${messageOf(error)}`)

  /** By their source, as JSON: skills are read far more often than they change, and YAML takes long to parse. */
  const knownHeads = new Map<string, string>()

  function parseHead(yamlSource: string): Mapping {
    const head = knownHeads.get(yamlSource) ?? JSON.stringify(parseYamlMapping(yamlSource) ?? {})
    if (knownHeads.size >= MAX_KNOWN_HEADS) knownHeads.clear()
    knownHeads.set(yamlSource, head)
    return JSON.parse(head)
  }

  function extractFrontmatter(content: string): Omit<ParsedSkill, 'content'> {
    const split = splitSkillFrontmatter(content, { tag: 'SkillRegistry' })
    if (!split) return { frontmatter: {}, body: content }
    try {
      return { frontmatter: parseHead(split.yamlSource), body: split.body.trim() }
    } catch (error) {
      complain('parsing YAML frontmatter', error)
      return { frontmatter: {}, body: content }
    }
  }

  /** The paths of all files below a folder. What isn't a folder, a link for instance, counts as a file. */
  function* filesBelow(folder: string): Generator<string> {
    let entries: Dirent[] = []
    try {
      entries = readdirSync(folder, { withFileTypes: true })
    } catch (error) {
      complain(`walking directory ${folder}`, error)
    }
    for (const entry of entries) {
      const path = join(folder, entry.name)
      if (entry.isDirectory()) yield* filesBelow(path)
      else yield path
    }
  }

  function* resourcesOf(folder: string): Generator<string> {
    for (const name of RESOURCE_FOLDERS) {
      const path = join(folder, name)
      if (existsSync(path)) yield* filesBelow(path)
    }
  }

  return {
    extractFrontmatter,

    scanDirectory(folder) {
      if (!existsSync(folder)) return []
      try {
        return readdirSync(folder).filter((name) => existsSync(join(folder, name, 'SKILL.md')))
      } catch (error) {
        complain(`scanning directory ${folder}`, error)
        return []
      }
    },

    parseSkillMd(folder) {
      const path = join(folder, 'SKILL.md')
      if (!existsSync(path)) return null
      try {
        const isLinked = [folder, path].some((place) => lstatSync(place).isSymbolicLink())
        if (isLinked && leadsToSecrets(env, folder, path)) {
          throw new Error('It is a link to what belongs to the system')
        }
        const content = readSmallFileSync(path)
        return { ...extractFrontmatter(content), content }
      } catch (error) {
        complain(`parsing SKILL.md at ${folder}`, error)
        return null
      }
    },

    readCloudBadge(folder) {
      try {
        const manifest: unknown = JSON.parse(readSmallFileSync(join(folder, CLOUD_MANIFEST_FILE)))
        if (!isJsonObject(manifest)) return null
        const { locked, version } = manifest
        return { managedBy: 'cloud', cloudLocked: locked === true, cloudVersion: scalarText(version) || null }
      } catch {
        return null
      }
    },

    getSkillResources(folder) {
      const files = [...resourcesOf(folder)]
      if (existsSync(join(folder, 'SKILL.md'))) files.unshift(join(folder, 'SKILL.md'))
      return files.map((file) => relative(folder, file))
    },

    hasResources: (folder) => resourcesOf(folder).next().done !== true,
  }
}
