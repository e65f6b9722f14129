import { setImmediate as nextTurn } from 'node:timers/promises'
import { ITEM_KINDS, type ItemKind } from '../../../../contracts/body/item.ts'
import { createTurns } from '../../../base/async/createTurns.ts'
import { createComplaints } from '../../../base/complaints.ts'
import { insertRow } from '../../../base/data/preparedStatements.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { Promises } from '../now/promises.ts'
import type { AttentionRow, CompanionStore, ItemRow } from '../store/index.ts'
import { createForgetting, FORGOTTEN, type Forgetting } from './forgetting.ts'
import { createClearHistory, isHistory } from './history.ts'
import {
  factToRow,
  type ItemFact,
  itemIdOf,
  meaningOf,
  normalizeFact,
  type Owed,
  rowToFact,
  sourceVersionOf,
} from './itemFact.ts'
import {
  BelongsToNobody,
  createReadContext,
  type ItemSource,
  type ListQuery,
  type ReadContext,
  type WantedItem,
} from './itemSource.ts'
import { type PresenceView, shouldRegister } from './registration.ts'
import { createFollowFolderName } from './renamedFolders.ts'

export interface ItemChange {
  itemId: string
  kind: ItemKind
  ownerUserId: string
  /** 0 for one that is new. */
  previousRevision: number
  revision: number
  registered: boolean
}

type Written = 'invalid' | 'same' | 'skipped' | 'written'
type OneResult = Written | 'no-source' | 'read-failed' | 'absent'

export interface KindSummary {
  written: number
  same: number
  skipped: number
  invalid: number
  vanished: number
  failed: boolean
}

export interface ReconcileOptions {
  /** From when on changes are looked for; without it, and in a full round, the last 30 days. */
  sinceIso?: string
  /** Also closes what is gone, and brings back what the mirror has lost. */
  full?: boolean
  ownerUserId?: string
}

/**
 * Mirrors what concerns an owner from where it is kept. All writes of the mirror pass one queue here, each as one
 * transaction, and nothing that goes wrong reaches whoever has nudged.
 */
export interface ItemProjector extends Forgetting {
  /** Never fails. What is asked for while a round is under way is read between two parts of it. */
  reconcileOne(kind: ItemKind, key: string): Promise<OneResult>
  reconcile(options?: ReconcileOptions): Promise<Partial<Record<ItemKind, KindSummary>>>
  /**
   * Tells that something has changed, and doesn't wait. False when nobody looks. An "undo" names the workspace, and may
   * concern all works that were done there.
   */
  nudge(kind: string, key: unknown): boolean
  /** Removes what ended long ago and nobody waits for. */
  clearHistory(): Promise<number>
  /** People have renamed the folder of a workspace. */
  followFolderName(projectName: string, name: string): Promise<void>
  /** When everything that was asked for so far is done. */
  idle(): Promise<void>
  /** From now on nothing is written. */
  stop(): void
}

export interface ProjectorParts {
  store: CompanionStore
  sources: readonly ItemSource[]
  presenceOf(ownerUserId: string): PresenceView
  graceMs: number
  onItemChanged(change: ItemChange): void
  promises: Pick<Promises, 'hasPromise' | 'onItemWritten' | 'watchItem'>
  log: Log
  now(): number
}

const FULL_WINDOW_DAYS = 30
const DAY_MS = 24 * 60 * 60_000
/** By then a title was found and a held result sent: what is closed for longer is read again only when it is named. */
const SETTLED_AFTER_MS = DAY_MS
/** One transaction holds up the others for a few milliseconds. */
const WRITTEN_AT_ONCE = 50
/** When the first items were taken in: what had ended before is news to nobody. */
const BEGAN_AT = 'items_began_at'

