/*
 * Plays somebody who talks to the server from their phone and is told or woken there. What is said
 * goes to /say under a request id, and its outcome is fetched from /sync and acknowledged, which
 * resultOf does for nearly every test. The scripted cloud records wake-ups and decides how they
 * are answered, and a signal moves the server's clock. Conversation, items and uploads carry over
 * from test to test until one deletes them, and the member is dismissed late because little works
 * after that; the last test therefore brings a server of its own.
 */
import { randomUUID } from 'node:crypto'
import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import Sqlite from 'better-sqlite3'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openConversation } from './kit/conversation.ts'
import { CONTRACT, rows, startDelegatingHouse } from './kit/delegatingHouse.ts'
import { obedientModel } from './kit/obedientModel.ts'
import { type BodyEvent, type PairedPhone, pairPhone, phoneWith } from './kit/pairedPhone.ts'
import { type ScriptedCloud, startScriptedCloud, WAKE } from './kit/scriptedCloud.ts'
import { type ScriptedModel, startScriptedModel } from './kit/scriptedModel.ts'
import { type RunningServer, startServer } from './kit/startServer.ts'

/** What somebody says on their phone, and what they are told there. */

const WAITS = '等一下再回答'
/**
 * The model below looks for these two texts in what is said: this one is answered with status 529,
 * the other is held back until goOn is resolved.
 */
const FAILS = '这次会出错'

let model: ScriptedModel
let cloud: ScriptedCloud
let server: RunningServer
let phone: PairedPhone
/** Lets the turn that waits go on. */
const goOn = Promise.withResolvers<void>()

beforeAll(async () => {
  model = await startScriptedModel(async (request) => {
    if (request.said.includes(FAILS)) return { error: { status: 529 } }
    if (request.said.endsWith(WAITS)) await goOn.promise
    return obedientModel(request)
  })
  cloud = await startScriptedCloud({ ai: { api_key: 'any', base_url: model.url, model: 'scripted-large' } })
  // The module clockAhead is loaded into the server process before its own code, which is what
  // gives the signal sent by setClockAhead a meaning.
  server = await startServer({
    ...cloud.variables,
    JWT_SECRET: randomUUID(),
    NODE_OPTIONS: `--import=${new URL('./kit/clockAhead.ts', import.meta.url).href}`,
    // Whatever the hour at which the test runs.
    COMPANION_QUIET_HOURS: '00:00-00:00',
  })
  await server.signIn()
  phone = await pairPhone(server, cloud.url)
})
afterAll(async () => {
  await server.stop()
  await Promise.all([cloud.close(), model.close()])
})

/**
 * Without a handler this signal would end the process, so it depends on the module loaded at the
 * start. The process is looked up at each call, since a restart replaces it.
 */
const setClockAhead = () => server.process.kill('SIGUSR2')

function rowsOf<Row>(sql: string, ...values: unknown[]): Row[] {
  const file = join(server.workspaceRoot, '.sorvane', 'touchpoints.db')
  const database = new Sqlite(file, { readonly: true })
  // Tests poll with this, so the connection is closed even when the query throws and another
  // attempt follows.
  try {
    return database.prepare<unknown[], Row>(sql).all(...values)
  } finally {
    database.close()
  }
}

/**
 * The sign-in comes last, so when it fails, as it may for a dismissed member, server and phone
 * already belong together again.
 */
async function killAndRestart(): Promise<void> {
  await server.kill()
  server = await server.restart()
  phone = phoneWith(server, phone)
  await server.signIn()
}

/**
 * The id makes a repetition harmless: the same id with the same text is accepted again, with
 * another text it gets 409.
 */
const post = (requestId: string, text: string, more = {}) =>
  phone.request('POST', '/say', { requestId, text, ...more })

/** What has become of it, once that is certain. */
async function resultOf(requestId: string) {
  const find = async () => {
    const { sayResults } = await phone.json('GET', '/sync')
    return sayResults.filter((result: { requestId: string }) => result.requestId === requestId)
  }
  // The array has one element, so a second result for the same request would fail here as well.
  await expect.poll(find).toMatchObject([{ pending: false }])
  const [result] = await find()
  // After the acknowledgement the server no longer sends the result, so this function can be used
  // once for each request.
  expect((await phone.json('GET', `/sync?ackSay=${requestId}`)).sayResults).not.toContainEqual(result)
  return result
}

async function say(text: string, more = {}) {
  const requestId = randomUUID()
  expect((await post(requestId, text, more)).status).toBe(202)
  return resultOf(requestId)
}

const pageOf = (itemId: string) => phone.json('GET', `/items/${encodeURIComponent(itemId)}`)

