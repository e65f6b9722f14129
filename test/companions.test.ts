/*
 * These tests drive a running server from end to end: a phone pairs with it, listens to its event
 * stream, asks and notes things, and loses its access. One scripted model, one scripted cloud and
 * one server are started once and shared; the server learns of the model through the cloud. Nearly
 * every test pairs phones of its own, so a revoked one disturbs nobody, but the cloud's current
 * member and the installation's owner carry over. The tests that hand the installation to another
 * member therefore come last, and the final one puts restarted servers into `server`.
 */
import { createHmac, randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import Sqlite from 'better-sqlite3'
import jwt from 'jsonwebtoken'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { PHONE } from '../contracts/body/testPhone.ts'
import { openBrowser } from './kit/browser.ts'
import { openConversation } from './kit/conversation.ts'
import { obedientModel } from './kit/obedientModel.ts'
import { type BodyEvent, beginPairing, handOff, pairPhone, phoneWith } from './kit/pairedPhone.ts'
import { type ScriptedCloud, startScriptedCloud } from './kit/scriptedCloud.ts'
import { type ScriptedModel, startScriptedModel } from './kit/scriptedModel.ts'
import { type RunningServer, startServer } from './kit/startServer.ts'

/** Somebody's phone, away from the page. */

const SECRET = randomUUID()
/**
 * Differs from PHONE in nothing but its kind, so any difference in the answers comes from the kind
 * and not from what it claims to be able to do.
 */
const ROBOT = { ...PHONE, kind: 'robot' }

let model: ScriptedModel
let cloud: ScriptedCloud
let server: RunningServer

beforeAll(async () => {
  model = await startScriptedModel(obedientModel)
  // The order is fixed: the cloud hands out the model's address, and the server starts with the
  // cloud's variables.
  cloud = await startScriptedCloud({ ai: { api_key: 'any', base_url: model.url, model: 'scripted-large' } })
  server = await startServer({ ...cloud.variables, JWT_SECRET: SECRET })
  await server.signIn()
})
afterAll(async () => {
  await server.stop()
  await Promise.all([cloud.close(), model.close()])
})

/** The data of the next event of which this is true. */
async function next(events: AsyncGenerator<BodyEvent>, isMeant: (event: BodyEvent) => boolean) {
  // Events that do not match are consumed for good, so a later call sees only what follows. With a
  // condition that is never true, this reads on until the stream ends and then throws, which some
  // tests use to wait for that end.
  for (;;) {
    const { value, done } = await events.next()
    if (done) throw new Error('The stream has ended')
    if (isMeant(value)) return value.data
  }
}

/**
 * Counts since the cloud was started, so a test has to compare with the number it found at its
 * beginning.
 */
const exchanges = () => cloud.requests.filter(({ what }) => what === 'POST /api/auth/handoff').length

test('a phone comes in by its owner’s sign-in, once, and only with the secret that it made up', async () => {
  const before = exchanges()
  const { verifier, challenge } = beginPairing()
  expect(await handOff(server, cloud.url, challenge, 'https://elsewhere.example')).toMatchObject({
    status: 400,
  })
  // The refusal comes before the server turns to the cloud: no hand-off request was added.
  expect(exchanges()).toBe(before)

  const { location } = await handOff(server, cloud.url, challenge)
  expect(location!.searchParams.get('instance')).toBe(server.url)
  const grant = location!.searchParams.get('grant')
  const redeem = async (verifier: string) => {
    const answer = await server.request('POST', '/api/companion/v1/auth/token', {
      grant,
      verifier,
      declaration: PHONE,
    })
    return { status: answer.status, ...((await answer.json()) as object) }
  }
  // The order matters. A wrong verifier must not use up the grant, or the right one after it would
  // fail; the right one then uses it up, so the same pair is refused the second time.
  expect(await redeem(beginPairing().verifier)).toMatchObject({ error: { code: 'invalid_request' } })
  expect(await redeem(verifier)).toMatchObject({ status: 200, accessExpiresIn: 900 })
  expect(await redeem(verifier)).toMatchObject({ error: { code: 'token_expired', retryable: false } })
})

test('tokens of devices and of pages open nothing of each other’s', async () => {
  const phone = await pairPhone(server, cloud.url)
  expect(await phone.json('GET', '/now')).toMatchObject({ tier: 'quiet', newcomer: true })
  // The phone's token on a route of the pages gets 403; below, the page's own sign-in on a route
  // of the phones counts as no valid token.
  const asPage = { authorization: `Bearer ${phone.accessToken}` }
  expect((await server.request('GET', '/api/projects', undefined, asPage)).status).toBe(403)
  const asPhone = await server.request('GET', '/api/companion/v1/now')
  expect(await asPhone.json()).toMatchObject({ error: { code: 'token_expired' } })
})

test('who listens hears nothing more when their token ends', async () => {
  const phone = await pairPhone(server, cloud.url)
  const claims = jwt.decode(phone.accessToken) as jwt.JwtPayload
  // Tokens of devices are signed with a key derived from JWT_SECRET, not with the secret itself.
  // Repeating the derivation lets the test sign the same claims with an expiry two seconds ahead,
  // instead of waiting out the 900 seconds of a normal token.
  const key = createHmac('sha256', SECRET).update('oza-body-access-v1').digest()
  phone.accessToken = jwt.sign({ ...claims, exp: Math.floor(Date.now() / 1000) + 2 }, key)
  await expect(next(await phone.listen(), () => false)).rejects.toThrow('The stream has ended')
  expect(await phone.json('GET', '/now')).toMatchObject({ error: { code: 'token_expired' } })
})

test('a phone that is removed at the workbench hears nothing more', async () => {
  const [phone, robot] = [await pairPhone(server, cloud.url), await pairPhone(server, cloud.url, ROBOT)]
  const events = await phone.listen()
  // Both opening events have to be read here, or they would still be waiting when the end of the
  // stream is expected below.
  expect(await events.next()).toMatchObject({ value: { event: 'hello', data: { protocol: 1 } } })
  expect(await events.next()).toMatchObject({ value: { event: 'now', data: { tier: 'quiet' } } })

  // It claims a phone's powers, and is one that stands where others see it.
  expect(Object.keys(await robot.json('GET', '/now')).sort()).toEqual([
    'asOf',
    'gaze',
    'protocol',
    'ttlSec',
    'workState',
  ])
  expect(await robot.json('GET', '/sync')).toMatchObject({ error: { code: 'capability_denied' } })
  expect(await robot.json('POST', '/presence', { state: 'occupied' })).toEqual({ ok: true })

  const { bodies } = await server.json('GET', '/api/touchpoints/bodies')
  expect(bodies).toContainEqual(expect.objectContaining({ bodyId: phone.bodyId, online: true }))
  await server.json('DELETE', `/api/touchpoints/bodies/${phone.bodyId}`)
  // The very next read is the end, so nothing was sent between the greeting and the removal.
  expect((await events.next()).done).toBe(true)
  expect(await phone.json('GET', '/now')).toMatchObject({ error: { code: 'body_revoked' } })
  const { refreshToken } = phone
  // The refresh token has to fail as well, otherwise the phone could fetch itself a new access
  // token.
  expect(await phone.json('POST', '/auth/refresh', { refreshToken })).toMatchObject({
    error: { code: 'body_revoked' },
  })
  expect((await server.request('DELETE', `/api/touchpoints/bodies/${phone.bodyId}`)).status).toBe(404)
})

test('what somebody asks on a phone is answered there, and gone with its conversation', async () => {
  const phone = await pairPhone(server, cloud.url)
  const events = await phone.listen()
  // The river's name is the mark that is searched for later in answers and in the raw database
  // files.
  const question = '玛瑙河有多长？'
  const requestId = randomUUID()
  await phone.json('POST', '/say', { requestId, text: question })
  const isOver = ({ event, data }: BodyEvent) => event === 'say' && !data.pending
  const said = await next(events, isOver)
  expect(said).toMatchObject({ requestId, route: 'answer', itemId: expect.stringContaining('answer:') })

  const address = `/items/${encodeURIComponent(said.itemId)}`
  const detail = await phone.json('GET', address)
  expect(detail).toMatchObject({ title: question, paper: { canAskMore: true }, seen: null })
  expect(JSON.stringify(detail)).not.toContain(server.workspaceRoot)
  // `epoch` and `seq` are the position from which the next sync continues; without one, the answer
  // is full.
  const { epoch, seq, ...first } = await phone.json('GET', '/sync')
  expect(first).toMatchObject({ full: true, items: [{ itemId: said.itemId }], sayResults: [{ requestId }] })
  await phone.request('POST', `${address}/seen`, { revision: detail.revision })
  // Asks only for what changed after `seq` and acknowledges the result of the question. So the
  // item returns with its new `seen` mark, while `sayResults` is empty.
  const since = `/sync?${new URLSearchParams({ epoch, since: seq, ackSay: requestId })}`
  expect(await phone.json('GET', since)).toMatchObject({
    full: false,
    items: [{ seen: { on: phone.bodyId } }],
    sayResults: [],
  })

  // The phone's conversation is an ordinary session, which the workbench finds through this route
  // and deletes like any other.
  const { companion } = await server.json('GET', '/api/touchpoints/notes')
  const place = `/api/projects/${encodeURIComponent(companion.projectName)}/sessions`
  await server.json('DELETE', `${place}/${companion.sessionId}`)
  for (const path of ['/sync', address, '/now']) {
    const answer = await phone.json('GET', path)
    expect(JSON.stringify(answer)).not.toContain('玛瑙河')
  }
  // SQLite can keep deleted text in free pages and in the write-ahead log, where no query would
  // show it. That is why the bytes of both files are searched.
  const file = join(server.workspaceRoot, '.sorvane', 'touchpoints.db')
  for (const path of [file, `${file}-wal`]) expect(readFileSync(path, 'utf8')).not.toContain('玛瑙河')

  // The stream opened before the deletion still serves: a new question gets its answer there. The
  // expected words say that pushing the code was not carried out.
  await phone.json('POST', '/say', { requestId: randomUUID(), text: '运行 `git push`' })
  const { itemId } = await next(events, isOver)
  const { paper } = await phone.json('GET', `/items/${encodeURIComponent(itemId)}`)
  expect(JSON.stringify(paper.blocks)).toContain('没有执行：把代码推送出去')
})

test('what was noted down on a phone waits at the workbench, once', async () => {
  const phone = await pairPhone(server, cloud.url)
  const events = await phone.listen()
  await phone.json('POST', '/say', { requestId: randomUUID(), text: '记一下：周五交房租' })
  // This takes the first `say` event whatever its state, so a note has to be settled at once,
  // without a pending stage.
  expect(await next(events, ({ event }) => event === 'say')).toMatchObject({ route: 'note', pending: false })
  const readNotes = async () => (await server.json('GET', '/api/touchpoints/notes')).notes
  // The count is read before the notes, because reading the notes is what empties them: the first
  // read brings the note, and later ones soon bring none.
  expect((await server.json('GET', '/api/touchpoints/now')).now.counts).toMatchObject({ notes: 1 })
  expect(await readNotes()).toMatchObject([{ text: '记一下：周五交房租' }])
  await expect.poll(readNotes).toEqual([])

  const weeks = async (asked: string) =>
    (await server.json('GET', `/api/touchpoints/metrics?weeks=${asked}`)).weeks
  // Zero weeks still gives exactly one entry, the live one; `toMatchObject` also compares the
  // length of an array.
  expect(await weeks('0')).toMatchObject([
    { live: true, said: { note: 1 }, sayAcceptP95Ms: expect.any(Number) },
  ])
  // Whoever has a phone is invited no more.
  expect(await server.json('POST', '/api/touchpoints/invite-shown')).toEqual({ ok: true, shown: 0 })
  expect((await phone.request('HEAD', '/sync')).status).toBe(404)
})

/** Another member signs in, and the installation is theirs from then on. */
async function takeOver(sub: string): Promise<void> {
  cloud.member = { sub, org_id: `org of ${sub}` }
  const browser = openBrowser()
  // The sign-in of a member who does not own the installation is answered with a page, whose form
  // holds the ticket that the second request needs.
  const refusal = await browser.open(`${server.url}/api/auth/kavro/login`)
  const ticket = /name="ticket" value="([^"]+)"/.exec(refusal.text)![1]!
  await browser.open(`${server.url}/api/auth/kavro/rebind`, { ticket })
}

