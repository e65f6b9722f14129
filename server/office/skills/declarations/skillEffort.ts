import {
  compareEffort,
  EFFORT_LEVELS,
  type EffortLevel,
  normalizeEffort,
} from '../../../agent/runs/options/native/effort.ts'
import { recordOf } from '../../../base/data/jsonValues.ts'
import type { Mapping } from '../frontmatter/yaml.ts'

export interface SkillEffort {
  /** How deeply whoever carries the skill works. */
  effort: EffortLevel | null
  /** How deeply the agent program thinks once it has called the skill; it reads that itself. */
  invocationEffort: EffortLevel | null
  errors: string[]
}

interface SkillWithEffort {
  name?: string | null
  effort?: unknown
}

interface DeclaredEffort {
  effort: EffortLevel
  skillName: string | null
}

/** Where the depth of a run comes from; all null leaves it to the run's channel. */
export interface RunEffort {
  effort: EffortLevel | null
  source: 'request' | 'skill' | null
  skillName: string | null
}

/** What is wrong with a declared level; null when nothing is, or when none was declared. */
export function complainAboutEffort(value: unknown): string | null {
  if (value === undefined || value === null || normalizeEffort(value)) return null
  return `只接受 ${EFFORT_LEVELS.join(' / ')}，收到 ${JSON.stringify(value)}`
}

/** One wrong declaration discards both. */
export function validateSkillEffort(frontmatter: Mapping): SkillEffort {
  const declared = {
    'metadata.effort': recordOf(frontmatter.metadata).effort,
    effort: frontmatter.effort,
  }
  const errors = Object.entries(declared).flatMap(([label, value]) => {
    const complaint = complainAboutEffort(value)
    return complaint ? `${label}: ${complaint}` : []
  })
  const levelOf = (value: unknown) => (errors.length > 0 ? null : normalizeEffort(value))
  return {
    effort: levelOf(declared['metadata.effort']),
    invocationEffort: levelOf(declared.effort),
    errors,
  }
}

/** The first of the deepest. */
export function pickHighestSkillEffort(skills: readonly SkillWithEffort[]): DeclaredEffort | null {
  let highest: DeclaredEffort | null = null
  for (const { name, effort: declared } of skills) {
    const effort = normalizeEffort(declared)
    if (effort && compareEffort(effort, highest?.effort) > 0) highest = { effort, skillName: name ?? null }
  }
  return highest
}

/**
 * The depth is fixed when the agent starts, before anybody knows which skills it will use: the deepest one that is
 * present decides, unless the request says otherwise.
 */
export function resolveRunEffort(run: { requested: unknown; skills: readonly SkillWithEffort[] }): RunEffort {
  const effort = normalizeEffort(run.requested)
  if (effort) return { effort, source: 'request', skillName: null }
  const highest = pickHighestSkillEffort(run.skills)
  return highest ? { ...highest, source: 'skill' } : { effort: null, source: null, skillName: null }
}