test('what is said is answered on a page of its own, in one conversation', async () => {
  await server.json('POST', '/api/academy/triage', { choice: 'direct' })
  const requestId = randomUUID()
  // Both are on their way at the same time, as when a phone repeats what it believes lost; there
  // has to be one result all the same.
  const answers = await Promise.all([post(requestId, '你好'), post(requestId, '你好')])
  expect(answers.map(({ status }) => status)).toEqual([202, 202])
  expect((await post(requestId, '再见')).status).toBe(409)
  const { itemId, route } = await resultOf(requestId)
  expect(route).toBe('answer')
  expect((await pageOf(itemId)).paper.blocks).toEqual([{ type: 'paragraph', text: 'You said: 你好' }])

  // On the same page.
  expect(await say('为什么？', { context: { itemId } })).toMatchObject({ route: 'answer', itemId })
  expect((await pageOf(itemId)).paper.followUps).toMatchObject([{ question: '为什么？', done: true }])
  // The error of the model reaches the phone as a refusal in plain words and leaves no page
  // behind.
  expect(await say(FAILS)).toMatchObject({ route: 'refused', line1: '这次没办成，稍后再说一次。' })
  expect(await say('提醒我买票')).toMatchObject({ route: 'note', line1: '记下了。' })

  // The assistant's opening waits for the workbench, where somebody can answer it.
  expect(JSON.stringify(model.requests.map(({ body }) => body))).not.toContain('【首航·')
  const { notes, companion } = await server.json('GET', '/api/touchpoints/notes')
  expect(notes).toMatchObject([{ text: '提醒我买票' }])
  const { sessions } = await server.json('GET', `/api/projects/${companion.projectName}/sessions`)
  expect(sessions).toMatchObject([{ id: companion.sessionId, displayName: '随身' }])
  // Five things were said and there is one page: the question of the follow-up went to the page of
  // the first, the repetition was no second one, and neither refusal nor note has any.
  expect((await phone.json('GET', '/sync')).items).toHaveLength(1)
})

test('files come along with what is said, and one that is too large leaves nothing', async () => {
  const folder = join(server.workspaceRoot, 'mivo', 'companion-uploads')
  const upload = (name: string, content: string | Uint8Array<ArrayBuffer>) => {
    const form = new FormData()
    form.append('file', new File([content], name, { type: 'text/plain' }))
    return phone.request('POST', '/uploads', form)
  }
  // One byte more than 25 MiB.
  expect((await upload('big.txt', new Uint8Array(25 * 1024 * 1024 + 1))).status).toBe(400)
  // The folder may not exist before the first upload that succeeds, and then it counts as empty.
  expect(existsSync(folder) ? readdirSync(folder) : []).toEqual([])

  // Each of the 115 characters takes three bytes in UTF-8, so with its ending the name has 349,
  // while common file systems allow 255.
  const answer = await upload(`${'长'.repeat(115)}.txt`, 'The word is marlin.')
  const { uploadId, ...more } = (await answer.json()) as { uploadId: string }
  // Besides the id there is the size and the type and nothing else, such as where the file lies.
  expect(more).toEqual({ bytes: 19, mime: 'text/plain' })
  expect(await say('看看这个', { attachments: [uploadId] })).toMatchObject({ route: 'answer' })
  // The word occurs in the file and not in what is said, so the contents must have reached the
  // model.
  expect(JSON.stringify(model.requests.at(-1)!.body.messages)).toContain('marlin')
  expect((await post(randomUUID(), '还有这个', { attachments: ['upl_of_others'] })).status).toBe(400)
})

test('what was said just before the server was killed has one answer after its next start', async () => {
  // The same id is used before and after the kill. One row in the state routed shows that the new
  // start took up the old request and made no second one.
  const requestId = randomUUID()
  await post(requestId, '还在吗')
  await killAndRestart()
  expect(await resultOf(requestId)).toMatchObject({ route: 'answer' })
  expect(rowsOf('SELECT state FROM tp_inbound WHERE request_id = ?', requestId)).toEqual([
    { state: 'routed' },
  ])
})

const itemsOf = async (wanted: string) => {
  const { items } = await phone.json('GET', '/sync')
  return items.filter(({ kind }: { kind: string }) => kind === wanted)
}
const deliveriesOf = (itemId: string) =>
  rowsOf('SELECT purpose, status, last_error AS error FROM tp_deliveries WHERE item_id = ?', itemId)

