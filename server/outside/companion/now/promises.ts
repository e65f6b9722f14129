import { randomBytes } from 'node:crypto'
import type { ItemKind } from '../../../../contracts/body/item.ts'
import { insertRow } from '../../../base/data/preparedStatements.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { ItemFact } from '../items/itemFact.ts'
import type { CompanionStore, ItemRow, PromiseRow } from '../store/index.ts'
import { historyPromise, isoOf, laterSlot, leadMs, type PromisedTime, slotPromise } from './promiseTimes.ts'

export const PROMISE_TICK_MS = 60_000
const MAX_REVISIONS = 2
const HISTORY_SAMPLES = 5
/** What was given away earlier than that is only met again, at a start for instance. */
const FRESH_MS = 30 * 60_000

export interface LateSaying {
  itemId: string
  ownerUserId: string
  /** The promise that the saying makes, or the one that is broken. */
  promiseId: string
  kind: 'late' | 'broken'
}

/** What a user was promised about an item, as it is shown. */
export interface PromiseReading {
  view: { dueAt: string; label: string; state: PromiseRow['state']; late: boolean }
  /** They were told that it takes longer, and haven't seen it. */
  unseenLate: boolean
  lateKind: LateSaying['kind'] | null
  lateLine: string | null
}

/**
 * By when somebody hears back of a work that they have given away. Who would be kept waiting is told before, with
 * another time: twice, and then once that it didn't work out. Nothing here ever fails.
 */
export interface Promises {
  /** Within the transaction that writes the item; whether a promise has changed. */
  onItemWritten(item: {
    itemId: string
    kind: ItemKind
    fact: ItemFact
    registered: boolean
    nowMs: number
  }): boolean
  hasPromise(itemId: string): boolean
  /** Looks at every open promise; for a timer. */
  tick(): void
  /** The same for one item, at once. */
  watchItem(itemId: string): void
  readPromise(item: Pick<ItemRow, 'item_id' | 'title' | 'phase'>): PromiseReading | null
  /** Promises whose time is over without a word. There should never be any. */
  unspokenOverdueRows(): { promiseId: string; itemId: string; ownerUserId: string; dueAt: string }[]
  /** Answers how many sayings that were. */
  markLateSeen(itemId: string, at: string): number
}

interface Parts {
  store: CompanionStore
  onLate(saying: LateSaying): void
  onChanged(ownerUserId: string): void
  log: Log
  now(): number
}

type Watched = PromiseRow & Pick<ItemRow, 'owner_user_id' | 'phase' | 'closed_at'>

