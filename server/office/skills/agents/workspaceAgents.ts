import { existsSync, lstatSync, mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { stringOf } from '../../../base/data/jsonValues.ts'
import { messageOf } from '../../../base/errors.ts'
import { namesIn } from '../../../base/files/namesIn.ts'
import { readSmallFileSync } from '../../../base/files/readSmallFile.ts'
import { isSkillName } from '../../../base/text/skillName.ts'
import { loadYaml } from '../frontmatter/yaml.ts'
import {
  type AgentFile,
  parseAgentMarkdown,
  SKILL_AGENT_MARKER_KEY,
  validateSkillAgentDefinitions,
} from './agentDefinitions.ts'

/** A sub-agent in a workspace that the platform wrote for a skill. */
export interface ManagedAgent {
  filePath: string
  /** The skill that owns it. */
  skill: string
  content: string
}

type AgentConflict = { name: string; skill: string } & (
  | { reason: 'duplicate-across-skills'; winner: string }
  | { reason: 'unmanaged-file-exists' }
)

export interface AgentReconciliation {
  added: string[]
  refreshed: string[]
  removed: string[]
  conflicts: AgentConflict[]
  invalid: { skill: string; errors: string[] }[]
  failed: { name: string; error: string }[]
}

/** Where the agent program finds a workspace's sub-agents. */
export function getWorkspaceAgentsDir(workspacePath: string): string {
  return join(workspacePath, '.claude', 'agents')
}

/**
 * Makes the sub-agents of a workspace those of the skills that are in it. What the user wrote there stays untouched.
 * It never fails, and a second call in a row changes nothing.
 */
export function reconcileWorkspaceSkillAgentsSync(
  workspacePath: string | null | undefined,
  /** Of skills that lie in the workspace and don't count there. */
  unmounted: ReadonlySet<string> = new Set(),
): AgentReconciliation {
  const result: AgentReconciliation = {
    added: [],
    refreshed: [],
    removed: [],
    conflicts: [],
    invalid: [],
    failed: [],
  }
  if (!workspacePath) return result
  const folder = getWorkspaceAgentsDir(workspacePath)
  const wanted = collectAgents(join(workspacePath, '.claude', 'skills'), unmounted, result)
  const present = readManagedAgents(folder)
  const attempt = (name: string, change: () => void) => {
    try {
      change()
    } catch (error) {
      result.failed.push({ name, error: messageOf(error) })
    }
  }

  // Removals first: where file names ignore case, an old spelling would stand in the way of the new one.
  for (const [name, { filePath }] of present) {
    if (wanted.has(name)) continue
    attempt(name, () => {
      rmSync(filePath)
      result.removed.push(name)
    })
  }
  for (const [name, { skill, content }] of wanted) {
    attempt(name, () => {
      const filePath = join(folder, `${name}.md`)
      const managed = present.get(name)
      if (managed?.content === content) return
      if (!managed && lstatSync(filePath, { throwIfNoEntry: false })) {
        result.conflicts.push({ name, skill, reason: 'unmanaged-file-exists' })
        return
      }
      mkdirSync(folder, { recursive: true })
      replaceFile(filePath, content)
      const done = managed ? result.refreshed : result.added
      done.push(name)
    })
  }
  return result
}

/** By name. A file without an owner is the user's, and so is a link. */
export function readManagedAgents(folder: string): Map<string, ManagedAgent> {
  const managed = new Map<string, ManagedAgent>()
  for (const name of namesIn(folder)) {
    const filePath = join(folder, name)
    const content = name.endsWith('.md') ? readPlainFile(filePath) : null
    if (content === null) continue
    const skill = stringOf(parseAgentMarkdown(content).frontmatter?.[SKILL_AGENT_MARKER_KEY]).trim()
    if (skill) managed.set(name.slice(0, -'.md'.length), { filePath, skill, content })
  }
  return managed
}

export function renderManagedAgentFile({ frontmatter, name, body }: AgentFile, skill: string): string {
  const head = loadYaml().stringify(
    { ...frontmatter, name, [SKILL_AGENT_MARKER_KEY]: skill },
    { lineWidth: 0, aliasDuplicateObjects: false },
  )
  return `---\n${head}---\n${body.trimEnd()}\n`
}

/** What the skills of a workspace bring along, by name. The skill whose name comes first keeps a name. */
function collectAgents(
  skillsFolder: string,
  unmounted: ReadonlySet<string>,
  { invalid, conflicts }: AgentReconciliation,
): Map<string, { skill: string; content: string }> {
  const collected = new Map<string, { skill: string; content: string }>()
  for (const skill of namesIn(skillsFolder).filter(isSkillName).sort()) {
    const folder = join(skillsFolder, skill)
    if (unmounted.has(skill) || !existsSync(join(folder, 'SKILL.md'))) continue
    const { agents, errors } = validateSkillAgentDefinitions(folder)
    if (errors.length > 0) invalid.push({ skill, errors })
    for (const agent of agents) {
      const { name } = agent
      const winner = collected.get(name)?.skill
      if (winner) conflicts.push({ name, skill, reason: 'duplicate-across-skills', winner })
      else collected.set(name, { skill, content: renderManagedAgentFile(agent, skill) })
    }
  }
  return collected
}

/** Null for anything but a file that can be read. */
function readPlainFile(path: string): string | null {
  try {
    return lstatSync(path).isFile() ? readSmallFileSync(path) : null
  } catch {
    return null
  }
}

/** As a whole: half a file would lack its owner and pass for the user's from then on. */
function replaceFile(path: string, content: string): void {
  const temporary = `${path}.${process.pid}.tmp`
  try {
    writeFileSync(temporary, content)
    renameSync(temporary, path)
  } catch (error) {
    rmSync(temporary, { force: true })
    throw error
  }
}