test('a turn that ends while its owner is away is told once', async () => {
  const { key } = await server.addWorkspace('周报')
  const socket = await server.openSocket()
  const events = await phone.listen()
  const heard: BodyEvent[] = []
  // Collects in the background whatever the phone hears, from before the turn begins, so that the
  // count at the end misses nothing.
  const listen = async () => {
    for await (const event of events) heard.push(event)
  }
  // Until the server is killed.
  void listen().catch(() => {})

  // The model holds this turn back, which gives the test time to let its owner leave before it
  // ends.
  openConversation(socket, key).say(WAITS)
  await expect.poll(() => model.requests.some(({ said }) => said.endsWith(WAITS))).toBe(true)
  await socket.close()
  // On a busy machine the server would see its user leave only then.
  await expect.poll(server.output).toContain('Chat client disconnected')
  // Spares the test the time that has to pass after the user has left.
  setClockAhead()
  // Whatever is heard of them makes the server look where they are.
  await phone.request('POST', '/presence', { state: 'foreground' })
  await expect.poll(() => itemsOf('turn')).toMatchObject([{ phase: 'doing' }])
  goOn.resolve()
  await expect.poll(() => itemsOf('turn')).toMatchObject([{ phase: 'closed', outcome: 'done' }])
  const [{ itemId, seq }] = await itemsOf('turn')
  await expect.poll(() => deliveriesOf(itemId)).toEqual([{ purpose: 'primary', status: 'sent', error: null }])
  // Being seen changes the item once more and causes a later event. When that has arrived,
  // everything sent before it has too, so a second event for the end of the turn could not slip in
  // after the count.
  await server.json('POST', '/api/touchpoints/seen', { itemId })
  await expect.poll(() => heard.at(-1)!.data.seq).toBeGreaterThan(seq)
  expect(heard.filter((event) => event.event === 'changed' && event.data.seq === seq)).toHaveLength(1)
})

test('a phone that sleeps is woken once for an answer, whatever happens to the server meanwhile', async () => {
  const wakesFor = (itemId: string) =>
    cloud.requests.filter(({ what, body }) => what === WAKE && body.itemId === itemId).length
  const address = { platform: 'apns', address: 'of this phone' }
  expect((await phone.request('PUT', '/bodies/self/wake', address)).status).toBe(204)
  // Its connection is still open, as those of sleeping apps are.
  await phone.request('POST', '/presence', { state: 'background' })

  // The cloud records the wake-up but the server gets no answer, so at the kill it cannot know
  // whether the phone was woken.
  cloud.wakeAnswer = null
  const { itemId } = await say('一')
  await expect.poll(() => wakesFor(itemId)).toBe(1)
  // A notice on a locked screen has this token in place of the phone's own, and with it can read
  // the words to show.
  const asNotice = { authorization: `Bearer ${phone.wakeReadToken}` }
  const words = phone.request('GET', `/items/${itemId}/display?r=1`, undefined, asNotice)
  expect(await (await words).json()).toMatchObject({ current: true, body: '你问的写好了。' })
  cloud.wakeAnswer = { accepted: false, retryable: true, reason: 'platform_unavailable' }
  await killAndRestart()
  // An uncertain wake-up counts as sent and is not repeated, since waking somebody twice is what
  // this test rules out.
  await expect
    .poll(() => deliveriesOf(itemId))
    .toEqual([{ purpose: 'primary', status: 'sent', error: 'interrupted_unknown' }])

  setClockAhead()
  const { itemId: other } = await say('二')
  // The refusal may be tried again, so this delivery is still open although it shows as failed.
  await expect
    .poll(() => deliveriesOf(other))
    .toEqual([{ purpose: 'primary', status: 'failed', error: 'platform_unavailable' }])
  // Seen before the next attempt is due, so there is no reason left to wake the phone for it. From
  // here on the cloud would accept, and a mistaken attempt would show in the count.
  await server.json('POST', '/api/touchpoints/seen', { itemId: other })
  cloud.wakeAnswer = { accepted: true, ref: 'w-2' }
  setClockAhead()
  // Its notice takes along whatever is due by now.
  await say('三')
  await expect.poll(() => deliveriesOf(other)).toMatchObject([{ status: 'superseded' }])
  // Neither the restart nor the attempt that fell due has added a wake-up.
  expect([itemId, other].map(wakesFor)).toEqual([1, 1])
})

