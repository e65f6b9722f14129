import { readdir } from 'node:fs/promises'
import { join, relative } from 'node:path'
import { stringOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { AppError, codeOf, messageOf } from '../../../base/errors.ts'
import { pathExists } from '../../../base/files/pathExists.ts'
import { isRealPathInside } from '../../../base/files/pathInside.ts'
import { isSkillName } from '../../../base/text/skillName.ts'
import { resolveSkillVersion } from '../frontmatter/skillFrontmatter.ts'
import type { Mapping } from '../frontmatter/yaml.ts'
import { tagsOf } from '../registry/skill.ts'
import type { ParsedSkill, SkillFolders } from '../registry/skillFolders.ts'
import { type CatalogueCache, createCatalogueCache } from './catalogueCache.ts'

export interface MarketplaceItem {
  name: string
  description: string
  version: string | null
  tags: string[]
  source: 'upstream' | 'custom' | 'root'
  /** In the copy of the catalogue. */
  path: string
  fullPath: string
}

export interface MarketplaceSkill extends MarketplaceItem {
  frontmatter: Mapping
  body: string
  content: string
  resources: string[]
}

/** The catalogue of skills that the operator names: a git repository, of which a copy is kept. */
export interface SkillMarketplace extends Pick<CatalogueCache, 'ensureCache' | 'getCacheStatus'> {
  /** A name that is there twice is listed twice; the later one counts. */
  listAvailable(options?: { forceRefresh?: boolean }): Promise<MarketplaceItem[]>
  getSkillDetail(skillName: string, options?: { forceRefresh?: boolean }): Promise<MarketplaceSkill | null>
  /**
   * Runs work on a skill's folder, which stays as it is meanwhile. An older copy of the catalogue will do when its
   * source can't be reached. Fails when the catalogue has no such skill.
   */
  withSkill<T>(skillName: string, work: (folder: string) => Promise<T>): Promise<T>
}

const FOLDERS = { upstream: 'upstream', custom: 'custom', root: '.' } as const

export function createSkillMarketplace(env: Environment, folders: SkillFolders): SkillMarketplace {
  const { log } = env
  const cache = createCatalogueCache(env)

  /** Null for what is no skill, or only leads to one outside of the catalogue. */
  async function readSkill(cacheDir: string, source: keyof typeof FOLDERS, name: string) {
    const fullPath = join(cacheDir, FOLDERS[source], name)
    const file = join(fullPath, 'SKILL.md')
    if (!(await pathExists(file)) || !(await isRealPathInside(cacheDir, file))) return null
    const parsed = folders.parseSkillMd(fullPath)
    return parsed && { item: describe(cacheDir, source, name, parsed), parsed }
  }

  async function scan(cacheDir: string, source: keyof typeof FOLDERS): Promise<MarketplaceItem[]> {
    const names = await readdir(join(cacheDir, FOLDERS[source])).catch((error) => {
      if (codeOf(error) !== 'ENOENT') {
        log.error(`[SkillMarketplace] Error scanning directory ${source}:`, messageOf(error))
      }
      return []
    })
    const skills = await Promise.all(names.map((name) => readSkill(cacheDir, source, name)))
    return skills.flatMap((skill) => skill?.item ?? [])
  }

  async function find(cacheDir: string, name: string) {
    if (!isSkillName(name)) return null
    for (const source of ['custom', 'upstream', 'root'] as const) {
      const skill = await readSkill(cacheDir, source, name)
      if (skill) return skill
    }
    return null
  }

  return {
    ensureCache: cache.ensureCache,
    getCacheStatus: cache.getCacheStatus,

    async listAvailable(options) {
      await cache.ensureCache(options)
      return cache.withCache(async (cacheDir) => {
        const items = [...(await scan(cacheDir, 'upstream')), ...(await scan(cacheDir, 'custom'))]
        return items.length > 0 ? items : scan(cacheDir, 'root')
      })
    },

    async getSkillDetail(skillName, options) {
      await cache.ensureCache(options)
      return cache.withCache(async (cacheDir) => {
        const skill = await find(cacheDir, skillName)
        if (!skill) return null
        const { item, parsed } = skill
        return { ...item, ...parsed, resources: folders.getSkillResources(item.fullPath) }
      })
    },

    async withSkill(skillName, work) {
      await cache.ensureCache().catch(async (error) => {
        if (!(await cache.getCacheStatus()).cacheExists) throw error
      })
      return cache.withCache(async (cacheDir) => {
        const skill = await find(cacheDir, skillName)
        if (skill) return work(skill.item.fullPath)
        throw new AppError('SKILL_NOT_FOUND', `技能 "${skillName}" 在市场中不存在`, { statusCode: 404 })
      })
    },
  }
}

function describe(
  cacheDir: string,
  source: MarketplaceItem['source'],
  name: string,
  { frontmatter }: ParsedSkill,
): MarketplaceItem {
  const fullPath = join(cacheDir, FOLDERS[source], name)
  return {
    name,
    description: stringOf(frontmatter.description),
    version: resolveSkillVersion(frontmatter),
    tags: tagsOf(frontmatter),
    source,
    path: relative(cacheDir, fullPath),
    fullPath,
  }
}
