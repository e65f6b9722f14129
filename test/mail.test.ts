import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { openBrowser } from './kit/browser.ts'
import { type Conversation, openConversation } from './kit/conversation.ts'
import { startMailServer, type TestMailServer } from './kit/mailServer.ts'
import { startScriptedCloud } from './kit/scriptedCloud.ts'
import { type ScriptedModel, startScriptedModel } from './kit/scriptedModel.ts'
import { type RunningServer, startServer } from './kit/startServer.ts'
import { toolCaller } from './kit/toolCaller.ts'

/** Mails that leave from the mailbox of whoever works here. */

const DUTY = 'The weekly duty'
const DELIVER = `mkdir -p out/w && echo '{"schema":1,"entry":"a.html"}' > out/w/mivo.deliverable.json && echo $RANDOM$RANDOM > out/w/a.html`
/** With what the agent ends its duty. */
let result = 'All is well'

let mail: TestMailServer
let model: ScriptedModel
let server: RunningServer
let workspace: { key: string; folder: string }
let talk: Conversation
let mailbox: string

beforeAll(async () => {
  mail = await startMailServer('app password')
  model = await startScriptedModel((request) => {
    if (!JSON.stringify(request.body.messages[0]).includes(DUTY)) return toolCaller(request)
    if (request.toolResults.length > 0) return result
    return { text: 'Let me see', toolCalls: [{ name: 'Bash', input: { command: DELIVER } }] }
  })
  server = await startServer({
    ANTHROPIC_BASE_URL: model.url,
    ANTHROPIC_API_KEY: 'any key',
    KAVRO_LOCAL_ROUTINES: '1',
    NODE_EXTRA_CA_CERTS: mail.certificate,
  })
  await server.signIn()
  mailbox = await connectMailbox(server)
  workspace = await server.addWorkspace('销售')
  talk = openConversation(await server.openSocket(), workspace.key)
})
beforeEach(() => {
  mail.received = []
  mail.fault = null
})
afterAll(async () => {
  await server.stop()
  await Promise.all([mail.close(), model.close()])
})

async function connectMailbox({ json }: RunningServer): Promise<string> {
  const config = { kind: 'personal', smtp: mail.smtp, address: 'li@corp.com' }
  const { data } = await json('POST', '/api/connectors', { connectorType: 'email', config })
  await json('POST', `/api/connectors/${data.id}/credential`, { password: 'app password' })
  return data.id
}

/** A mail in the outbox, by anything that it has. */
async function find(known: object) {
  const { data } = await server.json('GET', '/api/mail/outbox')
  return data.filter((entry: Record<string, unknown>) =>
    Object.entries(known).every(([name, value]) => entry[name] === value),
  )
}

async function send(id: string) {
  const answer = await server.request('POST', `/api/mail/outbox/${id}/send`)
  return { status: answer.status, ...((await answer.json()) as { error?: string; data?: object }) }
}

const letter = (subject: string, more = {}) => ({ to: ['zhang@corp.com'], subject, body: '你好', ...more })

/** Lets the agent put a mail into the outbox. */
async function draft(subject: string, more = {}, by = talk): Promise<string> {
  const turn = by.say(`mcp__mail__draft_email ${JSON.stringify(letter(subject, more))}`)
  await turn.ended
  return JSON.parse(turn.reply()).data.id
}

test('a mail leaves once, as it was when it was shown, and after a no it stays', async () => {
  const path = join(workspace.folder, 'offer.txt')
  writeFileSync(path, 'as it was')
  const call = `mcp__mail__send_email ${JSON.stringify(letter('offer', { attachments: ['offer.txt'] }))}`
  const refused = talk.say(call)
  const first = await refused.card()
  expect(JSON.parse(first.request.input.rawInputPreview)).toMatchObject({
    from: 'li@corp.com',
    attachments: [{ name: 'offer.txt', size: 9 }],
  })
  await talk.answer(first, { decision: 'deny' })
  await refused.ended
  expect(await find({ subject: 'offer' })).toMatchObject([{ state: 'held', holdReason: 'draft' }])

  const turn = talk.say(call)
  const card = await turn.card()
  writeFileSync(path, 'changed')
  expect(mail.received).toEqual([])
  await talk.answer(card, { decision: 'allow_once' })
  await turn.ended
  expect(mail.received).toMatchObject([{ from: 'li@corp.com', to: ['zhang@corp.com'] }])
  expect(mail.received[0]!.text).toContain(Buffer.from('as it was').toString('base64'))
  expect(await find({ subject: 'offer' })).toMatchObject([{ state: 'sent', approvalSource: 'user' }])

  const forged = letter('forged', { confirmed: true, confirmationToken: `pc_${'0'.repeat(36)}` })
  const tried = talk.say(`mcp__mail__send_email ${JSON.stringify(forged)}`)
  await talk.answer(await tried.card(), { decision: 'deny' })
  await tried.ended
  expect(mail.received).toHaveLength(1)
})

test('whatever becomes of the line, no mail goes out twice by itself', async () => {
  const [early, late, held] = [await draft('early'), await draft('late'), await draft('held')]
  mail.fault = 'drops-before'
  expect(await send(early)).toMatchObject({
    status: 502,
    data: { state: 'failed', errorCode: 'send_failed' },
  })
  mail.fault = null
  const both = await Promise.all([send(early), send(early)])
  expect(both.map(({ status }) => status).sort()).toEqual([200, 409])

  mail.fault = 'drops-after'
  expect(await send(late)).toMatchObject({ status: 502, error: expect.stringContaining('可能已发出') })
  mail.fault = 'holds'
  send(held).catch(() => {})
  await expect.poll(() => mail.received.length).toBe(3)
  await server.kill()
  mail.fault = null
  server = await server.restart()
  await server.signIn()
  talk = openConversation(await server.openSocket(), workspace.key)
  for (const id of [late, held]) {
    expect(await find({ id })).toMatchObject([{ state: 'failed', errorCode: 'outcome_unknown' }])
  }
  expect(mail.received).toHaveLength(3)
})

