import { randomUUID } from 'node:crypto'
import { BLOCKER_CARD_STATES, type BlockerCardState } from '../../../../contracts/work/workVocabulary.ts'
import { insertRow } from '../../../base/data/preparedStatements.ts'
import {
  assertTransition,
  type Expected,
  required,
  type StoreParts,
  stateConflict,
  type WorkChanges,
} from './changes.ts'
import {
  type AttemptEndState,
  type Blocker,
  type BlockerContent,
  EMPLOYEE_AWAY,
  WORKSPACE_AWAY,
  type Work,
} from './records.ts'
import { type BlockerRow, blockerFingerprint, jsonOr, toBlocker, toWork, type WorkRow } from './rows.ts'

export interface NewWait extends Expected {
  blocker: BlockerContent
  expiresAt: string
}

export interface Parked {
  work: Work
  blocker: Blocker
  /** Something has arrived that the ended attempt did not see. */
  pendingSupplements: boolean
}

/** Why a work waits, and whether the user has read it. */
export interface Waiting {
  parkWaiting(workId: string, wait: NewWait & { attemptEndState: AttemptEndState }): Parked
  /** An attempt that could not begin; what set it off sets off no second one. */
  returnToWaiting(workId: string, wait: NewWait): Parked
  /** A work that waits has another reason to. What has arrived meanwhile still counts as new. */
  waitInstead(workId: string, wait: NewWait): Parked
  getOpenBlocker(workId: string): Blocker | null
  /** The oldest first, closed ones too. */
  listBlockers(workId: string): Blocker[]
  /** Open ones; by default those whose card is still to be written. */
  listBlockersForCardForHost(states?: readonly string[]): Blocker[]
  /** Whether this call has changed the card. */
  setBlockerCardState(blockerId: string, card: { to: BlockerCardState; messageId?: string | null }): boolean
}

type Reasoned = Pick<BlockerRow, 'kind' | 'reason_json'> | undefined

const hasCode = (blocker: Reasoned, kind: Blocker['kind'], code: string) =>
  blocker?.kind === kind && jsonOr<Blocker['reason']>(blocker.reason_json, {}).code === code

/** The agent of the last attempt may still be at work. */
export const isStopUnconfirmed = (blocker: Reasoned) =>
  hasCode(blocker, 'execution_interrupted', 'stop_unconfirmed')

/** Whatever arrives for such a work, it goes on only at the user's word, or with its workspace and employee. */
export const holdsResumption = (blocker: Reasoned) =>
  blocker?.kind === 'paused' ||
  isStopUnconfirmed(blocker) ||
  hasCode(blocker, 'resource_unavailable', WORKSPACE_AWAY) ||
  hasCode(blocker, 'resource_unavailable', EMPLOYEE_AWAY)

const DELIVERED: readonly BlockerCardState[] = ['published', 'suppressed', 'skipped']

