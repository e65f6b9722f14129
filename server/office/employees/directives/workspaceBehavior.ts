/*
 * Keeps the rules of a workspace in a marked block of its `CLAUDE.md`, and the user's text around
 * that block apart from them. A change or a rollback is first planned from the file as it stands;
 * a preview stops there, while the writing methods go on to keep the former block as a numbered
 * snapshot, replace it in the file and note an audit record. Whatever writes the file takes its
 * turn on the path of `CLAUDE.md`, so that plan and write form one step. The file is handled as
 * latin1 text and decoded as UTF-8 only where its words are needed.
 */
import { rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { codeOf } from '../../../base/errors.ts'
import { changeProtected } from '../../../base/files/changeProtected.ts'
import { isPathInside, resolveLinks } from '../../../base/files/pathInside.ts'
import { readSmallFile } from '../../../base/files/readSmallFile.ts'
import type { IsUntouched } from '../../../base/files/rememberFiles.ts'
import type { Files } from '../../../workspaces/files/index.ts'
import { replaceFile } from '../../../workspaces/files/replaceFile.ts'
import { audit, type By, type EmployeeRegistryNeeds } from '../employeeRegistry.ts'
import { rulesElsewhere } from '../errors.ts'
import {
  type AppliedChange,
  applyDirectiveChanges,
  assertDirectiveBudget,
  type DirectiveBudget,
  type DirectiveChange,
  type DirectiveDiff,
  defaultOrigin,
  diffDirectiveEntries,
  WORKSPACE_DIRECTIVE_LIMITS,
} from './directiveChanges.ts'
import {
  type DirectiveEntry,
  parseDirectiveDocument,
  readWordsAbove,
  renderDirectiveDocument,
} from './directiveDocument.ts'
import { listSnapshots, readSnapshot, writeSnapshot } from './directiveSnapshots.ts'
import { extractWorkspaceBlock, injectWorkspaceBlock } from './workspaceBlock.ts'

export interface WorkspaceBehaviorNeeds extends EmployeeRegistryNeeds {
  files: Pick<Files, 'changeProtected'>
}

interface Change {
  workspacePath: string
  changes: readonly DirectiveChange[]
  /**
   * An empty string counts as missing, too: the default origin then takes its place.
   */
  origin?: string | undefined
}

interface Rollback {
  workspacePath: string
  workspaceId: string
  toSnapshot: number | string
}

interface Changed {
  diff: DirectiveDiff
  applied: AppliedChange[]
  budget: DirectiveBudget
}

/**
 * The rules of a workspace, for whoever works there. They stand in a block of its `CLAUDE.md`, which agents read by
 * themselves; the rest of that file is the user's. Every change keeps the block that it replaces.
 */
export interface WorkspaceBehaviorService {
  readDirectives(workspacePath: string): Promise<{ entries: DirectiveEntry[] }>
  /** Fails wherever the change itself would fail, and writes nothing. */
  previewChanges(change: Change): Promise<Changed>
  updateDirectives(
    change: Change & { workspaceId: string },
    by?: By,
  ): Promise<Changed & { workspaceId: string; snapshot: number }>
  previewRollback(
    rollback: Rollback,
  ): Promise<{ restoreSnapshot: number; availableSnapshots: number[]; diff: DirectiveDiff }>
  rollbackDirectives(
    rollback: Rollback,
    by?: By,
  ): Promise<{ workspaceId: string; restoredSnapshot: number; snapshot: number; diff: DirectiveDiff }>
  /** What the rest of the file says, which is the user's. Fails where a link leads out of the workspace. */
  readKnowledge(workspacePath: string): Promise<{ claudeMd: string; entries: DirectiveEntry[] }>
  /** The rules stay as they are. What the user had written is in a protection point. */
  replaceKnowledge(workspace: { workspacePath: string; workspaceId: string }, claudeMd: string): Promise<void>
  /** For a workspace that is deleted. */
  forgetSnapshots(workspaceId: string): Promise<void>
}

export function createWorkspaceBehaviorService(
  { paths, stateFiles }: Environment,
  needs: WorkspaceBehaviorNeeds,
): WorkspaceBehaviorService {
  // Named like the workspace's other state: keys that differ in a character never share a folder.
  const snapshotsOf = (workspaceId: string) =>
    join(paths.getMivoSnapshotsDir(), 'workspace-directives', basename(paths.getProjectStateDir(workspaceId)))

  // Works out a change without writing anything. The preview and the real update both come through
  // here, so whatever throws for one throws for the other.
  async function planChange({ workspacePath, changes, origin }: Change) {
    const place = await findPlace(workspacePath)
    const file = await readRules(workspacePath)
    const { entries, applied } = applyDirectiveChanges(file.entries, changes, {
      defaultOrigin: origin || defaultOrigin(),
    })
    const document = renderDirectiveDocument(entries, readWordsAbove(file.block))
    // Needs the rendered document besides the entries, so it comes after the rendering. If it
    // throws, neither a snapshot nor the file has been written yet.
    const budget = assertDirectiveBudget(entries, WORKSPACE_DIRECTIVE_LIMITS, document)
    const changed = { diff: diffDirectiveEntries(file.entries, entries), applied, budget }
    return { place, file, document, changed }
  }

  // The diff runs from the present entries to those of the snapshot: it tells what going back
  // would do, not what has happened since.
  async function planRollback({ workspacePath, workspaceId, toSnapshot }: Rollback) {
    const place = await findPlace(workspacePath)
    const file = await readRules(workspacePath)
    const snapshot = await readSnapshot(snapshotsOf(workspaceId), toSnapshot)
    return {
      place,
      file,
      snapshot,
      diff: diffDirectiveEntries(file.entries, parseDirectiveDocument(snapshot.text)),
    }
  }

  /** Answers the number under which the former block is kept. Around it the user may be writing right now. */
  async function replaceBlock(
    { workspaceId, workspacePath }: { workspaceId: string; workspacePath: string },
    { place, file }: { place: string; file: Rules },
    document: string,
  ): Promise<number> {
    const folder = snapshotsOf(workspaceId)
    // One above the last number listed, or 1 when there is none: after 1, 2 and 5 comes 6. This
    // relies on an ascending list, and on callers that hold the turn of the file while the number
    // is taken and used.
    const snapshot = ((await listSnapshots(folder)).at(-1) ?? 0) + 1
    const keep = async () => {
      // This is the block as the plan read it. It is empty where the file had none, as before the
      // first change.
      await writeSnapshot(folder, snapshot, file.block)
      return { snapshot }
    }
    // Gives each UTF-8 byte of the document a character of its own, to match the text of the file.
    // A sign like 准 becomes three characters here and the same three bytes again when written as
    // latin1; without this step, latin1 would keep only the low byte of it.
    const block = Buffer.from(document).toString('latin1')
    await changeProtected([place], keep, async (isUntouched) => {
      // Read anew instead of taken from the plan: what the user has saved around the block since
      // then has to be in the new file.
      const { bytes } = await readRules(workspacePath)
      return replaceFile(place, Buffer.from(injectWorkspaceBlock(bytes, block), 'latin1'), isUntouched)
    })
    return snapshot
  }

  // The key is the path before links are resolved, the same for each method that writes the file.
  // Reads and previews don't wait for it.
  const inTurn = <T>(workspacePath: string, work: () => Promise<T>) =>
    stateFiles.inTurn(claudeMdOf(workspacePath), work)

  return {
    readDirectives: async (workspacePath) => ({ entries: (await readRules(workspacePath)).entries }),
    previewChanges: async (change) => (await planChange(change)).changed,

    updateDirectives: (change, by = {}) =>
      inTurn(change.workspacePath, async () => {
        const { workspaceId } = change
        // What remains in `found` is `place` and `file`, just what replaceBlock needs of the plan.
        const { changed, document, ...found } = await planChange(change)
        const snapshot = await replaceBlock(change, found, document)
        const metadata = { workspaceId, snapshot, ...changed }
        // Comes after the write, so a change that throws on its way leaves no record.
        await audit(
          needs,
          'train_workspace_directives',
          by,
          `更新工作空间 ${workspaceId} 的场所准则`,
          metadata,
        )
        return { workspaceId, snapshot, ...changed }
      }),

    async previewRollback(rollback) {
      const { snapshot, diff } = await planRollback(rollback)
      return { restoreSnapshot: snapshot.version, availableSnapshots: snapshot.available, diff }
    },

    rollbackDirectives: (rollback, by = {}) =>
      inTurn(rollback.workspacePath, async () => {
        const { workspaceId } = rollback
        const { snapshot: restored, diff, ...found } = await planRollback(rollback)
        // The text of the snapshot goes in as it was kept, not rendered anew from its entries. The
        // rules it replaces get a number of their own: with 1 to 3 present, going back to 1 keeps
        // them as 4, so a rollback can be rolled back.
        const snapshot = await replaceBlock(rollback, found, restored.text)
        const result = { workspaceId, restoredSnapshot: restored.version, snapshot, diff }
        const summary = `回滚工作空间 ${workspaceId} 的场所准则至快照 v${restored.version}`
        await audit(needs, 'rollback_workspace_directives', by, summary, result)
        return result
      }),

    async readKnowledge(workspacePath) {
      // Called only to throw where the link leads out of the workspace, before anything is read
      // from there.
      await findPlace(workspacePath)
      const { bytes, entries } = await readRules(workspacePath)
      return { claudeMd: knowledgeIn(bytes), entries }
    },

    replaceKnowledge: ({ workspacePath, workspaceId }, claudeMd) =>
      inTurn(workspacePath, async () => {
        const place = await findPlace(workspacePath)
        const wanted = claudeMd.trim()
        const present = knowledgeIn((await readRules(workspacePath)).bytes)
        // Both sides are trimmed, so a text that differs only in blanks at its ends leaves the
        // file alone.
        if (present === wanted) return
        const replace = async (isUntouched?: IsUntouched) => {
          // The block is taken from the file at the moment of writing, so the rules that go back
          // in are the present ones.
          const { found, block } = extractWorkspaceBlock((await readRules(workspacePath)).bytes)
          // An empty text stays empty instead of becoming a lone line break. For a text without
          // markers, the block is then appended below it, wherever it stood before.
          const text = Buffer.from(wanted && `${wanted}\n`).toString('latin1')
          const bytes = Buffer.from(found ? injectWorkspaceBlock(text, block) : text, 'latin1')
          return replaceFile(place, bytes, isUntouched)
        }
        // Where the user had written nothing, there is nothing to protect, so no protection point
        // is made.
        if (present === '') return void (await replace())
        const items = [{ path: place, relativePath: 'CLAUDE.md' }]
        const protection = { projectName: workspaceId, actor: 'system', reason: 'auto pre-playbook', items }
        await needs.files.changeProtected(protection, replace)
      }),

    // With `force`, a workspace that never had a snapshot is no error.
    forgetSnapshots: (workspaceId) => rm(snapshotsOf(workspaceId), { recursive: true, force: true }),
  }
}

const claudeMdOf = (workspacePath: string) => join(workspacePath, 'CLAUDE.md')

interface Rules {
  /** The file, a character for each byte: the user's part may be in any encoding and has to stay as it is. */
  bytes: string
  block: string
  entries: DirectiveEntry[]
}

/** The user's part, as a text. */
function knowledgeIn(bytes: string): string {
  // Both parts are joined before they are decoded and trimmed: `a` with two line breaks before the
  // block and one after it comes out as `a`.
  const { before, after } = extractWorkspaceBlock(bytes)
  return Buffer.from(before + after, 'latin1')
    .toString()
    .trim()
}

async function readRules(workspacePath: string): Promise<Rules> {
  const bytes = await readSmallFile(claudeMdOf(workspacePath), { encoding: 'latin1' }).catch(
    (error: unknown) => {
      // No file means no text and no rules. Any other failure has to reach the caller, or a file
      // that can't be read would pass for an empty one.
      if (codeOf(error) === 'ENOENT') return ''
      throw error
    },
  )
  // The markers are plain ASCII, so they can be found before decoding, whatever encoding the
  // user's part has.
  const block = Buffer.from(extractWorkspaceBlock(bytes).block, 'latin1').toString()
  return { bytes, block, entries: parseDirectiveDocument(block) }
}

/** The file itself where `CLAUDE.md` is a link, which has to stay one. It must not lead out of the workspace. */
async function findPlace(workspacePath: string): Promise<string> {
  const path = claudeMdOf(workspacePath)
  // The folder is resolved as well, since the workspace may itself be reached through a link; its
  // own file would otherwise seem to lie elsewhere.
  const [folder, file] = await Promise.all([workspacePath, path].map(resolveLinks))
  if (!isPathInside(folder!, file!)) throw rulesElsewhere(path)
  return file!
}