test('whoever takes the installation over finds no phone of the last one, and the cloud wakes none', async () => {
  const phone = await pairPhone(server, cloud.url)
  const address = { platform: 'apns', address: 'where the phone is' }
  expect((await phone.request('PUT', '/bodies/self/wake', address)).status).toBe(204)
  const events = await phone.listen()
  await events.next()

  cloud.member = { sub: 'm-2', org_id: 'org-2' }
  const { challenge } = beginPairing()
  // Merely being another member is not enough to pair a phone: the redirect carries an error until
  // the installation has been taken over.
  const refused = await handOff(server, cloud.url, challenge)
  expect(refused.location!.searchParams.get('kavro_error')).toBe('not_this_instance')

  await takeOver('m-2')
  // Waits until the takeover has closed the stream; the error that `next` throws at that point is
  // the expected outcome and is dropped.
  await next(events, () => false).catch(() => {})
  expect(cloud.requests.map(({ what }) => what)).toContain(
    `DELETE /api/instances/self/wake-addresses/${phone.bodyId}`,
  )
  expect(await phone.json('GET', '/now')).toMatchObject({ error: { code: 'body_revoked' } })
})

test('a database of a newer version is left alone, and lets go afterwards of who has left meanwhile', async () => {
  const phone = await pairPhone(server, cloud.url)
  await server.stop()
  const file = join(server.workspaceRoot, '.sorvane', 'touchpoints.db')
  const setVersion = (version: number) => {
    // The file is edited only while the server is stopped, and closed again before the next start.
    const database = new Sqlite(file)
    database.exec(`UPDATE tp_meta SET value = '${version}' WHERE key = 'schema_version'`)
    database.close()
  }
  setVersion(3)
  const before = readFileSync(file)
  server = await server.restart()
  await expect.poll(() => server.output()).toContain('Phones are not served')
  await server.signIn()
  const { key } = await server.addWorkspace('letters')
  const talk = openConversation(await server.openSocket(), key)
  // Without phones the workbench goes on working. This conversation, its deletion and the takeover
  // below all happen while the database must not be touched.
  expect(await talk.say('good morning').ended).toMatchObject({ type: 'claude-complete' })
  await server.json('DELETE', `/api/projects/${encodeURIComponent(key)}/sessions/${talk.sessionId}`)

  // Sent without any token, so the answer "busy" has to come before a token is looked at. A phone
  // is told to try again, not that its access is gone.
  const stream = await fetch(`${server.url}/api/companion/v1/stream`)
  expect(await stream.text()).toBe('event: error\ndata: {"code":"instance_busy"}\n\n')
  const sync = await fetch(`${server.url}/api/companion/v1/sync`)
  expect(await sync.json()).toMatchObject({ error: { code: 'instance_busy', retryable: true } })
  expect(await server.json('GET', '/api/touchpoints/now')).toEqual({ now: null })
  await takeOver('m-3')
  await server.stop()
  // Compared byte by byte after the stop, when nothing can be written any more.
  expect(readFileSync(file)).toEqual(before)

  setVersion(2)
  server = await server.restart()
  // The phone was paired under an owner who was replaced while the database was closed to the
  // server. After the restart it has to be revoked belatedly, hence the polling; `phoneWith` joins
  // the old phone to the new server.
  const ask = () => phoneWith(server, phone).json('GET', '/now')
  await expect.poll(ask).toMatchObject({ error: { code: 'body_revoked' } })
})
