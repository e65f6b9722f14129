/*
 * Carries out what is decided about an experience: stopping it, restoring it, confirming it, going
 * back to an older version, and settling a text that waits. Each act runs in one transaction and
 * starts by comparing the head that stands with the one the caller saw. Stop, restore and rollback
 * then add a row copied from an existing one, while confirm and the settling of a review update
 * rows in place. Within an act one decision time is shared by the rows, the closing of reviews and
 * the note. The database work that depends on other rows goes through the steps passed in.
 */
import type { ExperienceReason } from '../../../../contracts/memory/experienceLabels.ts'
import { insertRow } from '../../../base/data/preparedStatements.ts'
import { AppError } from '../../../base/errors.ts'
import type { GovernanceDatabase } from '../governance/governanceDatabase.ts'
import {
  type Binding,
  type EntryKey,
  type EntrySteps,
  EXPERIENCE_COLUMNS,
  type ExperienceRow,
  type ExperienceState,
  isReview,
  isStoppedBySystem,
  withClosed,
} from './experienceRows.ts'

/** What a person has seen when deciding, and who it is. */
export interface Act {
  /** The decision that stood then. Another one meanwhile is never overruled. */
  expectedHeadId: unknown
  /**
   * Stored in decided_by and handed on to the note of the act.
   */
  actor: string
}

/** The decision that stands after an act. */
export interface Outcome {
  /**
   * A new row after stop, restore and rollback; the same head after confirm and a declined review;
   * the pending row itself after an accepted one.
   */
  headId: number
  state: ExperienceState
  /**
   * Null after a stop, because a suppressed row gets no version number.
   */
  version: number | null
}

/** What people decide about experiences. The memory service hears nothing of it, and needn't be there. */
export interface ExperienceActions {
  /**
   * Without a reason it counts as 'employee-suppressed'. The note is used only when the reason is
   * one of the system's.
   */
  suppressExperienceEntry(
    entry: EntryKey,
    act: Act & { reason?: ExperienceReason; note?: string | null },
  ): Outcome
  /** Back to the text that was in use before the stop. */
  restoreExperienceEntry(entry: EntryKey, act: Act): Outcome
  /** From now on no other text takes its place by itself. */
  confirmExperienceHead(entry: EntryKey, act: Act): Outcome
  /**
   * targetId is the id of a row, not the version number that people see.
   */
  rollbackExperienceEntry(entry: EntryKey, act: Act & { targetId: unknown }): Outcome
  /**
   * With fields null, accepting keeps the title and summary of the head.
   */
  resolveExperiencePending(
    pendingId: number,
    act: Act & { decision: unknown; binding: Binding; fields: { title: string; summary: string } | null },
  ): Outcome
}

/**
 * Codes get their prefix here, so HEAD_CHANGED leaves as EXPERIENCE_HEAD_CHANGED. The default 409
 * matters: the routes answer that status with the experience as it now stands.
 */
export const governanceError = (code: string, message: string, statusCode = 409) =>
  new AppError(`EXPERIENCE_${code}`, message, { statusCode })
const invalid = (message: string) => governanceError('INVALID_STATE', message)
const changed = (message: string) => governanceError('HEAD_CHANGED', message)
export const experienceNotFound = () => governanceError('NOT_FOUND', '这条经验不存在', 404)

/** Of a page or of the model; anything else names no row. */
export const rowIdOf = (value: unknown): number =>
  typeof value === 'number' || (typeof value === 'string' && value.trim() !== '') ? Number(value) : Number.NaN

const versionText = (version: number | null) => `v${version ?? '?'}`

