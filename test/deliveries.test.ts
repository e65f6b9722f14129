import { existsSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import Sqlite from 'better-sqlite3'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { ChatSocket } from './kit/chatSocket.ts'
import { openConversation } from './kit/conversation.ts'
import { obedientModel } from './kit/obedientModel.ts'
import { type ScriptedModel, startScriptedModel } from './kit/scriptedModel.ts'
import { type RunningServer, startServer } from './kit/startServer.ts'

let model: ScriptedModel
let server: RunningServer
let socket: ChatSocket

beforeAll(async () => {
  model = await startScriptedModel(obedientModel)
  server = await startServer({ ANTHROPIC_BASE_URL: model.url, ANTHROPIC_API_KEY: 'any key' })
  await server.signIn()
  socket = await server.openSocket()
})
afterAll(async () => {
  await server.stop()
  await model.close()
})

const at = (key: string, path: string) => `/api/projects/${encodeURIComponent(key)}${path}`

/** Says something, and answers the conversation with the card of its run. */
async function run(key: string, command: string) {
  const conversation = openConversation(socket, key)
  const turn = conversation.say(`run \`${command}\``)
  await turn.ended
  const summary = await socket.next(
    'run-change-summary',
    (frame) => frame.sessionId === conversation.sessionId,
  )
  return { turn, summary, session: at(key, `/sessions/${conversation.sessionId}`) }
}

const WRITE = `mkdir -p out/w && echo '{"schema":1,"entry":"a.html"}' > out/w/mivo.deliverable.json && echo one > out/w/a.html`

test('a script of the agent delivers with the capability of its process', async () => {
  const { key } = await server.addWorkspace('交付')
  const body = JSON.stringify({ source: { kind: 'file', path: 'out/a.txt' }, idempotencyKey: 'k' })
  writeFileSync(
    join(server.workspaceRoot, '交付', 'deliver.mjs'),
    `const { MIVO_DELIVERY_URL: url, MIVO_DELIVERY_CAPABILITY: id } = process.env
     const headers = { 'content-type': 'application/json', 'x-mivo-delivery-capability': id }
     const answer = await fetch(url + '/submit', { method: 'POST', headers, body: ${JSON.stringify(body)} })
     console.log('told:', await answer.text())`,
  )
  const { turn, summary } = await run(
    key,
    `mkdir -p out && printf A > out/a.txt && ${process.execPath} deliver.mjs`,
  )
  expect(turn.reply()).toMatch(/"status":"published".*"cite":"\[a.txt\]\(file:/)
  expect(summary).toMatchObject({
    deliveryRefs: [{ path: 'out/a.txt', revision: 1 }],
    stat: { deliveryCount: 1 },
  })
})

test('who delivers nothing has no database of deliveries, and a deleted workspace leaves none behind', async () => {
  const { key, folder } = await server.addWorkspace('空的')
  const countDatabases = () => {
    const states = join(server.workspaceRoot, '.system', 'projects')
    return readdirSync(states, { recursive: true }).filter((path) =>
      String(path).endsWith('deliveries.sqlite'),
    ).length
  }
  const before = countDatabases()
  await run(key, 'echo hello > hello.txt')
  for (const list of ['/deliveries', '/delivery-scopes', '/deliverables'])
    await server.json('GET', at(key, list))
  expect(countDatabases()).toBe(before)

  await run(key, WRITE)
  expect((await server.json('GET', at(key, '/deliveries'))).items).toHaveLength(1)
  await server.json('DELETE', at(key, ''), { deleteWorkspace: true, force: true })
  expect(existsSync(folder)).toBe(false)
  await server.addWorkspace('空的')
  expect((await server.json('GET', at(key, '/deliveries'))).items).toEqual([])
})

test('what a run has declared is delivered, taken back, brought back and taken back again', async () => {
  const { key, folder } = await server.addWorkspace('撤销')
  const { summary, session } = await run(key, WRITE)
  const { deliveryRefs, preRef, runId } = summary
  expect(deliveryRefs).toMatchObject([{ path: 'out/w', entry: 'a.html', kind: 'publish' }])
  await socket.next('delivery-updated', (frame) => frame.deliveryId === deliveryRefs[0].deliveryId)
  const state = async () => (await server.json('GET', `${session}/deliveries`)).items[0].delivery.state
  const undo = () => server.json('POST', `${session}/runs/${runId}/undo`, { preRef })
  const isThere = () => existsSync(join(folder, 'out/w/a.html'))

  const first = await undo()
  expect([isThere(), await state(), first.runChangeSummary.undone]).toEqual([false, 'withdrawn', true])
  await server.json('POST', at(key, `/snapshots/${first.backupRef}/rollback`), {})
  expect([isThere(), await state()]).toEqual([true, 'active'])
  const second = await undo()
  expect([isThere(), await state(), second.opId === first.opId]).toEqual([false, 'withdrawn', false])
})

test('a workspace is free again after the server was killed in the middle of an undo', async () => {
  const own = await startServer({ ANTHROPIC_BASE_URL: model.url, ANTHROPIC_API_KEY: 'any key' })
  await own.signIn()
  const { key, folder } = await own.addWorkspace('断电')
  const writeAll = (text: string) => {
    for (let file = 0; file < 1000; file++) writeFileSync(join(folder, `${file}.txt`), text)
  }
  writeAll('before')
  const { commitId } = await own.json('POST', at(key, '/snapshots'), {})
  writeAll('after')
  const undo = own.json('POST', at(key, `/snapshots/${commitId}/rollback`), {}).catch(() => 'killed')
  const states = join(own.workspaceRoot, '.system', 'projects')
  await vi.waitFor(
    () => {
      const [state] = readdirSync(states)
      const database = new Sqlite(join(states, state!, 'deliveries.sqlite'), { readonly: true })
      const isUndoing = database.prepare('SELECT active_undo FROM delivery_control').pluck().get()
      database.close()
      expect(isUndoing).toBeTruthy()
    },
    { interval: 5, timeout: 20_000 },
  )
  await own.kill()
  expect(await undo).toBe('killed')

  const again = await own.restart()
  await again.signIn()
  writeFileSync(join(folder, 'later.txt'), 'later')
  expect(await again.json('POST', at(key, '/snapshots'), {})).toMatchObject({ committed: true })
  expect(existsSync(join(folder, 'later.txt'))).toBe(true)
  await again.stop()
})
