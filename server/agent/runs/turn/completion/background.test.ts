/*
 * Drives the change summary and the ledger citations of an ended turn against neighbours in
 * memory. `held` steers what these answer, `asked` records calls and warnings, `stored` the
 * summaries that were kept and `told` the events for the page. Each test starts with a fresh turn
 * and empty records. The first two go through `emit`, while the last builds its own persist
 * function around the same turn and log.
 */
import { beforeEach, expect, it } from 'vitest'
import type { Log } from '../../../../base/log.ts'
import type { RunDeliveries } from '../../../../records/deliveries/runCard/runDeliveryProjection.ts'
import type { Turn } from '../openRun.ts'
import { createTestTurn } from '../testTurn.ts'
import { describeEnd } from './endedRuns.ts'
import { createPersistLedgerCitations } from './memories.ts'
import { type ChangeSummaryNeeds, createEmitRunChangeSummary } from './runChangeSummary.ts'

let turn: Turn
let asked: unknown[]
let told: object[]
let stored: object[]
const nothing: RunDeliveries = { missing: [], deliveryRefs: [], receipts: [] }
/**
 * An Error in place of a value makes the neighbour throw it, so one field covers both success and
 * failure.
 */
const held = {
  changed: ['a.txt'] as string[] | Error,
  delivered: nothing as RunDeliveries | Error,
  missing: [] as object[],
  isDiskFull: false,
}

const needs = {
  snapshots: {
    async diffSnapshot() {
      if (held.changed instanceof Error) throw held.changed
      return { totalFiles: held.changed.length, files: held.changed }
    },
  },
  sessions: {
    async upsertSessionRunChangeSummary(_project: string, _session: string, summary: object) {
      // Throws before the push, so a summary that could not be kept does not show up in `stored`.
      if (held.isDiskFull) throw new Error('disk full')
      stored.push(summary)
      return true
    },
  },
  deliveries: {
    closeDeliveryRun: async (runId: string) => void asked.push(['close', runId]),
    bindRunDeliverySession: () => {},
    async finalizeRunDeliveries({ skillContracts }: { skillContracts: object[] }) {
      asked.push(['finalize', skillContracts])
      if (held.delivered instanceof Error) throw held.delivered
      return held.delivered
    },
    recordRunDeliveryObligations: () => held.missing,
    listRunDeliveryRefs: () => [],
    listRunDeliveryReceipts: () => [],
    buildDeliveryOnlySummary: (run: object) => ({ ...run, stat: { totalFiles: 0 }, files: [] }),
    applyDeliveryRefsToSummary: (summary: object, { deliveryRefs, missing }: RunDeliveries) => ({
      ...summary,
      deliveryRefs,
      deliveryFailures: missing,
    }),
    applyRunOutcomeFields: (summary: object) => summary,
    bringCardsUpToDate: async () => {},
  },
  versions: { registerRunChangeSummaryFiles: async ({ summary }: { summary: object }) => summary },
} as unknown as ChangeSummaryNeeds
/**
 * Warnings land in the same list as the calls, so an exact comparison of `asked` also proves that
 * nothing was warned about.
 */
const log = { warn: (...line: unknown[]) => void asked.push(line[0]) } as unknown as Log
const emitRunChangeSummary = createEmitRunChangeSummary(log, needs)
/**
 * Reads `turn` at each call and overrides the closing protection point; null stands for a run that
 * has none.
 */
const emit = (postRef: string | null) =>
  emitRunChangeSummary({ ...describeEnd(turn, false)!, postRef }, (event) => void told.push(event))

const contract = (skillName: string) => ({
  skillName,
  contract: { kind: 'file' as const, path: 'out', required: true },
})
beforeEach(() => {
  ;({ turn } = createTestTurn({}, { skillDeliveryContracts: [contract('quotes'), contract('invoices')] }))
  turn.protection.runPreSnapshotRef = 'before'
  // Changes the object instead of replacing it, because the neighbours above keep reading this
  // one.
  Object.assign(held, { changed: ['a.txt'], delivered: nothing, missing: [], isDiskFull: false })
  asked = []
  told = []
  stored = []
})

