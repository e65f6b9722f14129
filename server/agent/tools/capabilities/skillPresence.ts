/*
 * Answers which skills are at hand in a workspace and how they got there, with counts for a
 * summary. The options are first brought into a capability scope, then findSkills collects the
 * skills, and describe() reduces each to what presence needs. The organisation's toolbox, which
 * findSkills also returns, is not passed on.
 */
import type { Environment } from '../../../base/environment.ts'
import { findSkills, type SkillCapability, type SkillHolders, type SkillNeeds } from './skills.ts'
import { capabilityScopeOf } from './workspaceCapabilitySnapshot.ts'

type SkillAxis = 'workspace' | 'employee' | 'invocation'

interface PresentSkill
  extends Pick<
    SkillCapability,
    'name' | 'displayName' | 'scope' | 'source' | 'grantedTo' | 'missing' | 'shadowedBy'
  > {
  /** Through what the skill is at hand. */
  axis: SkillAxis
  hasArtifactContract: boolean
}

/** Which skills are at hand in a workspace, and through what. */
export interface SkillPresence {
  workspacePath: string | null
  skills: PresentSkill[]
  summary: {
    total: number
    /**
     * The count for invocation is there only if it is above zero, so a reader has to allow for its
     * absence.
     */
    byAxis: { workspace: number; employee: number; invocation?: number }
    missing: string[]
    shadowed: {
      name: string
      shadowedBy: string
      effectiveAxis: SkillAxis
      grantedTo: SkillCapability['grantedTo']
    }[]
  }
}

export interface SkillPresenceOptions extends SkillHolders {
  workspacePath?: string | null
}

export function resolveWorkspaceSkillPresence(
  env: Environment,
  needs: SkillNeeds,
  options: SkillPresenceOptions,
): SkillPresence {
  const { workspacePath } = capabilityScopeOf(options)
  const skills = findSkills(env, needs, { workspacePath }, options).capabilities.map(describe)
  // Every skill has exactly one axis, so the counts add up to the total: 2 for workspace, 2 for
  // employee and 1 for invocation make 5.
  const countOf = (axis: SkillAxis) => skills.filter((skill) => skill.axis === axis).length
  const invoked = countOf('invocation')
  return {
    workspacePath,
    skills,
    summary: {
      total: skills.length,
      byAxis: {
        workspace: countOf('workspace'),
        employee: countOf('employee'),
        ...(invoked > 0 && { invocation: invoked }),
      },
      missing: skills.filter((skill) => skill.missing).map((skill) => skill.name),
      shadowed: skills.flatMap(({ name, shadowedBy, axis, grantedTo }) =>
        shadowedBy ? [{ name, shadowedBy, effectiveAxis: axis, grantedTo }] : [],
      ),
    },
  }
}

function describe(skill: SkillCapability): PresentSkill {
  // A global skill is counted under workspace, because it is there through a workspace mount and
  // only its files come from the pool. The scope is kept beside the axis, so the two cases can
  // still be told apart.
  return {
    name: skill.name,
    displayName: skill.displayName,
    scope: skill.scope,
    axis: skill.scope === 'global' ? 'workspace' : skill.scope,
    source: skill.source,
    grantedTo: skill.grantedTo,
    missing: skill.missing,
    ...(skill.shadowedBy && { shadowedBy: skill.shadowedBy }),
    hasArtifactContract: skill.artifactContract !== undefined,
  }
}
