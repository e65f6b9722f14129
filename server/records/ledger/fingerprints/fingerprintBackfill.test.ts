/*
 * Checks that missing content hashes and bound record hashes are filled in afterwards, both in one
 * direct call and as a scheduled run. Each test gets a fresh ledger, and createOldFile puts it in
 * the state before the fill: records, their revisions and a chain of corrected facts, mostly
 * without hashes. The hashes the facts had when stamped are kept in the returned objects and serve
 * as the expected values.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { recordContentHash } from '../../datasets/writes/record.ts'
import { createTestLedger } from '../testLedger.ts'

let it: ReturnType<typeof createTestLedger>
beforeEach(() => {
  it = createTestLedger()
  it.register('sample.entry')
})
afterEach(() => it.end())

const RECORDS = `
  CREATE TABLE records (id TEXT, dataset_id TEXT, business_key TEXT, payload_json TEXT, fact_id TEXT,
    confirmed_revision INTEGER, content_hash TEXT);
  CREATE TABLE record_revisions (id INTEGER PRIMARY KEY, record_id TEXT, dataset_id TEXT, business_key TEXT,
    revision INTEGER, payload_json TEXT, content_hash TEXT)`

/** A record in its third version, of which a person confirmed the second, and then corrected the fact twice. */
function createOldFile() {
  // The first three facts form one chain, each correction replacing the fact before it; the fourth
  // belongs to no record.
  const facts = [it.stamp('E-1')]
  facts.push(it.correct(facts[0]!.id))
  facts.push(it.correct(facts[1]!.id), it.stamp('unbound'))
  const database = it.ledger.getLedgerDb()
  database.exec(RECORDS)
  const insertRecord = database.prepare("INSERT INTO records VALUES (?, 'roster', ?, ?, ?, ?, ?)")
  // The record names the first fact of the chain, although two corrections have replaced it since.
  insertRecord.run('r-1', 'E-1', '{"v":3}', facts[0]!.id, 2, null)
  // Its hash is already set and matches nothing, which shows later that a filled hash is left
  // alone.
  insertRecord.run('r-2', 'E-2', '{}', null, null, 'stale')
  for (const version of [1, 2, 3]) {
    database
      .prepare("INSERT INTO record_revisions VALUES (NULL, 'r-1', 'roster', 'E-1', ?, ?, NULL)")
      .run(version, `{"v":${version}}`)
  }
  database.exec('UPDATE facts SET content_hash = NULL')
  return facts
}

const hashOf = (v: number) => recordContentHash({ datasetId: 'roster', businessKey: 'E-1', payload: { v } })

test('old rows get the hashes they would have had, once', () => {
  const facts = createOldFile()
  // Three facts are bound because the whole chain gets the hash; with 3 revisions, 1 record and 4
  // facts that makes 11.
  const counts = { recordRevisions: 3, records: 1, facts: 4, boundRecord: 3 }
  expect(it.ledger.runFingerprintBackfill({ batchSize: 2 })).toEqual({ ok: true, counts, total: 11 })

  const read = (sql: string) => it.ledger.prepare(sql).pluck().all()
  expect(read('SELECT content_hash FROM record_revisions ORDER BY id')).toEqual([1, 2, 3].map(hashOf))
  expect(read('SELECT content_hash FROM records ORDER BY id')).toEqual([hashOf(3), 'stale'])
  // Facts 0 to 2 carry the hash of version 2, the confirmed one, not of the current version 3.
  expect(facts.map(({ id }) => it.ledger.getFact(id))).toMatchObject(
    facts.map(({ contentHash }, index) => ({ contentHash, boundRecordHash: index < 3 ? hashOf(2) : null })),
  )
  expect(it.ledger.runFingerprintBackfill()).toMatchObject({ total: 0 })
  // Two runs but one audit line: a run that fills nothing adds none.
  expect(it.ledger.listLedgerAudit({ action: 'backfill_fingerprint' })).toMatchObject([
    { actor: 'platform', detail: counts },
  ])
})

test('at the start it runs beside other work, once at a time', async () => {
  createOldFile()
  const { ledger } = it
  expect(ledger.startFingerprintBackfill()).toBe(true)
  const [first, second] = [1, 2].map(() => ledger.scheduleFingerprintBackfill({ batchSize: 1 }))
  // COUNT skips nulls, so 0 means that scheduling returned before any fact was filled.
  expect(ledger.prepare('SELECT COUNT(content_hash) FROM facts').pluck().get()).toBe(0)
  expect(first).toBe(second)
  expect(await first).toMatchObject({ ok: true, total: 11 })
  expect(await ledger.scheduleFingerprintBackfill()).toMatchObject({ ok: true, total: 0 })
  await expect.poll(() => it.env.logged.join()).toContain('✅ 内容指纹回填：')
})

test('a server that stops ends it, and the next start goes on', async () => {
  createOldFile()
  const run = it.ledger.scheduleFingerprintBackfill({ batchSize: 1 })
  await it.env.closing.closeAll()
  expect(await run).toMatchObject({ ok: false })
  // Still all 11, so the stopped run had filled none of them.
  expect(it.ledger.runFingerprintBackfill()).toMatchObject({ ok: true, total: 11 })
})
