/*
 * Exercises the ledger's reads against a real database: filters and paging, prefixes, chains of
 * corrections, citations, and the overview counts. Each test starts from a fresh ledger with three
 * registered types, stamps facts at fixed days and compares what the reads return. The last test
 * makes a second ledger of its own, so that it can put a hand-made older file in its place.
 */
import Sqlite from 'better-sqlite3'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { codeThrownBy, createTestLedger } from '../testLedger.ts'

let it: ReturnType<typeof createTestLedger>
beforeEach(() => {
  it = createTestLedger()
  // The third type stands for the host's own facts, which the period counts must pass over.
  for (const type of ['sample.entry', 'sample.other', 'ledger.sent']) it.register(type)
})
afterEach(() => it.end())

/**
 * Midnight UTC of that day in January 2026, as milliseconds.
 */
const day = (number: number) => Date.UTC(2026, 0, number)
const keysOf = (facts: readonly { subjectKey: string }[]) => facts.map(({ subjectKey }) => subjectKey)

test('queries find facts by what people write, the latest first, and count what they leave out', () => {
  const a = it.stamp('A 1', { confirmedAt: day(1), workspaceId: 'sales' })
  it.stamp('a2', { confirmedAt: day(2), workspaceId: 'sales' })
  it.stamp('B1', { confirmedAt: day(2), factType: 'sample.other' })
  // The correction is a new active fact with the same key, and the first becomes superseded. That
  // makes four facts, three of them active.
  const corrected = it.correct(a.id, { confirmedAt: day(4) })
  const query = (filter: Parameters<typeof it.ledger.queryFacts>[0]) => {
    const page = it.ledger.queryFacts(filter)
    return { ...page, keys: keysOf(page.facts) }
  }

  // B1 and A2 were confirmed at the same moment, so the one stamped later comes first.
  expect(query({})).toMatchObject({ keys: ['A1', 'B1', 'A2'], total: 3, limit: 50, offset: 0 })
  // The page holds one fact, yet the total is 2. The status counts also show the superseded fact
  // that the filter leaves out.
  expect(query({ factType: ' SAMPLE.entry', limit: 1 })).toMatchObject({
    facts: [corrected],
    total: 2,
    counts: { byFactType: { 'sample.entry': 2 }, byStatus: { active: 2, superseded: 1 } },
    filters: { factType: 'sample.entry', subjectKey: null, status: ['active'] },
  })
  // All three matches are A1 of day 4, B1 of day 2 and A1 of day 1; the offset skips the first.
  // With two keys given, the applied filter names no single one.
  expect(query({ subjectKeys: ['a 1', 'b1'], status: 'all', offset: 1 })).toMatchObject({
    keys: ['B1', 'A1'],
    total: 3,
    filters: { subjectKey: null, status: 'all' },
  })
  // Both bounds are the same midnight, so facts are found only because each bound is included.
  expect(query({ from: day(2), to: '2026-01-02' }).keys).toEqual(['B1', 'A2'])
  expect(query({ workspaceId: 'sales', status: ['superseded', 'closed'] }).facts).toMatchObject([
    { id: a.id },
  ])
  // An unknown status alone falls back to active facts. In the list above, it is dropped beside a
  // known one.
  expect(query({ status: 'closed', factTypes: ['sample.entry', 'sample.other'] }).total).toBe(3)
  expect(query({ limit: 10_000 })).toMatchObject({ limit: 500 })
})

test('beginnings are taken literally', () => {
  // The third key differs only where the others have an underscore, which a LIKE pattern would
  // take for any character.
  for (const key of ['file_a@1', 'file_a@10', 'fileXa@1']) {
    it.stamp(key, { confirmationRef: `finding-review:${key}#round1` })
  }
  const { ledger } = it
  const factType = 'sample.entry'
  expect(keysOf(ledger.queryFactsBySubjectPrefix({ factType, subjectKeyPrefix: ' file_A@' }))).toEqual([
    'FILE_A@10',
    'FILE_A@1',
  ])
  expect(keysOf(ledger.listFactsByConfirmationRefPrefix('finding-review:file_a@1#'))).toEqual(['FILE_A@1'])
  expect(ledger.listFactsByConfirmationRefPrefix('%')).toEqual([])
})

