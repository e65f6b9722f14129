/*
 * Offers installed skills for one message and turns the references that come back into full skills
 * again. A listing asks the registry, resolves the real folders, numbers repeated display names
 * and hashes each skill into a revision. The page gets the reduced mention and returns name and
 * revision. Resolving makes the listing once more and compares, so nothing has to be remembered
 * between the two calls.
 */
import { createHash } from 'node:crypto'
import { realpath } from 'node:fs/promises'
import { canonicalJson } from '../../../base/data/canonicalJson.ts'
import { recordOf, stringOf } from '../../../base/data/jsonValues.ts'
import { codeOf } from '../../../base/errors.ts'
import { firstCharacters } from '../../../base/text/clipText.ts'
import { validateSkillAgentDefinitions } from '../agents/agentDefinitions.ts'
import type { InstalledSkill } from '../registry/skill.ts'
import type { SkillRegistry } from '../registry/skillRegistry.ts'
import { invocationError } from './invocationError.ts'

/**
 * Counts references before duplicates are dropped, so nine references to one skill are refused as
 * well.
 */
const MAX_SELECTED = 8
/**
 * Applies to the contents of all picked skills together, as `length` counts them; a sum of exactly
 * 250,000 still passes.
 */
const MAX_CONTENT_LENGTH = 250_000
const MAX_NAME_LENGTH = 120

/** A skill that the user can pick for one message. Its folder is the real one. */
export interface InvocableSkill extends InstalledSkill {
  content: string
  displayName: string
  /** Stands for exactly the text and the sub-agents that the user was offered. */
  revision: string
}

/** What the page shows of it. */
export interface SkillMention {
  name: string
  displayName: string
  revision: string
  description: string
  summary: string
  sourceLabel: string
}

interface Place {
  workspacePath: string
  userId?: string
}

export interface SkillSelection {
  listInvocableSkills(place: Place): Promise<InvocableSkill[]>
  /** The skills that references stand for. Fails when one has changed or gone since it was offered. */
  resolveSkillInvocations(selection: Place & { skillRefs: unknown }): Promise<InvocableSkill[]>
}

export function createSkillSelection({
  listInstalledSkills,
}: Pick<SkillRegistry, 'listInstalledSkills'>): SkillSelection {
  async function listInvocableSkills({
    workspacePath,
    userId = 'default',
  }: Place): Promise<InvocableSkill[]> {
    const installed = await listInstalledSkills(workspacePath, { scope: 'all', includeContent: true, userId })
    const shown = new Map<string, number>()
    const invocable: InvocableSkill[] = []
    for (const { content = '', ...skill } of installed) {
      const baseDir = await realFolder(skill.baseDir)
      if (baseDir === null) continue
      const plainName = skillDisplayName({ ...skill, content })
      // The first 周报 in the registry's order keeps its plain name, the second becomes 周报（2）.
      // Skills skipped above use up no number. The suffix comes after clipping, so a numbered name
      // can be longer than MAX_NAME_LENGTH.
      const count = (shown.get(plainName) ?? 0) + 1
      shown.set(plainName, count)
      const displayName = count === 1 ? plainName : `${plainName}（${count}）`
      const revision = skillRevision({ baseDir, content })
      invocable.push({ ...skill, baseDir, content, displayName, revision })
    }
    return invocable
  }

  return {
    listInvocableSkills,

    async resolveSkillInvocations({ skillRefs, ...place }) {
      if (!Array.isArray(skillRefs) || skillRefs.length > MAX_SELECTED) {
        throw invocationError(`一次最多选择 ${MAX_SELECTED} 项技能。`, 400)
      }
      if (skillRefs.length === 0) return []
      const offered = new Map((await listInvocableSkills(place)).map((skill) => [skill.name, skill]))
      // Repeated references find the same object in the map, so the set holds it once and its text
      // counts once.
      const selected = new Set<InvocableSkill>()
      for (const ref of skillRefs) {
        const { name, revision } = recordOf(ref)
        const skill = offered.get(stringOf(name))
        if (!skill) throw invocationError('所选技能已不可用，请重新选择。')
        if (skill.revision !== revision) {
          throw invocationError(`「${skill.displayName}」已更新，请重新选择后发送。`)
        }
        selected.add(skill)
      }
      // Sorted by name, so the order in which the references arrive doesn't show in the result.
      const skills = [...selected].sort((a, b) => a.name.localeCompare(b.name))
      if (skills.reduce((length, { content }) => length + content.length, 0) > MAX_CONTENT_LENGTH) {
        throw invocationError('所选技能内容过多，请减少本次选择的技能。', 400)
      }
      return skills
    },
  }
}

/** The first name for people that the author has given, else the folder's in words. */
export function skillDisplayName({
  name,
  frontmatter,
  content,
}: Pick<InvocableSkill, 'name' | 'frontmatter' | 'content'>): string {
  // Earlier entries win. A frontmatter name equal to the skill's own adds nothing and is passed
  // over, so that a heading in the text can still be found.
  const candidates = [
    frontmatter.displayName,
    frontmatter.display_name,
    frontmatter.title,
    frontmatter.name === name ? null : frontmatter.name,
    /^#[^\S\r\n]+(\S.*)$/m.exec(content)?.[1],
    name.replace(/[-_]+/g, ' '),
  ]
  const inOneLine = candidates.map((candidate) => stringOf(candidate).replace(/\s+/g, ' ').trim())
  // A name made of dashes and underscores alone turns blank above; then it is used as it stands.
  return firstCharacters(inOneLine.find((candidate) => candidate !== '') ?? name, MAX_NAME_LENGTH)
}

/**
 * Hashes the real folder, the text and the whole outcome of checking the sub-agents, errors
 * included. Moving the folder or editing a sub-agent therefore gives another revision, while a
 * changed script beside them doesn't.
 */
export function skillRevision({ baseDir, content }: Pick<InvocableSkill, 'baseDir' | 'content'>): string {
  const agents = canonicalJson(validateSkillAgentDefinitions(baseDir))
  return createHash('sha256').update([baseDir, content, agents].join('\n')).digest('hex')
}

export function toSkillMention(skill: InvocableSkill): SkillMention {
  const { name, displayName, revision, description, frontmatter, scope, managedBy } = skill
  const isOwn = scope === 'project'
  return {
    name,
    displayName,
    revision,
    description,
    summary: stringOf(frontmatter.summary) || stringOf(recordOf(frontmatter.metadata).summary),
    sourceLabel: isOwn ? '当前工作空间' : managedBy === 'cloud' ? '企业技能' : '个人技能',
  }
}

/** Null for a folder that is gone by now. */
async function realFolder(path: string): Promise<string | null> {
  try {
    return await realpath(path)
  } catch (error) {
    // Only a missing path lets the listing go on without the skill; another failure, such as
    // denied access, ends the listing.
    if (['ENOENT', 'ENOTDIR'].includes(codeOf(error) ?? '')) return null
    throw error
  }
}
