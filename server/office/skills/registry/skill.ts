import { type Mapping, scalarText } from '../frontmatter/yaml.ts'
import type { CloudBadge } from './skillFolders.ts'

/** Where a copy of a skill lies. */
export interface SkillPlace {
  scope: 'project' | 'global'
  type: 'claude' | 'pool' | 'legacy-pool' | 'legacy-project'
}

export interface SkillDirectory extends SkillPlace {
  path: string
  /** Of two skills of one name, the one with the lower number counts. */
  priority: number
}

/** What every copy tells about itself. */
export interface DescribedSkill extends SkillPlace, Partial<CloudBadge> {
  /** The name of its folder. */
  name: string
  description: string
  version: string | null
  tags: string[]
  baseDir: string
  frontmatter: Mapping
  /** The enterprise connectors that it names; absent when it names none. */
  requiresConnectors?: string[]
}

/** An entry of a list. */
export interface InstalledSkill extends DescribedSkill {
  resolvedFrom: SkillPlace['scope']
  /** Whether it has any file beside its instructions. */
  hasResources: boolean
  content?: string
  /** Where the copy lies that this one hides. */
  overrides?: SkillPlace['scope']
}

/** One copy, with everything that is in it. */
export interface SkillDetails extends DescribedSkill {
  content: string
  body: string
  resources: string[]
  allLocations: (SkillPlace & { baseDir: string })[]
}

export interface Skill extends SkillDetails {
  title: string
  estimatedTokens: number
}

export interface SkillStats {
  total: number
  global: number
  project: number
  byType: { claude: number; pool: number; legacyPool: number }
}

/** About how many tokens a text takes; Chinese characters take more than others. */
export function estimateTokens(text: string | null | undefined): number {
  if (!text) return 0
  const chinese = text.match(/[\u4E00-\u9FA5]/g)?.length ?? 0
  return Math.ceil(chinese / 1.5 + (text.length - chinese) / 4)
}

/** An author who has only one may write it without a list. */
export function tagsOf({ tags }: Mapping): string[] {
  const given: unknown[] = Array.isArray(tags) ? tags : [tags]
  return given.flatMap((tag) => scalarText(tag) || [])
}
