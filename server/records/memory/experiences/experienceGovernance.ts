/*
 * Prepares experiences for display and passes people's decisions on to the actions. A request
 * first needs a complete identity, under which the entry is looked up by its handle; an action is
 * then carried out and the experience read afresh for the answer. Names of workspaces and routines
 * and the results of runs are extras: when they can't be read, ids or null take their place and
 * the rest still works. The checks that protect a decision against a changed head lie in the
 * actions, not here.
 */
import type { Routine } from '../../../../contracts/routines/routine.ts'
import { listOf, parseJson, recordOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import { type ExperienceActions, experienceNotFound, governanceError, rowIdOf } from './experienceActions.ts'
import type { ExperienceEntries, ExperienceEntry } from './experienceEntries.ts'
import { deriveExperienceIndexFields } from './experienceHandle.ts'
import { type Binding, type ExperienceRow, isComplete, isReadable } from './experienceRows.ts'
import type { ExperienceHint, ExperienceTraces, ListedHints } from './experienceTraces.ts'
import { type RunOutcomesNeeds, summarizeExperienceOutcomes } from './runOutcomes.ts'
import { safetyKeywordsIn } from './safetyReview.ts'

export interface ExperienceGovernanceNeeds {
  catalogue: Pick<Catalogue, 'listProjectsMetadata'>
  routines: RunOutcomesNeeds['routines'] & {
    getRoutine(workspacePath: string, routineId: string): Promise<Routine | null>
  }
}

/** What people see of experiences, and do about them. It works without the memory service: what does harm has to stop. */
export interface ExperienceGovernance {
  /**
   * An incomplete identity gives an empty list here, whereas looking up a single experience
   * throws.
   */
  listGovernedExperiences(): Promise<{ entries: object[]; pendingTotal: number }>
  /** Of which ones runs were reminded when a tool failed. */
  listExperienceHints(of: ListedHints): Promise<ExperienceHint[]>
  /** By the handle, with or without its `exp:`. */
  getGovernedExperience(handle: string): Promise<object>
  /** Answers the experience as it is afterwards. */
  applyExperienceAction(
    handle: string,
    action: string,
    body: Record<string, unknown>,
    actor: string,
  ): Promise<object>
}

/**
 * One object supplies the actions, the entry queries and the traces, and it is also spread into
 * the summary of outcomes.
 */
interface Parts extends ExperienceActions, ExperienceEntries, ExperienceTraces {
  /** Whose experiences they are now. */
  identity(): Binding
  now(): number
}

export function createExperienceGovernance(
  { log }: Pick<Environment, 'log'>,
  needs: ExperienceGovernanceNeeds,
  parts: Parts,
): ExperienceGovernance {
  /** Another's experience doesn't exist here. */
  function find(text: string): ExperienceEntry & { handle: string } {
    // Asked anew for each lookup, so a change of identity takes effect with the next request.
    const identity = parts.identity()
    if (!isComplete(identity)) {
      throw governanceError('BINDING_UNAVAILABLE', '现在不知道是谁的记忆库,不能处理履职经验')
    }
    // Only a leading prefix is removed: exp:0123456789ab and 0123456789ab find the same entry. The
    // bare form is what the result carries.
    const handle = text.replace(/^exp:/, '')
    const entry = parts.findExperienceEntry(handle, identity)
    if (!entry) throw experienceNotFound()
    return { ...entry, handle }
  }

  /** Without a name people see the id. */
  async function readNames() {
    // If the catalogue fails, the list is empty and names fall back to ids further down.
    const workspaces = await needs.catalogue.listProjectsMetadata().catch(() => [])
    const byKey = new Map(workspaces.map((workspace) => [workspace.name, workspace]))
    const folderOf = (workspaceId: string) => byKey.get(workspaceId)?.fullPath ?? null
    // Holds promises and not finished names, so entries that are presented at the same time share
    // one read per routine.
    const routineNames = new Map<string, Promise<string>>()

    // Falls back to the id when the workspace is unknown, the read fails or the name is empty. The
    // failure is caught inside, so the shared promise isn't rejected by it.
    async function readRoutineName(workspaceId: string | null, routineId: string): Promise<string> {
      const folder = workspaceId && folderOf(workspaceId)
      const routine = folder ? await needs.routines.getRoutine(folder, routineId).catch(() => null) : null
      return routine?.name || routineId
    }

    async function namesOf({ workspaceId, routineId }: Pick<ExperienceRow, 'workspaceId' | 'routineId'>) {
      // As JSON the pair stays unambiguous; a null workspace differs from one that is called
      // "null".
      const key = JSON.stringify([workspaceId, routineId])
      const reading =
        routineId === null ? null : (routineNames.get(key) ?? readRoutineName(workspaceId, routineId))
      // Stored before the first await of this call, otherwise a parallel call for the same routine
      // would start a second read.
      if (reading) routineNames.set(key, reading)
      return {
        workspaceId,
        routineId,
        workspaceName: workspaceId && (byKey.get(workspaceId)?.displayName || workspaceId),
        routineName: await reading,
      }
    }
    return { folderOf, namesOf }
  }

  function outcomesOf({ key }: ExperienceEntry, folderOf: (workspaceId: string) => string | null) {
    // The results of runs are only an addition. When they can't be summed up, the experience is
    // still shown, with null in their place, and can still be stopped.
    try {
      return summarizeExperienceOutcomes(key, needs, { ...parts, now: parts.now(), folderOf })
    } catch (error) {
      log.warn('[OpenViking] 经验使用结果读取失败:', messageOf(error))
      return null
    }
  }

  async function getGovernedExperience(text: string): Promise<object> {
    const entry = find(text)
    const { head, lastReadable, pending, suppressedNews, history } = entry
    // Two rows are mixed in the answer: id, state and time of decision come from the head, text
    // and version from the shown row. After version 3 is stopped, the state is suppressed while
    // the text of version 3 remains visible.
    const shown = shownOf(entry)
    const { folderOf, namesOf } = await readNames()
    // Governs which actions are offered. This is only a hint for the page, as the state is checked
    // again when the act arrives.
    const inUse = isReadable(head)
    return {
      handle: entry.handle,
      headId: head.id,
      state: head.state,
      stopReason: stopReasonOf(entry),
      version: shown.version,
      title: shown.title,
      summary: shown.summary,
      content: shown.content,
      ...(await namesOf(shown)),
      decidedAt: head.decidedAt,
      actions: {
        suppress: inUse,
        restore: !inUse && lastReadable?.content != null,
        confirm: head.state === 'published',
      },
      pending: pending && presentPending(pending),
      suppressedNews: suppressedNews.map(presentText),
      history: history.map((row) => ({
        ...presentVersionRow(row),
        // A stopped one has to be brought back first.
        rollbackable:
          inUse && row.version !== null && row.content !== null && row.contentHash !== head.contentHash,
      })),
      outcomes: outcomesOf(entry, folderOf),
    }
  }

  // Only the entry's newest waiting text can be decided. The id may come as text from the path, so
  // "23" matches row 23; a different id means the page is out of date.
  function decidePending(entry: ExperienceEntry, body: Record<string, unknown>, actor: string): void {
    const { pending, key } = entry
    if (!pending || pending.id !== rowIdOf(body.pendingId)) {
      throw governanceError('HEAD_CHANGED', '这条待确认已经变化了,请刷新')
    }
    const { decision, expectedHeadId } = body
    // A pending row without content, such as a deletion, yields no fields, and accepting it then
    // keeps the head's title and summary.
    const fields = pending.content === null ? null : deriveExperienceIndexFields(pending)
    // The entry's key doubles as the binding, since it holds account and user.
    parts.resolveExperiencePending(pending.id, { decision, expectedHeadId, actor, binding: key, fields })
  }

  return {
    getGovernedExperience,

    async listGovernedExperiences() {
      const identity = parts.identity()
      if (!isComplete(identity)) return { entries: [], pendingTotal: 0 }
      const { namesOf } = await readNames()
      const listed = parts.listExperienceEntries(identity).map(async (entry) => {
        const { head, pending, suppressedNews } = entry
        // The rest of the shown row goes to namesOf, which takes only the workspace and routine
        // ids from it.
        const { handle, version, title, summary, ...scope } = shownOf(entry)
        return {
          handle: handle ?? head.handle,
          headId: head.id,
          state: head.state,
          stopReason: stopReasonOf(entry),
          version,
          title,
          summary,
          ...(await namesOf(scope)),
          decidedAt: head.decidedAt,
          pending: pending !== null,
          suppressedNews: suppressedNews.length,
        }
      })
      // Entries are presented in parallel, and their order is settled by the sort below.
      const entries = await Promise.all(listed)
      // Sorts by workspace, then routine, then title, in Chinese collation. A missing name counts
      // as empty text and comes first.
      const order = new Intl.Collator('zh-CN')
      entries.sort(
        (one, other) =>
          order.compare(one.workspaceName ?? '', other.workspaceName ?? '') ||
          order.compare(one.routineName ?? '', other.routineName ?? '') ||
          order.compare(one.title ?? '', other.title ?? ''),
      )
      // Counts experiences and not texts: one with two waiting reviews adds one.
      return { entries, pendingTotal: entries.filter(({ pending }) => pending).length }
    },

    async listExperienceHints(of) {
      const identity = parts.identity()
      return isComplete(identity) ? parts.listExperienceHints(identity, of) : []
    },

    async applyExperienceAction(handle, action, body, actor) {
      const entry = find(handle)
      // expectedHeadId goes on unchecked, because requireHead converts and compares it.
      const act = { expectedHeadId: body.expectedHeadId, actor }
      if (action === 'suppress') parts.suppressExperienceEntry(entry.key, act)
      else if (action === 'restore') parts.restoreExperienceEntry(entry.key, act)
      else if (action === 'confirm') parts.confirmExperienceHead(entry.key, act)
      else if (action === 'rollback') {
        // The row to return to comes from the body; whether it belongs to this entry is checked in
        // the action.
        parts.rollbackExperienceEntry(entry.key, { ...act, targetId: body.targetId })
      } else if (action === 'pending') decidePending(entry, body, actor)
      else throw governanceError('INVALID_STATE', '不支持的操作')
      // Looks the entry up again, because the one found above still shows the state before the
      // act.
      return getGovernedExperience(handle)
    },
  }
}

/** While it is stopped, the version that was in use before. */
const shownOf = ({ head, current, lastReadable }: ExperienceEntry) =>
  isReadable(head) ? head : (lastReadable ?? current)

/**
 * Taken from current and not from the head, so that a row that arrived with an inherited stop
 * doesn't hide why the experience was stopped.
 */
const stopReasonOf = ({ head, current }: ExperienceEntry) => (isReadable(head) ? null : current.rejectReason)

const presentText = ({ id, content, sourceRunId, createdAt }: ExperienceRow) => ({
  id,
  content,
  sourceRunId,
  createdAt,
})

/**
 * Contradictions are dug out of the JSON in checkNote, under checks; a null note is parsed as
 * empty text. A null content can occur, since deletions wait here as well.
 */
const presentPending = (row: ExperienceRow) => ({
  ...presentText(row),
  kind: row.rejectReason === 'delete-needs-confirmation' ? 'delete' : 'rewrite',
  /** It may tell how another routine works. */
  mixed: row.rejectReason === 'tainted-base',
  contradictions: listOf(recordOf(recordOf(parseJson(row.checkNote ?? '')).checks).contradictions),
  keywords: safetyKeywordsIn(row.content),
})

/**
 * The reason is handed out as stored, and manual marks the rows that insertManual added for a
 * stop, restore or rollback.
 */
const presentVersionRow = (row: ExperienceRow) => ({
  id: row.id,
  version: row.version,
  state: row.state,
  reason: row.rejectReason,
  manual: row.contentSource === 'manual',
  sourceRunId: row.sourceRunId,
  decidedBy: row.decidedBy,
  decidedAt: row.decidedAt,
  createdAt: row.createdAt,
  content: row.content,
})
