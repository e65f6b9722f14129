/*
 * Drives `relayBindingReceipts` with a cloud that first refuses and then accepts, and with faked
 * timers. `tries` counts each attempt and `told` only the accepted ones, so the test can tell
 * silence from refusal.
 */
import { EventEmitter } from 'node:events'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { AppError } from '../../../base/errors.ts'
import { createTestEnvironment } from '../../../base/testEnvironment.ts'
import type { MailBinding } from '../ownMailbox.ts'
import { relayBindingReceipts } from './bindingReceipts.ts'

// Only these two are faked, so dates and other timers run on. `void` keeps the hooks from
// returning anything to vitest.
beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }))
afterEach(() => void vi.useRealTimers())

test('each enrolment hears of a state once, and one that refuses is left alone until the next sign-in', async () => {
  const env = createTestEnvironment()
  const signIn = new EventEmitter()
  let instanceId = 'first'
  let isRefused = true
  let tries = 0
  const told: unknown[] = []
  const cloud = {
    isKavroOAuthConfigured: () => true,
    resolveInstanceCredentials: () => ({ instanceId, instanceToken: 't', source: 'enrolled' as const }),
    onSignedIn: (listener: () => void) => {
      signIn.on('done', listener)
      // The relay calls this when the environment closes.
      return () => signIn.off('done', listener)
    },
    async putMailBinding(templateKey: string) {
      tries++
      if (isRefused) throw new AppError('KAVRO_CLOUD_REFUSED', 'The cloud says no')
      told.push([instanceId, templateKey])
    },
  }
  const binding = { templateKey: 'own-mail', status: 'connected', errorCode: null, address: 'a@example.com' }
  const ownMailbox = {
    mailBindingEvents: new EventEmitter<{ changed: [] }>(),
    resolveMailBinding: async () => binding as unknown as MailBinding,
  }
  relayBindingReceipts(env, { cloud }, ownMailbox)
  await vi.advanceTimersByTimeAsync(1000)
  // The first report needs no event, only the pause of 1000 ms. The timer left over is the wait
  // after a refusal.
  await expect.poll(() => [tries, vi.getTimerCount()]).toEqual([1, 1])
  // Half of the 3,600,000 ms, so still one try; the second half brings the next.
  await vi.advanceTimersByTimeAsync(1_800_000)
  expect(tries).toBe(1)
  await vi.advanceTimersByTimeAsync(1_800_000)
  await expect.poll(() => [tries, vi.getTimerCount()]).toEqual([2, 1])
  // Two refusals, one line: the same complaint is not logged again.
  expect(env.logged).toEqual([expect.stringContaining('has not heard of the mailbox yet')])

  isRefused = false
  const next = async (id: string) => {
    instanceId = id
    signIn.emit('done')
    await vi.advanceTimersByTimeAsync(1000)
  }
  await next('first')
  await expect.poll(() => told).toEqual([['first', 'own-mail']])
  // The receipt for this enrolment is already stored, so nothing is sent; 'anew' has none yet.
  await next('first')
  await next('anew')
  await expect.poll(() => told).toHaveLength(2)
  expect(told[1]).toEqual(['anew', 'own-mail'])
  await env.end()
})
