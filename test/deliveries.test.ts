/*
 * Drives a running server over HTTP and a chat socket, with a scripted model that carries out the
 * shell commands it is told to run, and checks what becomes of the files a run declares as
 * deliveries. A test says a command, takes runId and preRef from the card that follows the turn,
 * and uses them to undo the run or to look up its deliveries. Model, server and socket are shared,
 * so the tests keep apart by workspaces of their own. Those that kill a server start one for
 * themselves.
 */
import { existsSync, readdirSync, readFileSync, rmSync, watch, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { ChatSocket } from './kit/chatSocket.ts'
import { openConversation } from './kit/conversation.ts'
import { createHoldableGit } from './kit/holdableGit.ts'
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

/**
 * The key is encoded because it may hold characters a path can't, while the path is appended as it
 * is: a key 'a b' with '/deliveries' gives /api/projects/a%20b/deliveries, and an empty path
 * addresses the project itself.
 */
const at = (key: string, path: string) => `/api/projects/${encodeURIComponent(key)}${path}`

/** Says something, and answers the conversation with the card of its run. */
async function run(key: string, command: string, from = { server, socket }) {
  const conversation = openConversation(from.socket, key)
  const turn = conversation.say(`run \`${command}\``)
  await turn.ended
  // The card arrives as a frame of its own, so the end of the turn isn't enough. The filter keeps
  // out the cards of other conversations, which share the socket.
  const summary = await from.socket.next(
    'run-change-summary',
    (frame) => frame.sessionId === conversation.sessionId,
  )
  return { turn, summary, session: at(key, `/sessions/${conversation.sessionId}`) }
}

/** The cards of the runs in the history of a session. */
async function cardsOf(
  { json }: RunningServer,
  session: string,
): Promise<{ runId: string; preRef: string; undone: boolean; backupRef: string }[]> {
  const { messages } = await json('GET', `${session}/messages`)
  return messages.flatMap(({ runChangeSummary: card }: { runChangeSummary?: object }) => card ?? [])
}

/**
 * Writes two files: the declaration, whose entry names the page, and then the page itself, which
 * holds 'one' and a newline. Whoever sees a.html can therefore count on the declaration being
 * there too.
 */
const WRITE = `mkdir -p out/w && echo '{"schema":1,"entry":"a.html"}' > out/w/mivo.deliverable.json && echo one > out/w/a.html`

test('a script of the agent delivers with the capability of its process', async () => {
  const { key } = await server.addWorkspace('交付')
  // Encoded twice: here into the JSON that is sent, and in the script once more into a JavaScript
  // string literal, so that its quotes survive.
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
  // Counts over all workspaces of the shared server, so a bare number says nothing and the test
  // compares with the count taken before the run.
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
  // What another conversation has built on it goes and comes with it, and its card says so.
  const later = await run(key, 'echo two > out/w/a.html')
  const isLaterUndone = async () => (await cardsOf(server, later.session)).map(({ undone }) => undone)

  // Not while somebody works there, whose half of a file would go.
  const command = 'echo begin > t.csv; while [ ! -f go ]; do sleep 0.1; done; echo end >> t.csv; rm go'
  const atWork = openConversation(socket, key).say(`run \`${command}\``)
  await expect.poll(() => existsSync(join(folder, 't.csv'))).toBe(true)
  // 423 means locked: neither an undo nor a rollback may touch the workspace during the run.
  // Further down, t.csv with both lines and a.html still in place show that the refusals changed
  // nothing.
  expect((await server.request('POST', `${session}/runs/${runId}/undo`, { preRef })).status).toBe(423)
  expect((await server.request('POST', at(key, `/snapshots/${preRef}/rollback`), {})).status).toBe(423)
  writeFileSync(join(folder, 'go'), '')
  await atWork.ended
  expect([readFileSync(join(folder, 't.csv'), 'utf8'), isThere()]).toEqual(['begin\nend\n', true])

  // The undo of the first run takes the later one with it and keeps the state before it under
  // backupRef. Rolling back to that ref brings the files, the delivery and the later card back.
  const first = await undo()
  expect([isThere(), await state(), first.runChangeSummary.undone]).toEqual([false, 'withdrawn', true])
  expect(await isLaterUndone()).toEqual([true])
  await server.json('POST', at(key, `/snapshots/${first.backupRef}/rollback`), {})
  expect([isThere(), await state()]).toEqual([true, 'active'])
  expect(await isLaterUndone()).toEqual([false])
  const second = await undo()
  expect([isThere(), await state(), second.opId === first.opId]).toEqual([false, 'withdrawn', false])

  // A tab that knows nothing of it takes the later run back as well: what that did can be had again all the same.
  const body = { preRef: later.summary.preRef }
  const stale = await server.json('POST', `${later.session}/runs/${later.summary.runId}/undo`, body)
  await server.json('POST', at(key, `/snapshots/${stale.runChangeSummary.backupRef}/rollback`), {})
  expect(readFileSync(join(folder, 'out/w/a.html'), 'utf8')).toBe('two\n')
  expect(await isLaterUndone()).toEqual([false])
})

test('a branch shows what its own part of the conversation has brought, also when that is taken back', async () => {
  const { key } = await server.addWorkspace('分支')
  const talk = openConversation(socket, key)
  const say = async (command: string) => {
    const { ended, id: clientRequestId } = talk.say(`run \`${command}\``)
    await ended
    // The runs share one conversation, so the session can't tell their cards apart; the id of the
    // request does.
    return socket.next('run-change-summary', (frame) => frame.clientRequestId === clientRequestId)
  }
  const { runId, preRef } = await say(WRITE)
  const session = at(key, `/sessions/${talk.sessionId}`)
  const { messages } = await server.json('GET', `${session}/messages`)
  // The messages are read before the second run, so the last one with a uuid belongs to the first
  // run, and a fork up to it leaves out b.txt.
  const spoken = messages.filter(({ uuid }: { uuid?: string }) => uuid)
  await say('printf b > b.txt')
  const body = { upToMessageId: spoken.at(-1).uuid, title: '分支' }
  const { sessionId } = await server.json('POST', `${session}/fork`, body)
  const branch = at(key, `/sessions/${sessionId}`)
  const deliveries = async () =>
    (await server.json('GET', `${branch}/deliveries`)).items.map(
      (item: { delivery: { state: string } }) => item.delivery.state,
    )
  // One card, with the runId of the original but the sessionId of the branch. toMatchObject
  // compares array lengths, so a card of the second run would fail here.
  expect([await cardsOf(server, branch), await deliveries()]).toMatchObject([
    [{ runId, sessionId }],
    ['active'],
  ])
  await server.json('POST', `${session}/runs/${runId}/undo`, { preRef })
  // The undo goes through the original conversation, and the branch reports undone where a
  // conversation that takes back its own run reports withdrawn.
  expect([await cardsOf(server, branch), await deliveries()]).toMatchObject([[{ undone: true }], ['undone']])
})

test('the agent hears in its turn that nobody gets what it declares in an ignored folder', async () => {
  const { key, folder } = await server.addWorkspace('忽略')
  writeFileSync(join(folder, '.gitignore'), 'out/\n')
  const { turn, summary } = await run(key, WRITE)
  expect(turn.reply()).toContain('move each to a folder that is not ignored')
  expect(summary.deliveryFailures).toMatchObject([{ path: 'out/w', code: 'DELIVERY_MEMBER_UNSUPPORTED' }])
})

test('after a kill in the middle of an undo the workspace is free, and its cards say how it ended', async () => {
  const own = await startServer({ ANTHROPIC_BASE_URL: model.url, ANTHROPIC_API_KEY: 'any key' })
  await own.signIn()
  const { key, folder } = await own.addWorkspace('断电')
  // A thousand files make the undo long enough to be caught half way. The names run from 1.txt to
  // 1000.txt, just as seq counts them in the command.
  const names = Array.from({ length: 1000 }, (_, index) => `${index + 1}.txt`)
  for (const name of names) writeFileSync(join(folder, name), 'before\n')
  const command = `${WRITE}; for i in $(seq 1000); do echo after > $i.txt; done`
  const { summary, session } = await run(key, command, { server: own, socket: await own.openSocket() })
  const { preRef, runId } = summary
  // A set of contents: one element means that all files agree, while an undo left half done would
  // give both 'before' and 'after'.
  const files = () => new Set(names.map((name) => readFileSync(join(folder, name), 'utf8')))
  // Begins to watch before the undo is asked for, so that its first write isn't missed. Names
  // other than those of the numbered files, or no name at all, are passed over.
  const isAtWork = new Promise<void>((resolve) => {
    const watcher = watch(folder, (_, name) => {
      if (!/^\d+\.txt$/.test(name ?? '')) return
      watcher.close()
      resolve()
    })
  })
  // Not awaited, since the kill must come while it runs. The broken connection rejects it, and the
  // word 'killed' later proves that no answer got out first.
  const undo = own.json('POST', `${session}/runs/${runId}/undo`, { preRef }).catch(() => 'killed')
  await isAtWork
  await own.kill()
  expect(await undo).toBe('killed')

  const again = await own.restart()
  await again.signIn()
  await expect.poll(() => cardsOf(again, session)).toMatchObject([{ undone: true }])
  expect([...files()]).toEqual(['before\n'])
  expect((await again.json('GET', `${session}/deliveries`)).items[0].delivery.state).toBe('withdrawn')
  writeFileSync(join(folder, 'later.txt'), 'later')
  // A commit that takes in a new file shows that no lock is left over from the kill.
  expect(await again.json('POST', at(key, '/snapshots'), {})).toMatchObject({ committed: true })
  expect(existsSync(join(folder, 'later.txt'))).toBe(true)

  // What it has taken back comes back whole.
  const [card] = await cardsOf(again, session)
  await again.json('POST', at(key, `/snapshots/${card!.backupRef}/rollback`), {})
  expect([...files()]).toEqual(['after\n'])
  await again.stop()
})

test('a run that was cut off gets its card at the next start, and delivers if it was over', async () => {
  const git = createHoldableGit()
  // The PATH puts the holdable git before the server. In this test the files hold and fail in a
  // workspace make it wait or fail.
  const variables = { ANTHROPIC_BASE_URL: model.url, ANTHROPIC_API_KEY: 'any key', PATH: git.PATH }
  let own = await startServer(variables)
  await own.signIn()
  const over = await own.addWorkspace('完成')
  const underWay = await own.addWorkspace('未完成')
  const tab = await own.openSocket()
  const talk = openConversation(tab, over.key)
  const other = openConversation(tab, underWay.key)
  other.say(`run \`${WRITE}; sleep 600\``)
  await expect.poll(() => existsSync(join(underWay.folder, 'out/w/a.html'))).toBe(true)
  await talk.say(`run \`${WRITE}; touch hold\``).ended

  // The first start is killed while it takes the point.
  for (let start = 1; start <= 2; start++) {
    await own.kill()
    // Forgetting before the restart makes the poll below wait for the git of the new start. On the
    // second pass hold is removed first, so that this start can finish the point.
    git.forget()
    if (start === 2) rmSync(join(over.folder, 'hold'))
    own = await own.restart()
    await own.signIn()
    if (start === 1) await expect.poll(() => git.isHeld()).toBe(true)
  }
  const session = at(over.key, `/sessions/${talk.sessionId}`)
  await expect.poll(() => cardsOf(own, session)).toHaveLength(1)
  expect(await cardsOf(own, session)).toMatchObject([{ deliveryRefs: [{ path: 'out/w', revision: 1 }] }])
  expect((await own.json('GET', `${session}/deliveries`)).items).toHaveLength(1)

  // A run that begins now sees what the one that was killed has left, and has nothing to do with it.
  const next = openConversation(await own.openSocket(), underWay.key)
  await next.say('hello').ended
  expect((await own.json('GET', at(underWay.key, '/deliveries'))).items).toEqual([])

  // Where the closing point fails, a later turn takes it before it begins.
  await next.say('run `mkdir out/v && cp out/w/* out/v && touch fail`').ended
  await next.say('hello').ended
  rmSync(join(underWay.folder, 'fail'))
  await next.say('hello again').ended
  const cards = () => cardsOf(own, at(underWay.key, `/sessions/${next.sessionId}`))
  await expect.poll(cards).toMatchObject([{ deliveryRefs: [{ path: 'out/v' }] }])

  // What the killed run has written can be taken back like that of any other.
  const killed = at(underWay.key, `/sessions/${other.sessionId}`)
  const [card, ...others] = await cardsOf(own, killed)
  // Two files, the declaration and the page, because the run was killed in its sleep after WRITE.
  expect([card, others]).toMatchObject([{ stat: { totalFiles: 2 }, undone: false }, []])
  await own.json('POST', `${killed}/runs/${card!.runId}/undo`, { preRef: card!.preRef })
  // All of out is gone, also out/v, which a later run had copied from what is undone here.
  expect(existsSync(join(underWay.folder, 'out'))).toBe(false)
  await own.stop()
})