export function createWaiting({ prepare, now, inTransaction }: StoreParts, changes: WorkChanges): Waiting {
  /** The same problem again, with nothing new from the user: they know it already. */
  function isKnown(work: WorkRow, fingerprint: string): boolean {
    const last = prepare<BlockerRow>(
      'SELECT * FROM cw_blockers WHERE work_id = ? ORDER BY rowid DESC LIMIT 1',
    ).get(work.work_id)
    if (last?.fingerprint !== fingerprint || !DELIVERED.includes(last.card_state)) return false
    const cursor = changes.findAttempt(work.work_id, work.current_attempt_no)?.supplement_cursor ?? 0
    const before = changes.toldBefore(work.work_id, work.current_attempt_no)
    const broughtMaterial = prepare(`
      SELECT 1 FROM cw_outcomes
      WHERE work_id = ? AND kind = 'supplement' AND rowid > ? AND rowid <= ? AND body_json ->> '$.material'
    `).get(work.work_id, before, cursor)
    return broughtMaterial === undefined
  }

  function park(
    work: WorkRow,
    { blocker, expiresAt }: NewWait,
    attemptEndState: AttemptEndState,
    baseline: number,
  ): Parked {
    const { work_id: workId } = work
    const fingerprint = blockerFingerprint(blocker)
    const card = isKnown(work, fingerprint) ? 'suppressed' : 'pending'
    const at = now()
    changes.endAttempt(work, attemptEndState)
    insertRow<BlockerRow>(prepare, 'cw_blockers', {
      blocker_id: `wblk_${randomUUID()}`,
      work_id: workId,
      attempt_no: work.current_attempt_no,
      kind: blocker.kind,
      gaps_json: JSON.stringify(blocker.gaps),
      completed_scope_json: JSON.stringify(blocker.completedScope),
      resolvable_by_json: JSON.stringify(blocker.resolvableBy),
      reason_json: JSON.stringify(blocker.reason),
      fingerprint,
      supplement_baseline: baseline,
      card_state: card,
      expires_at: required('expiresAt', expiresAt),
      created_at: at,
      updated_at: at,
    })
    const parked = changes.change(work, { phase: 'waiting_input', waiting_since: at, stop_reason: null })
    return {
      work: toWork(parked),
      blocker: toBlocker(changes.findOpenBlocker(workId)!),
      pendingSupplements: changes.latestSupplement(workId) > baseline,
    }
  }

  return {
    parkWaiting: (workId, { attemptEndState, ...wait }) =>
      inTransaction(() => {
        const work = changes.read(workId, wait)
        assertTransition(work, 'waiting_input')
        // One that never began has taken up nothing.
        return park(work, wait, attemptEndState, changes.consumedUpTo(workId))
      }),

    returnToWaiting: (workId, wait) =>
      inTransaction(() => {
        const work = changes.read(workId, wait)
        if (work.phase !== 'resume_queued') {
          throw stateConflict(`工作已处于 ${work.phase}，不能退回等待`, { workId })
        }
        return park(work, wait, 'not_started', changes.latestSupplement(workId))
      }),

    waitInstead: (workId, wait) =>
      inTransaction(() => {
        const work = changes.read(workId, wait)
        const present = changes.findOpenBlocker(workId)
        if (work.phase !== 'waiting_input') {
          throw stateConflict(`工作已处于 ${work.phase}，没有在等待`, { workId })
        }
        changes.closeBlocker(workId, 'superseded')
        return park(work, wait, 'not_started', present?.supplement_baseline ?? 0)
      }),

    getOpenBlocker(workId) {
      const blocker = changes.findOpenBlocker(workId)
      return blocker ? toBlocker(blocker) : null
    },
    listBlockers: (workId) =>
      prepare<BlockerRow>('SELECT * FROM cw_blockers WHERE work_id = ? ORDER BY rowid')
        .all(workId)
        .map(toBlocker),

    listBlockersForCardForHost: (states = ['pending', 'waiting_origin_idle']) =>
      prepare<BlockerRow>(`
        SELECT * FROM cw_blockers
        WHERE state = 'open' AND card_state IN (SELECT value FROM json_each(?))
        ORDER BY created_at, rowid
      `)
        .all(JSON.stringify(states))
        .map(toBlocker),

    setBlockerCardState(blockerId, { to, messageId = null }) {
      if (!BLOCKER_CARD_STATES.includes(to)) throw stateConflict('阻碍卡状态无效', { blockerId, to })
      const at = now()
      const published = to === 'published' ? [required('messageId', messageId), at] : [null, null]
      // A card that was written just before the wait ended was written all the same.
      const { changes: changed } = prepare(`
        UPDATE cw_blockers SET
          card_state = @to, updated_at = @at,
          card_message_id = coalesce(@messageId, card_message_id),
          card_published_at = coalesce(@publishedAt, card_published_at)
        WHERE blocker_id = @blockerId AND card_state <> 'published' AND (state = 'open' OR @to = 'published')
      `).run({ to, at, blockerId, messageId: published[0], publishedAt: published[1] })
      return changed > 0
    },
  }
}