export function createItemProjector(parts: ProjectorParts): ItemProjector {
  const { store, sources, promises, log, now } = parts
  const { prepare } = store
  const inTurn = createTurns()
  /** What doesn't wait for the end of a round, only for its next break. */
  const urgent: (() => Promise<void>)[] = []
  /** What is still to be read; further nudges mean the same reading. */
  const asked = new Map<string, Promise<OneResult>>()
  /** What was read by itself during a round: what the round has of it may be older. */
  const readMeanwhile = new Set<string>()
  const complaints = createComplaints()
  let isStopped = false
  /** Devices begin anew once in a round that fills the mirror again, and not with every item. */
  let isFillingAgain = false
  let beganAt = store.readMeta(BEGAN_AT)
  if (beganAt === null) {
    beganAt = isoOf(now())
    store.writeMeta(BEGAN_AT, beganAt)
  }

  const findItem = (itemId: string) =>
    prepare<ItemRow>('SELECT * FROM tp_items WHERE item_id = ?').get(itemId)
  const findAttention = (itemId: string) =>
    prepare<AttentionRow>('SELECT * FROM tp_attention WHERE item_id = ?').get(itemId)

  const isNew = (kind: ItemKind, item: WantedItem) =>
    shouldRegister(kind, item, {
      presence: () => parts.presenceOf(item.ownerUserId),
      graceMs: parts.graceMs,
      nowMs: now(),
    })
  const isWanted: ReadContext['isWanted'] = (kind, item) =>
    findAttention(itemIdOf(kind, item.key)) !== undefined || isNew(kind, item)

  function tell(change: ItemChange): void {
    try {
      parts.onItemChanged(change)
      // A work that goes on again may be late already.
      if (change.kind === 'work') promises.watchItem(change.itemId)
    } catch (error) {
      log.warn('[Touchpoints] item change not handled', change.itemId, messageOf(error))
    }
  }

  /** In a transaction; the answer is told when it is committed. */
  function write(kind: ItemKind, given: ItemFact): Written | ItemChange {
    const fact = normalizeFact(given)
    if (!fact) {
      log.warn('[Touchpoints] invalid source fact dropped', kind, given.key)
      return 'invalid'
    }
    const itemId = itemIdOf(kind, fact.key)
    const version = sourceVersionOf(fact)
    const mirrored = findItem(itemId)
    if (mirrored?.source_version === version) return 'same'
    const known = findAttention(itemId)
    // What was deleted stays deleted, and what was reported to somebody is never shown to the next one.
    if (known?.meaning_fp === FORGOTTEN) return 'skipped'
    if (mirrored && mirrored.owner_user_id !== fact.ownerUserId) return 'skipped'
    const nowMs = now()
    if (!known && (isHistory(kind, fact, nowMs) || !isNew(kind, fact))) return 'skipped'

    if (known && !mirrored && !isFillingAgain) {
      isFillingAgain = true
      store.renewLedgerEpoch()
    }
    const at = isoOf(nowMs)
    const seq = store.nextSeq()
    const row: ItemRow = { ...factToRow(kind, fact), source_version: version, seq, updated_at: at }
    insertRow(prepare, 'tp_items', row, 'INSERT OR REPLACE')

    const meaning = meaningOf(fact)
    const previousRevision = known?.revision ?? 0
    const revision = known?.meaning_fp === meaning ? previousRevision : previousRevision + 1
    const isOld = !known && fact.closedAt !== null && fact.closedAt < beganAt!
    if (known) {
      prepare('UPDATE tp_attention SET revision = ?, meaning_fp = ?, seq = ? WHERE item_id = ?').run(
        ...[revision, meaning, seq, itemId],
      )
    } else {
      insertRow<AttentionRow>(prepare, 'tp_attention', {
        item_id: itemId,
        registered_at: at,
        revision,
        meaning_fp: meaning,
        seq,
        seen_revision: isOld ? revision : null,
      })
    }
    promises.onItemWritten({ itemId, kind, fact, registered: !known, nowMs })
    recordOwed({ itemId, kind, fact, known, mirrored, revision, isOld, at })
    return { itemId, kind, ownerUserId: fact.ownerUserId, previousRevision, revision, registered: !known }
  }

  /** What is owed for a thing that its source doesn't know of. */
  function ownOwed(itemId: string, kind: ItemKind, isNew: boolean): Owed | null {
    // It was taken in only because its owner had gone.
    if (kind === 'turn' && isNew) return { kind: 'upgraded', target: { type: 'primary' } }
    if (kind === 'work' && promises.hasPromise(itemId))
      return { kind: 'delegated', target: { type: 'primary' } }
    return null
  }

  interface OwedMoment {
    itemId: string
    kind: ItemKind
    fact: ItemFact
    known: AttentionRow | undefined
    mirrored: ItemRow | undefined
    revision: number
    isOld: boolean
    at: string
  }

  function recordOwed({ itemId, kind, fact, known, mirrored, revision, isOld, at }: OwedMoment): void {
    const settle = (settled: AttentionRow['owed_settled']) =>
      prepare('UPDATE tp_attention SET owed_settled = ? WHERE item_id = ?').run(settled, itemId)
    const isClosed = fact.phase === 'closed'
    const owed = fact.owed ?? ownOwed(itemId, kind, !known)
    const recorded = known?.owed_kind ?? null
    if (owed && (!recorded || (recorded === 'upgraded' && owed.kind !== 'upgraded'))) {
      prepare(
        'UPDATE tp_attention SET owed_kind = ?, owed_target = ?, owed_at = coalesce(owed_at, ?) WHERE item_id = ?',
      ).run(owed.kind, JSON.stringify(owed.target), at, itemId)
      const wasClosed = mirrored?.phase === 'closed' && revision === known?.revision
      // It had ended long before anything was owed for it.
      if (isOld || (!recorded && wasClosed && isClosed)) settle('released')
    }
    if (known && revision !== known.revision && isClosed) settle(null)
  }

  function upsertAll(kind: ItemKind, facts: readonly ItemFact[]): Written[] {
    if (isStopped || facts.length === 0) return []
    const results = store.inTransaction(() => facts.map((fact) => write(kind, fact)))
    return results.map((result) => {
      if (typeof result === 'string') return result
      tell(result)
      return 'written'
    })
  }

  const upsert = (kind: ItemKind, fact: ItemFact): Written => upsertAll(kind, [fact])[0] ?? 'skipped'

  /** Says of one that is gone that it came to nothing; null when the mirror doesn't have it open. */
  function closeVanished(kind: ItemKind, key: string): Written | null {
    const row = findItem(itemIdOf(kind, key))
    if (!row || row.phase === 'closed') return null
    return upsert(kind, {
      ...rowToFact(row),
      phase: 'closed',
      outcome: 'expired',
      waitingFor: null,
      attention: 'none',
      must: false,
      decideBy: null,
      page: { mode: 'none' },
      brakes: [],
      closedAt: isoOf(now()),
    })
  }

  async function readOne(source: ItemSource, key: string, ctx = createReadContext({ isWanted })) {
    try {
      const fact = await source.read(key, ctx)
      if (fact) return upsert(source.kind, fact)
      return closeVanished(source.kind, key) ? 'vanished' : 'absent'
    } catch (error) {
      if (!(error instanceof BelongsToNobody)) {
        log.warn('[Touchpoints] source read failed', source.kind, messageOf(error))
      }
      return 'read-failed'
    }
  }

  function inBreak<T>(work: () => Promise<T>): Promise<T> {
    const { promise, resolve, reject } = Promise.withResolvers<T>()
    urgent.push(() => work().then(resolve, reject))
    void inTurn(doUrgent)
    return promise
  }

  async function doUrgent(): Promise<void> {
    for (let work = urgent.shift(); work; work = urgent.shift()) await work()
  }

  /** Between two parts of a round, when nothing that it has read is still to be written. */
  async function giveWay(): Promise<void> {
    await nextTurn()
    await doUrgent()
  }

  /** For one round. A month has tens of thousands of them, and each is asked for. */
  function rememberSettled(): ReadContext['isSettled'] {
    const settled = new Map<ItemKind, Set<string>>()
    const before = isoOf(now() - SETTLED_AFTER_MS)
    const load = (kind: ItemKind) => {
      const ids = prepare('SELECT item_id FROM tp_items WHERE kind = ? AND closed_at < ?').pluck()
      return new Set(ids.all(kind, before) as string[])
    }
    return (kind, key) => {
      if (!settled.has(kind)) settled.set(kind, load(kind))
      return settled.get(kind)!.has(itemIdOf(kind, key))
    }
  }

  /** Those that are to be read one by one: open, or lost by the mirror. */
  function keysToRead(kind: ItemKind, ownerUserId: string | null): string[] {
    const ids = prepare<{ id: string }>(`
      SELECT item_id AS id FROM tp_items
      WHERE kind = @kind AND closed_at IS NULL AND owner_user_id = coalesce(@ownerUserId, owner_user_id)
      UNION ALL
      SELECT item_id FROM tp_attention
      WHERE @ownerUserId IS NULL AND item_id >= @kind || ':' AND item_id < @kind || ';'
        AND meaning_fp <> '${FORGOTTEN}' AND item_id NOT IN (SELECT item_id FROM tp_items)
    `).all({ kind, ownerUserId })
    return ids.map(({ id }) => id.slice(kind.length + 1))
  }

  const worksIn = (projectName: string): string[] =>
    prepare<Pick<ItemRow, 'item_id'>>(
      `SELECT item_id FROM tp_items WHERE kind = 'work' AND speaker ->> '$.workspaceId' = ?`,
    )
      .all(projectName)
      .map(({ item_id }) => item_id.slice('work:'.length))

  async function reconcileKind(source: ItemSource, query: ListQuery): Promise<KindSummary> {
    const { kind } = source
    const summary: KindSummary = {
      written: 0,
      same: 0,
      skipped: 0,
      invalid: 0,
      vanished: 0,
      failed: false,
    }
    const listed = new Set<string>()
    let batch: ItemFact[] = []
    const writeBatch = async () => {
      for (const result of upsertAll(kind, batch)) summary[result]++
      batch = []
      await giveWay()
    }
    try {
      for await (const fact of source.list(query)) {
        if (isStopped) return summary
        listed.add(fact.key)
        if (readMeanwhile.has(itemIdOf(kind, fact.key))) continue
        batch.push(fact)
        if (batch.length === WRITTEN_AT_ONCE) await writeBatch()
      }
      if (batch.length > 0) await writeBatch()
      complaints.settle(kind)
    } catch (error) {
      // What can't be read is not gone. Once is enough until something else is wrong.
      if (complaints.isNew(kind, error)) {
        log.warn('[Touchpoints] source list failed', kind, messageOf(error))
      }
      return { ...summary, failed: true }
    }
    if (!query.isFull) return summary
    for (const key of keysToRead(kind, query.ownerUserId)) {
      if (isStopped) return summary
      if (listed.has(key)) continue
      const result = await readOne(source, key, query.ctx)
      if (result !== 'absent' && result !== 'read-failed') summary[result]++
      await giveWay()
    }
    return summary
  }

  async function reconcileAll({ sinceIso, full = false, ownerUserId }: ReconcileOptions) {
    const summaries: Partial<Record<ItemKind, KindSummary>> = {}
    readMeanwhile.clear()
    const query: ListQuery = {
      ownerUserId: ownerUserId ?? null,
      isFull: full,
      sinceIso: full || !sinceIso ? isoOf(now() - FULL_WINDOW_DAYS * DAY_MS) : sinceIso,
      ctx: createReadContext({ isWanted, ...(full && { isSettled: rememberSettled() }) }),
    }
    for (const source of sources) {
      if (isStopped) break
      summaries[source.kind] = await reconcileKind(source, query)
    }
    isFillingAgain = false
    return summaries
  }

  const reconcileOne: ItemProjector['reconcileOne'] = (kind, key) => {
    const itemId = itemIdOf(kind, key)
    const known = asked.get(itemId)
    if (known) return known
    const reading = inBreak(async () => {
      asked.delete(itemId)
      readMeanwhile.add(itemId)
      const source = sources.find((one) => one.kind === kind)
      if (!source || isStopped) return source ? 'skipped' : 'no-source'
      const result = await readOne(source, key)
      return result === 'vanished' ? 'written' : result
    })
    asked.set(itemId, reading)
    return reading
  }

  return {
    reconcileOne,
    reconcile: (options = {}) => inTurn(() => reconcileAll(options)),
    nudge(kind, key) {
      const known = ITEM_KINDS.find((one) => one === kind)
      if (isStopped || !(known || kind === 'undo') || key === null || key === undefined) return false
      if (known) void reconcileOne(known, String(key))
      else for (const workId of worksIn(String(key))) void reconcileOne('work', workId)
      return true
    },
    idle: () => inTurn(async () => {}),
    stop() {
      isStopped = true
    },
    clearHistory: createClearHistory({ store, now, inBreak, isStopped: () => isStopped }),
    ...createForgetting({ store, now, inBreak, tell }),
    followFolderName: createFollowFolderName({ store, inBreak }),
  }
}

const isoOf = (ms: number) => new Date(ms).toISOString()
