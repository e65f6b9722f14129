/*
 * Decides which skills count in a workspace and turns them into the text a conversation begins
 * with, or into a share of a token budget. Every path loads the workspace's configuration first
 * and derives the names from it; the skills themselves are looked up in the registry only when
 * their text or size is needed. No state is kept here between calls. Failing memories cost only
 * the memories, whereas a configuration that can't be loaded rejects the call.
 */
import { basename } from 'node:path'
import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { Skill } from '../registry/skill.ts'
import type { SkillRegistry } from '../registry/skillRegistry.ts'
import { detectRecommendedSkills } from './recommendations.ts'
import { namesOf, type SkillConfig, type SkillConfigs } from './skillConfig.ts'

/** For whom and for which conversation a context is made. */
export interface ContextOptions {
  userId?: string
  workspaceId?: string | null
  projectName?: string | null
  conversationId?: string | null
  /** What is asked, so that fitting memories come up. */
  query?: string
}

export interface SessionContextNeeds {
  memory: {
    /** What is remembered for a conversation; empty when nothing is. */
    buildSessionMemoryBlock(request: ContextOptions & { workspacePath: string }): Promise<{ text: string }>
  }
}

/** Which skills count in a workspace, and how a conversation is told of them. */
export interface SkillContext {
  detectRecommendedSkills(workspacePath: string): Promise<string[]>
  /** The mounted ones, then those that are recommended, as many as the workspace allows. */
  getEffectiveSkills(workspacePath: string): Promise<string[]>
  /** What a conversation begins with: memories, then the skills, by name or whole. Empty when there is nothing. */
  generateSessionContext(workspacePath: string, options?: ContextOptions): Promise<string>
  /** `percentage` is null for a workspace that allows no skill. */
  calculateTokenBudget(
    workspacePath: string,
    userId?: string,
  ): Promise<{ used: number; budget: number; percentage: number | null }>
}

const DEFAULT_MAX_SKILLS = 5
const TOKENS_PER_SKILL = 2000
const SEPARATOR = '\n\n---\n\n'

export function createSkillContext(
  log: Log,
  needs: SessionContextNeeds,
  { getWorkspaceConfig }: Pick<SkillConfigs, 'getWorkspaceConfig'>,
  { getSkill }: Pick<SkillRegistry, 'getSkill'>,
): SkillContext {
  async function effectiveIn(workspacePath: string, config: SkillConfig): Promise<string[]> {
    const { mounted, excluded, auto_mount } = config.skills
    // Only a literal `true` starts the detection: the text "true" in a file edited by hand brings
    // no recommendations.
    const recommended =
      auto_mount.enabled === true ? await detectRecommendedSkills(workspacePath, config) : []
    // A set keeps the place of a name's first occurrence, so mounted names stay in front and a
    // recommendation that is already mounted adds nothing. Exclusion comes last and therefore
    // beats even an explicit mount.
    const names = new Set([...namesOf(mounted), ...recommended]).difference(new Set(namesOf(excluded)))
    // Cutting after the exclusion means that an excluded name takes up no place: with a, b and c
    // mounted, a excluded and a limit of 2, b and c remain.
    return [...names].slice(0, maxSkillsOf(config))
  }

  /** Without the workspace: what lies only there, the agent finds by itself. */
  async function findSkills(names: readonly string[], userId = 'default'): Promise<Skill[]> {
    const skills = await Promise.all(names.map((name) => getSkill(name, null, { userId })))
    // Names unknown to the registry drop out, and no further name moves up into their place.
    return skills.filter((skill) => skill !== null)
  }

  async function remember(workspacePath: string, options: ContextOptions): Promise<string> {
    // `||` lets an empty name fall back to the folder's name as well, not only a missing one.
    const projectName = options.projectName || basename(workspacePath)
    try {
      // `projectName` has to follow the spread, or a null in the options would overwrite the
      // fallback.
      return (await needs.memory.buildSessionMemoryBlock({ ...options, projectName, workspacePath })).text
    } catch (error) {
      log.warn('[WorkspaceSkillManager] OpenViking memory context degraded:', messageOf(error))
      return ''
    }
  }

  return {
    detectRecommendedSkills: async (workspacePath) =>
      detectRecommendedSkills(workspacePath, await getWorkspaceConfig(workspacePath)),
    getEffectiveSkills: async (workspacePath) =>
      effectiveIn(workspacePath, await getWorkspaceConfig(workspacePath)),

    async generateSessionContext(workspacePath, options = {}) {
      const config = await getWorkspaceConfig(workspacePath)
      const effective = await effectiveIn(workspacePath, config)
      const memories = await remember(workspacePath, options)
      const { mode } = config.injection
      // Silence concerns the skills alone; memories are still told. With no names the lookup is
      // skipped, and the empty list makes no section, so no index appears with a heading and
      // nothing under it.
      const isSilent = mode === 'none' || effective.length === 0
      const skills = isSilent ? [] : await findSkills(effective, options.userId)
      const sections =
        mode === 'full' || isSilent
          ? skills.map(({ name, content }) => `## ${name}\n\n${content}`)
          : [renderIndex(skills, budgetOf(config))]
      // Empty parts go before the joining, so no separator stands at an end or alone.
      return [memories, ...sections].filter((section) => section !== '').join(SEPARATOR)
    },

    async calculateTokenBudget(workspacePath, userId) {
      const config = await getWorkspaceConfig(workspacePath)
      // Counts the whole skills even if the mode only tells their names. Nothing caps the sum, so
      // the percentage can exceed 100.
      const used = tokensOf(await findSkills(await effectiveIn(workspacePath, config), userId))
      const budget = budgetOf(config)
      // A limit of 0 makes the budget 0, and dividing by it would give NaN or Infinity. Otherwise
      // 7500 used of 10000 gives 75.
      return { used, budget, percentage: budget === 0 ? null : Math.round((used / budget) * 100) }
    },
  }
}

function maxSkillsOf({ injection }: SkillConfig): number {
  const { max_skills: most } = injection
  // Fractions are cut and negatives become 0: 2.9 allows 2 skills, -3 none. A number written as
  // text counts as not given and yields 5.
  return typeof most === 'number' ? Math.max(Math.trunc(most), 0) : DEFAULT_MAX_SKILLS
}

const budgetOf = (config: SkillConfig) => maxSkillsOf(config) * TOKENS_PER_SKILL
const tokensOf = (skills: readonly Skill[]) =>
  skills.reduce((sum, { estimatedTokens }) => sum + estimatedTokens, 0)

function renderIndex(skills: readonly Skill[], budget: number): string {
  return [
    '## 当前工作空间已挂载技能',
    '',
    ...skills.map(
      ({ name, description, estimatedTokens }) =>
        `- **${name}** (~${formatTokens(estimatedTokens)} tokens): ${description}`,
    ),
    '',
    '使用 `/skill <name>` 加载完整技能内容',
    '',
    '---',
    `**Token 预算**: ${formatTokens(tokensOf(skills))} / ${formatTokens(budget)}`,
  ].join('\n')
}

function formatTokens(tokens: number): string {
  // Rounds to hundreds first: 999 stays "999", 1000 becomes "1.0k" and 1250 becomes "1.3k".
  return tokens < 1000 ? String(tokens) : `${(Math.round(tokens / 100) / 10).toFixed(1)}k`
}