it('tells and keeps what a run has changed, once its scripts have handed in everything', async () => {
  // The turn has contracts for 'quotes' and 'invoices', but just the first skill has really run,
  // so just its contract may reach the finalizing step below.
  turn.built.turnRef.skillEngagementLedger = { engaged: ['quotes'] } as never
  await emit('after')
  // Closing has to come before finalizing, since deliveries handed in later would be missed by the
  // count.
  expect(asked).toEqual([
    ['close', 'run-1'],
    ['finalize', [contract('quotes')]],
  ])
  expect(stored).toMatchObject([{ runId: 'run-1', preRef: 'before', postRef: 'after', files: ['a.txt'] }])
  expect(told).toEqual([{ type: 'run-change-summary', ...stored[0] }])

  // The disk stays full for the last call too, where finalizing the deliveries fails on top of it.
  held.isDiskFull = true
  await emit('after')
  held.delivered = new Error('file is not a database')
  await emit('after')
  // One event from the normal run, one despite the failed store and one despite the failed
  // deliveries: neither failure keeps the page from being told.
  expect(told).toHaveLength(3)
})

it('says nothing of a quiet run, and of one without protection points what it still owes', async () => {
  held.changed = []
  await emit('after')
  expect([told, stored]).toEqual([[], []])
  // A delivery alone breaks the silence, even with no changed file.
  held.delivered = { ...nothing, deliveryRefs: ['d1' as never] }
  await emit('after')
  expect(told).toMatchObject([{ stat: { totalFiles: 0 }, deliveryRefs: ['d1'] }])

  // `delivered.missing` is still empty, so the failure expected below can come just from the
  // recorded obligations.
  held.missing = [{ code: 'DELIVERY_MISSING' }]
  await emit(null)
  expect(told[1]).toMatchObject({ deliveryFailures: held.missing })

  // The next start tries once more to tell the changes.
  held.changed = new Error('bad object')
  // False reports that the changes could not be told, yet the deliveries still go out in an event.
  expect(await emit('after')).toBe(false)
  expect(told[2]).toMatchObject({ deliveryRefs: ['d1'] })
})

it('keeps in the ledger what a reply rests on, after the files of the run are known', async () => {
  // Empty at first, which leaves the ledger on; the same object is changed later, so the variable
  // must be read at each call.
  const variables: Record<string, string> = {}
  const facts: object[] = []
  const order: string[] = []
  const persist = createPersistLedgerCitations(
    { log, variables },
    {
      ledger: {
        isLedgerEnabled: () => true,
        parseRecordCite: (href) => ({ href }) as never,
        recordFactReferences: (references) => facts.push(references) as never,
      },
      datasets: { resolveRecordCitationFactIds: (records) => records.map(() => 'fact_record') },
      versions: {
        async persistFileCitations({ fileHrefs }) {
          order.push('files')
          // 'fact_a' is also cited directly by the reply, so the result shows whether duplicates
          // are dropped.
          return { factIds: fileHrefs.length > 0 ? ['fact_file', 'fact_a'] : [] }
        },
      },
    },
  )
  // Notes its turn a moment later, so that 'files' would come first if persisting did not wait for
  // the summary.
  const summary = Promise.resolve().then(() => void order.push('summary'))
  // One reference of each kind: a plain fact id, a file and a record.
  for (const id of ['fact_a', 'file:file_a', 'record:ds/1']) turn.reply.ledgerCitationIds.add(id)
  await persist(turn, summary)
  expect(order).toEqual(['summary', 'files'])
  // 'fact_a' comes from the reply, 'fact_file' from the files and 'fact_record' from the record.
  // The second 'fact_a' is gone, which leaves three ids.
  expect(facts).toMatchObject([
    { factIds: ['fact_a', 'fact_file', 'fact_record'], sourceKind: 'assistant_message', sourceRef: 'run-1' },
  ])
  variables.LEDGER_ENABLED = 'FALSE'
  await persist(turn, summary)
  // Still two entries: with the variable at 'FALSE' the files are not touched, although
  // `isLedgerEnabled` answers true.
  expect(order).toHaveLength(2)
})