const ROUTINES = `/api/workspace-tasks/${encodeURIComponent('销售')}`
const define = (id: string, more = {}) =>
  server.json('POST', `${ROUTINES}/tasks`, {
    id,
    name: id,
    schedule: { type: 'daily', time: '09:00' },
    action: { prompt: DUTY },
    output: { type: 'email', to: ['zhang@corp.com'], attachments: true },
    ...more,
  })

/** Runs a routine to its end; answers its outcome, and its mail. */
async function run(id: string, status = 'success') {
  const { id: runId } = await server.json('POST', `${ROUTINES}/tasks/${id}/run`)
  const look = () => server.json('GET', `${ROUTINES}/runs/${runId}`)
  await expect.poll(async () => (await look()).status).toBe(status)
  const [entry] = await find({ runId })
  return { runId, mail: entry, outcome: async () => (await look()).outcome }
}

test('the first results of a routine wait for a yes, and so does one that somebody should see', async () => {
  await define('report')
  const left = await run('report')
  for (let trial = 0; trial < 3; trial++) {
    const next = await run('report')
    expect(next.mail).toMatchObject({ state: 'held', holdReason: 'trial' })
    expect(await next.outcome()).toMatchObject({ delivery: 'held' })
    expect(await send(next.mail.id)).toMatchObject({ status: 200 })
    const detail = { outputType: 'email', mail: { sent: 1 } }
    expect(await next.outcome()).toMatchObject({ delivery: 'delivered', deliveryDetail: detail })
  }
  expect(await find({ runId: left.runId })).toMatchObject([{ state: 'expired' }])
  expect((await run('report')).mail).toMatchObject({ state: 'sent', approvalSource: 'routine' })
  expect(mail.received).toHaveLength(4)
  const { text } = mail.received[3]!
  expect([text.includes('All is well'), text.includes('Let me see'), text.includes('w.zip')]).toEqual([
    true,
    false,
    true,
  ])

  await server.json('PUT', '/api/mail/paused', { paused: true })
  expect((await run('report')).mail).toMatchObject({ state: 'held', holdReason: 'paused' })
  await server.json('PUT', '/api/mail/paused', { paused: false })
  result = 'Something is missing\n[needs-review]'
  expect((await run('report')).mail).toMatchObject({ state: 'held', holdReason: 'needs_review' })
  result = 'All is well'
  await server.json('DELETE', `${ROUTINES}/tasks/report`)
  await define('report')
  const waiting = (await run('report')).mail
  expect(waiting).toMatchObject({ state: 'held', holdReason: 'trial' })
  expect(mail.received).toHaveLength(4)

  // People remove a mailbox, and connect it again.
  await server.json('DELETE', `/api/connectors/${mailbox}`)
  expect((await run('report')).mail).toBeUndefined()
  expect(await send(waiting.id)).toMatchObject({ status: 409, error: expect.stringContaining('授权') })
  mailbox = await connectMailbox(server)
  expect(await send(waiting.id)).toMatchObject({ status: 200 })
})

test('a failed run is told to the owner alone, also when nothing else may go out today', async () => {
  const config = { mailPolicy: { dailyLimit: 0 } }
  await server.json('PUT', `/api/connectors/${mailbox}`, { connectorType: 'email', config })
  const missing = join(workspace.folder, 'missing.txt')
  writeFileSync(missing, '')
  const action = { prompt: DUTY, context: { files: ['missing.txt'] } }
  await define('broken', { action, alert: { emails: ['zhang@corp.com'] } })
  rmSync(missing)
  await run('broken', 'failed')
  await expect.poll(() => mail.received).toMatchObject([{ to: ['li@corp.com'] }])
  expect(await send(await draft('too many'))).toMatchObject({ status: 429 })
})

test('who takes the installation over finds an empty outbox, and nothing of the last person goes out', async () => {
  const cloud = await startScriptedCloud({ ai: { base_url: model.url, api_key: 'any key' } })
  const own = await startServer({ ...cloud.variables, NODE_EXTRA_CA_CERTS: mail.certificate })
  await own.signIn()
  await connectMailbox(own)
  const { key } = await own.addWorkspace('reports')
  const id = await draft('hers', {}, openConversation(await own.openSocket(), key))
  const look = async () => (await own.json('GET', '/api/mail/outbox')).data
  expect(await look()).toMatchObject([{ id }])

  cloud.member = { sub: 'm-2', org_id: 'org-2', email: 'ben@example.com' }
  const browser = openBrowser()
  const { text } = await browser.open(`${own.url}/api/auth/kavro/login`)
  const ticket = /name="ticket" value="([^"]+)"/.exec(text)![1]!
  await browser.open(`${own.url}/api/auth/kavro/rebind`, { ticket })
  await own.signIn()
  expect(await look()).toEqual([])
  expect((await own.request('POST', `/api/mail/outbox/${id}/send`)).status).toBe(404)
  // Nor is their mailbox in the way of the new one's.
  await connectMailbox(own)
  await own.stop()
  await cloud.close()
  expect(mail.received).toEqual([])
})
