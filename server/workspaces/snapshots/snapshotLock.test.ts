/*
 * Checks that work under one key runs in order of arrival even past a failure, that another key
 * doesn't wait, and that whoever gives up leaves the queue intact.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { createSnapshotLock } from './snapshotLock.ts'

test('serves one workspace in the order of arrival, and others at the same time', async () => {
  const withLock = createSnapshotLock()
  const order: string[] = []
  const work = (name: string) => async () => {
    order.push(`${name} begins`)
    await wait(5)
    order.push(`${name} ends`)
    // Thrown only after its end is noted: c can begin only if failed work releases the lock, too.
    if (name === 'b') throw new Error('b failed')
    return name
  }
  const results = await Promise.allSettled([
    withLock('x', work('a')),
    withLock('x', work('b')),
    withLock('x', work('c')),
    withLock('y', work('other')),
  ])
  expect(results.map(({ status }) => status)).toEqual(['fulfilled', 'rejected', 'fulfilled', 'fulfilled'])
  const ofX = ['a begins', 'a ends', 'b begins', 'b ends', 'c begins', 'c ends']
  expect(order.filter((line) => !line.startsWith('other'))).toEqual(ofX)
  expect(order.indexOf('other begins')).toBeLessThan(order.indexOf('a ends'))
})

test('gives up after the time limit, and the others keep their turn', async () => {
  const withLock = createSnapshotLock(30)
  let end = () => {}
  const held = withLock('x', () => new Promise<void>((resolve) => (end = resolve)))
  const late = withLock('x', async () => 'never')
  await expect(late).rejects.toMatchObject({ code: 'SNAPSHOT_LOCK_TIMEOUT', statusCode: 423 })
  // Queued while the first still holds the lock. If the late one were still in the queue, the
  // release would go to it, and this one would run into the limit.
  const next = withLock('x', async () => 'served')
  end()
  await held
  expect(await next).toBe('served')
})
