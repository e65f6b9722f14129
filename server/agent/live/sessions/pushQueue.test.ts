/*
 * Checks the contract of `createPushQueue`: one consumer, messages in order, a limit on what
 * waits, and loud errors for pushes that could not be delivered.
 */
import { expect, it } from 'vitest'
import { createPushQueue } from './pushQueue.ts'

const end = { done: true, value: undefined }

it('passes messages on in their order until it has ended', async () => {
  const queue = createPushQueue<string>()
  const consumer = queue[Symbol.asyncIterator]()
  // Asked for before anything is there, these two get 'a' and 'b'; 'c' waits in the queue and is
  // still delivered after `end`.
  const waiting = [consumer.next(), consumer.next()]
  queue.push('a')
  queue.push('b')
  queue.push('c')
  queue.end()
  expect(await Promise.all([...waiting, consumer.next(), consumer.next()])).toEqual([
    { done: false, value: 'a' },
    { done: false, value: 'b' },
    { done: false, value: 'c' },
    end,
  ])
  expect(() => queue.push('d')).toThrow('pushQueue: 队列已结束，不能再 push')
})

it('refuses what its consumer would never get', async () => {
  const queue = createPushQueue<string>({ maxPending: 3 })
  for (const message of ['a', 'b', 'c']) queue.push(message)
  expect(() => queue.push('d')).toThrow('pushQueue: 待消费消息超过上限 3，拒绝继续入队')
  const consumer = queue[Symbol.asyncIterator]()
  expect(await consumer.next()).toEqual({ done: false, value: 'a' })
  // Leaving early ends the queue and drops 'b' and 'c'.
  await consumer.return?.()
  expect([queue.pendingCount, queue.ended, await consumer.next()]).toEqual([0, true, end])
  expect(() => queue[Symbol.asyncIterator]()).toThrow('pushQueue: 只允许单消费者，迭代器已被取走')
})
