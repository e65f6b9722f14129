/*
 * Defines subagents as Markdown files in the agents folder and keeps a record of each in the
 * registry store. Creating and updating both build a complete record and hand it to `write`, which
 * derives the file from it and then stores it. Each does so in the file's turn, so that checking
 * and writing aren't interleaved with another change to the same subagent. The audit note follows
 * once the turn is over.
 */
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { writeFileAtomic } from '../../../base/files/atomicFile.ts'
import { entryAt } from '../../../base/files/pathExists.ts'
import { assertRealPathInside } from '../../../base/files/pathInside.ts'
import { isSkillName } from '../../../base/text/skillName.ts'
import type { MivoAuditLogger } from '../organisation/mivoAuditLogger.ts'
import type { MivoStore } from '../organisation/mivoStore.ts'
import { ownEntry, type SubagentRecord } from '../organisation/registry.ts'
import { composeSkillDocument, draftRefusal } from './skillDocument.ts'
import type { By } from './skillDrafts.ts'

export interface SubagentChanges {
  description?: string | undefined
  skills?: string[] | undefined
  tools?: string[] | undefined
  model?: string | undefined
  prompt?: string | undefined
}

export interface NewSubagent extends SubagentChanges {
  name: string
}

/** Helpers that the assistant defines for itself; the agent program finds them beside its other settings. */
export interface MivoAgentService {
  createSubagent(subagent: NewSubagent, by?: By): Promise<SubagentRecord>
  updateSubagent(name: string, changes: SubagentChanges, by?: By): Promise<SubagentRecord>
}

/** What the agent program calls the tools that templates name in plain words. */
const TOOL_NAMES: Readonly<Record<string, readonly string[]>> = {
  read: ['Read'],
  search: ['Glob', 'Grep'],
  write: ['Write', 'Edit'],
  terminal: ['Bash'],
}

export function createMivoAgentService(
  { paths, stateFiles }: Pick<Environment, 'paths' | 'stateFiles'>,
  store: MivoStore,
  auditLogger: Pick<MivoAuditLogger, 'note'>,
): MivoAgentService {
  // Asked for at each use rather than kept, so it follows what `paths` says at that moment.
  const folder = () => paths.getClaudeAgentsDir()

  /** The definition first: a helper that is listed is there. */
  async function write(record: SubagentRecord): Promise<void> {
    const { name, description, skills, tools, model, prompt, path } = record
    // `['read', 'search', 'Custom']` becomes `['Read', 'Glob', 'Grep', 'Custom']`: unknown names
    // pass through unchanged. `hasOwn` keeps a name such as `constructor` from finding an
    // inherited member. The record itself keeps the plain words.
    const toolNames = tools.flatMap((tool) => (Object.hasOwn(TOOL_NAMES, tool) ? TOOL_NAMES[tool]! : tool))
    // Empty lists leave their key out of the file instead of writing an empty value.
    const frontmatter = {
      name,
      description,
      model,
      ...(toolNames.length > 0 && { tools: toolNames.join(', ') }),
      ...(skills.length > 0 && { skills }),
    }
    // Agents work there, too.
    await assertRealPathInside(paths.getMivoDir(), folder())
    // Only after the path check, so that nothing is created when the folder really lies elsewhere.
    await mkdir(folder(), { recursive: true })
    await writeFileAtomic(path, composeSkillDocument(frontmatter, prompt))
    await store.update(({ agents }) => {
      agents[name] = record
    })
  }

  const note = (action: string, summary: string, name: string, { actor = 'system' }: By) =>
    auditLogger.note({ action, actor, scope: 'mivo', summary, metadata: { name } })

  return {
    async createSubagent({ name, ...given }, by = {}) {
      // Must precede `join`, as the name becomes a file name.
      assertSubagentName(name)
      const path = join(folder(), `${name}.md`)
      const now = new Date().toISOString()
      // Given values override the defaults, while path and times come last and can't be set by the
      // caller.
      const record: SubagentRecord = {
        name,
        description: '',
        skills: [],
        tools: [],
        model: 'inherit',
        prompt: '',
        ...definedIn(given),
        path,
        createdAt: now,
        updatedAt: now,
      }
      if (!record.description) throw draftRefusal('SubAgent 描述不能为空')
      // Check and write share one turn, so of two simultaneous creations the second finds the file
      // and is refused.
      await stateFiles.inTurn(path, async () => {
        if (await entryAt(path)) throw draftRefusal(`SubAgent 已存在：${name}`)
        await write(record)
      })
      await note('create_subagent', `创建 SubAgent ${name}`, name, by)
      return record
    },

    async updateSubagent(name, changes, by = {}) {
      assertSubagentName(name)
      const path = join(folder(), `${name}.md`)
      const record = await stateFiles.inTurn(path, async () => {
        // The registry decides whether a subagent exists; a file without an entry there can't be
        // updated.
        const known = ownEntry((await store.load()).agents, name)
        if (!known) throw draftRefusal(`SubAgent 不存在：${name}`)
        // Lists are replaced, not merged: tools `['read']` changed to `['write']` end up as
        // `['write']`. Path and creation time stay as known.
        const changed = { ...known, ...definedIn(changes), updatedAt: new Date().toISOString() }
        // Composes the file anew from the record, so text that was edited into it by other means
        // isn't carried over.
        await write(changed)
        return changed
      })
      await note('update_subagent', `更新 SubAgent ${name}`, name, by)
      return record
    },
  }
}

function assertSubagentName(name: unknown): asserts name is string {
  // This alone decides; the lines below only pick the message for a name already refused.
  if (isSkillName(name)) return
  if (typeof name !== 'string' || name === '') throw draftRefusal('SubAgent 名称不能为空')
  if (name.length > 64) throw draftRefusal('SubAgent 名称过长（最大64字符）')
  throw draftRefusal('SubAgent 名称只能包含字母、数字和连字符')
}

/** Only what was given changes anything. */
function definedIn({ description, skills, tools, model, prompt }: SubagentChanges): Partial<SubagentRecord> {
  // Picking the five fields by name keeps other properties of the input out of the record.
  const given = Object.entries({ description, skills, tools, model, prompt })
  // An undefined value would overwrite a known one when spread, so it is dropped. `''` and `[]`
  // remain: `{ model: undefined, tools: [] }` becomes `{ tools: [] }`.
  return Object.fromEntries(given.filter(([, value]) => value !== undefined))
}
