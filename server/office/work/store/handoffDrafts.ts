/*
 * Keeps the offers to move a job to another workspace until they are answered, run out or are
 * withdrawn. Answers are updates that name the state they start from, so the first one takes
 * effect and a later one reports that it changed nothing. Running out takes two steps: the time
 * passes, and a separate sweep then marks the draft `expired` and returns it. When a waiting draft
 * moves to another epoch or its target is renamed, its routing row is copied first and the draft
 * is pointed to the copy.
 */
import { randomUUID } from 'node:crypto'
import { HANDOFF_DRAFT_STATES, type HandoffDraftState } from '../../../../contracts/work/workVocabulary.ts'
import { insertRow } from '../../../base/data/preparedStatements.ts'
import { checkedScope, required, type StoreParts, stateConflict } from './changes.ts'
import type { HandoffDraft, Material, WorkScope } from './records.ts'
import { type HandoffDraftRow, toHandoffDraft } from './rows.ts'

export type NewHandoffDraft = Pick<
  HandoffDraft,
  'takeoverId' | 'requestRef' | 'source' | 'target' | 'contract' | 'routingId' | 'expiresAt'
> & {
  scope: WorkScope
  evidenceRefs?: readonly string[]
  materials?: readonly Material[]
  userChoice?: boolean
}

/** Jobs that would leave their conversation for another workspace, if the user agrees. */
export interface HandoffDrafts {
  /** One that waits for an answer stays the only one of its takeover. */
  insertHandoffDraft(draft: NewHandoffDraft): { replayed: boolean; draft: HandoffDraft }
  getHandoffDraft(scope: WorkScope, draftId: string): HandoffDraft | null
  /**
   * Finds a draft by its id alone, whatever its owner or epoch; the scoped form above answers null
   * when either differs.
   */
  getHandoffDraftForHost(draftId: string): HandoffDraft | null
  findPendingHandoffDraftForHost(takeoverId: string): HandoffDraft | null
  listHandoffDraftsMissingCardForHost(options?: { nowIso?: string; limit?: unknown }): HandoffDraft[]
  /** Whether this call has changed the draft: of a yes and a no at once, only one does. */
  setHandoffDraftState(
    draftId: string,
    change: { to: HandoffDraftState; workId?: string | null; cardMessageId?: string | null },
  ): boolean
  expireHandoffDraftsForHost(nowIso: string): HandoffDraft[]
  /** Another workspace may soon have the name of one that was removed or renamed; nobody has agreed to that one. */
  withdrawHandoffDraftsTo(folderName: string): void
  /**
   * Takes those that still wait for an answer from these epochs into the present one. Where an answer was cut off, its
   * work comes first.
   */
  takeOverHandoffDrafts(epochs: readonly string[], localEpoch: string): void
  /** People have renamed the folder to which they would go. */
  followHandoffTarget(formerName: string, name: string): void
  /** The folder names of every workspace to which a hand-off was drafted. */
  listHandoffTargetWorkspacesForHost(): string[]
}

const MAX_DRAFTS = 200

/** By which the work of a draft is found, once the user has agreed to it. */
export const handoffRequestRef = (draftId: string) => `handoff:${draftId}`