export function createPromises({ store, onLate, onChanged, log, now }: Parts): Promises {
  const { prepare } = store

  function make(itemId: string, time: PromisedTime, madeAt: string, revisedFrom: string | null): string {
    const promiseId = `prm_${randomBytes(9).toString('base64url')}`
    insertRow<PromiseRow>(prepare, 'tp_promises', {
      promise_id: promiseId,
      item_id: itemId,
      due_at: time.dueAt,
      label: time.label,
      basis: time.basis,
      state: 'open',
      revised_from: revisedFrom,
      made_at: madeAt,
    })
    return promiseId
  }

  const openPromiseOf = (itemId: string) =>
    prepare<PromiseRow>(`SELECT * FROM tp_promises WHERE item_id = ? AND state = 'open'`).get(itemId)

  function settle({ promise_id, due_at }: PromiseRow, closedAt: string | null): void {
    const at = isoOf(now())
    prepare('UPDATE tp_promises SET state = ?, settled_at = ? WHERE promise_id = ?').run(
      (closedAt ?? at) <= due_at ? 'kept' : 'broken',
      at,
      promise_id,
    )
  }

  /** How long the same people took for what they have finished, the newest first. */
  function durationsLike(itemId: string, { ownerUserId, speaker }: ItemFact): number[] {
    return prepare<Pick<ItemRow, 'opened_at' | 'closed_at'>>(`
      SELECT opened_at, closed_at FROM tp_items
      WHERE kind = 'work' AND owner_user_id = ? AND item_id <> ? AND outcome IN ('done', 'done_review')
        AND speaker ->> '$.workspaceId' IS ? AND speaker ->> '$.employee' IS ?
      ORDER BY closed_at DESC LIMIT ${HISTORY_SAMPLES}
    `)
      .all(ownerUserId, itemId, speaker.workspaceId, speaker.employee)
      .map((row) => Date.parse(row.closed_at!) - Date.parse(row.opened_at))
  }

  /** Gives up a promise in time, or says that it is broken; null while there is nothing to say. */
  function watchOne(promise: Watched): 'settled' | LateSaying | null {
    const { promise_id: promiseId, item_id: itemId, owner_user_id: ownerUserId, due_at: dueAt } = promise
    const nowMs = now()
    if (promise.phase === 'closed') {
      settle(promise, promise.closed_at)
      return 'settled'
    }
    // Its owner knows that it waits, for them or because they have paused it.
    if (promise.phase === 'waiting') return null
    const revisions = prepare<{ count: number }>(
      `SELECT count(*) AS count FROM tp_promises WHERE item_id = ? AND state = 'revised'`,
    ).get(itemId)!.count
    const isLast = revisions >= MAX_REVISIONS
    if (nowMs < Date.parse(dueAt) - (isLast ? PROMISE_TICK_MS : leadMs(promise))) return null

    const at = isoOf(nowMs)
    prepare('UPDATE tp_promises SET state = ?, late_said_at = ?, settled_at = ? WHERE promise_id = ?').run(
      isLast ? 'broken' : 'revised',
      at,
      at,
      promiseId,
    )
    prepare('UPDATE tp_attention SET seq = ? WHERE item_id = ?').run(store.nextSeq(), itemId)
    if (isLast) return { itemId, ownerUserId, promiseId, kind: 'broken' }
    const next = make(itemId, laterSlot(nowMs, dueAt), at, promiseId)
    return { itemId, ownerUserId, promiseId: next, kind: 'late' }
  }

  /** One that can't be watched now keeps nobody else waiting. */
  function guarded(what: string, work: () => void): void {
    try {
      work()
    } catch (error) {
      log.warn(`[Touchpoints] ${what}`, messageOf(error))
    }
  }

  function watch(condition: string, ...values: unknown[]): void {
    guarded('promise watch failed', () => {
      const open = prepare<Watched>(`
        SELECT promise.*, owner_user_id, phase, closed_at
        FROM tp_promises AS promise JOIN tp_items USING (item_id) WHERE state = 'open' ${condition}
      `).all(...values)
      for (const promise of open) {
        guarded('promise watch failed', () => {
          const said = store.inTransaction(() => watchOne(promise))
          if (!said) return
          if (said !== 'settled') guarded('promise late hand-off failed', () => onLate(said))
          onChanged(promise.owner_user_id)
        })
      }
    })
  }

  return {
    onItemWritten({ itemId, kind, fact, registered, nowMs }) {
      if (kind !== 'work') return false
      try {
        const open = openPromiseOf(itemId)
        if (fact.phase === 'closed') {
          // What has come to nothing keeps no promise, and breaks none.
          if (open && fact.outcome === 'expired') {
            prepare('DELETE FROM tp_promises WHERE promise_id = ?').run(open.promise_id)
          } else if (open) settle(open, fact.closedAt)
          return open !== undefined
        }
        const acceptedMs = Date.parse(fact.openedAt)
        if (!registered || open || !(nowMs - acceptedMs <= FRESH_MS)) return false
        const slot = slotPromise(acceptedMs)
        const time = historyPromise(acceptedMs, durationsLike(itemId, fact), slot) ?? slot
        make(itemId, time, isoOf(acceptedMs), null)
        return true
      } catch (error) {
        log.warn('[Touchpoints] promise not written', itemId, messageOf(error))
        return false
      }
    },

    hasPromise: (itemId) => prepare('SELECT 1 FROM tp_promises WHERE item_id = ?').get(itemId) !== undefined,
    tick: () => watch(''),
    watchItem: (itemId) => watch('AND promise.item_id = ?', itemId),

    readPromise({ item_id: itemId, title, phase }) {
      const promises = prepare<PromiseRow>(
        'SELECT * FROM tp_promises WHERE item_id = ? ORDER BY made_at DESC, rowid DESC',
      ).all(itemId)
      const current = promises.find(({ state }) => state === 'open') ?? promises[0]
      if (!current) return null
      const { due_at: dueAt, label, state } = current
      const said = promises.find((promise) => promise.late_said_at !== null)
      const lateKind = said ? (said.state === 'broken' ? 'broken' : 'late') : null
      return {
        view: { dueAt, label, state, late: current.revised_from !== null || state === 'broken' },
        unseenLate: phase !== 'closed' && said !== undefined && said.late_seen_at === null,
        lateKind,
        lateLine: lateKind && lateLineText({ title, label, kind: lateKind }),
      }
    },

    unspokenOverdueRows: () =>
      prepare<ReturnType<Promises['unspokenOverdueRows']>[number]>(`
        SELECT promise_id AS promiseId, item_id AS itemId, owner_user_id AS ownerUserId, due_at AS dueAt
        FROM tp_promises JOIN tp_items USING (item_id)
        WHERE state = 'open' AND due_at <= ? AND late_said_at IS NULL AND phase = 'doing'
      `).all(isoOf(now())),

    markLateSeen: (itemId, at) =>
      prepare(
        `UPDATE tp_promises SET late_seen_at = ?
         WHERE item_id = ? AND late_said_at IS NOT NULL AND late_seen_at IS NULL`,
      ).run(at, itemId).changes,
  }
}

export function lateLineText(saying: {
  title: string | null
  label: string | null
  kind: LateSaying['kind']
}): string {
  const title = saying.title?.trim() || '那件事'
  return saying.kind === 'broken'
    ? `${title}，我没能按时给你回音。`
    : `${title}要晚了，改到${saying.label || '晚些时候'}。`
}

export const doingLineText = (count: number, earliestLabel: string | null): string =>
  earliestLabel ? `手上 ${count} 件在做，最早的${earliestLabel}给你信儿。` : `手上 ${count} 件在做。`
