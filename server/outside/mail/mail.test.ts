/*
 * Runs the whole of `createMail` against an in-memory database, neighbours made of stubs and,
 * where mails have to leave, a local mail server. The stubs read `mailbox`, `password`, `now` and
 * `onNews` at each call, so a test changes the circumstances midway by assigning to them. `store`
 * is a second store over the same database, used to put rows in and to look at what has become of
 * them. A restart is played by moving the clock and calling `startMailOutbox` again. Since sending
 * may go on after that call has resolved, many expectations are polled.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { getCACertificates, setDefaultCACertificates } from 'node:tls'
import { simpleParser } from 'mailparser'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { startMailServer, type TestMailServer } from '../../../test/kit/mailServer.ts'
import { type Database, IN_MEMORY } from '../../base/data/databases.ts'
import { createTestEnvironment, type TestEnvironment } from '../../base/testEnvironment.ts'
import { asNeighbours } from '../../base/testNeighbours.ts'
import type { Mailbox } from '../connectors/index.ts'
import { normalizeEmailConfig } from '../connectors/store/emailConfig.ts'
import { createMail, type Mail, type MailNeeds } from './index.ts'
import { type MailRow, OUTCOME_UNKNOWN } from './outbox/mailRow.ts'
import { describeMail } from './outbox/mailView.ts'
import { createOutboxStore, type OutboxStore } from './outbox/outboxStore.ts'

const OWNER = 1
const DAY_MS = 86_400_000

let env: TestEnvironment
let mail: Mail
let database: Database
let store: OutboxStore
let now: Date
let mailbox: Mailbox
let password: string | null
/** When a mail has moved on. */
let onNews: () => void
/** The mails of which the ledger has the files, each with those. */
let noted: string[]

beforeEach(() => {
  noted = []
  onNews = () => {}
  env = createTestEnvironment()
  now = new Date('2027-01-01T12:00:00Z')
  password = null
  const config = normalizeEmailConfig({ kind: 'personal', address: 'li@corp.com' })
  mailbox = { id: 'own', connectorType: 'email', status: 'connected', secretRef: 's', config } as Mailbox
  database = env.databases.open(IN_MEMORY)
  // A neighbour that the tests don't count on throws, so that an unexpected call doesn't pass with
  // an invented answer.
  const unused = () => {
    throw new Error('Not in this test')
  }
  const needs = asNeighbours<MailNeeds>({
    accounts: { db: database, userDb: { getLocalAccount: () => ({ id: OWNER }) as never } },
    cloud: {
      isKavroOAuthConfigured: () => false,
      isMemberRefused: async () => false,
      resolveInstanceCredentials: unused,
      putMailBinding: unused,
      onSignedIn: unused,
    },
    connectors: {
      // Read at the call, so a policy or status assigned later holds from the next mail on.
      listInstances: async () => [mailbox],
      // Null until `connectMailServer` sets it; a mail that tries to leave before that fails as if
      // the mailbox were not connected.
      getSecret: async () => password,
      markEmailCredentialError: unused,
      createEmailInstance: unused,
      updateEmailInstance: unused,
    },
    deliveries: {
      getRevisionAsFile: unused,
      latestRefPerDelivery: unused,
      listRunDeliveryRefs: unused,
    },
    identity: {
      boundUserFor: () => null,
      isMigrationPending: () => false,
      isOwner: ({ id }) => id === OWNER,
      resolveBoundIdentity: () => null,
      stampProvenance: unused,
    },
    progress: { awaitRunDeliveryFinalization: unused },
    routines: {
      recordMailDelivery() {},
      resolveRoutineApprovalPreset: () => 'full_access',
    },
    sockets: { broadcastToAll: () => onNews() },
    versions: {
      lookupAttachmentIdentities: ({ attachments }) => [...attachments],
      recordFileSent({ outboxId, attachments }) {
        // One flat list: the id of the mail, then the id of each file, as in ['parcel', 'its
        // file'].
        noted.push(outboxId, ...attachments.map(({ fileId }) => fileId))
        return { recorded: 1, factIds: [] }
      },
      // The content itself serves as the file id, so `noted` shows which bytes were registered and
      // not merely that something was.
      registerMailAttachments: async ({ attachments }) =>
        attachments.map(({ path, content }) => ({
          path: path!,
          fileId: String(content),
          version: 1,
          cite: '',
        })),
    },
  })
  // The variable is read at each call, and a copy is given out, so nobody can shift the tests'
  // clock by changing the date.
  mail = createMail(env, needs, () => new Date(now))
  store = createOutboxStore(needs, () => new Date(now))
})
afterEach(() => env.end())

