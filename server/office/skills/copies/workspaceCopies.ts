/*
 * Goes through the given workspaces, or all that the catalogue lists, and renews the copy of one
 * skill in each. The copy comes first, then the link if the skill is one, then the sub-agents,
 * which are read from what is in place by then. Failures are collected per workspace, so one of
 * them doesn't stop the rest.
 */
import { join, resolve } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import type { SkillMounts } from '../workspace/mounts.ts'
import { refreshManagedSkillCopy } from './managedCopies.ts'
import { touchLink } from './replaceSkillFolder.ts'

export interface WorkspacesNeeds {
  catalogue: Pick<Catalogue, 'listProjectsMetadata'>
}

/**
 * "scanned" leaves out workspaces without the skill. A workspace can be refreshed and failed at
 * once: if only its sub-agents lag behind, the result is scanned 1, refreshed 1 and one entry in
 * failed.
 */
export interface RefreshedCopies {
  scanned: number
  refreshed: number
  skipped: number
  failed: { workspacePath: string; error: string }[]
}

/** Brings the workspaces' copies of a skill, and its sub-agents there, up to date with the pool. */
export type RefreshWorkspaceCopies = (
  skillName: string,
  sourceDir: string,
  options?: { workspacePaths?: readonly string[]; hasChanged?: boolean; isSuccessor?: boolean },
) => Promise<RefreshedCopies>

export function createRefreshWorkspaceCopies(
  env: Environment,
  needs: WorkspacesNeeds,
  { syncWorkspaceSkillAgents }: Pick<SkillMounts, 'syncWorkspaceSkillAgents'>,
): RefreshWorkspaceCopies {
  return async (skillName, sourceDir, { workspacePaths, hasChanged = false, isSuccessor = false } = {}) => {
    const result: RefreshedCopies = { scanned: 0, refreshed: 0, skipped: 0, failed: [] }
    // An empty list is taken at its word and visits nothing; only a list left out means all
    // workspaces.
    const folders =
      workspacePaths ?? (await needs.catalogue.listProjectsMetadata()).map(({ fullPath }) => fullPath)
    // Resolved first, so that "/w/a" and "/w/a/" are one workspace and are counted once.
    for (const workspacePath of new Set(folders.map((folder) => resolve(folder)))) {
      const target = join(workspacePath, '.claude', 'skills', skillName)
      const answer = await refreshManagedSkillCopy(env, target, sourceDir, { hasChanged, isSuccessor })
      if (answer.outcome === 'missing') continue
      result.scanned++
      if (answer.outcome === 'failed') result.failed.push({ workspacePath, error: answer.error })
      else result[answer.outcome === 'refreshed' ? 'refreshed' : 'skipped']++
      // For a copy that is a real folder this does nothing.
      if (hasChanged) {
        await touchLink(target).catch((error) => {
          result.failed.push({ workspacePath, error: messageOf(error) })
        })
      }
      // Also where the skill is a link.
      if (answer.outcome !== 'current' && !syncWorkspaceSkillAgents(workspacePath, 'refresh')) {
        result.failed.push({ workspacePath, error: 'its sub-agents are not up to date' })
      }
    }
    return result
  }
}
