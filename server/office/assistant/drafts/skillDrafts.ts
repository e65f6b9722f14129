/*
 * Creates, changes and restores skill drafts, keeping the `SKILL.md` on disk in step with the
 * skill's entry in the registry. An update composes the full new text and a restore reads an old
 * one; both then go through `commit`, which snapshots the present text, writes the new one,
 * updates the registry and leaves an audit note. Creation has its own path under the same lock,
 * since it puts a whole folder in place. The revision id, derived from the text, ties a decision
 * to the state it was based on.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { writeFileAtomic } from '../../../base/files/atomicFile.ts'
import { entryAt } from '../../../base/files/pathExists.ts'
import { replaceFolder } from '../../../base/files/replaceFolder.ts'
import { scalarText } from '../../skills/frontmatter/yaml.ts'
import type { Skills } from '../../skills/index.ts'
import type { MivoAuditLogger } from '../organisation/mivoAuditLogger.ts'
import type { MivoStore } from '../organisation/mivoStore.ts'
import { ownEntry, type SkillRecord } from '../organisation/registry.ts'
import { assertDraftName, type DraftFiles, revisionIdOf } from './draftFiles.ts'
import {
  buildSkillBody,
  composeSkillDocument,
  draftRefusal,
  requireSemanticVersion,
  staleDraft,
} from './skillDocument.ts'

export interface DraftNeeds {
  skills: Pick<Skills, 'extractFrontmatter' | 'getGlobalSkillInfo' | 'installFolder'>
}

/** What the drafts share with the rest of the organisation. */
export interface DraftParts {
  files: DraftFiles
  store: MivoStore
  auditLogger: Pick<MivoAuditLogger, 'note'>
}

/**
 * For an update, a field left undefined keeps what the draft has.
 */
export interface SkillChanges {
  description?: string | undefined
  tags?: string[] | undefined
  triggers?: string[] | undefined
  instructions?: string | undefined
  examples?: string[] | undefined
  version?: string | undefined
}

export interface NewSkill extends SkillChanges {
  name: string
  title?: string | undefined
  /** Replaces a draft of the same name, and its history. */
  force?: boolean | undefined
}

export interface By {
  actor?: string
}

interface Guard extends By {
  /** The revision that whoever decided on the change has seen. */
  expectedRevision?: string | undefined
}

interface Committed {
  skillPath: string
  version: string
  revisionId: string
  revision: number
  /** Undoes the change. */
  rollbackRef: { tool: 'restore_skill_draft'; name: string; snapshotId: string }
}

/** The skills that the assistant writes. Each change keeps the text before it, and can be taken back. */
export interface SkillDrafts {
  listSkills(): Promise<SkillRecord[]>
  getSkill(name: string): Promise<SkillRecord | null>
  createSkill(skill: NewSkill, by?: By): Promise<{ skillPath: string; record: SkillRecord }>
  updateSkill(name: string, changes: SkillChanges, guard?: Guard): Promise<Committed>
  restoreDraft(name: string, snapshotId: string, guard?: Guard): Promise<Committed>
}

/**
 * Also the fallback for an update when neither the change nor the draft names a version.
 */
const FIRST_VERSION = '0.1.0'

