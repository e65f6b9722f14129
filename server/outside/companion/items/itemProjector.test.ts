/*
 * Runs the projector against a real store in a test environment, with sources that are plain maps
 * in memory. A test puts facts into `kept`, lets a round or a single reading pass, and then looks
 * at the rows of the two tables and at the changes that were told. Clock, presence and the
 * readability of the sources are variables that the projector asks through closures, so a test can
 * change them between two calls. The setup begins each test with an empty `kept` and the clock at
 * START.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestEnvironment, type TestEnvironment } from '../../../base/testEnvironment.ts'
import { type AttentionRow, type CompanionStore, createCompanionStore, type ItemRow } from '../store/index.ts'
import type { ItemFact } from './itemFact.ts'
import { createItemProjector, type ItemChange, type ItemProjector } from './itemProjector.ts'
import type { ItemSource } from './itemSource.ts'
import type { PresenceView } from './registration.ts'

const START = Date.parse('2026-11-11T02:00:00Z')
const MINUTE = 60_000

let env: TestEnvironment
let store: CompanionStore
let projector: ItemProjector
let changes: ItemChange[]
let now: number
let presence: PresenceView
/** What is kept elsewhere, by kind and key. */
let kept: Record<'turn' | 'work' | 'routine', Map<string, ItemFact>>
let reads: string[]
let isBroken: boolean
/**
 * Called within `onItemChanged`, so a test can act in the middle of a round, after a batch is
 * committed and before the round goes on.
 */
let atChange = () => {}

beforeEach(() => {
  env = createTestEnvironment()
  store = createCompanionStore(env)
  changes = []
  reads = []
  now = START
  isBroken = false
  presence = { state: 'present', unsureSince: null }
  kept = { turn: new Map(), work: new Map(), routine: new Map() }
  // Comes last, as `create` takes hold of the maps in `kept` and reads the clock for the moment at
  // which the first items were taken in.
  projector = create()
})

afterEach(() => env.end())

/**
 * May be called again in a test: the second projector works on the same store and maps, as after a
 * restart.
 */
function create(): ItemProjector {
  const refuse = () => {
    if (isBroken) throw new Error('not readable')
  }
  const sources = Object.entries(kept).map(
    ([kind, facts]): ItemSource => ({
      kind: kind as ItemSource['kind'],
      async *list() {
        refuse()
        // As they were when somebody began to look.
        yield* [...facts.values()]
      },
      async read(key) {
        refuse()
        // Only single readings are noted, not what `list` yields, so `reads` shows what was asked
        // for by name.
        reads.push(key)
        return facts.get(key) ?? null
      },
    }),
  )
  return createItemProjector({
    store,
    sources,
    presenceOf: () => presence,
    graceMs: 2 * MINUTE,
    onItemChanged(change) {
      changes.push(change)
      atChange()
    },
    promises: { onItemWritten: () => false, hasPromise: () => false, watchItem() {} },
    log: env.log,
    now: () => now,
  })
}

/**
 * Replaces the whole fact and doesn't merge it with the former one: what isn't given again, such
 * as `owed`, falls back to the default.
 */
function keep(kind: keyof typeof kept, key: string, fact: Partial<ItemFact> = {}): void {
  kept[kind].set(key, {
    key,
    ownerUserId: '1',
    sourceRef: { projectName: 'sales', conversationIds: [`talk-${key}`] },
    title: '周报',
    speaker: { workspaceId: 'sales', workspace: '销售', employee: null },
    phase: 'doing',
    outcome: null,
    waitingFor: null,
    attention: 'none',
    must: false,
    gist: null,
    brief: [],
    decideBy: null,
    page: { mode: 'native' },
    brakes: [],
    openedAt: new Date(START).toISOString(),
    closedAt: null,
    ...fact,
  })
}

/**
 * Takes the end from the clock at the moment of the call, so `now` has to be set before.
 */
const closed = (outcome: ItemFact['outcome'] = 'done', more: Partial<ItemFact> = {}): Partial<ItemFact> => ({
  phase: 'closed',
  outcome,
  closedAt: new Date(now).toISOString(),
  ...more,
})

