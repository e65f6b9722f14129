/*
 * Checks how long the barrier keeps a caller waiting and which run it forgets when full, with real
 * timers of a few milliseconds.
 */
import { setTimeout as pause } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { createRunDeliveryBarrier } from './runDeliveryBarrier.ts'

test('the results of a run wait for all of its deliveries, failed or not, but not for ever', async () => {
  const { markRunDeliveryFinalizing: mark, awaitRunDeliveryFinalization: wait } = createRunDeliveryBarrier()
  const first = Promise.withResolvers<void>()
  mark('run', first.promise)
  mark('run', Promise.reject(new Error('no')))
  expect(await wait('run', { timeoutMs: 10 })).toBe('timeout')
  // The timeout above left the run registered, so this second wait still finds it and ends once
  // the first delivery resolves.
  void pause(5).then(first.resolve)
  expect(await wait('run')).toBe('settled')
  expect(await wait('run')).toBe('none')
  expect(await wait('never')).toBe('none')
})

test('the 501st run drops the one that was registered first', async () => {
  const { markRunDeliveryFinalizing: mark, awaitRunDeliveryFinalization: wait } = createRunDeliveryBarrier()
  const never = new Promise(() => {})
  // Marks 501 runs: the last one brings the map to 501, above its limit of 500, and run-0 goes.
  for (let run = 0; run <= 500; run += 1) mark(`run-${run}`, never)
  expect(await wait('run-0', { timeoutMs: 5 })).toBe('none')
  expect(await wait('run-1', { timeoutMs: 5 })).toBe('timeout')
})
