import { afterEach, beforeEach, expect, it } from 'vitest'
import { IN_MEMORY } from '../../base/data/databases.ts'
import { createTestEnvironment, type TestEnvironment } from '../../base/testEnvironment.ts'
import { asNeighbours } from '../../base/testNeighbours.ts'
import type { Mailbox } from '../connectors/index.ts'
import { normalizeEmailConfig } from '../connectors/store/emailConfig.ts'
import { createMail, type Mail, type MailNeeds } from './index.ts'
import { type MailRow, OUTCOME_UNKNOWN } from './outbox/mailRow.ts'
import { createOutboxStore, type OutboxStore } from './outbox/outboxStore.ts'

const OWNER = 1
const DAY_MS = 86_400_000

let env: TestEnvironment
let mail: Mail
let store: OutboxStore
let now: Date
let mailbox: Mailbox

beforeEach(() => {
  env = createTestEnvironment()
  now = new Date('2027-01-01T12:00:00Z')
  const config = normalizeEmailConfig({ kind: 'personal', address: 'li@corp.com' })
  mailbox = { id: 'own', connectorType: 'email', status: 'connected', secretRef: 's', config } as Mailbox
  const db = env.databases.open(IN_MEMORY)
  const unused = () => {
    throw new Error('Not in this test')
  }
  const needs = asNeighbours<MailNeeds>({
    accounts: { db, userDb: { getLocalAccount: () => ({ id: OWNER }) as never } },
    cloud: {
      isKavroOAuthConfigured: () => false,
      isMemberRefused: async () => false,
      resolveInstanceCredentials: unused,
      putMailBinding: unused,
    },
    connectors: {
      listInstances: async () => [mailbox],
      getInstance: async () => mailbox,
      getSecret: async () => null,
      markEmailCredentialError: unused,
      createEmailInstance: unused,
      updateEmailInstance: unused,
    },
    catalogue: { listProjectsMetadata: async () => [] },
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
      hasRun: (_folder: string, id: string) => id === 'late',
    },
    sockets: { broadcastToAll() {} },
    versions: {
      lookupAttachmentIdentities: ({ attachments }) => [...attachments],
      recordFileSent: unused,
      registerMailAttachments: unused,
    },
  })
  mail = createMail(env, needs, () => new Date(now))
  store = createOutboxStore(needs, () => new Date(now))
})
afterEach(() => env.end())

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
  mail: '{}',
  digest: '',
  files: null,
  rejected: null,
  error_code: null,
  created_at: now.toISOString(),
  deadline_at: null,
  sent_at: now.toISOString(),
  ...more,
})

it('lets a reply wait where its organisation or its owner wants that, and a notice go to its owner alone', async () => {
  const letter = { to: ['zhang@corp.com'], subject: 'Re: offer', body: 'Done' }
  const reply = () => mail.sendMessage(letter, { source: 'reply', approvalSource: 'system' })
  const policy = (mailPolicy: Record<string, unknown>) => {
    mailbox = { ...mailbox, config: { ...mailbox.config, mailPolicy } }
  }
  policy({ requireReview: true })
  expect(await reply()).toMatchObject({ held: true, holdReason: 'policy' })
  policy({ dailyLimit: 0 })
  expect(await reply()).toMatchObject({ held: true, holdReason: 'policy' })
  policy({ allowedDomains: ['other.com'] })
  expect(await reply()).toEqual({ ok: false, blocked: true, hard: ['recipient_blocked'] })
  policy({})
  store.setPaused(OWNER, true)
  expect(await reply()).toMatchObject({ held: true, holdReason: 'paused' })
  const notice = mail.sendMessage(letter, { source: 'self_notice', approvalSource: 'system' })
  expect(await notice).toMatchObject({ hard: ['recipient_blocked'] })
})

it('puts the outbox in order at a start: what is over, what nobody knows of, and what is too old to keep', async () => {
  store.insert(row('overdue', { state: 'held', sent_at: null, deadline_at: now.toISOString() }))
  store.insert(row('lost', { state: 'sending' }))
  const long = new Date(now.getTime() - 181 * DAY_MS).toISOString()
  store.insert(row('trial', { created_at: long, sent_at: long, definition: 'd' }))
  store.insert(row('letter', { created_at: long, sent_at: long, source: 'chat' }))
  await mail.startMailOutbox()
  expect(store.get('overdue')!.state).toBe('expired')
  expect(store.get('lost')).toMatchObject({ state: 'failed', error_code: OUTCOME_UNKNOWN })
  expect([store.get('trial')!.mail, store.get('letter')]).toEqual([null, null])
  expect(['/sales', '/copy'].map((folder) => store.countTrials(OWNER, 'd', folder))).toEqual([1, 0])
  mail.forgetTrials({ workspacePath: '/sales', routineId: 'report' })
  expect(store.get('trial')).toBeNull()
})

it('follows a workspace whose folder has another name now, with all that was agreed to there', async () => {
  for (const id of ['early', 'late']) store.insert(row(id, { definition: 'd' }))
  store.insert(row('other', { workspace_path: '/other' }))
  const folder = '/sales of 2027'
  await env.arrivals.workspace.tell({ projectName: 'sales-2', folder })
  expect(store.countTrials(OWNER, 'd', folder)).toBe(2)
  expect(store.get('early')).toMatchObject({ workspace_id: 'sales-2', workspace_path: folder })
  expect(store.get('other')).toMatchObject({ workspace_id: 'sales', workspace_path: '/other' })
})