export function createHandoffDrafts({ prepare, now, inTransaction }: StoreParts): HandoffDrafts {
  // `sql` is what follows WHERE, and the values are bound in the order of its placeholders.
  const findOne = (sql: string, ...values: unknown[]) => {
    const row = prepare<HandoffDraftRow>(`SELECT * FROM cw_handoff_drafts WHERE ${sql}`).get(...values)
    return row ? toHandoffDraft(row) : null
  }
  const findAll = (sql: string, ...values: unknown[]) =>
    prepare<HandoffDraftRow>(`SELECT * FROM cw_handoff_drafts WHERE ${sql}`)
      .all(...values)
      .map(toHandoffDraft)
  const findPending = (takeoverId: string) =>
    findOne(`takeover_id = ? AND state = 'awaiting_confirm'`, takeoverId)

  // The fragment must bring its own WHERE, because the draft's id is appended with AND; that is
  // why some callers write `WHERE true`. A condition with OR would need parentheses, or it would
  // reach other drafts. The result tells whether a row matched, not whether a value differs.
  const set = (draftId: string, sql: string, ...values: unknown[]) =>
    prepare(`UPDATE cw_handoff_drafts SET updated_at = ?, ${sql} AND draft_id = ?`).run(
      now(),
      ...values,
      draftId,
    ).changes > 0

  /** What was offered then stays as it was written down, and is offered once more. */
  function offerAnew({ routingId, localEpoch }: HandoffDraft, [formerName, name] = ['', '']): string {
    const offeredAnew = `wroute_${randomUUID()}`
    // Names are replaced together with their JSON quotes, so renaming docs changes "docs" but not
    // "docs-old". The owner, conversation and request come from the old routing row; the epoch
    // comes from the draft passed in.
    prepare(`
      INSERT INTO cw_routing (
        routing_id, local_epoch, owner_user_id, origin_conversation_id, origin_request_ref, candidates_json, created_at
      )
      SELECT ?, ?, owner_user_id, origin_conversation_id, origin_request_ref, replace(candidates_json, ?, ?), ?
      FROM cw_routing WHERE routing_id = ?
    `).run(offeredAnew, localEpoch, JSON.stringify(formerName), JSON.stringify(name), now(), routingId)
    return offeredAnew
  }

  return {
    insertHandoffDraft: ({ scope, source, target, ...draft }) =>
      inTransaction(() => {
        const { localEpoch, ownerUserId } = checkedScope(scope)
        const takeoverId = required('takeoverId', draft.takeoverId)
        // Looked up in the same transaction as the insert. If a draft is already waiting, it is
        // returned unchanged with `replayed: true`, and the new contract, target and expiry are
        // dropped.
        const pending = findPending(takeoverId)
        if (pending) return { replayed: true, draft: pending }
        const draftId = `whd_${randomUUID()}`
        const at = now()
        // A blank value in any of the required fields throws before the row is written. Without an
        // executor the job is offered to the workspace itself.
        insertRow<HandoffDraftRow>(prepare, 'cw_handoff_drafts', {
          draft_id: draftId,
          local_epoch: localEpoch,
          owner_user_id: ownerUserId,
          takeover_id: takeoverId,
          request_ref: required('requestRef', draft.requestRef),
          source_workspace_id: required('source.workspaceId', source.workspaceId),
          source_conversation_id: required('source.conversationId', source.conversationId),
          target_workspace_id: required('target.workspaceId', target.workspaceId),
          executor_json: JSON.stringify(target.executor ?? { kind: 'workspace' }),
          contract_json: JSON.stringify(draft.contract),
          routing_id: required('routingId', draft.routingId),
          evidence_refs_json: JSON.stringify(draft.evidenceRefs ?? []),
          materials_json: JSON.stringify(draft.materials ?? []),
          user_choice: draft.userChoice ? 1 : 0,
          expires_at: required('expiresAt', draft.expiresAt),
          created_at: at,
          updated_at: at,
        })
        return { replayed: false, draft: findOne('draft_id = ?', draftId)! }
      }),

    getHandoffDraft(scope, draftId) {
      const { localEpoch, ownerUserId } = checkedScope(scope)
      return findOne(
        'draft_id = ? AND local_epoch = ? AND owner_user_id = ?',
        draftId,
        localEpoch,
        ownerUserId,
      )
    },
    getHandoffDraftForHost: (draftId) => findOne('draft_id = ?', draftId),
    findPendingHandoffDraftForHost: findPending,

    listHandoffDraftsMissingCardForHost({ nowIso = now(), limit } = {}) {
      // A missing or unreadable limit becomes 50, and so does 0, since it is falsy. The bounds
      // below turn -3 into 1 and 500 into 200.
      const wanted = Number.parseInt(String(limit), 10) || 50
      return findAll(
        `state = 'awaiting_confirm' AND card_message_id IS NULL AND expires_at > ? ORDER BY created_at, rowid LIMIT ?`,
        nowIso,
        Math.min(Math.max(wanted, 1), MAX_DRAFTS),
      )
    },

    setHandoffDraftState(draftId, { to, workId = null, cardMessageId = null }) {
      if (!HANDOFF_DRAFT_STATES.includes(to)) throw stateConflict('草稿状态无效', { draftId, to })
      // Not a change of state: this only notes the card on which the draft was shown, whatever
      // state it is in. The first card id stays, and true comes back even if the call brought
      // another one.
      if (to === 'awaiting_confirm') {
        return set(draftId, 'card_message_id = coalesce(card_message_id, ?) WHERE true', cardMessageId)
      }
      // Every other state can be reached only from `awaiting_confirm`, so a no that comes after
      // the yes gives false. A yes is also taken from `expired`, needs a `workId`, and keeps a
      // work id that is already recorded. A second yes finds the draft `confirmed` and gives
      // false.
      if (to !== 'confirmed') return set(draftId, `state = ? WHERE state = 'awaiting_confirm'`, to)
      // The user was in time when the answer began.
      return set(
        draftId,
        `state = 'confirmed', work_id = coalesce(work_id, ?) WHERE state IN ('awaiting_confirm', 'expired')`,
        required('workId', workId),
      )
    },

    expireHandoffDraftsForHost: (nowIso) =>
      inTransaction(() => {
        // A draft whose time is exactly `nowIso` is overdue here, and the list of missing cards
        // leaves it out at the same moment, so no draft falls under both. The times are compared
        // as stored, so `nowIso` must have the same format as `expires_at`.
        const overdue = findAll(`state = 'awaiting_confirm' AND expires_at <= ?`, nowIso)
        for (const { draftId } of overdue) {
          set(draftId, `state = 'expired' WHERE state = 'awaiting_confirm'`)
        }
        // These are the drafts as read before the update, so their state still says
        // `awaiting_confirm`.
        return overdue
      }),

    // The state isn't touched: the expiry is brought forward to now, and the next sweep then
    // expires the drafts and returns them like any others. `min` keeps an expiry that has already
    // passed.
    withdrawHandoffDraftsTo: (folderName) =>
      void prepare(`
        UPDATE cw_handoff_drafts SET updated_at = @at, expires_at = min(expires_at, @at)
        WHERE state = 'awaiting_confirm' AND target_workspace_id = @folderName
      `).run({ at: now(), folderName }),

    takeOverHandoffDrafts(epochs, localEpoch) {
      // Looks in the draft's own former epoch, using the reference that the work of an agreed
      // draft carries.
      const hasWork = ({ localEpoch: epoch, ownerUserId, draftId }: HandoffDraft) =>
        prepare(
          'SELECT 1 FROM cw_works WHERE local_epoch = ? AND owner_user_id = ? AND origin_request_ref = ?',
        ).get(epoch, ownerUserId, handoffRequestRef(draftId)) !== undefined
      const waiting = `state = 'awaiting_confirm' AND local_epoch IN (SELECT value FROM json_each(?))`
      // A draft that already has a work is left where it is: its answer had begun, and moving it
      // would offer the same job again.
      const left = findAll(waiting, JSON.stringify(epochs)).filter((draft) => !hasWork(draft))
      if (left.length === 0) return
      inTransaction(() => {
        for (const draft of left) {
          // The new epoch is laid over the draft so that the routing copy belongs to it too; the
          // draft itself follows in the next statement.
          const offeredAnew = offerAnew({ ...draft, localEpoch })
          set(draft.draftId, 'local_epoch = ?, routing_id = ? WHERE true', localEpoch, offeredAnew)
        }
      })
    },

    followHandoffTarget: (formerName, name) =>
      inTransaction(() => {
        // The whole list is read before the first update, so changing the target inside the loop
        // can't disturb the search. Answered or expired drafts keep the former name.
        for (const draft of findAll(`state = 'awaiting_confirm' AND target_workspace_id = ?`, formerName)) {
          const offeredAnew = offerAnew(draft, [formerName, name])
          set(draft.draftId, 'target_workspace_id = ?, routing_id = ? WHERE true', name, offeredAnew)
        }
      }),

    // Covers drafts in every state and epoch, so a workspace stays listed after its offers have
    // been answered or have expired.
    listHandoffTargetWorkspacesForHost: () =>
      prepare('SELECT DISTINCT target_workspace_id FROM cw_handoff_drafts').pluck().all() as string[],
  }
}
