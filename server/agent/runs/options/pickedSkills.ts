import type { Skills } from '../../../office/skills/index.ts'
import type { AgentDefinition } from '../../live/agentSdk.ts'
import type { RunRequest } from '../request/runRequest.ts'
import type { RunPlace } from './run/runPlace.ts'

/** A skill that the user chose for one message, in the state in which it was offered. */
export interface SkillRef {
  name: string
  revision: string
}

export interface PickedSkill extends SkillRef {
  displayName: string
  baseDir: string
  /** The whole text of its instructions. */
  content: string
}

export interface PickedSkillsNeeds {
  skills: Pick<Skills, 'buildSkillInvocationAgents' | 'resolveSkillInvocations'>
}

/** A run request of which the page has sent the chosen skills along. */
export interface RequestWithSkills extends RunRequest {
  skillRefs?: unknown
}

export interface PickedSkills {
  skills: PickedSkill[]
  agents: Record<string, AgentDefinition>
}

export async function resolvePickedSkills(
  needs: PickedSkillsNeeds,
  { skillRefs }: RequestWithSkills,
  { workingDir, userId }: RunPlace,
): Promise<PickedSkills> {
  const isEmpty = Array.isArray(skillRefs) ? skillRefs.length === 0 : !skillRefs
  if (isEmpty) return { skills: [], agents: {} }
  const skills = await needs.skills.resolveSkillInvocations({ workspacePath: workingDir, userId, skillRefs })
  return { skills, agents: needs.skills.buildSkillInvocationAgents(skills, workingDir) }
}

/** Null without skills. */
export function renderPickedSkills(skills: readonly PickedSkill[]): string | null {
  const parts = skills.map(({ displayName, baseDir, content }) =>
    [`## ${displayName}`, `技能资源目录：${baseDir}`, '相对资源路径按此目录解析。', '', content.trim()].join(
      '\n',
    ),
  )
  if (parts.length === 0) return null
  return ['# 用户为本条消息选用的技能', '处理这条消息时按以下技能的说明执行。', ...parts].join('\n\n')
}
