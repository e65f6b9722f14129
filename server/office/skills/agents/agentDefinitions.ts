import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import type { EffortLevel } from '../../../agent/runs/index.ts'
import { normalizeEffort } from '../../../agent/runs/options/native/effort.ts'
import { stringOf } from '../../../base/data/jsonValues.ts'
import { messageOf } from '../../../base/errors.ts'
import { readSmallFileSync } from '../../../base/files/readSmallFile.ts'
import { isSkillName } from '../../../base/text/skillName.ts'
import { complainAboutEffort } from '../declarations/skillEffort.ts'
import { splitFrontmatter } from '../frontmatter/skillFrontmatter.ts'
import { type Mapping, parseYamlMapping } from '../frontmatter/yaml.ts'

const SKILL_AGENTS_DIR = 'agents'
/** In a sub-agent that the platform wrote: the skill that owns it. The agent program takes no notice of it. */
export const SKILL_AGENT_MARKER_KEY = 'kavro-owner-skill'

/** A sub-agent that a skill brings along, as its file describes it. */
export interface AgentFile {
  /** Its path in the skill's folder. */
  file: string
  name: string
  description: string
  effort: EffortLevel | null
  model: string | null
  frontmatter: Mapping
  /** The sub-agent's instructions. */
  body: string
}

export interface SkillAgents {
  agents: AgentFile[]
  errors: string[]
}

type ParsedAgent =
  { frontmatter: Mapping; body: string; error: null } | { frontmatter: null; body: string; error: string }

export function parseAgentMarkdown(content: string): ParsedAgent {
  const fail = (error: string): ParsedAgent => ({ frontmatter: null, body: content, error })
  const split = splitFrontmatter(content)
  if (!split) return fail('缺少 YAML frontmatter')
  try {
    const frontmatter = parseYamlMapping(split.yamlSource)
    return frontmatter ? { frontmatter, body: split.body, error: null } : fail('frontmatter 必须是键值映射')
  } catch (error) {
    return fail(`frontmatter 解析失败：${messageOf(error)}`)
  }
}

/** The sub-agents of a skill that can be used, and what is wrong with the others. */
export function validateSkillAgentDefinitions(skillFolder: string): SkillAgents {
  const agents: AgentFile[] = []
  const errors: string[] = []
  for (const name of listMarkdownFiles(join(skillFolder, SKILL_AGENTS_DIR))) {
    const file = `${SKILL_AGENTS_DIR}/${name}`
    const read = readAgentFile(skillFolder, file, agents)
    if (Array.isArray(read)) errors.push(...read.map((complaint) => `${file}: ${complaint}`))
    else agents.push(read)
  }
  return { agents, errors }
}

/** In a fixed order, since the first of two sub-agents of one name counts. Links to files are files. */
function listMarkdownFiles(folder: string): string[] {
  try {
    return readdirSync(folder, { withFileTypes: true })
      .filter((entry) => entry.name.endsWith('.md') && (entry.isFile() || entry.isSymbolicLink()))
      .map((entry) => entry.name)
      .sort()
  } catch {
    return []
  }
}

/** The definition, or everything that is wrong with it. */
function readAgentFile(
  skillFolder: string,
  file: string,
  others: readonly AgentFile[],
): AgentFile | string[] {
  let content: string
  try {
    content = readSmallFileSync(join(skillFolder, file))
  } catch (error) {
    return [`读取失败：${messageOf(error)}`]
  }
  const { frontmatter, body, error } = parseAgentMarkdown(content)
  if (error !== null) return [error]

  const name = stringOf(frontmatter.name).trim()
  const description = stringOf(frontmatter.description).trim()
  const complaints: string[] = []
  if (name === '') complaints.push('name 必填')
  else if (!isSkillName(name)) {
    const received = JSON.stringify(frontmatter.name)
    complaints.push(`name 只接受字母、数字、连字符且不超过 64 字符，收到 ${received}`)
  }
  if (description === '') complaints.push('description 必填（模型靠它决定何时调用这个子代理）')
  const effort = complainAboutEffort(frontmatter.effort)
  if (effort) complaints.push(`effort ${effort}`)
  if (SKILL_AGENT_MARKER_KEY in frontmatter) {
    complaints.push(`${SKILL_AGENT_MARKER_KEY} 是平台保留键，不得在技能包里出现`)
  }
  const namesake = others.find((other) => other.name === name)
  if (namesake) complaints.push(`子代理名 "${name}" 与 ${namesake.file} 重复`)
  if (complaints.length > 0) return complaints
  return {
    file,
    name,
    description,
    effort: normalizeEffort(frontmatter.effort),
    model: stringOf(frontmatter.model).trim() || null,
    frontmatter,
    body,
  }
}