/**
 * A routine mail sent just now, with a run of the same name as its id. `more` is spread last, so a
 * test names only what differs.
 */
const row = (id: string, more: Partial<MailRow>): MailRow => ({
  id,
  state: 'sent',
  hold_reason: null,
  source: 'routine',
  approval_source: null,
  owner_id: OWNER,
  mailbox_id: 'own',
  from_address: 'li@corp.com',
  workspace_id: 'sales',
  workspace_path: '/sales',
  conversation_id: null,
  run_id: id,
  routine_id: 'report',
  definition: null,
  message_id: '',
  mail: '{"attachments":[]}',
  digest: '',
  files: null,
  rejected: null,
  error_code: null,
  created_at: now.toISOString(),
  deadline_at: null,
  sent_at: now.toISOString(),
  retry_at: null,
  retries_left: null,
  deferred: null,
  ...more,
})

it('lets a reply wait where its organisation or its owner wants that, and a notice go to its owner alone', async () => {
  const letter = { to: ['zhang@corp.com'], subject: 'Re: offer', body: 'Done' }
  const reply = () => mail.sendMessage(letter, { source: 'reply', approvalSource: 'system' })
  const policy = (mailPolicy: Record<string, unknown>) => {
    // The policy is replaced and not merged, so each expectation depends on the one rule set just
    // before it.
    mailbox = { ...mailbox, config: { ...mailbox.config, mailPolicy } }
  }
  policy({ requireReview: true })
  expect(await reply()).toMatchObject({ held: true, holdReason: 'policy' })
  // With a limit of 0 the first mail of the day is already too many. It waits for a yes and is not
  // refused.
  policy({ dailyLimit: 0 })
  expect(await reply()).toMatchObject({ held: true, holdReason: 'policy' })
  // The recipient is at corp.com, which is not on the list. This is a hard refusal: the result is
  // blocked, not held.
  policy({ allowedDomains: ['other.com'] })
  expect(await reply()).toEqual({ ok: false, blocked: true, hard: ['recipient_blocked'] })
  // Cleared first, so that the pause alone can be the reason.
  policy({})
  store.setPaused(OWNER, true)
  expect(await reply()).toMatchObject({ held: true, holdReason: 'paused' })
  const notice = mail.sendMessage(letter, { source: 'self_notice', approvalSource: 'system' })
  expect(await notice).toMatchObject({ hard: ['recipient_blocked'] })
})

