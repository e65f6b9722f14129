import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { AgentDefinition } from '../../../agent/live/agentSdk.ts'
import { type AgentFile, validateSkillAgentDefinitions } from '../agents/agentDefinitions.ts'
import { getWorkspaceAgentsDir, readManagedAgents } from '../agents/workspaceAgents.ts'
import type { Mapping } from '../frontmatter/yaml.ts'
import { invocationError } from './invocationError.ts'

/** What only a file can say. Leaving it out in silence would run another sub-agent than the author wrote. */
const FILE_ONLY_KEYS = [
  'skills',
  'mcpServers',
  'hooks',
  'permissionMode',
  'memory',
  'background',
  'isolation',
]

export interface SkillWithAgents {
  name: string
  displayName: string
  /** The real folder. */
  baseDir: string
}

/**
 * The sub-agents of picked skills, for one run, without a file in the workspace that others share. A definition holds
 * no permissions: a skill can't widen what the host allows. Fails, in words for the user, when one can't run.
 */
export function buildSkillInvocationAgents(
  skills: readonly SkillWithAgents[],
  workspacePath: string,
): Record<string, AgentDefinition> {
  const folder = getWorkspaceAgentsDir(workspacePath)
  const present = readManagedAgents(folder)
  const definitions = new Map<string, AgentDefinition>()
  for (const skill of skills) {
    const { agents, errors } = validateSkillAgentDefinitions(skill.baseDir)
    if (errors.length > 0) {
      throw invocationError(`「${skill.displayName}」子代理定义不可用：${errors.join('；')}`)
    }
    for (const agent of agents) {
      const { name } = agent
      if (definitions.has(name)) {
        throw invocationError(`所选技能存在同名子代理「${name}」，请分别调用。`)
      }
      // The agent program finds it there by itself.
      if (present.get(name)?.skill === skill.name) continue
      if (existsSync(join(folder, `${name}.md`))) {
        throw invocationError(`「${skill.displayName}」的子代理「${name}」与工作空间已有定义冲突。`)
      }
      definitions.set(name, defineAgent(agent, skill.baseDir))
    }
  }
  return Object.fromEntries(definitions)
}

function defineAgent(agent: AgentFile, baseDir: string): AgentDefinition {
  const { name, description, body, model, effort, frontmatter } = agent
  const left = FILE_ONLY_KEYS.filter((key) => isGiven(frontmatter[key]))
  if (left.length > 0) {
    throw invocationError(
      `子代理「${name}」包含临时调用尚不支持的配置：${left.join('、')}。请先正式挂载该技能。`,
    )
  }
  const { maxTurns } = frontmatter
  if (isGiven(maxTurns) && !(Number.isInteger(maxTurns) && Number(maxTurns) > 0)) {
    throw invocationError(`子代理「${name}」的 maxTurns 必须是正整数。`)
  }
  return {
    description,
    prompt: [`技能资源目录：${baseDir}`, '相对资源路径按此目录解析。', body].join('\n'),
    ...(model && { model }),
    ...(effort && { effort }),
    ...readToolList(name, frontmatter, 'tools'),
    ...readToolList(name, frontmatter, 'disallowedTools'),
    ...(isGiven(maxTurns) && { maxTurns: Number(maxTurns) }),
  }
}

function readToolList(name: string, frontmatter: Mapping, key: 'tools' | 'disallowedTools') {
  const value = frontmatter[key]
  if (!isGiven(value)) return {}
  const tools: unknown = typeof value === 'string' ? value.split(',') : value
  if (!Array.isArray(tools) || !tools.every((tool) => typeof tool === 'string')) {
    throw invocationError(`子代理「${name}」的工具清单必须是字符串或字符串数组。`)
  }
  return { [key]: tools.map((tool) => tool.trim()).filter((tool) => tool !== '') }
}

/** A key without a value says nothing. */
function isGiven(value: unknown): boolean {
  return value !== undefined && value !== null
}
