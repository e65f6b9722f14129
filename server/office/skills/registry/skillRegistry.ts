/*
 * Finds the copies of skills in up to five folders, decides which copy of a name counts, and
 * describes it. One ordered list of folders rules everything: listing walks it backwards so that
 * nearer copies replace farther ones, while looking up a single name walks it forwards and takes
 * the first match. Both must therefore keep to the same order, or a list would show another copy
 * than the details do. Details, statistics and the reading of files build on these two walks.
 */
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { stringOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { codeOf, messageOf } from '../../../base/errors.ts'
import { isPathInside, isPlainName } from '../../../base/files/pathInside.ts'
import { readSmallFile } from '../../../base/files/readSmallFile.ts'
import { readSkillConnectorRequirements } from '../declarations/connectorRequirements.ts'
import { resolveSkillVersion } from '../frontmatter/skillFrontmatter.ts'
import { leadsToSecrets } from './leadsToSecrets.ts'
import {
  type DescribedSkill,
  estimateTokens,
  type InstalledSkill,
  type Skill,
  type SkillDetails,
  type SkillDirectory,
  type SkillPlace,
  type SkillStats,
  tagsOf,
} from './skill.ts'
import type { ParsedSkill, SkillFolders } from './skillFolders.ts'

/** Of a file that a skill brings along. */
const MOST_BYTES_SHOWN = 16 * 1024 * 1024

export interface ListOptions {
  /**
   * The filter works before copies compete, so with "global" a skill appears even if the workspace
   * has a nearer copy of that name.
   */
  scope?: 'all' | 'global' | 'project'
  includeContent?: boolean
  userId?: string
}

export interface FindOptions {
  /** "resolved" is the copy that counts, wherever it lies. */
  scope?: 'resolved' | 'project' | 'global'
  userId?: string
}

/**
 * An empty string counts like null: there is no workspace, and only the global folders are
 * searched.
 */
type WorkspacePath = string | null | undefined

/**
 * Which skills a user can use in a workspace, and what they say. It only reads, and keeps nothing: every call shows
 * the folders as they are. A skill that can't be read is logged and left out.
 */
export interface SkillRegistry {
  /** The folders in which skills lie, the one that goes before the others first. */
  getSkillDirectories(workspacePath?: WorkspacePath, userId?: string): SkillDirectory[]
  /** Every skill once, in the copy that counts. */
  listInstalledSkills(workspacePath?: WorkspacePath, options?: ListOptions): Promise<InstalledSkill[]>
  getSkillDetails(
    name: string,
    workspacePath?: WorkspacePath,
    options?: FindOptions,
  ): Promise<SkillDetails | null>
  getSkill(name: string, workspacePath?: WorkspacePath, options?: FindOptions): Promise<Skill | null>
  getStats(workspacePath?: WorkspacePath, options?: ListOptions): Promise<SkillStats>
  /** Null for a file that isn't there, or isn't the skill's. */
  readSkillFile(
    name: string,
    filePath: string,
    workspacePath?: WorkspacePath,
    options?: FindOptions,
  ): Promise<string | null>
}

/**
 * A copy whose `SKILL.md` has been read already, so that describing it needs no second reading of
 * that file.
 */
interface Copy {
  name: string
  directory: SkillDirectory
  parsed: ParsedSkill
}

export function createSkillRegistry(env: Environment, folders: SkillFolders): SkillRegistry {
  const { paths, log } = env

  function getSkillDirectories(workspacePath: WorkspacePath, userId = 'default'): SkillDirectory[] {
    const own = (...path: string[]) => (workspacePath ? join(workspacePath, ...path) : null)
    // The order of this array is the order of precedence; moving a line changes which copy wins.
    const places: (SkillPlace & { path: string | null })[] = [
      { path: own('.claude', 'skills'), scope: 'project', type: 'claude' },
      { path: paths.getUserClaudeSkillsDir(userId), scope: 'global', type: 'claude' },
      { path: paths.getSystemSkillsDir(), scope: 'global', type: 'pool' },
      { path: paths.getAgentSkillsDir(), scope: 'global', type: 'legacy-pool' },
      { path: own('.agent', 'skills'), scope: 'project', type: 'legacy-project' },
    ]
    // Numbers are given before the absent folders drop out, so they stay fixed for a type: without
    // a workspace the user's folder still has 2, and no folder has 1.
    return places.flatMap(({ path, ...place }, index) =>
      path === null ? [] : { path, ...place, priority: index + 1 },
    )
  }

  function describe({ name, directory, parsed: { frontmatter } }: Copy): DescribedSkill {
    const { scope, type } = directory
    const baseDir = join(directory.path, name)
    // The badge is read only for global copies; a manifest in a workspace's own copy changes
    // neither its version nor its fields. A null badge adds nothing when it is spread below.
    const badge = scope === 'global' ? folders.readCloudBadge(baseDir) : null
    const requiresConnectors = readSkillConnectorRequirements(frontmatter)
    return {
      name,
      description: stringOf(frontmatter.description),
      version: resolveSkillVersion(frontmatter, { version: badge?.cloudVersion }),
      tags: tagsOf(frontmatter),
      scope,
      type,
      baseDir,
      frontmatter,
      ...(requiresConnectors.length > 0 && { requiresConnectors }),
      ...badge,
    }
  }

  async function listInstalledSkills(
    workspacePath: WorkspacePath,
    { scope = 'all', includeContent = false, userId }: ListOptions = {},
  ): Promise<InstalledSkill[]> {
    const found = new Map<string, Copy & { overrides?: SkillPlace['scope'] }>()
    // Farthest first, so that each nearer copy overwrites the entry of its name. The array is
    // built anew for each call, so reversing it in place disturbs nobody.
    for (const directory of getSkillDirectories(workspacePath, userId).reverse()) {
      if (scope !== 'all' && scope !== directory.scope) continue
      // The folders are read in one go each; whoever else waits has a turn in between.
      await setImmediate()
      for (const name of folders.scanDirectory(directory.path)) {
        const parsed = folders.parseSkillMd(join(directory.path, name))
        // A nearer copy that can't be read hides nothing: the farther one stays in the map and is
        // listed.
        if (!parsed) continue
        const hidden = found.get(name)
        // Only the copy directly beneath is told. With copies in folders 5, 3 and 1, the last step
        // finds that of 3, so `overrides` is "global" and the one in 5 goes unmentioned. An
        // overwritten name keeps its old position in the map, so the result is not sorted by name
        // or priority.
        found.set(name, { name, directory, parsed, ...(hidden && { overrides: hidden.directory.scope }) })
      }
    }
    // Badges and resource folders are looked up only now, for the winners, which spares the disk
    // the hidden copies.
    return [...found.values()].map(({ overrides, ...copy }) => {
      const skill = describe(copy)
      return {
        ...skill,
        resolvedFrom: skill.scope,
        hasResources: folders.hasResources(skill.baseDir),
        ...(includeContent && { content: copy.parsed.content }),
        ...(overrides && { overrides }),
      }
    })
  }

  /** The copy that is asked for, and where all copies lie that were met on the way to it. */
  function findCopy(name: string, workspacePath: WorkspacePath, options: FindOptions = {}) {
    const { scope = 'resolved', userId } = options
    // The name becomes part of a path, so names such as `..` or an empty one are refused before
    // any folder is touched.
    if (!isPlainName(name)) return null
    const allLocations: SkillDetails['allLocations'] = []
    let first: Copy | null = null
    for (const directory of getSkillDirectories(workspacePath, userId)) {
      const baseDir = join(directory.path, name)
      const parsed = folders.parseSkillMd(baseDir)
      if (!parsed) continue
      const copy = { name, directory, parsed }
      allLocations.push({ scope: directory.scope, type: directory.type, baseDir })
      // No folder has the scope "resolved", so that search runs through all folders and collects
      // every location, while one for a scope stops here with the locations met so far.
      if (scope === directory.scope) return { copy, allLocations }
      first ??= copy
    }
    // For "project" or "global", arriving here means that no copy of that scope exists; `first`
    // then belongs to the other scope and must not be returned.
    return first && scope === 'resolved' ? { copy: first, allLocations } : null
  }

  async function getSkillDetails(
    name: string,
    workspacePath: WorkspacePath,
    options?: FindOptions,
  ): Promise<SkillDetails | null> {
    const found = findCopy(name, workspacePath, options)
    if (!found) return null
    const { copy, allLocations } = found
    const { content, body } = copy.parsed
    const skill = describe(copy)
    const resources = folders.getSkillResources(skill.baseDir)
    return { ...skill, content, body, resources, allLocations }
  }

  return {
    getSkillDirectories,
    listInstalledSkills,
    getSkillDetails,

    async getSkill(name, workspacePath, options) {
      const skill = await getSkillDetails(name, workspacePath, options)
      if (!skill) return null
      const { title, name: givenName } = skill.frontmatter
      // An empty title falls through to the frontmatter's name and then to the folder's name. The
      // tokens are estimated for the whole file, frontmatter included.
      return {
        ...skill,
        title: stringOf(title) || stringOf(givenName) || name,
        estimatedTokens: estimateTokens(skill.content),
      }
    },

    async getStats(workspacePath, options) {
      const skills = await listInstalledSkills(workspacePath, options)
      // A field left out of `place` is compared with itself and so matches every skill.
      const countOf = (place: Partial<SkillPlace>) =>
        skills.filter(({ scope, type }) => scope === (place.scope ?? scope) && type === (place.type ?? type))
          .length
      return {
        total: skills.length,
        global: countOf({ scope: 'global' }),
        project: countOf({ scope: 'project' }),
        byType: {
          claude: countOf({ type: 'claude' }),
          pool: countOf({ type: 'pool' }),
          legacyPool: countOf({ type: 'legacy-pool' }),
        },
      }
    },

    async readSkillFile(name, filePath, workspacePath, options) {
      const copy = findCopy(name, workspacePath, options)?.copy
      if (!copy) return null
      const folder = join(copy.directory.path, name)
      const path = join(folder, filePath)
      try {
        // The first check compares the paths as written, the second follows links on the disk. The
        // second throws when the file doesn't exist, so it has to stand inside the `try`, where
        // that becomes a plain null.
        if (!isPathInside(folder, path) || leadsToSecrets(env, folder, path)) {
          log.warn('[SkillRegistry] Path traversal attempt detected')
          return null
        }
        // Without `await` a failed reading would reject after the `try` has been left, and the
        // caller would get the error instead of null.
        return await readSmallFile(path, { mostBytes: MOST_BYTES_SHOWN })
      } catch (error) {
        // A missing file, or a path that goes on below a plain file, is an ordinary answer and
        // isn't logged.
        const isMissing = ['ENOENT', 'ENOTDIR'].includes(codeOf(error) ?? '')
        if (!isMissing) log.error(`[SkillRegistry] Error reading file ${path}: ${messageOf(error)}`)
        return null
      }
    },
  }
}
