import { AppError, messageOf } from '../../../base/errors.ts'
import type { SkillRegistry } from '../registry/skillRegistry.ts'
import type { SkillContext } from '../workspace/sessionContext.ts'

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

/** Users have skills of their own beside the pool. */
interface AskedBy {
  userId?: string
  sessionId?: string
}

/** The command `/skill`, by which people see the mounted skills of a workspace, and load one of them. */
export interface SkillCommand {
  /** "/skill" lists, "/skill name" loads. Why a skill can't be loaded is an answer, too. */
  handleSkillCommand(command: string, workspacePath: string, by?: AskedBy): Promise<SkillCommandAnswer>
  /** The names of those that were loaded in a conversation since the server has started. */
  getSessionLoadedSkills(sessionId: string): ReadonlySet<string>
  clearSessionCache(sessionId: string): void
}

export function createSkillCommand(
  { getSkill }: Pick<SkillRegistry, 'getSkill'>,
  { getEffectiveSkills }: Pick<SkillContext, 'getEffectiveSkills'>,
): SkillCommand {
  const loadedIn = new Map<string, Set<string>>()

  async function loadSkill(skillName: string, workspacePath: string, userId: string): Promise<LoadedSkill> {
    if (!(await getEffectiveSkills(workspacePath)).includes(skillName)) {
      throw new AppError('SKILL_NOT_MOUNTED', `技能 "${skillName}" 未挂载到当前工作空间`)
    }
    const skill = await getSkill(skillName, null, { userId })
    if (!skill) throw new AppError('SKILL_NOT_FOUND', `技能 "${skillName}" 不存在于全局技能池中`)
    return { name: skill.name, title: skill.title, content: skill.content, tokens: skill.estimatedTokens }
  }

  async function listMountedSkills(workspacePath: string, userId: string): Promise<SkillList> {
    // Without the workspace: what lies only there, the agent finds by itself.
    const names = await getEffectiveSkills(workspacePath)
    const found = await Promise.all(names.map((name) => getSkill(name, null, { userId })))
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
    getSessionLoadedSkills: (sessionId) => loadedIn.get(sessionId) ?? new Set(),
    clearSessionCache: (sessionId) => void loadedIn.delete(sessionId),

    async handleSkillCommand(command, workspacePath, { userId = 'default', sessionId = '' } = {}) {
      const name = /^\/skill\s*(.+)$/.exec(command)?.[1]?.trim()
      if (!name) return listMountedSkills(workspacePath, userId)
      try {
        const skill = await loadSkill(name, workspacePath, userId)
        if (sessionId) loadedIn.set(sessionId, new Set(loadedIn.get(sessionId)).add(name))
        return { type: 'skill_loaded', ...skill }
      } catch (error) {
        return { type: 'error', message: messageOf(error) }
      }
    },
  }
}