test('a chain is listed ten steps each way, and followed to its end', () => {
  const chain = [it.stamp('C')]
  // Twelve corrections after the first stamp make thirteen facts, two more than the first and its
  // ten listed steps.
  for (let step = 1; step <= 12; step++) chain.push(it.correct(chain.at(-1)!.id))
  const ids = chain.map(({ id }) => id)
  const { ledger } = it

  const fromFirst = ledger.getFactChain(ids[0])
  expect(fromFirst.supersededBy.map(({ id }) => id)).toEqual(ids.slice(1, 11))
  expect(fromFirst.truncated).toEqual({ supersedes: false, supersededBy: true })
  // One step each way from the middle finds a neighbour on both sides, and more remains beyond
  // each.
  expect(ledger.getFactChain(ids[6], { maxDepth: 1 })).toMatchObject({
    supersedes: [{ id: ids[5], status: 'superseded', cite: `[C](ledger:${ids[5]})` }],
    supersededBy: [{ id: ids[7] }],
    truncated: { supersedes: true, supersededBy: true },
  })
  expect(ledger.getFactChainHead(ids[0])).toEqual(chain.at(-1))
  expect(ledger.getFactChain('fact_none').supersedes).toEqual([])
  // The summaries follow the order asked for, with the repeated id given once and the unknown one
  // left out.
  expect(ledger.summarizeFacts([ids[12]!, 'fact_none', ids[0]!, ids[12]!])).toMatchObject([
    { id: ids[12], supersededById: null, fingerprint: chain[12]!.fingerprint },
    { id: ids[0], supersededById: ids[1] },
  ])

  // A damaged file may hold a chain without an end.
  ledger.prepare('UPDATE facts SET supersedes_id = ? WHERE id = ?').run(ids[1], ids[0])
  // Now each of the first two facts claims to supersede the other. Both walks must stop rather
  // than go round: the second fact is listed once, and is also where the head is found.
  ledger.prepare('UPDATE facts SET supersedes_id = ? WHERE id = ?').run(ids[0], ids[1])
  expect(ledger.getFactChain(ids[0]).supersedes.map(({ id }) => id)).toEqual([ids[1]])
  expect(ledger.getFactChainHead(ids[0])?.id).toBe(ids[1])
})

test('a source counts once for a fact, and only for one that exists', () => {
  const { ledger } = it
  // Stamped in the reverse of their confirmation order, so that the listing by reference shows it
  // sorts by time.
  const facts = [it.stamp('R2', { confirmedAt: day(2) }), it.stamp('R1', { confirmedAt: day(1) })]
  const cited = {
    factIds: [facts[0]!.id, 'fact_made_up', facts[1]!.id],
    sourceKind: 'assistant_message',
    sourceRef: 'run-1',
    userId: 9,
  }
  const factIds = facts.map(({ id }) => id)
  expect(ledger.recordFactReferences(cited)).toEqual({
    ok: true,
    recorded: 2,
    duplicate: 0,
    unresolved: 1,
    factIds,
  })
  // The same citation again adds no rows: both existing facts count as duplicates.
  expect(ledger.recordFactReferences(cited)).toMatchObject({ recorded: 0, duplicate: 2 })
  // The numeric user id comes back as text, and the run id that wasn't given as null.
  expect(ledger.listFactReferences(factIds[0])).toMatchObject([
    { sourceRef: 'run-1', userId: '9', runId: null },
  ])
  expect(keysOf(ledger.listFactsByReference(cited))).toEqual(['R1', 'R2'])
  const refuse = (change: object) => codeThrownBy(() => ledger.recordFactReferences({ ...cited, ...change }))
  expect(refuse({ sourceKind: 'rumour' })).toBe('LEDGER_REFERENCE_SOURCE_KIND_INVALID')
  expect(refuse({ sourceRef: ' ' })).toBe('LEDGER_REFERENCE_SOURCE_REF_REQUIRED')
})

