/*
 * Runs three worker threads that stamp the same 300 subjects into one ledger, each through a
 * ledger instance of its own on the same path. The main thread registers the type first, since a
 * write to an unregistered one is refused. It then waits for the writers' counts and compares them
 * with the stored facts and the audit.
 */
import { Worker } from 'node:worker_threads'
import { expect, test } from 'vitest'
import { createTestLedger } from '../testLedger.ts'

/** Stamps the same subjects as everybody else, and answers how many of them were new. */
const WRITER = `
  const { parentPort, workerData } = require('node:worker_threads')
  import(workerData.module).then(async ({ createTestLedger }) => {
    const it = createTestLedger({ KAVRO_LEDGER_DB_PATH: workerData.path })
    let stamped = 0
    for (let number = 0; number < workerData.subjects; number++) {
      const result = it.ledger.recordFact({
        factType: 'sample.entry', subjectKey: 'S-' + number,
        actorKind: 'human', confirmedBy: 'a person', confirmationRef: 'an interaction',
      })
      if (!result.duplicate) stamped++
    }
    await it.end()
    parentPort.postMessage(stamped)
  })
`

test('writers at the same time never stamp a subject twice, and lose nothing', async () => {
  const it = createTestLedger()
  it.register('sample.entry')
  const subjects = 300
  const module = new URL('../testLedger.ts', import.meta.url).href
  const workerData = { module, path: it.ledger.getLedgerDbPath(), subjects }
  const stamped = await Promise.all(
    [1, 2, 3].map(
      () =>
        new Promise<number>((resolve, reject) => {
          const writer = new Worker(WRITER, { eval: true, workerData })
          // The count is posted after the writer has ended its ledger, so its writes are done by
          // then.
          writer.once('message', resolve)
          writer.once('error', reject)
        }),
    ),
  )
  expect(stamped.reduce((sum, count) => sum + count)).toBe(subjects)
  expect(it.ledger.queryFacts({ status: 'all' }).total).toBe(subjects)
  // 3 writers × 300 subjects make 900 attempts: 300 recorded, 600 answered as duplicates.
  expect(it.ledger.countLedgerAuditByAction({ to: Date.now() + 1000 })).toEqual({
    register_type: 1,
    record: subjects,
    duplicate: 2 * subjects,
  })
  await it.end()
})