export function createExperienceActions(
  { prepare, transaction }: GovernanceDatabase,
  steps: EntrySteps,
): ExperienceActions {
  // The order decides which error people get: no head is a 404, a head that has moved on is
  // HEAD_CHANGED, and only then does the state count. A missing expectedHeadId becomes NaN, which
  // equals no id, so it ends as HEAD_CHANGED too.
  function requireHead(entry: EntryKey, expectedHeadId: unknown, allowed: ExperienceState[]): ExperienceRow {
    const head = steps.headOf(entry)
    if (!head) throw experienceNotFound()
    if (head.id !== rowIdOf(expectedHeadId)) throw changed('这条经验刚刚有了变化,请刷新后再操作')
    if (allowed.includes(head.state)) return head
    throw invalid(head.state === 'suppressed' ? '这条经验已停用,请先恢复使用' : '这条经验当前不能这样操作')
  }

  /** No text is ever changed: a decision that brings one back, or stops it, is a version of its own. */
  function insertManual(
    base: ExperienceRow,
    action: 'suppress' | 'restore' | 'rollback',
    made: { state: ExperienceState; reason?: ExperienceReason; version?: number; by: string; at: number },
  ): number {
    const { state, reason = null, version = null, by, at } = made
    // Padding keeps the suffix at six characters even for short fractions: 0.5 is "0.i" in base
    // 36, which gives "i00000".
    const random = Math.random().toString(36).slice(2, 8).padEnd(6, '0')
    // Serves as the key by which the new row is found again below. Stopping row 12 at time 5000
    // gives, for example, manual:suppress:12:5000:i00000.
    const archiveUri = ['manual', action, base.id, at, random].join(':')
    // Text, hash, handle and title come from the base unchanged, and based_on_id points back to
    // it. A stop passes no version, which later keeps its row out of the possible rollback
    // targets.
    insertRow(prepare, 'experience_versions', {
      entry_uri: base.entryUri,
      account_id: base.accountId,
      ov_user_id: base.ovUserId,
      op: 'update',
      state,
      workspace_id: base.workspaceId,
      routine_id: base.routineId,
      archive_uri: archiveUri,
      trace_complete: 1,
      version,
      content: base.content,
      content_hash: base.contentHash,
      content_source: 'manual',
      // What the service writes from now on is compared with all that it has written.
      extracted_at: steps.lastExtractionOf(base),
      handle: base.handle,
      title: base.title,
      summary: base.summary,
      reject_reason: reason,
      decided_by: by,
      decided_at: at,
      created_at: at,
      based_on_id: base.id,
    })
    return prepare<{ id: number }>(
      'SELECT id FROM experience_versions WHERE entry_uri = ? AND archive_uri = ?',
    ).get(base.entryUri, archiveUri)!.id
  }

  /** Makes a version readable that was so before. */
  function bringBack(
    entry: EntryKey,
    base: ExperienceRow,
    action: 'restore' | 'rollback',
    state: ExperienceState,
    by: string,
  ): Outcome {
    const at = steps.decisionTimeOf(entry)
    // Fetched before the insert, since the new row carries this number. supersedeOthers in turn
    // has to wait for the insert, because it needs the id of the row that stays.
    const version = steps.nextVersionOf(entry)
    const headId = insertManual(base, action, { state, version, by, at })
    steps.supersedeOthers({ ...entry, id: headId }, at)
    const closed = steps.closeReviews(entry, 'superseded-by-change', by, at)
    // Bringing back version 3 as version 7 is noted as v3→v7.
    const reason = withClosed(`${versionText(base.version)}→${versionText(version)}`, closed)
    steps.note(action, entry, { by, at, reason })
    return { headId, state, version }
  }

  // Turns the waiting row itself into the decision instead of adding one. An agreed deletion
  // becomes a stop, a new text becomes the confirmed version.
  function accept(
    pending: ExperienceRow,
    head: ExperienceRow,
    by: string,
    at: number,
    fields: { title: string; summary: string } | null,
  ): Outcome {
    const handle = pending.handle ?? head.handle
    // The values are bound by position and must keep the order of the placeholders, with the row
    // id last.
    const decide = (state: ExperienceState, reason: ExperienceReason | null, version: number | null) =>
      prepare(`
        UPDATE experience_versions
        SET state = ?, reject_reason = ?, version = ?, handle = ?, title = ?, summary = ?, decided_by = ?,
          decided_at = ?
        WHERE id = ?
      `).run(
        ...[state, reason, version, handle, fields?.title ?? head.title, fields?.summary ?? head.summary],
        ...[by, at, pending.id],
      )
    // Nothing is superseded in this branch. The entry queries leave superseded rows out of what
    // stands, and the text used before the stop must remain there to be shown and restored.
    if (pending.rejectReason === 'delete-needs-confirmation') {
      decide('suppressed', 'ov-deleted', null)
      steps.note('accept-delete', pending, { by, at, reason: versionText(head.version) })
      return { headId: pending.id, state: 'suppressed', version: null }
    }
    if (pending.content === null) throw invalid('新内容缺正文,不能采用')
    const version = steps.nextVersionOf(pending)
    decide('confirmed', null, version)
    steps.supersedeOthers(pending, at)
    steps.note('accept', pending, { by, at, reason: versionText(version) })
    return { headId: pending.id, state: 'confirmed', version }
  }

  // Touches only the pending row; the head stays as it is and is returned as the outcome. A
  // refused deletion is recorded as human-kept, a refused text as human-rejected.
  function decline(pending: ExperienceRow, head: ExperienceRow, by: string, at: number): Outcome {
    const isDeletion = pending.rejectReason === 'delete-needs-confirmation'
    prepare(`
      UPDATE experience_versions SET state = 'rejected', reject_reason = ?, decided_by = ?, decided_at = ?
      WHERE id = ?
    `).run(isDeletion ? 'human-kept' : 'human-rejected', by, at, pending.id)
    steps.note(isDeletion ? 'keep' : 'reject-human', pending, { by, at, reason: `#${pending.id}` })
    return { headId: head.id, state: head.state, version: head.version }
  }

  return {
    suppressExperienceEntry(
      entry,
      { expectedHeadId, actor: by, reason = 'employee-suppressed', note = null },
    ) {
      // A system reason narrows the allowed head to published. Any other reason except the default
      // is refused before the transaction begins.
      const bySystem = isStoppedBySystem(reason)
      if (!bySystem && reason !== 'employee-suppressed') throw invalid('不支持的停用原因')
      return transaction(() => {
        // What a person has confirmed only a person stops.
        const head = requireHead(entry, expectedHeadId, bySystem ? ['published'] : ['published', 'confirmed'])
        const at = steps.decisionTimeOf(entry)
        const headId = insertManual(head, 'suppress', { state: 'suppressed', reason, by, at })
        // Waiting reviews end with the stop; they couldn't be settled during it, since that asks
        // for a published or confirmed head.
        const closed = steps.closeReviews(entry, 'superseded-by-change', by, at)
        // A person's stop of version 4 is told as "v4"; one by the system adds the reason and the
        // note, joined by semicolons, and an absent note is dropped.
        const told = [versionText(head.version), ...(bySystem ? [reason, note] : [])].filter(Boolean)
        steps.note('suppress', entry, { by, at, reason: withClosed(told.join(';'), closed) })
        return { headId, state: 'suppressed', version: null }
      })
    },

    restoreExperienceEntry: (entry, { expectedHeadId, actor }) =>
      transaction(() => {
        // Only the check is wanted here. The text comes from the last readable version, and its
        // state comes back with it: what was confirmed is confirmed again.
        requireHead(entry, expectedHeadId, ['suppressed'])
        const base = steps.lastReadableOf(entry)
        if (base?.content == null) throw invalid('找不到停用前的版本,无法恢复')
        return bringBack(entry, base, 'restore', base.state, actor)
      }),

    confirmExperienceHead: (entry, { expectedHeadId, actor: by }) =>
      transaction(() => {
        const head = requireHead(entry, expectedHeadId, ['published'])
        const at = steps.decisionTimeOf(entry)
        // Id and version stay the same, so a page that holds this headId can go on acting with it.
        prepare(`
          UPDATE experience_versions SET state = 'confirmed', decided_by = ?, decided_at = ? WHERE id = ?
        `).run(by, at, head.id)
        steps.note('confirm', entry, { by, at, reason: versionText(head.version) })
        return { headId: head.id, state: 'confirmed', version: head.version }
      }),

    rollbackExperienceEntry: (entry, { targetId, expectedHeadId, actor }) =>
      transaction(() => {
        const head = requireHead(entry, expectedHeadId, ['published', 'confirmed'])
        const target = prepare<ExperienceRow>(`
          SELECT ${EXPERIENCE_COLUMNS} FROM experience_versions
          WHERE id = ? AND entry_uri = ? AND version IS NOT NULL AND content IS NOT NULL
        `).get(rowIdOf(targetId), entry.entryUri)
        // The query ties the target only to the entry's address, so account and user are compared
        // separately.
        if (!target || target.accountId !== head.accountId || target.ovUserId !== head.ovUserId) {
          throw invalid('只能回到这条经验以前用过的版本')
        }
        // A null hash proves nothing about sameness and lets the rollback through. Being a 400,
        // this error doesn't bring the fresh experience along as a conflict does.
        if (target.contentHash !== null && target.contentHash === head.contentHash) {
          throw governanceError('ROLLBACK_UNCHANGED', '这一版和现在用的内容相同', 400)
        }
        // Always confirmed, whatever state the old row has now, because a person chose this text.
        return bringBack(entry, target, 'rollback', 'confirmed', actor)
      }),

    resolveExperiencePending(pendingId, { decision, expectedHeadId, actor: by, binding, fields }) {
      if (decision !== 'accept' && decision !== 'reject') {
        throw invalid('decision 只能是 accept 或 reject')
      }
      return transaction(() => {
        const pending = steps.rowOf(pendingId)
        const isTheirs = pending?.accountId === binding.accountId && pending.ovUserId === binding.ovUserId
        // Another's pending row gets the same answer as one that doesn't exist.
        if (!pending || !isTheirs) throw governanceError('NOT_FOUND', '这条待确认不存在', 404)
        if (!isReview(pending)) throw changed('这条待确认已经处理过了,请刷新')
        const head = requireHead(pending, expectedHeadId, ['published', 'confirmed'])
        // Only the newest review can be settled. If rows 20 and 23 both wait, a decision on 20 is
        // refused.
        if (steps.latestReviewOf(pending)?.id !== pending.id) {
          throw changed('这条经验又有了更新的内容,请刷新后再确认')
        }
        const at = steps.decisionTimeOf(pending)
        const outcome =
          decision === 'accept' ? accept(pending, head, by, at, fields) : decline(pending, head, by, at)
        // Comes after the decision, when the chosen row no longer waits and only the remaining
        // reviews are left to close.
        steps.closeReviews(pending, 'superseded-by-review', by, at)
        return outcome
      })
    },
  }
}
