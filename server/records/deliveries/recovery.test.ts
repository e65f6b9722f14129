/*
 * Plays through a delivery that fails for want of storage: its run card first names the files as
 * pending, then a recovery pass publishes them and the card gets references instead. In between, a
 * pass over a workspace whose folder is away has to leave the card as it was.
 */
import { renameSync } from 'node:fs'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { RunChangeSummary } from '../../workspaces/sessions/index.ts'
import { createTestDeliveries, type TestDeliveries, USER_ID } from './testDeliveries.ts'

let it: TestDeliveries
beforeEach(() => {
  it = createTestDeliveries()
})
afterEach(async () => {
  vi.useRealTimers()
  await it.end()
})

test('what comes late is published when its workspace is back, and the card of its run says so', async () => {
  const contracts = [{ kind: 'file', path: 'out/*', title: '', required: false } as const]
  const run = await it.run('r-1', { 'out/a.txt': 'a', 'out/b.txt': 'b' }, { contracts })
  // The disk has no room for them.
  const { putBlob } = it.needs.versions
  it.needs.versions.putBlob = async () => ({ stored: false, reason: 'write_failed' }) as never
  const delivered = await run.finish()
  // Storage works again from here on, so the later pass can succeed where the end of the run could
  // not.
  it.needs.versions.putBlob = putBlob
  const pending = [{ path: 'out/a.txt' }, { path: 'out/b.txt' }]
  const tell = (card: RunChangeSummary) =>
    it.deliveries.applyDeliveryRefsToSummary({ ...card, stat: {} }, delivered)
  const { changeSessionRunChangeSummary } = it.needs.sessions
  const card = await changeSessionRunChangeSummary(it.name, run.sessionId, 'r-1', tell, USER_ID)
  expect(card).toMatchObject({ deliveryPending: pending })

  // One minute ahead is past the first retry wait of 5 s. With just Date faked, real timers and
  // file access go on.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60_000 })
  renameSync(it.folder, `${it.folder} away`)
  await it.deliveries.recoverDeliveries()
  expect((await it.cards())['r-1']).toHaveProperty('deliveryPending')
  renameSync(`${it.folder} away`, it.folder)
  await it.deliveries.recoverDeliveries()
  const told = (await it.cards())['r-1']
  expect(told).toMatchObject({ deliveryRefs: pending })
  expect(told).not.toHaveProperty('deliveryPending')
  expect(it.sent).toContainEqual(expect.objectContaining({ type: 'run-change-summary', runId: 'r-1' }))
})
