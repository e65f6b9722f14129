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
  const hasTwin = (id: string) => arrivals.hasTwin({ ...about, id }, new Date(0))
  expect([hasTwin('mail 1'), hasTwin('mail 2')]).toEqual([false, true])
  return env.end()
})