const items = () => store.prepare<ItemRow>('SELECT * FROM tp_items ORDER BY item_id').all()
const attention = (itemId: string) =>
  store.prepare<AttentionRow>('SELECT * FROM tp_attention WHERE item_id = ?').get(itemId)

test('only a new meaning makes a new revision, and nothing new writes nothing', async () => {
  keep('work', 'w')
  await projector.reconcile({ full: true })
  keep('work', 'w', { title: '月报' })
  // The title counts for the source version but not for the meaning: the row is written with a new
  // `seq`, and the revision stays 1. That is the [1, 1] below.
  await projector.reconcileOne('work', 'w')
  const seq = attention('work:w')!.seq
  expect(await projector.reconcileOne('work', 'w')).toBe('same')
  expect(attention('work:w')).toMatchObject({ revision: 1, seq })

  keep('work', 'w', closed())
  await projector.reconcileOne('work', 'w')
  expect(changes.map(({ previousRevision, revision }) => [previousRevision, revision])).toEqual([
    [0, 1],
    [1, 1],
    [1, 2],
  ])
  // Closed without an outcome contradicts itself, so the fact is dropped before anything is
  // compared or written.
  keep('work', 'w', { phase: 'closed' })
  expect(await projector.reconcileOne('work', 'w')).toBe('invalid')
})

test('a mirror that was lost is filled with the same again, and devices begin anew', async () => {
  presence = { state: 'away', unsureSince: null }
  for (const key of ['a', 'b']) keep('turn', key)
  keep('work', 'w', { phase: 'waiting', waitingFor: 'material', attention: 'needed', must: true })
  await projector.reconcile({ full: true })
  keep('work', 'w', closed())
  await projector.reconcile({ full: true })
  const epoch = store.readMeta('ledger_epoch')
  // A row that is written again gets a new `seq` and time; all else has to be equal.
  const known = ({ seq: _, updated_at: __, ...row }: ItemRow) => row
  const before = items().map(known)
  const revisions = before.map(({ item_id }) => attention(item_id)!.revision)

  // With the owner present these turns wouldn't be taken in as new. They come back because their
  // attention rows are still there, and with the same meaning they keep their revisions.
  presence = { state: 'present', unsureSince: null }
  store.prepare('DELETE FROM tp_items').run()
  await projector.reconcile({ full: true })
  expect(items().map(known)).toEqual(before)
  expect(before.map(({ item_id }) => attention(item_id)!.revision)).toEqual(revisions)
  expect(store.readMeta('ledger_epoch')).not.toBe(epoch)
})

test('only what is gone from a store that can be read has come to nothing', async () => {
  keep('work', 'w')
  await projector.reconcile({ full: true })
  kept.work.clear()
  isBroken = true
  // A list that fails ends the work on its kind before missing keys are looked for, so the empty
  // map closes nothing here.
  expect(await projector.reconcile({ full: true })).toMatchObject({ work: { failed: true } })
  expect(await projector.reconcileOne('work', 'w')).toBe('read-failed')
  isBroken = false
  // A round that isn't full doesn't ask for what the list lacks, so the work stays open until the
  // full one.
  await projector.reconcile({ sinceIso: new Date(now).toISOString() })
  expect(items()).toMatchObject([{ phase: 'doing' }])
  expect(await projector.reconcile({ full: true })).toMatchObject({ work: { vanished: 1 } })
  expect(items()).toMatchObject([{ phase: 'closed', outcome: 'expired', attention: 'none' }])
  expect(attention('work:w')!.revision).toBe(2)
})

test('a turn concerns somebody who isn’t there, or to whom it was promised', async () => {
  keep('turn', 'a')
  keep('turn', 'b', { owed: { kind: 'promised', target: { type: 'primary' } } })
  keep('routine', 'r', closed('cancelled'))
  await projector.reconcile({ full: true })
  expect(items().map(({ item_id }) => item_id)).toEqual(['turn:b'])

  presence = { state: 'unsure', unsureSince: now }
  await projector.reconcile({ full: true })
  expect(items()).toHaveLength(1)
  // Three minutes of doubt are more than the two of `graceMs`, so the owner counts as gone and the
  // turn is taken in.
  now += 3 * MINUTE
  await projector.reconcile({ full: true })
  expect(attention('turn:a')).toMatchObject({ owed_kind: 'upgraded', owed_settled: null })
  // A promise takes the place of "upgraded", but what is owed is no part of the meaning: the
  // revision stays 1.
  keep('turn', 'a', { owed: { kind: 'promised', target: { type: 'primary' } } })
  await projector.reconcileOne('turn', 'a')
  expect(attention('turn:a')).toMatchObject({ owed_kind: 'promised', revision: 1 })
})

