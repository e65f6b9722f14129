/*
 * Gathers a user's skills into one flat list: the shared ones first, then those of each workspace
 * folder that the catalogue knows. Nothing is kept between calls, and copies of one name are not
 * merged across places, so a name can appear once as global and again for a workspace.
 */
import { resolve } from 'node:path'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import type { InstalledSkill } from './skill.ts'
import type { SkillRegistry } from './skillRegistry.ts'

export interface InventoryNeeds {
  catalogue: Pick<Catalogue, 'listProjectsMetadata'>
}

/** An installed skill; a workspace's own copy says whose it is. */
export interface InventoryItem extends InstalledSkill {
  projectPath?: string
  workspaceName?: string
  workspaceDisplayName?: string
}

/** Every skill of a user: those for all workspaces, and each workspace's own. */
export type ListInstalledSkillInventory = (options?: {
  userId?: string
  scope?: 'all' | 'global' | 'project'
  includeContent?: boolean
}) => Promise<InventoryItem[]>

export function createInstalledInventory(
  needs: InventoryNeeds,
  { listInstalledSkills }: Pick<SkillRegistry, 'listInstalledSkills'>,
): ListInstalledSkillInventory {
  return async ({ userId = 'default', scope = 'all', includeContent = false } = {}) => {
    const options = { includeContent, userId }
    const items: InventoryItem[] =
      scope === 'project' ? [] : await listInstalledSkills(null, { ...options, scope: 'global' })
    if (scope === 'global') return items

    // Resolved paths, so two entries that spell one folder differently, as `/a/x/../sales` and
    // `/a/sales`, give its skills once, under the names of the first entry.
    const seen = new Set<string>()
    for (const { name, displayName, fullPath, path } of await needs.catalogue.listProjectsMetadata(userId)) {
      // An entry with neither path has no folder to look in and is skipped.
      const folder = fullPath || path
      if (!folder || seen.has(resolve(folder))) continue
      const projectPath = resolve(folder)
      seen.add(projectPath)
      const workspace = { projectPath, workspaceName: name, workspaceDisplayName: displayName || name }
      const skills = await listInstalledSkills(projectPath, { ...options, scope: 'project' })
      items.push(...skills.map((skill) => ({ ...skill, ...workspace })))
    }
    return items
  }
}
