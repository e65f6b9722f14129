import { AppError, messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { Skill } from '../registry/skill.ts'
import type { SkillRegistry } from '../registry/skillRegistry.ts'
import { type MountRegister, readMountRegister } from '../workspace/mountRegister.ts'

interface LoadedSkill {
  name: string
  title: string
  /** The whole of its `SKILL.md`. */
  content: string
  tokens: number
}

interface SkillList {
  type: 'skill_list'
  skills: { name: string; title: string; description: string; tokens: number }[]
  count: number
}

type SkillCommandAnswer =
  SkillList | ({ type: 'skill_loaded' } & LoadedSkill) | { type: 'error'; message: string }

/** Puts the mounted skills of a workspace before the agent, and answers the command `/skill`. */
export interface SkillInjector {
  /** What a conversation in the workspace begins with; empty when no skill counts there. */
  generateSkillIndex(workspacePath: string): Promise<string>
  /** Fails, in words for the user, when the skill isn't mounted or isn't installed for all workspaces. */
  loadSkill(skillName: string, workspacePath: string): Promise<LoadedSkill>
  /** "/skill" lists, "/skill name" loads. Why a skill can't be loaded is an answer, too. */
  handleSkillCommand(
    command: string,
    workspacePath: string,
    sessionId?: string | null,
  ): Promise<SkillCommandAnswer>
  listMountedSkills(workspacePath: string): Promise<SkillList>
  /** The message that announces a loaded skill in the chat. */
  generateSkillLoadMessage(skill: LoadedSkill): string
  clearSessionCache(sessionId: string): void
  /** The names of the skills that the command has loaded in a conversation since the server started. */
  getSessionLoadedSkills(sessionId: string): ReadonlySet<string>
}

/** The same for callers that can't use a failure. */
export interface SkillCommandHandler {
  handle(
    command: string,
    context: { workspacePath?: string | null; sessionId?: string | null },
  ): Promise<SkillCommandAnswer>
  generateIndex(workspacePath?: string | null): Promise<string>
  clearSession(sessionId?: string | null): void
}

export function createSkillInjector({ getSkill }: Pick<SkillRegistry, 'getSkill'>): SkillInjector {
  const loaded = new Map<string, Set<string>>()

  /** Without the workspace: what lies only there, the agent finds by itself. */
  async function findSkills(names: readonly string[]): Promise<Skill[]> {
    const skills = await Promise.all(names.map((name) => getSkill(name)))
    return skills.filter((skill) => skill !== null)
  }

  async function loadSkill(skillName: string, workspacePath: string): Promise<LoadedSkill> {
    if (!readMountRegister(workspacePath).effective.includes(skillName)) {
      throw new AppError('SKILL_NOT_MOUNTED', `技能 "${skillName}" 未挂载到当前工作空间`, { statusCode: 404 })
    }
    const skill = await getSkill(skillName)
    if (!skill) {
      throw new AppError('SKILL_NOT_FOUND', `技能 "${skillName}" 不存在于全局技能池中`, { statusCode: 404 })
    }
    return { name: skill.name, title: skill.title, content: skill.content, tokens: skill.estimatedTokens }
  }

  async function listMountedSkills(workspacePath: string): Promise<SkillList> {
    const skills = await findSkills(readMountRegister(workspacePath).effective)
    return {
      type: 'skill_list',
      skills: skills.map(({ name, title, description, estimatedTokens }) => ({
        name,
        title,
        description,
        tokens: estimatedTokens,
      })),
      count: skills.length,
    }
  }

  return {
    loadSkill,
    listMountedSkills,

    async generateSkillIndex(workspacePath) {
      const register = readMountRegister(workspacePath)
      return renderSkillIndex(register, await findSkills(register.effective))
    },

    async handleSkillCommand(command, workspacePath, sessionId) {
      const name = /^\/skill\s*(.+)$/.exec(command)?.[1]?.trim()
      if (!name) return listMountedSkills(workspacePath)
      try {
        const skill = await loadSkill(name, workspacePath)
        if (sessionId) loaded.set(sessionId, (loaded.get(sessionId) ?? new Set()).add(name))
        return { type: 'skill_loaded', ...skill }
      } catch (error) {
        return { type: 'error', message: messageOf(error) }
      }
    },

    generateSkillLoadMessage: ({ name, title, content, tokens }) =>
      [`## 已加载技能: ${title}`, '', content, '', '---', `*技能来源: ${name} | Token 数量: ${tokens}*`].join(
        '\n',
      ),
    clearSessionCache: (sessionId) => void loaded.delete(sessionId),
    getSessionLoadedSkills: (sessionId) => loaded.get(sessionId) ?? new Set(),
  }
}

export function createSkillCommandHandler(log: Log, injector: SkillInjector): SkillCommandHandler {
  return {
    async handle(command, { workspacePath, sessionId }) {
      if (!workspacePath) return { type: 'error', message: '未指定工作空间路径' }
      try {
        return await injector.handleSkillCommand(command, workspacePath, sessionId)
      } catch (error) {
        log.error('Skill command handler error:', error)
        return { type: 'error', message: messageOf(error) }
      }
    },

    async generateIndex(workspacePath) {
      if (!workspacePath) return ''
      try {
        return await injector.generateSkillIndex(workspacePath)
      } catch (error) {
        log.error('Error generating skill index:', error)
        return ''
      }
    },

    clearSession(sessionId) {
      if (sessionId) injector.clearSessionCache(sessionId)
    },
  }
}

const TOKENS_PER_SKILL = 2000
const SEPARATOR = '\n\n---\n\n'

/** What a conversation begins with: which skills are at hand, or all that they say. Empty when there is nothing to tell. */
function renderSkillIndex(
  { effective, injection }: Pick<MountRegister, 'effective' | 'injection'>,
  skills: readonly Skill[],
): string {
  if (injection.mode === 'none' || effective.length === 0) return ''
  if (injection.mode === 'full') {
    return skills.map(({ name, content }) => `## ${name}\n\n${content}`).join(SEPARATOR)
  }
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
  return tokens < 1000 ? String(tokens) : `${(Math.round(tokens / 100) / 10).toFixed(1)}k`
}
