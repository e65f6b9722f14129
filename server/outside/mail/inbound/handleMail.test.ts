/*
 * Drives the mail handling with an in-memory table of arrivals, mail files in a test environment
 * and agents that hang until a test ends them. Mails come in through one helper, and the tests
 * poll for what follows, because processEmail returns before the agent's work is over. They look
 * at the arrival's row, at the signal and workspace an agent was given, and at how often a code
 * was counted.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { IN_MEMORY } from '../../../base/data/databases.ts'
import { AppError } from '../../../base/errors.ts'
import { createTestEnvironment } from '../../../base/testEnvironment.ts'
import { type Arrival, createArrivals } from './fetching/arrivals.ts'
import { createHandleMail } from './handleMail.ts'
import type { MailTask } from './tasks/mailTask.ts'

/** Its agents work until somebody takes their work away. */
function openHouse() {
  const env = createTestEnvironment()
  const arrivals = createArrivals({ accounts: { db: env.databases.open(IN_MEMORY) } })
  interface AtWork {
    task: MailTask
    signal: AbortSignal
    takeAway(): void
    fail(error: Error): void
  }
  // Nothing is removed from it, so the signal of an agent that has ended can still be looked at.
  const atWork = new Map<string, AtWork>()
  const counted: string[] = []
  const workspace = { valid: true, authCode: { code: 'c' }, projectName: 'sales', workspacePath: '/sales' }
  const handleMail = createHandleMail(env, {
    arrivals,
    finishReply: async () => false,
    codes: {
      // A copy for each call: were the object itself handed out, a waiting task would show the new
      // folder even if followWorkspace did nothing.
      validateAuthCode: async () => ({ ...workspace }),
      updateUsageStats: async (_folder: string, code: string) => void counted.push(code),
    },
    admit: async () => ({ outcome: 'admitted', workspace: { ...workspace }, found: { threadId: 't' } }),
    answers: { sendImmediateConfirmation: async () => {} },
    threadsOf: () => ({ findThreadById: async () => null, addEmailToThread: async () => 'e' }),
    tasks: {
      executeTask: (task: MailTask, signal: AbortSignal) =>
        new Promise((resolve, fail) => {
          // Null is what execute takes for "cut off", so an abort and takeAway both end in
          // putAside, while fail goes through its catch.
          const takeAway = () => resolve(null)
          atWork.set(task.id, { task, signal, takeAway, fail })
          signal.addEventListener('abort', takeAway)
        }),
    },
  } as unknown as Parameters<typeof createHandleMail>[1])
  // In state 'waiting' a mail goes through goOn and skips admission; in 'fetched' it passes
  // takeIn. The sender also serves as threadId, so two mails of one sender share a thread and the
  // second waits for the first.
  async function arrive(id: string, uid: number, sender = id, state: Arrival['state'] = 'waiting') {
    mkdirSync(handleMail.folderOf(id), { recursive: true })
    writeFileSync(join(handleMail.folderOf(id), 'mail'), `From: ${sender}@corp.com\r\n\r\nhello`)
    const mailbox = { id: 'desk', address: 'desk@corp.com' }
    const task = JSON.stringify({
      answered: { from: sender, mailbox },
      threadId: sender,
      workspacePath: '/sales',
    })
    const counts = { size: 1, tries: 0, is_reply: 0, is_answered: 1 }
    const about = { message_id: null, sender: null, verdict: null, arrived_at: new Date().toISOString() }
    const place = { mailbox: 'desk', uid_validity: '1', uid }
    const arrival: Arrival = { id, state, task, ...counts, ...about, ...place }
    arrivals.insert(arrival)
    await handleMail.processEmail(arrival, mailbox)
  }
  const untilAtWork = (id: string) => expect.poll(() => atWork.has(id)).toBe(true)
  return { env, arrivals, atWork, counted, workspace, handleMail, arrive, untilAtWork }
}

test('an agent that answers a mail stops with the installation’s owner, and a mail waits for a member who isn’t accepted', async () => {
  const { env, arrivals, atWork, handleMail, arrive, untilAtWork } = openHouse()
  await arrive('li', 1)
  await untilAtWork('li')
  // The rows are done before the abort, so putAside comes too late to set the mail waiting again:
  // the row has to stay done, without a task.
  arrivals.finishAll()
  handleMail.letGo()
  await expect.poll(() => handleMail.countTasks().total).toBe(0)
  expect(arrivals.find('li')).toMatchObject({ state: 'done', task: null })
  await arrive('wang', 2)
  await untilAtWork('wang')
  // In the order of arrival: letGo aborts the old controller and puts a new one in its place, so
  // the mail of li is cut off and that of wang, which came later, isn't.
  expect([...atWork.values()].map(({ signal }) => signal.aborted)).toEqual([true, false])
  // No signal is aborted here, so the error itself has to count as passing. The row, 'admitted'
  // while the agent works, then goes back to waiting, and no error reply is sent.
  atWork.get('wang')!.fail(new AppError('ROUTINE_BOUND_USER_REFUSED', 'Not accepted just now'))
  await expect.poll(() => arrivals.find('wang')!.state).toBe('waiting')
  handleMail.stop()
  await env.end()
})

test('a mail that waits for its turn follows its workspace when people rename the folder', async () => {
  const { env, atWork, workspace, handleMail, arrive, untilAtWork } = openHouse()
  await arrive('first', 1, 'li')
  await untilAtWork('first')
  await arrive('second', 2, 'li')
  // The code check has to know the new name as well: assertStillOpen compares project names, and
  // 'sales' against 'east' would end the second mail with an error before its agent begins.
  Object.assign(workspace, { projectName: 'east', workspacePath: '/east' })
  handleMail.followWorkspace('/sales', { projectName: 'east', folder: '/east' })
  atWork.get('first')!.takeAway()
  await untilAtWork('second')
  expect(atWork.get('second')!.task.workspace.workspacePath).toBe('/east')
  handleMail.stop()
  await env.end()
})

test('a mail that was cut off while it was taken in counts once for its code', async () => {
  const { env, arrivals, counted, handleMail, arrive, untilAtWork } = openHouse()
  const { moveAdmitted } = arrivals
  // It throws in keep, after the thread was opened but before updateUsageStats, which is the
  // moment at which a kill could make a code count twice.
  arrivals.moveAdmitted = () => {
    throw new Error('killed')
  }
  await expect(arrive('li', 1, 'li', 'fetched')).rejects.toThrow('killed')
  arrivals.moveAdmitted = moveAdmitted
  await handleMail.processEmail(arrivals.find('li')!, { id: 'desk', address: 'desk@corp.com' } as never)
  await untilAtWork('li')
  expect(counted).toEqual(['c'])
  handleMail.stop()
  await env.end()
})