export function createSkillDrafts(
  { log }: Pick<Environment, 'log'>,
  needs: DraftNeeds,
  { files, store, auditLogger }: DraftParts,
): SkillDrafts {
  // These are called without their object, so they must not depend on `this`.
  const { withDraftLock, draftState, folderOf } = files

  /** For whoever holds the draft's lock. */
  async function commit(name: string, content: string, { actor = 'system', expectedRevision }: Guard) {
    // Read under the lock: this state supplies the number to count from, the snapshot, and the
    // text to put back on failure.
    const before = await draftState(name)
    // Without an expected revision the change applies to whatever is there.
    if (expectedRevision && expectedRevision !== before.revisionId) {
      throw staleDraft('草稿已变化，请重新预览')
    }
    const given = needs.skills.extractFrontmatter(content)
    // Counts on from the present draft, never from the given text: restoring a text of revision 2
    // while the draft is at 5 makes revision 6.
    const revision = before.revision + 1
    const updatedAt = new Date().toISOString()
    // The two stamps come last so that they override old ones in the given text, which a restored
    // snapshot may well carry.
    const frontmatter = { ...given.frontmatter, updated_at: updatedAt, draft_revision: revision }
    const text = composeSkillDocument(frontmatter, given.body)
    // Taken from the finished text, stamps included, so it identifies exactly what is written to
    // the file.
    const revisionId = revisionIdOf(text)
    // Must come before the write, while the old text still exists; its id is what the caller gets
    // for undoing the change.
    const snapshotId = await files.keepSnapshot(before)
    // Agents and people can edit the file by other means.
    if ((await draftState(name)).revisionId !== before.revisionId) throw staleDraft('草稿已变化')
    await writeFileAtomic(before.filename, text)

    const { title, description, version, tags, triggers } = given.frontmatter
    try {
      await store.update(({ skills }) => {
        // `publishState` and `createdAt` stand before `...known` and are mere defaults, so a known
        // skill keeps its own. Whatever stands after it is replaced by what the new text says.
        const known = ownEntry(skills, name)
        const change = { version: scalarText(version), hash: revisionId, revision, snapshotId, updatedAt }
        skills[name] = {
          publishState: 'draft',
          createdAt: updatedAt,
          ...known,
          name,
          title: scalarText(title) || known?.title || name,
          description: scalarText(description),
          version: scalarText(version),
          tags: textsOf(tags),
          triggers: textsOf(triggers),
          repoPath: folderOf(name),
          updatedAt,
          lastHash: revisionId,
          revisionId,
          revision,
          history: [...(known?.history ?? []), change],
        }
      })
    } catch (error) {
      // The file was written before the registry, so a failed update puts the old text back to
      // keep the two in step. If that fails as well it is only logged, and the caller still gets
      // the registry's error.
      await writeFileAtomic(before.filename, before.content).catch((failure) => {
        log.error('[SkillDrafts] A refused change could not be taken back:', name, failure)
      })
      throw error
    }
    // Stands outside the `try`: by now file and registry agree, and a failing note doesn't undo
    // them.
    await auditLogger.note({
      action: 'update_skill',
      actor,
      scope: 'mivo',
      summary: `更新技能 ${name}`,
      metadata: { name, revisionId, snapshotId },
    })
    const rollbackRef = { tool: 'restore_skill_draft' as const, name, snapshotId }
    return { skillPath: folderOf(name), version: scalarText(version), revisionId, revision, rollbackRef }
  }

  return {
    listSkills: async () => Object.values((await store.load()).skills),
    getSkill: async (name) => ownEntry((await store.load()).skills, name) ?? null,

    async createSkill(skill, { actor = 'system' } = {}) {
      // Defaults stand in for undefined only: a missing title becomes the name, while an empty one
      // stays empty and gives a body without a heading.
      const { name, title = name, description = '', triggers = [], tags = [], force = false } = skill
      // Comes before `folderOf`, because the name becomes part of a path.
      assertDraftName(name)
      const version = requireSemanticVersion(skill.version ?? FIRST_VERSION)
      const skillPath = folderOf(name)
      const createdAt = new Date().toISOString()
      const frontmatter = {
        name,
        title,
        description,
        version,
        tags,
        triggers,
        created_at: createdAt,
        updated_at: createdAt,
      }
      // The spread brings instructions and examples along; the named values replace the raw ones,
      // so body and frontmatter show the same defaults.
      const body = buildSkillBody({ ...skill, title, description, triggers })
      const text = composeSkillDocument(frontmatter, body)
      const hash = revisionIdOf(text)
      // Starts a fresh history with a single entry. As the record is assigned whole, a forced
      // creation drops the earlier entries.
      const record: SkillRecord = {
        name,
        title,
        description,
        version,
        tags,
        triggers,
        repoPath: skillPath,
        publishState: 'draft',
        createdAt,
        updatedAt: createdAt,
        lastHash: hash,
        history: [{ version, hash, updatedAt: createdAt }],
      }
      // The check for an existing folder and its replacement share one turn of the lock; otherwise
      // two creations of the same name could both find the place free.
      await withDraftLock(name, async () => {
        if (!force && (await entryAt(skillPath))) throw draftRefusal(`技能目录已存在：${skillPath}`)
        await mkdir(files.library(), { recursive: true })
        await files.assertOwnLibrary()
        // Within the registry's turn: one that can't be read costs no draft.
        await store.update(async ({ skills }) => {
          // The entry is set only after the folder is in place, so a failed replacement leaves it
          // as it was.
          await replaceFolder(skillPath, (staging) => writeFile(join(staging, 'SKILL.md'), text))
          skills[name] = record
        })
      })
      await auditLogger.note({
        action: 'create_skill',
        actor,
        scope: 'mivo',
        summary: `创建技能 ${name}`,
        metadata: { name, version },
      })
      return { skillPath, record }
    },

    async updateSkill(name, changes, guard = {}) {
      assertDraftName(name)
      // Held from reading the draft until `commit` is through, so that the new text is built on
      // the same draft that it replaces. `commit` takes no lock itself.
      return withDraftLock(name, async () => {
        const { content } = await draftState(name)
        const { frontmatter: old, body } = needs.skills.extractFrontmatter(content)
        const { description, tags, triggers, instructions, examples } = changes
        // The change's version wins, then the draft's, then `0.1.0`. A draft whose own version
        // isn't valid is refused until a change brings a valid one.
        const version = requireSemanticVersion(changes.version ?? (scalarText(old.version) || FIRST_VERSION))
        // Unknown keys of the old frontmatter survive. An empty description or an empty list
        // counts as given and clears the field.
        const frontmatter = {
          ...old,
          ...(description !== undefined && { description }),
          ...(tags && { tags }),
          ...(triggers && { triggers }),
          version,
        }
        // Only new instructions rebuild the body, and they replace it whole. Otherwise it is kept
        // as written, and a new description or new triggers reach the frontmatter alone.
        const text = instructions
          ? buildSkillBody({
              title: scalarText(old.title) || name,
              description: scalarText(frontmatter.description),
              triggers: textsOf(frontmatter.triggers),
              instructions,
              examples,
            })
          : body
        return commit(name, composeSkillDocument(frontmatter, text), guard)
      })
    },

    async restoreDraft(name, snapshotId, guard = {}) {
      // An old text is committed like any other change, so a restore gets a snapshot of its own
      // and can be undone in turn.
      const content = await files.readSnapshot(name, snapshotId)
      return withDraftLock(name, () => commit(name, content, guard))
    },
  }
}

/**
 * Frontmatter can hold anything: what isn't a list gives an empty one, and items without text are
 * dropped.
 */
const textsOf = (value: unknown): string[] =>
  Array.isArray(value) ? value.map(scalarText).filter(Boolean) : []