test('a notice is owed once for each end, and not for one from before anything was owed', async () => {
  const owed = { kind: 'delegated', target: { type: 'primary' } } as const
  keep('work', 'w', { owed })
  keep('work', 'old', closed())
  await projector.reconcile({ full: true })
  const settle = (settled: string) =>
    store.prepare(`UPDATE tp_attention SET owed_settled = ? WHERE item_id = 'work:w'`).run(settled)
  keep('work', 'w', closed('done', { owed }))
  // Recorded as owed only now, while the mirror already had it closed at the same revision: it is
  // released at once, and nobody is told of an old end.
  keep('work', 'old', closed('done', { owed }))
  await projector.reconcile({ full: true })
  expect(attention('work:old')).toMatchObject({ owed_kind: 'delegated', owed_settled: 'released' })
  settle('seen')
  // Going on again makes a new revision, but only a closed one clears `owed_settled`. The next
  // end, with "failed", does so, and a notice is due again.
  keep('work', 'w', { owed })
  await projector.reconcileOne('work', 'w')
  expect(attention('work:w')!.owed_settled).toBe('seen')
  keep('work', 'w', closed('failed', { owed }))
  await projector.reconcileOne('work', 'w')
  expect(attention('work:w')!.owed_settled).toBeNull()
})

test('what had ended before anybody looked is no news', async () => {
  // Set back just for `closed`, so this run ended a minute before the projector began at START. It
  // counts as seen from its first revision, though nobody looked.
  now = START - MINUTE
  const failed = closed('failed', { attention: 'needed', must: true })
  now = START
  keep('routine', 'old', failed)
  await projector.reconcile({ full: true })
  expect(attention('routine:old')).toMatchObject({ seen_revision: 1, seen_at: null })

  now += MINUTE
  keep('routine', 'new', closed('failed', { attention: 'needed', must: true }))
  // Finds the beginning in the store, still START. The new run ended a minute after it and so
  // remains unseen.
  projector = create()
  await projector.reconcile({ full: true })
  expect(attention('routine:new')!.seen_revision).toBeNull()
})

test('what was deleted keeps no word, whatever its source still says', async () => {
  presence = { state: 'away', unsureSince: null }
  keep('turn', 'a', { gist: '涨价三成' })
  keep('turn', 'b')
  keep('work', 'w')
  await projector.reconcile({ full: true })
  store.prepare(`UPDATE tp_attention SET voice_line = '涨价', voice_revision = 1`).run()
  // The conversation exists, but in another project: both have to match, so `turn:b` keeps its
  // words.
  await projector.forgetConversations('other', ['talk-b'])
  // `talk-w` belongs to a work, and works outlast their conversations; only `turn:a` is emptied.
  await projector.forgetConversations('sales', ['talk-a', 'talk-w'])
  // The source has a newer version with the old words. The mark in `meaning_fp` makes the
  // projector skip it, so the last change told is the forgetting itself, with revision 2.
  keep('turn', 'a', closed('done', { gist: '涨价三成' }))
  await projector.reconcile({ full: true })
  expect(items().map(({ title }) => title)).toEqual(['已删除的事项', '周报', '周报'])
  expect(JSON.stringify([items()[0], attention('turn:a')])).not.toContain('涨价')
  expect(changes.at(-1)).toMatchObject({ itemId: 'turn:a', revision: 2 })

  await projector.forgetWorkspace('sales')
  expect(items().map(({ title }) => title)).not.toContain('周报')
})