test('overviews count what people have confirmed, not what the host notes', () => {
  const { ledger } = it
  const first = it.stamp('P1', { confirmedAt: day(1) })
  it.stamp('P2', { confirmedAt: day(3) })
  const sent = it.stamp('P3', { factType: 'ledger.sent', systemWrite: true, confirmedAt: day(1) })
  it.correct(first.id, { confirmedAt: day(2) })
  it.correct(sent.id, { systemWrite: true })

  const period = { from: day(1), to: day(3) }
  // The total covers P1 as corrected and P2, whatever the period. Within it only the first stamp
  // of P1 counts: its correction supersedes another fact, and P2 lies exactly on the excluded end.
  expect(ledger.countConfirmedFacts(period)).toEqual({ totalConfirmed: 2, confirmedInPeriod: 1 })
  // The end lies a second ahead because it is excluded, and the lines were written only just now.
  // Three registrations, three stamps and two corrections make eight lines, of which the host's
  // type accounts for three.
  expect(ledger.countLedgerAuditByAction({ to: Date.now() + 1000 })).toEqual({
    register_type: 2,
    record: 2,
    correct: 1,
  })
  // This count does take corrections: the active P1 of day 2 is in, while its superseded first
  // version is not.
  const ofType = ledger.summarizeFactTypeInPeriod({ ...period, factType: 'sample.entry', latestLimit: 5 })
  expect([ofType.inPeriod, keysOf(ofType.latest)]).toEqual([1, ['P1']])
  // The summary counts the host's facts as well, so there are five facts and all eight audit
  // lines.
  expect(ledger.getLedgerSummary()).toMatchObject({
    facts: { total: 5, active: 3, superseded: 2, voided: 0 },
    factTypes: { total: 3, active: 3, deprecated: 0 },
    byFactType: [{ factType: 'sample.entry', total: 3, active: 2 }, { factType: 'ledger.sent' }],
    auditCount: 8,
  })
})

test('overviews answer from an older file as it is, and say when it can’t be read', async () => {
  const other = createTestLedger()
  const { ledger } = other
  expect(ledger.countConfirmedFacts()).toEqual({ totalConfirmed: 0, confirmedInPeriod: 0 })
  // Counting must not have created the file.
  expect(ledger.ledgerDbExists()).toBe(false)

  // Written through a separate connection, with fewer columns than the reads know and no type
  // column in the audit.
  const file = new Sqlite(ledger.getLedgerDbPath())
  file.exec(`
    CREATE TABLE facts (id, fact_type, subject_key, payload, status, supersedes_id, confirmed_at);
    INSERT INTO facts VALUES ('fact_1', 'sample.entry', 'A', '{}', 'active', NULL, '2026-01-01T00:00:00.000Z');
    CREATE TABLE ledger_audit (id, action, created_at);
    INSERT INTO ledger_audit VALUES ('lga_1', 'correct', '2026-01-01T00:00:00.000Z')`)
  expect(ledger.countConfirmedFacts()).toEqual({ totalConfirmed: 1, confirmedInPeriod: 1 })
  expect(ledger.countLedgerAuditByAction()).toEqual({ correct: 1 })
  // Columns that the older table lacks come out as null.
  expect(ledger.summarizeFactTypeInPeriod({ factType: 'sample.entry', latestLimit: 1 }).latest).toMatchObject(
    [{ id: 'fact_1', contentHash: null, fingerprint: null, boundRecordHash: null }],
  )
  // Still just the two tables made above, so reading has added none.
  expect(file.prepare("SELECT name FROM sqlite_master WHERE type = 'table'").pluck().all()).toHaveLength(2)

  // The table remains but a column the count needs is gone, which must raise an error instead of
  // giving zeros.
  file.exec('ALTER TABLE facts DROP COLUMN status')
  file.close()
  expect(() => ledger.countConfirmedFacts()).toThrow('status')
  await other.end()
})