it('puts the outbox in order at a start: what is over, what nobody knows of, and what is too old to keep', async () => {
  // The deadline is exactly now, and that already counts as over.
  store.insert(row('overdue', { state: 'held', sent_at: null, deadline_at: now.toISOString() }))
  // The process ended while sending, so the mail may or may not have left. It must end as failed
  // with an unknown outcome, and not be sent a second time.
  store.insert(row('lost', { state: 'sending' }))
  // As an earlier version has left it.
  store.insert(
    row('unsent', { state: 'sending', source: 'reply', approval_source: 'system', mailbox_id: 'b' }),
  )
  // Held without a reason: written down but not yet begun. What a start does with it depends on
  // its source, as the next four rows show.
  const unbegun = { state: 'held', sent_at: null } as const
  store.insert(row('result', unbegun))
  store.insert(row('trial run', { ...unbegun, hold_reason: 'trial' }))
  store.insert(row('answer', { ...unbegun, source: 'reply' }))
  store.insert(row('notice', { ...unbegun, source: 'self_notice', run_id: null }))
  const attachments = [{ path: 'a.txt', name: 'a.txt', sha256: 'sha' }]
  const parcel = JSON.stringify({ to: [], cc: [], subject: '', body: '', attachments })
  // Both mails were sent with an attachment, but only this one has null in `files`, so only its
  // files still have to be noted. The other has an empty list and must be passed over.
  store.insert(row('parcel', { mail: parcel }))
  store.insert(row('noted', { mail: parcel, files: '[]' }))
  for (const id of ['parcel', 'noted']) {
    const folder = join(env.paths.getSystemDir(), 'email', 'outbox', id)
    mkdirSync(folder, { recursive: true })
    // The file is named after the `sha256` of its attachment, which is how the outbox finds it.
    writeFileSync(join(folder, 'sha'), 'its file')
  }
  // 181 days before the clock's start, so 4 July 2026.
  const long = new Date(now.getTime() - 181 * DAY_MS).toISOString()
  store.insert(row('trial', { created_at: long, sent_at: long, definition: 'd' }))
  store.insert(row('letter', { created_at: long, sent_at: long, source: 'chat' }))
  await mail.startMailOutbox()
  expect(store.get('overdue')!.state).toBe('expired')
  expect(store.get('lost')).toMatchObject({ state: 'failed', error_code: OUTCOME_UNKNOWN })
  expect(store.get('unsent')!.error_code).not.toBe(OUTCOME_UNKNOWN)
  // A kill came between the mail and its leaving.
  await expect.poll(() => store.get('result')).toMatchObject({ state: 'failed', retries_left: 7 })
  // The trial has a reason to wait and stays. The answer stays too, as it is for `finishReply` to
  // send it. The notice expires.
  const unbegunStates = ['trial run', 'answer', 'notice'].map((id) => store.get(id)!.state)
  expect(unbegunStates).toEqual(['held', 'held', 'expired'])
  // Another one came between a mail and the note of what it has carried.
  expect([noted, store.get('parcel')!.files]).toEqual([
    ['parcel', 'its file'],
    expect.stringContaining('a.txt'),
  ])
  // An old trial loses its text but keeps its row, because trials are still counted by definition;
  // an old letter goes altogether.
  expect([store.get('trial')!.mail, store.get('letter')]).toEqual([null, null])
  // Trials count only for the folder they ran in, so a copy of the workspace begins at 0.
  expect(['/sales', '/copy'].map((folder) => store.countTrials(OWNER, 'd', folder))).toEqual([1, 0])
  mail.forgetTrials({ workspacePath: '/sales', routineId: 'report' })
  expect(store.get('trial')).toBeNull()
})

async function connectMailServer(): Promise<TestMailServer> {
  const server = await startMailServer('app password')
  // Holds for the whole process. The existing certificates are kept, and the test server's own is
  // added so that the TLS connection succeeds.
  setDefaultCACertificates([...getCACertificates(), readFileSync(server.certificate, 'utf8')])
  password = 'app password'
  mailbox = { ...mailbox, config: { ...mailbox.config, smtp: server.smtp } }
  return server
}