test('the run of a routine stays one thing when people rename its folder', async () => {
  const run = (runId: string) => closed('failed', { sourceRef: { runId }, attention: 'needed' })
  for (const id of ['r1', 'r2']) keep('routine', `former:${id}`, run(id))
  // A run of another workspace, which the renaming has to leave as it is.
  const speaker = { workspaceId: 'other', workspace: null, employee: null }
  keep('routine', 'other:r3', { ...run('r3'), speaker })
  await projector.reconcile({ full: true })
  const [epoch, known] = [store.readMeta('ledger_epoch'), attention('routine:former:r1')]
  // Somebody was quicker.
  for (const id of ['r1', 'r2']) {
    kept.routine.delete(`former:${id}`)
    keep('routine', `now:${id}`, run(id))
  }
  // Now `r2` is there under both names before the renaming is followed, and has to end up as one
  // row.
  await projector.reconcileOne('routine', 'now:r2')
  await projector.followFolderName('sales', 'now')
  // A full round doesn't read closed items one by one, so rows left under the former name would
  // still stand beside the new ones.
  await projector.reconcile({ full: true })
  const ids = ['routine:now:r1', 'routine:now:r2', 'routine:other:r3']
  expect(items().map(({ item_id }) => item_id)).toEqual(ids)
  expect(attention(ids[0]!)).toMatchObject({ registered_at: known!.registered_at, revision: 1 })
  expect(store.readMeta('ledger_epoch')).not.toBe(epoch)
})

test('what ended long ago is cleared, but for what somebody is still to hear, and what was deleted stays so', async () => {
  const DAY = 24 * 60 * MINUTE
  // More than two batches of 100, so clearing has to go round three times: 100, 100 and 49.
  for (let run = 0; run < 250; run++) keep('routine', `r${run}`, closed())
  keep('work', 'w', closed())
  await projector.reconcile({ full: true })
  store.prepare(`UPDATE tp_attention SET remind_at = 'some day' WHERE item_id = 'routine:r1'`).run()
  store.prepare(`UPDATE tp_attention SET meaning_fp = 'forgotten' WHERE item_id = 'routine:r2'`).run()
  now += 89 * DAY
  keep('routine', 'new', closed())
  await projector.reconcileOne('routine', 'new')
  // After 89 days the limit of 90 still lies before START, where the runs ended.
  expect(await projector.clearHistory()).toBe(0)
  now += 2 * DAY
  // After 91 days all 250 runs are old enough, and only `r1` with its reminder is held back. `r2`
  // is counted, too: its item goes, its mark stays. Works aren't cleared at all.
  expect(await projector.clearHistory()).toBe(249)
  const left = ['routine:new', 'routine:r1', 'work:w']
  expect(items().map(({ item_id }) => item_id)).toEqual(left)
  // As somebody who looks at an old run names it.
  for (const key of ['r2', 'r3']) expect(await projector.reconcileOne('routine', key)).toBe('skipped')
  await projector.reconcile({ full: true })
  expect(items().map(({ item_id }) => item_id)).toEqual(left)
  expect([attention('routine:r2')?.meaning_fp, attention('routine:r3')]).toEqual(['forgotten', undefined])
})

test('a nudge is read once, and not after everything else', async () => {
  for (let key = 0; key < 200; key++) keep('work', `w${key}`)
  keep('routine', 'r', closed())
  const round = projector.reconcile({ full: true })
  // The second nudge finds the first still waiting and shares its reading, so `r` is in `reads`
  // once.
  expect([projector.nudge('routine', 'r'), projector.nudge('routine', 'r')]).toEqual([true, true])
  expect([projector.nudge('body', 'r'), projector.nudge('work', null)]).toEqual([false, false])
  // The round has looked at it before.
  atChange = () => {
    atChange = () => {}
    // The round goes through a copy of the list in which `w199` is still open. As it is read by
    // itself meanwhile, the round passes over its older fact and "done" stays.
    keep('work', 'w199', closed())
    projector.nudge('work', 'w199')
  }
  await round
  expect(reads).toEqual(['r', 'w199'])
  expect(items().find(({ item_id }) => item_id === 'work:w199')).toMatchObject({ outcome: 'done' })
  // The nudge is answered in the first break, after 50 works, and not after all 200.
  expect(changes.findIndex(({ kind }) => kind === 'routine')).toBeLessThan(200)

  keep('work', 'late')
  projector.stop()
  expect(projector.nudge('work', 'late')).toBe(false)
  await projector.reconcile({ full: true })
  // The 200 works and the routine; `late` isn't written once the projector has stopped.
  expect(items()).toHaveLength(201)
})
