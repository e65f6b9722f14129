/*
 * Runs the table of arrivals in memory: two copies of one message go in, both are asked for a
 * twin, then the senders of finished mails are forgotten.
 */
import { expect, test } from 'vitest'
import { IN_MEMORY } from '../../../../base/data/databases.ts'
import { createTestEnvironment } from '../../../../base/testEnvironment.ts'
import { createArrivals } from './arrivals.ts'

test('of two copies of a mail the first one is handled, whichever is looked at later', () => {
  const env = createTestEnvironment()
  const arrivals = createArrivals({ accounts: { db: env.databases.open(IN_MEMORY) } })
  const about = { message_id: '<1@corp.com>', sender: 'li@corp.com', verdict: 'pass' }
  for (const uid of [1, 2]) {
    arrivals.insert({
      ...about,
      id: `mail ${uid}`,
      uid,
      state: 'fetched',
      mailbox: 'desk',
      uid_validity: '1',
      size: 1,
      tries: 0,
      arrived_at: new Date().toISOString(),
      is_reply: 0,
      is_answered: 0,
      task: null,
    })
  }
  // With the epoch as `since` no row is too old, so the order of insertion decides: nothing was
  // inserted before mail 1, and mail 1 was before mail 2.
  const hasTwin = (id: string) => arrivals.hasTwin({ ...about, id }, new Date(0))
  expect([hasTwin('mail 1'), hasTwin('mail 2')]).toEqual([false, true])

  // After a while nobody knows whose they were, and one that is marked as unread again still isn't new.
  arrivals.update('mail 2', { state: 'done' })
  // A second ahead, since only rows that arrived before this time are cleared. Mail 1 is still
  // `fetched` and keeps its sender.
  arrivals.forgetSendersBefore(new Date(Date.now() + 1000))
  expect(['mail 1', 'mail 2'].map((id) => arrivals.find(id)?.sender)).toEqual(['li@corp.com', null])
  expect(arrivals.isKnown({ mailbox: 'desk', uid_validity: '1', uid: 2, size: 1 })).toBe(true)
  return env.end()
})
