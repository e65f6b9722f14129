import { AppError, messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { SkillRegistry } from '../registry/skillRegistry.ts'
import type { ContextOptions, SkillContext } from '../workspace/sessionContext.ts'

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
  /** What a conversation in the workspace begins with. */
  generateSkillIndex(workspacePath: string, options?: ContextOptions): Promise<string>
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

export function createSkillInjector(
  { getSkill }: Pick<SkillRegistry, 'getSkill'>,
  { getEffectiveSkills, generateSessionContext }: SkillContext,
): SkillInjector {
  const loaded = new Map<string, Set<string>>()

  async function loadSkill(skillName: string, workspacePath: string): Promise<LoadedSkill> {
    if (!(await getEffectiveSkills(workspacePath)).includes(skillName)) {
      throw new AppError('SKILL_NOT_MOUNTED', `技能 "${skillName}" 未挂载到当前工作空间`, { statusCode: 404 })
    }
    const skill = await getSkill(skillName)
    if (!skill) {
      throw new AppError('SKILL_NOT_FOUND', `技能 "${skillName}" 不存在于全局技能池中`, { statusCode: 404 })
    }
    return { name: skill.name, title: skill.title, content: skill.content, tokens: skill.estimatedTokens }
  }

  async function listMountedSkills(workspacePath: string): Promise<SkillList> {
    // Without the workspace: what lies only there, the agent finds by itself.
    const names = await getEffectiveSkills(workspacePath)
    const found = await Promise.all(names.map((name) => getSkill(name)))
    const skills = found.filter((skill) => skill !== null)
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
    generateSkillIndex: generateSessionContext,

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