it('brings a mail later to those alone whom the server would not serve just then, also after a kill', async () => {
  const server = await connectMailServer()
  // Refused is final, deferred is for now only: the first address must never be tried again, the
  // other two must.
  server.refused = ['gone@corp.com']
  server.deferred = ['wu@corp.com', 'sun@corp.com']
  const workspacePath = join(env.root, 'sales')
  mkdirSync(workspacePath)
  writeFileSync(join(workspacePath, 'offer.txt'), 'as it was')
  const inState = (state: string) => store.list(OWNER, { state, limit: 9 }).map(describeMail)
  // Nothing follows the note that it was sent.
  onNews = () => {
    // Every broadcast comes after a change, so this throws as soon as a row stands as sent and
    // cuts the process off there, before the deferred recipients have got a mail of their own.
    if (inState('sent').length > 0) throw new Error('Killed')
  }
  const sending = mail.sendMessage(
    {
      to: ['zhang@corp.com', 'gone@corp.com', 'sun@corp.com'],
      cc: ['wu@corp.com'],
      subject: 'Offer',
      body: 'Attached',
      attachments: ['offer.txt'],
      origin: { workspaceId: 'sales', workspacePath, runId: 'r-1' },
    },
    { source: 'reply', approvalSource: 'system' },
  )
  await expect(sending).rejects.toThrow('Killed')
  onNews = () => {}
  const later = async (minutes: number) => {
    now = new Date(now.getTime() + minutes * 60_000)
    await mail.startMailOutbox()
  }
  await later(0)
  // The sent mail lists all three whom it didn't reach, the final refusal included. The two
  // deferred ones get a new mail, in which wu, a cc before, is a recipient like sun.
  expect(inState('sent')).toMatchObject([{ rejected: ['gone@corp.com', 'sun@corp.com', 'wu@corp.com'] }])
  expect(inState('failed')).toMatchObject([
    { to: ['sun@corp.com', 'wu@corp.com'], retryAt: expect.any(String) },
  ])

  server.deferred = ['sun@corp.com']
  // Only wu is served now, so a further mail is left for sun. With each round splitting off the
  // rest, three sent rows stand in the end.
  await later(5)
  await expect.poll(() => inState('failed')).toMatchObject([{ to: ['sun@corp.com'] }])
  server.deferred = []
  await later(10)
  // The round before may not be over.
  await expect.poll(() => later(0).then(() => inState('sent'))).toHaveLength(3)
  // Ten more hours bring nothing new: each address has been served once.
  await later(600)
  expect(server.received.map(({ to }) => to)).toEqual([['zhang@corp.com'], ['wu@corp.com'], ['sun@corp.com']])
  const letters = await Promise.all(server.received.map(({ text }) => simpleParser(text)))
  // Although each delivery went to one address, the letters must look alike: same message id, same
  // to and cc, same attachment. A set of the three therefore has size 1.
  const looks = letters.map(({ messageId, to, cc, attachments }) =>
    JSON.stringify([messageId, to, cc, attachments.map(({ content }) => String(content))]),
  )
  expect(new Set(looks).size).toBe(1)
  expect(looks[0]).toMatch(/zhang@corp.com.+wu@corp.com.+as it was/)
  await server.close()
})

