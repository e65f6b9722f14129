/*
 * Runs the coordinator and a real arrivals store in memory against a local IMAP server, with
 * handling and tidying stubbed. One mail fails and is postponed, a second joins it through
 * takeFailed, and a clock moved forward then makes both due.
 */
import { readFileSync } from 'node:fs'
import { getCACertificates, setDefaultCACertificates } from 'node:tls'
import { expect, test, vi } from 'vitest'
import { testCertificate } from '../../../../test/kit/certificate.ts'
import { startImapServer } from '../../../../test/kit/imapServer.ts'
import { IN_MEMORY } from '../../../base/data/databases.ts'
import { createTestEnvironment } from '../../../base/testEnvironment.ts'
import type { InboundMailbox } from '../../connectors/index.ts'
import { createCoordinator } from './coordinator.ts'
import { createArrivals } from './fetching/arrivals.ts'
import type { HandleMail } from './handleMail.ts'

test('a mail that could not be handled, or answered, is taken up again later, and not before', async () => {
  // The call replaces the whole list, so the existing certificates are passed along with the test
  // server's.
  setDefaultCACertificates([...getCACertificates(), readFileSync(testCertificate().file, 'utf8')])
  const env = createTestEnvironment()
  const box = await startImapServer('desk@corp.com', 'app password')
  const arrivals = createArrivals({ accounts: { db: env.databases.open(IN_MEMORY) } })
  let isBroken = true
  const processEmail = vi.fn<HandleMail['processEmail']>(async () => {
    if (isBroken) throw new Error('The disk is full')
  })
  // The first rejection ends the first look before any mail is fetched, so the delivered mail only
  // comes in with the second, a second later.
  const removeOrphans = vi.fn(async () => {}).mockRejectedValueOnce(new Error('The disk is away'))
  /** Those whose answers got lost. */
  const failed: ReturnType<HandleMail['takeFailed']> = []
  const handleMail = {
    folderOf: (id: string) => `${env.paths.getSystemEmailDir()}/arrivals/${id}`,
    processEmail,
    removeOrphans,
    // Emptying the array in place hands each failure over once and lets the test see that a look
    // took it.
    takeFailed: () => failed.splice(0),
    countTasks: () => ({ total: 0, pending: 0, processing: 0, completed: 0, failed: 0 }),
    followWorkspace() {},
    letGo() {},
    stop() {},
  } satisfies HandleMail
  const coordinator = createCoordinator(env, { arrivals, handleMail, tidy: async () => {} })
  box.deliver('From: li@corp.com\r\nSubject: hello\r\n\r\nhello')
  coordinator.start({
    address: 'desk@corp.com',
    password: 'app password',
    imap: box.imap,
    connectorInstanceId: 'desk',
    runtime: { enabled: true, checkInterval: 1000 },
  } as InboundMailbox)
  const stats = () => coordinator.getStatus().stats
  await expect.poll(stats, { timeout: 5000 }).toMatchObject({ totalEmails: 1, failedEmails: 1 })
  // What the last process has left is looked for until it can be.
  expect(removeOrphans).toHaveBeenCalledTimes(2)
  isBroken = false
  const [fetched] = processEmail.mock.calls[0]!
  // A postponed id is looked up among the arrivals, so it needs a row there to be handled.
  arrivals.insert({ ...fetched, id: 'unanswered', uid: 9, state: 'admitted' })
  failed.push(['unanswered', { id: 'desk', address: 'desk@corp.com' }])
  // With the next look.
  await expect.poll(() => failed).toEqual([])
  expect(processEmail).toHaveBeenCalledTimes(1)

  const real = performance.now.bind(performance)
  // Due times are read from this clock, so 60 seconds more end both first pauses without waiting.
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => real() + 60_000)
  // Taking over the lost answer moved the counts from 0 processed and 1 failed to -1 and 2; two
  // successes bring them to 1 and 0.
  await expect.poll(stats).toMatchObject({ processedEmails: 1, failedEmails: 0 })
  const handled = processEmail.mock.calls.map(([{ id, state }]) => (id === fetched.id ? state : id))
  expect(handled).toEqual(['fetched', 'fetched', 'unanswered'])
  clock.mockRestore()
  // Waits for the running look to end before the server and the databases go.
  await coordinator.stop()
  await box.close()
  await env.end()
})
