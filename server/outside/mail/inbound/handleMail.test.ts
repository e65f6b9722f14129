import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { IN_MEMORY } from '../../../base/data/databases.ts'
import { createTestEnvironment } from '../../../base/testEnvironment.ts'
import { type Arrival, createArrivals } from './fetching/arrivals.ts'
import { createHandleMail } from './handleMail.ts'

test('an agent that answers a mail stops with the installation’s owner, and the next one’s works', async () => {
  const env = createTestEnvironment()
  const arrivals = createArrivals({ accounts: { db: env.databases.open(IN_MEMORY) } })
  const atWork = new Map<string, AbortSignal>()
  const workspace = { valid: true, authCode: { code: 'c' }, projectName: 'sales', workspacePath: '/sales' }
  const handleMail = createHandleMail(env, {
    arrivals,
    finishReply: async () => false,
    codes: { validateAuthCode: async () => workspace },
    threadsOf: () => ({ findThreadById: async () => null }),
    tasks: {
      executeTask: ({ id }: Arrival, signal: AbortSignal) =>
        new Promise((resolve) => {
          atWork.set(id, signal)
          signal.addEventListener('abort', () => resolve(null))
        }),
    },
  } as unknown as Parameters<typeof createHandleMail>[1])
  async function arrive(id: string, uid: number) {
    mkdirSync(handleMail.folderOf(id), { recursive: true })
    writeFileSync(join(handleMail.folderOf(id), 'mail'), `From: ${id}@corp.com\r\n\r\nhello`)
    const mailbox = { id: 'desk', address: 'desk@corp.com' }
    const task = JSON.stringify({ answered: { from: id, mailbox }, threadId: id, workspacePath: '/sales' })
    const counts = { size: 1, tries: 0, is_reply: 0, is_answered: 1 }
    const about = { message_id: null, sender: null, verdict: null, arrived_at: new Date().toISOString() }
    const place = { mailbox: 'desk', uid_validity: '1', uid }
    const arrival: Arrival = { id, state: 'waiting', task, ...counts, ...about, ...place }
    arrivals.insert(arrival)
    await handleMail.processEmail(arrival, mailbox)
    await expect.poll(() => atWork.has(id)).toBe(true)
  }

  await arrive('li', 1)
  arrivals.finishAll()
  handleMail.letGo()
  await expect.poll(() => handleMail.countTasks().total).toBe(0)
  expect(arrivals.find('li')).toMatchObject({ state: 'done', task: null })
  await arrive('wang', 2)
  expect([...atWork.values()].map(({ aborted }) => aborted)).toEqual([true, false])
  handleMail.stop()
  await env.end()
})
