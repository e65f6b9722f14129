/*
 * Carries skills from the marketplace into the pool or a workspace and tells how the catalogue
 * compares with what is installed. An install runs in two halves: takeIn copies the folder that
 * the marketplace provides, and announce then spreads the skill, told by the first half whether it
 * succeeds another one. The state queries join catalogue and registry by skill name.
 */
import { messageOf } from '../../../base/errors.ts'
import { compareSkillVersions } from '../frontmatter/skillFrontmatter.ts'
import type { MarketplaceItem, SkillMarketplace } from '../marketplace/skillMarketplace.ts'
import type { InstalledSkill } from '../registry/skill.ts'
import type { SkillRegistry } from '../registry/skillRegistry.ts'
import {
  assertSkillName,
  type PlacedSkill,
  type PlaceOptions,
  type SkillPlace,
  type SkillPool,
} from './skillPool.ts'

/** Whether and where somebody has a skill of the catalogue. */
export interface InstallState {
  installed: boolean
  installedVersion: string | null
  installedScope: string | null
  managedBy: string | null
  cloudLocked: boolean
  /**
   * False as well when the skill isn't installed.
   */
  hasUpdate: boolean
}

/** Brings skills of the catalogue into the pool or into a workspace. */
export interface SkillInstaller {
  install(skillName: string, options?: PlaceOptions): Promise<PlacedSkill>
  /** One after another; one that fails doesn't stop the others. */
  installBatch(
    skillNames: readonly string[],
    options?: PlaceOptions,
  ): Promise<{ success: boolean; results: { name: string; success: boolean; error?: string }[] }>
  getMarketplaceWithInstallStatus(
    options?: SkillPlace & { forceRefresh?: boolean },
  ): Promise<(MarketplaceItem & InstallState)[]>
  installStateOf(item: Pick<MarketplaceItem, 'name' | 'version'>, place: SkillPlace): Promise<InstallState>
}

export function createSkillInstaller(
  pool: SkillPool,
  marketplace: SkillMarketplace,
  { listInstalledSkills }: Pick<SkillRegistry, 'listInstalledSkills'>,
): SkillInstaller {
  const install: SkillInstaller['install'] = async (skillName, options = {}) => {
    assertSkillName(skillName)
    // takeIn does its copying inside the callback, where the folder is at hand; announce no longer
    // needs it, since it reads the skill from its new place.
    const isSuccessor = await marketplace.withSkill(skillName, (folder) =>
      pool.takeIn(skillName, folder, options),
    )
    return pool.announce(skillName, options, isSuccessor)
  }

  async function installedIn({
    projectPath = null,
    userId,
  }: SkillPlace): Promise<Map<string, InstalledSkill>> {
    const skills = await listInstalledSkills(projectPath, userId ? { userId } : {})
    // Should two skills share a name, the later one in the list wins.
    return new Map(skills.map((skill) => [skill.name, skill]))
  }

  return {
    install,

    // Every name gets the same options, and an empty list counts as success.
    async installBatch(skillNames, options) {
      const results: { name: string; success: boolean; error?: string }[] = []
      for (const name of skillNames) {
        try {
          await install(name, options)
          results.push({ name, success: true })
        } catch (error) {
          results.push({ name, success: false, error: messageOf(error) })
        }
      }
      return { success: results.every(({ success }) => success), results }
    },

    async getMarketplaceWithInstallStatus({ forceRefresh = false, ...place } = {}) {
      const items = await marketplace.listAvailable({ forceRefresh })
      // Read once for the whole catalogue, whereas installStateOf reads the list anew on each
      // call.
      const installed = await installedIn(place)
      // The state is spread last, so its fields win over those of the same name in the item.
      return items.map((item) => ({ ...item, ...stateOf(item, installed.get(item.name)) }))
    },

    installStateOf: async (item, place) => stateOf(item, (await installedIn(place)).get(item.name)),
  }
}

/**
 * Without a skill everything falls back to false or null. An installed 1.0.0 against 1.1.0 in the
 * catalogue compares as -1 and sets hasUpdate; an equal or newer one doesn't.
 */
function stateOf({ version }: Pick<MarketplaceItem, 'version'>, skill?: InstalledSkill): InstallState {
  return {
    installed: skill !== undefined,
    installedVersion: skill?.version ?? null,
    installedScope: skill?.scope ?? null,
    managedBy: skill?.managedBy ?? null,
    cloudLocked: skill?.cloudLocked ?? false,
    hasUpdate: skill !== undefined && compareSkillVersions(skill.version, version) === -1,
  }
}