it('tries mails again that a server would not take just then, and tells their owner of those that never went', async () => {
  const server = await connectMailServer()
  async function reply(to: string, fault: TestMailServer['fault'] = null): Promise<string> {
    // The fault stays set on the server until the next `reply` or `later` changes it, so these
    // calls must be awaited one by one.
    server.fault = fault
    const origin = { workspaceId: 'sales', workspacePath: '/sales' }
    const result = await mail.sendMessage(
      { to: [to], subject: 'Re: offer', body: 'Done', origin },
      { source: 'reply', approvalSource: 'system' },
    )
    return 'outboxId' in result ? result.outboxId : ''
  }
  /** As a start does it, so that each one begins with what the last process has left. */
  async function later(minutes: number, fault: TestMailServer['fault'] = null) {
    server.fault = fault
    now = new Date(now.getTime() + minutes * 60_000)
    await mail.startMailOutbox()
  }
  const read = (id: string) => () => store.get(id)

  server.refused = ['gone@corp.com']
  // Neither is tried again: one was refused for good, and with the other the connection broke
  // after the mail was handed over, so it may have arrived.
  const [refused, lost] = [await reply('gone@corp.com'), await reply('sun@corp.com', 'drops-after')]
  const [busy, unheard] = [await reply('zhang@corp.com', 'busy'), await reply('wu@corp.com', 'drops-before')]
  expect([refused, lost, busy, unheard].map((id) => store.get(id)!.retry_at)).toEqual([
    null,
    null,
    '2027-01-01T12:05:00.000Z',
    '2027-01-01T12:05:00.000Z',
  ])
  // Where one finds nobody, the other doesn't ask.
  await later(5, 'drops-before')
  // The second failure at 12:05 takes one of the 7 retries and doubles the pause from 5 to 10
  // minutes, hence 12:15.
  await expect.poll(read(busy)).toMatchObject({ retries_left: 6, retry_at: '2027-01-01T12:15:00.000Z' })
  expect(store.get(unheard)).toMatchObject({ retries_left: 7 })
  const listFailed = () => store.list(OWNER, { state: 'failed', limit: 9 })
  // The notice to the owner is a mail like others: it meets the same dropped connection and gets
  // its own retries.
  await expect
    .poll(listFailed)
    .toContainEqual(expect.objectContaining({ source: 'self_notice', retries_left: 7 }))
  mailbox = { ...mailbox, status: 'revoked' }
  await later(10)
  // A mailbox that isn't connected costs a retry too, 7 to 6, but doesn't end the trying.
  await expect.poll(read(unheard)).toMatchObject({ error_code: 'mailbox_not_connected', retries_left: 6 })
  mailbox = { ...mailbox, status: 'connected' }
  await later(60)
  const sentTo = () => server.received.map(({ to }) => to[0]).sort()
  // The mail to sun was received in spite of the broken connection, which is why the notice says
  // that it may have left. The one to gone is missing.
  await expect.poll(sentTo).toEqual(['li@corp.com', 'sun@corp.com', 'wu@corp.com', 'zhang@corp.com'])
  const { text } = server.received.find(({ to }) => to[0] === 'li@corp.com')!
  const notice = await simpleParser(text)
  expect(notice.subject).toBe('有 2 封邮件没有发出去')
  expect(notice.text).toMatch(/gone@corp.com.+没有接受.+sun@corp.com.+可能已发出/s)

  // Full just then: nobody would know later that it may have left.
  database.exec(`CREATE TRIGGER full BEFORE UPDATE ON mail_outbox
    WHEN new.state = 'sending' AND new.error_code IS NOT NULL BEGIN SELECT raise(ABORT, 'full'); END`)
  const unnoted = await reply('he@corp.com')
  database.exec('DROP TRIGGER full')
  // The state could not be written, so nothing was sent. It counts as failed and can safely be
  // tried again.
  expect(store.get(unnoted)).toMatchObject({ state: 'failed', retry_at: expect.any(String) })
  expect(sentTo()).not.toContain('he@corp.com')
  await later(5)
  await expect.poll(sentTo).toContain('he@corp.com')

  // Its password expired while the answer was being written.
  password = null
  const shut = await reply('wang@corp.com')
  expect(store.get(shut)).toMatchObject({ state: 'failed', error_code: 'mailbox_not_connected' })
  password = 'app password'
  await later(5)
  await expect.poll(() => later(0).then(read(shut))).toMatchObject({ state: 'sent' })
  const late = await reply('feng@corp.com', 'busy')
  await later(8 * 24 * 60)
  // After eight days the mail is too old to be sent, though all 7 retries are left: age ends the
  // trying by itself.
  const given = { state: 'failed', retry_at: null, retries_left: 7 }
  await expect.poll(() => later(0).then(read(late))).toMatchObject(given)

  // Its owner clicks at the very moment.
  const clicked = await reply('zhou@corp.com', 'busy')
  // The retry and the click compete for one mail, and the loser may reject, so both are merely
  // awaited. The connection breaks after the handover, so a second sending would show up as a
  // second letter.
  await Promise.allSettled([later(5, 'drops-after'), mail.sendDraft(String(OWNER), clicked)])
  await expect.poll(read(clicked)).toMatchObject({ error_code: OUTCOME_UNKNOWN, retry_at: null })
  // As it is after a click in an earlier version.
  store.move(clicked, ['failed'], { retry_at: now.toISOString(), retries_left: 7 })
  await later(5)
  // The retry date is cleared and nothing is sent, because the outcome of the first sending is
  // still unknown.
  await expect.poll(read(clicked)).toMatchObject({ state: 'failed', retry_at: null })
  const paused = await reply('qian@corp.com', 'busy')
  store.setPaused(OWNER, true)
  await later(5)
  // A pause also catches mails that were waiting for a retry: they turn into held ones and lose
  // their date.
  await expect.poll(read(paused)).toMatchObject({ state: 'held', hold_reason: 'paused', retry_at: null })
  expect(sentTo().filter((to) => to === 'zhou@corp.com')).toHaveLength(1)
  await server.close()
})