test('with their conversation goes what was said in it, and the next one is none of the workbench', async () => {
  const { companion } = await server.json('GET', '/api/touchpoints/notes')
  const { projectName, sessionId } = companion
  const unheard = randomUUID()
  await post(unheard, '你好')
  const stateOf = () => rowsOf('SELECT state FROM tp_inbound WHERE request_id = ?', unheard)
  // The request must be routed before the conversation is deleted, but its result is deliberately
  // not fetched.
  await expect.poll(stateOf).toEqual([{ state: 'routed' }])
  await server.json('DELETE', `/api/projects/${projectName}/sessions/${sessionId}`)
  // A phone that was away would wait for ever.
  expect(await resultOf(unheard)).toMatchObject({ line1: '这段对话已经删除了。' })
  expect((await server.json('GET', '/api/touchpoints/notes')).companion).toBeNull()
  // Words from this test and the earlier ones: an answer, a follow-up, a request that outlived a
  // kill, a refusal and a note.
  for (const words of ['你好', '为什么', '还在吗', FAILS, '买票']) {
    expect(JSON.stringify(await phone.json('GET', '/sync?since=0'))).not.toContain(words)
    // In SQL a text joined with null is null and matches nothing, so without coalesce a leftover
    // request that has no result would go unnoticed.
    expect(
      rowsOf("SELECT * FROM tp_inbound WHERE payload || coalesce(result, '') LIKE ?", `%${words}%`),
    ).toEqual([])
  }
  expect(readdirSync(join(server.workspaceRoot, 'mivo', 'companion-uploads'))).toEqual([])

  const turns = (await itemsOf('turn')).length
  expect(await say('从头再来')).toMatchObject({ route: 'answer' })
  const now = await server.json('GET', '/api/touchpoints/notes')
  expect(now.companion.sessionId).not.toBe(sessionId)
  // What is said on the phone is answered on its own page and must not come back as a turn of the
  // workbench as well.
  expect(await itemsOf('turn')).toHaveLength(turns)
})

test('whom the organisation has dismissed gets no answer, and no model is asked', async () => {
  cloud.dismissed.add(cloud.member!.sub)
  // The sign-in may fail for a dismissed member; by then the server is up and the phone attached
  // to it.
  await killAndRestart().catch(() => {})
  const asked = model.requests.length
  // This comes before the refresh, because resultOf reads /sync, which answers with body_revoked
  // afterwards.
  expect(await say('你好')).toMatchObject({ route: 'refused', line1: '工作台暂时没空，稍后再说一次。' })
  expect(model.requests.length).toBe(asked)
  const { refreshToken } = phone
  expect(await phone.json('POST', '/auth/refresh', { refreshToken })).toMatchObject({
    error: { code: 'body_revoked' },
  })
  expect(await phone.json('GET', '/sync')).toMatchObject({ error: { code: 'body_revoked' } })
})

test('a job that is given away on a phone is given away once, although the server is killed meanwhile', async () => {
  const house = await startDelegatingHouse()
  const target = { workspaceId: '费用', executor: { kind: 'employee', employeeId: house.employeeId } }
  const evidenceRefs = [`staff:${house.employeeId}`]
  const given = Promise.withResolvers<void>()
  house.employee = () => new Promise<string>(() => {})
  // Plays the model in three steps, told apart by the tool result: without one it lists the
  // targets, with a routingId it gives the work away, and with a workId it reports to the test and
  // stays silent.
  house.others = ({ toolResults: [result] }) => {
    const call = (tool: string, input: object) => ({
      toolCalls: [{ name: `mcp__mivo-work__${tool}`, input: { ...input } }],
    })
    if (!result) return call('list_work_targets', {})
    const { routingId, workId } = JSON.parse(result.text)
    if (!workId) return call('delegate_work', { target, contract: CONTRACT, routingId, evidenceRefs })
    given.resolve()
    return new Promise<string>(() => {})
  }
  const cloudUrl = house.server.variables.KAVRO_CLOUD_URL!.replace(/\/$/, '')
  phone = await pairPhone(house.server, cloudUrl)
  const requestId = randomUUID()
  await post(requestId, '让小王汇总本周费用')
  await given.promise
  // At this moment the work exists, but the phone has heard nothing of it and the turn is
  // unfinished.
  await house.server.kill()
  // After the restart the model merely says yes and calls no tool, so the work in the result has
  // to be the one given away before the kill.
  house.others = () => '好的'
  await house.restart()
  phone = phoneWith(house.server, phone)
  const result = await resultOf(requestId)
  expect(result).toMatchObject({ route: 'task', line1: '收到。', itemId: expect.stringMatching(/^work:/) })
  const works = rows(
    join(house.server.workspaceRoot, '.sorvane', 'continuous-work.db'),
    'SELECT work_id FROM cw_works',
  )
  // The id on the phone is that of the work with a prefix, and there is a single row, so nothing
  // was given away twice.
  expect(works).toEqual([{ work_id: result.itemId.slice('work:'.length) }])

  const { itemId } = result
  // Said on the page of a work, this goes to that work and makes no new item; the model is told
  // which one is meant.
  expect(await say('再快一点', { context: { itemId } })).toMatchObject({ route: 'task', itemId })
  expect(house.model.requests.some(({ said }) => said.includes('这句话是针对工作「汇总本周费用」'))).toBe(
    true,
  )
  await house.end()
})
