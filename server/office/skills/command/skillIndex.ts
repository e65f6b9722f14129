/*
 * Turns the mounted skills into the text for the start of a conversation: nothing, their whole
 * contents, or an index that sets their estimated tokens against a budget.
 */
import type { Skill } from '../registry/skill.ts'
import type { MountRegister } from '../workspace/mountRegister.ts'

/**
 * Multiplied by the skill limit, this gives the budget shown: a limit of 5 gives 10,000.
 */
const TOKENS_PER_SKILL = 2000
const SEPARATOR = '\n\n---\n\n'

/** What a conversation begins with: which skills are at hand, or all that they say. Empty when there is nothing to tell. */
export function renderSkillIndex(
  { effective, injection }: Pick<MountRegister, 'effective' | 'injection'>,
  skills: readonly Skill[],
): string {
  // Looks at the mounted names, not at `skills`, which may be shorter when a name wasn't found.
  if (injection.mode === 'none' || effective.length === 0) return ''
  if (injection.mode === 'full') {
    return skills.map(({ name, content }) => `## ${name}\n\n${content}`).join(SEPARATOR)
  }
  // Modes other than `none` and `full` end up here, with the index.
  const used = skills.reduce((sum, { estimatedTokens }) => sum + estimatedTokens, 0)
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
    `**Token 预算**: ${formatTokens(used)} / ${formatTokens(injection.maxSkills * TOKENS_PER_SKILL)}`,
  ].join('\n')
}

function formatTokens(tokens: number): string {
  // Rounds to whole hundreds first: 1050 becomes 11 hundreds and then `1.1k`, while 999 stays as
  // it is.
  return tokens < 1000 ? String(tokens) : `${(Math.round(tokens / 100) / 10).toFixed(1)}k`
}
