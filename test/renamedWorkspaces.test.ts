/*
 * Renames folders on the disk while the server is idle, at work or stopped, and compares what it
 * answers before and after. The helpers derive the path, the key and the addresses from a folder's
 * name, so a test can ask the same question under the old name and the new one. The tests share
 * one model, one server and one socket, and each uses folder names of its own. The last test
 * restarts the server and has to enter again, because a sign-in and a socket don't outlive it.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, lstatSync, mkdirSync, readFileSync, renameSync, watch, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { NODE_FLAGS } from '../server/nodeFlags.ts'
import type { ChatSocket, Frame } from './kit/chatSocket.ts'
import { openConversation } from './kit/conversation.ts'
import { rows } from './kit/delegatingHouse.ts'
import { obedientModel } from './kit/obedientModel.ts'
import { PATIENCE_MS } from './kit/patience.ts'
import { type ScriptedModel, startScriptedModel } from './kit/scriptedModel.ts'
import { type RunningServer, startServer } from './kit/startServer.ts'

/** People rename the folders of their workspaces, and everything has to be there under the new name. */

let model: ScriptedModel
let server: RunningServer
let socket: ChatSocket

beforeAll(async () => {
  model = await startScriptedModel(obedientModel)
  server = await startServer({
    ANTHROPIC_BASE_URL: model.url,
    ANTHROPIC_API_KEY: 'any key',
    KAVRO_LOCAL_ROUTINES: '1',
  })
  await enter()
})
afterAll(async () => {
  await server.stop()
  await model.close()
})

async function enter() {
  await server.signIn()
  socket = await server.openSocket()
}

/**
 * For polls on work that can take longer than the default limit of a poll.
 */
const patience = { timeout: PATIENCE_MS }
const placeOf = (name: string) => join(server.workspaceRoot, name)
/**
 * The folder /tmp/root/busy gets the key tmp-root-busy: the first slash goes, the others become
 * dashes. Other characters stay, which is why the addresses encode the key.
 */
const keyOf = (name: string) => placeOf(name).slice(1).replaceAll('/', '-')
const at = (name: string, path: string) => `/api/projects/${encodeURIComponent(keyOf(name))}/${path}`
const get = (name: string, path: string) => server.json('GET', at(name, path))
const routinesOf = (name: string) => `/api/workspace-tasks/${encodeURIComponent(keyOf(name))}`
/**
 * The deliverable's JSON names a.html as its entry, and the page is written after it. The undo in
 * the first test has to take this page away again.
 */
const DELIVER = `mkdir -p out/w && echo '{"schema":1,"entry":"a.html"}' > out/w/mivo.deliverable.json && echo one > out/w/a.html`

/** Says something, and answers the conversation with the card of its run. */
async function run(name: string, command: string) {
  const talk = openConversation(socket, keyOf(name))
  await talk.say(`run \`${command}\``).ended
  // Other conversations use the same socket, so the card is chosen by its session. The id is read
  // after the turn, when the conversation has one.
  const isOfTalk = ({ sessionId }: Frame) => sessionId === talk.sessionId
  return { talk, card: await socket.next('run-change-summary', isOfTalk) }
}

/** What people see of a workspace, with one word for its name. */
async function readWorkspace(name: string): Promise<unknown> {
  // The list of sessions comes first, since its ids are needed to ask for the messages.
  const answers: unknown[] = [await get(name, 'sessions')]
  const { sessions } = answers[0] as { sessions: { id: string }[] }
  for (const { id } of sessions) answers.push(await get(name, `sessions/${id}/messages`))
  for (const what of ['deliveries', 'snapshots', 'config']) answers.push(await get(name, what))
  answers.push(
    await server.json('GET', `/api/mcp/cli/list?workspacePath=${encodeURIComponent(placeOf(name))}`),
  )
  for (const what of ['tasks', 'runs']) answers.push(await server.json('GET', `${routinesOf(name)}/${what}`))
  // A folder appears in the answers as a path, a key or a bare name, plain or encoded, and each
  // spelling becomes HERE. Only the spellings of the given name are replaced, so an old name left
  // over after a rename makes the comparison fail. The name must not occur in the answers for
  // another reason, as it would then differ between the two readings.
  const names = [placeOf(name), encodeURI(placeOf(name)), keyOf(name), encodeURIComponent(keyOf(name)), name]
  return JSON.parse(names.reduce((text, each) => text.replaceAll(each, 'HERE'), JSON.stringify(answers)))
}

test('a renamed workspace keeps its conversations, undos, deliveries and routines, and goes on', async () => {
  await server.addWorkspace('销售 1')
  const { talk, card } = await run('销售 1', DELIVER)
  const schedule = { type: 'daily', time: '03:00' }
  // The prompt carries the folder's path inside free text. Wherever the answers show it, it has to
  // follow the rename too.
  const action = { prompt: `hello from ${placeOf('销售 1')}` }
  await server.json('POST', `${routinesOf('销售 1')}/tasks`, { id: 'night', name: 'night', schedule, action })
  const { id } = await server.json('POST', `${routinesOf('销售 1')}/tasks/night/run`, {})
  const stateOf = async (name: string) => (await server.json('GET', `${routinesOf(name)}/runs/${id}`)).status
  await expect.poll(() => stateOf('销售 1'), patience).toBe('success')
  // One session is the talk, the other belongs to the routine. Without this wait the reading below
  // could miss the second and differ later for no reason.
  await expect.poll(async () => (await get('销售 1', 'sessions')).sessions.length, patience).toBe(2)
  const notes = { name: 'notes', command: process.execPath, args: [join(placeOf('销售 1'), 'notes.js')] }
  await server.json('POST', '/api/mcp/cli/add', {
    ...notes,
    scope: 'project',
    workspacePath: placeOf('销售 1'),
  })
  const before = await readWorkspace('销售 1')
  const service = '/api/client-service'
  // A program may name the workspace by its key or by the folder's name. Both are fixed here,
  // before the rename, and used unchanged after it.
  const [inService, named] = [encodeURIComponent(keyOf('销售 1')), encodeURIComponent('销售 1')]
  await server.json('POST', `${service}/workspace/${inService}/enable`)
  const { key: programKey } = await server.json('POST', `${service}/${inService}/client-keys`, {})
  const askAsProgram = async (name: string) => {
    const headers = { authorization: `Bearer ${programKey}` }
    return (await fetch(`${server.url}/api/client/v1/models?workspace_id=${name}`, { headers })).status
  }
  expect([await askAsProgram(inService), await askAsProgram(named)]).toEqual([200, 200])

  // Only the disk changes: no request tells the server about it.
  renameSync(placeOf('销售 1'), placeOf('市场 1'))
  // Makes sure that the answers contain a confirmation at all; the comparison that follows then
  // shows that it has survived.
  expect(JSON.stringify(before)).toContain('"confirmed":true')
  // Whoever asks at once waits for it.
  expect(await readWorkspace('市场 1')).toEqual(before)
  expect(existsSync(placeOf('销售 1'))).toBe(false)
  // Nobody has told the program.
  expect([await askAsProgram(inService), await askAsProgram(named)]).toEqual([200, 200])
  // The key opens this workspace only, so the two answers of 200 above do come from recognising
  // the old names.
  expect(await askAsProgram('another')).toBe(403)

  // Another program may look into the databases: the server has kept its locks on them.
  for (const file of ['auth.db', 'sessions.db', 'progress.db']) {
    rows(join(server.workspaceRoot, '.sorvane', file), 'SELECT * FROM sqlite_schema')
  }
  // On a page that hasn't heard of it, either.
  const goingOn = openConversation(socket, keyOf('销售 1'), talk.sessionId)
  await goingOn.say('run `pwd > where.txt`').ended
  expect(goingOn.sessionId).toBe(talk.sessionId)
  // The same session id alone would prove little. The last request to the model also has to
  // contain the text of the first turn, so the history has come along.
  expect(JSON.stringify(model.requests.at(-1)!.body.messages)).toContain('mivo.deliverable.json')
  // The page used the old key, yet the command ran in the folder under its new name.
  expect(readFileSync(join(placeOf('市场 1'), 'where.txt'), 'utf8').trim()).toBe(placeOf('市场 1'))
  // The card dates from before the rename, and its run and preRef have to be good for an undo
  // under the new key.
  const { runId, preRef } = card
  await server.json('POST', at('市场 1', `sessions/${talk.sessionId}/runs/${runId}/undo`), { preRef })
  expect(existsSync(join(placeOf('市场 1'), 'out/w/a.html'))).toBe(false)
  expect((await get('市场 1', 'deliveries')).items).toMatchObject([{ delivery: { state: 'withdrawn' } }])
})

test('folders that change places keep their own people, databases and tools', async () => {
  const names = ['左', '右']
  for (const name of names) {
    const { key, folder } = await server.addWorkspace(name)
    const { employeeId } = (await server.json('POST', '/api/mivo/employees', { name })).data
    await server.json('POST', `/api/mivo/employees/${employeeId}/assign`, { workspaceId: key })
    const config = { filePath: join(folder, 'stock.db') }
    // SQLite takes an empty file for an empty database.
    writeFileSync(config.filePath, '')
    const database = { name, databaseEngine: 'sqlite', config, scope: 'workspace', workspacePath: folder }
    await server.json('POST', '/api/connectors', database)
    const tool = { name, command: process.execPath, args: [join(folder, 'notes.js')] }
    await server.json('POST', '/api/mcp/cli/add', { ...tool, scope: 'project', workspacePath: folder })
  }
  // Employees are asked for by key, connectors and tools are picked by their exact path. Each
  // folder therefore has three things, all named after the folder they were made for.
  const listOwn = async (name: string) => {
    const staff = `/api/mivo/employees?workspaceId=${encodeURIComponent(keyOf(name))}`
    const { data } = await server.json('GET', '/api/connectors')
    const { servers } = await server.json('GET', '/api/mcp/cli/list')
    const own = [...data, ...servers].filter(({ workspacePath }) => workspacePath === placeOf(name))
    // Only an explicit false drops an entry, so those without the field stay. A tool that lost its
    // confirmation in the move would be missing from the three.
    return [...(await server.json('GET', staff)).data, ...own.filter((each) => each.confirmed !== false)]
  }
  // A swap by way of a third name: 左 becomes 中, 右 becomes 左, 中 becomes 右. The renames follow each
  // other without a pause, so the server can't count on seeing every step.
  for (const [from, to] of ['左中', '右左', '中右'].map((way) => [...way])) {
    renameSync(placeOf(from!), placeOf(to!))
  }
  // The pairs are 左 with the things of 右, and 右 with those of 左. The match also demands the
  // length, so a fourth thing would fail.
  for (const [name, own] of [names, names.toReversed()]) {
    const expected = Array.from({ length: 3 }, () => ({ name: own }))
    await expect.poll(() => listOwn(name!), patience).toMatchObject(expected)
  }
  // Everybody has heard of both.
  const notes = join(server.workspaceRoot, '.sorvane/workspace-folders.json')
  await expect.poll(() => JSON.parse(readFileSync(notes, 'utf8')).arrivals, patience).toEqual([])

  // Where nobody looks for a workspace, it has its things as soon as somebody adds it.
  mkdirSync(placeOf('部门'))
  renameSync(placeOf('左'), placeOf('部门/左'))
  await server.addWorkspace('部门/左')
  // No poll here: the things have to be there once addWorkspace has returned.
  expect(await listOwn('部门/左')).toHaveLength(3)
})

test('whoever is at work when the folder is renamed finishes first, and a new folder of the old name is another one', async () => {
  await server.addWorkspace('busy')
  const talk = openConversation(socket, keyOf('busy'))
  // The command waits until a file named go appears, which lets the test rename the folder under a
  // running turn. The first line is written by a relative path, the second through $PWD, which
  // still holds the old name.
  const command = 'echo begin > t.csv; while [ ! -f go ]; do sleep 0.1; done; echo end >> $PWD/t.csv; rm go'
  const turn = talk.say(`run \`${command}\``)
  await expect.poll(() => existsSync(join(placeOf('busy'), 't.csv')), patience).toBe(true)
  renameSync(placeOf('busy'), placeOf('quiet'))
  // The old name leads somewhere again while the turn is running; the command's last write depends
  // on it.
  await expect.poll(() => existsSync(placeOf('busy')), patience).toBe(true)
  // A page that hasn't heard of it begins another conversation, and the folder gets a third name.
  const other = openConversation(socket, keyOf('busy'))
  expect(await other.say('hello').ended).toMatchObject({ exitCode: 0 })
  renameSync(placeOf('quiet'), placeOf('calm'))
  // Now two old names have to work at once: busy for the running command, and quiet for the second
  // conversation.
  await expect.poll(() => existsSync(placeOf('quiet')), patience).toBe(true)
  // The shell's working folder is the renamed one, so it sees the file under whatever name it was
  // written.
  writeFileSync(join(placeOf('calm'), 'go'), '')
  await turn.ended
  const listed = async () => (await server.json('GET', '/api/projects')).map(({ id }: Frame) => id)
  // The list shows the new name only some time after the turn, and the old names are checked after
  // that.
  await expect.poll(listed, patience).toContain('calm')
  expect(['busy', 'quiet'].map((name) => existsSync(placeOf(name)))).toEqual([false, false])
  const ids = (await get('calm', 'sessions')).sessions.map(({ id }: Frame) => id)
  expect(ids.sort()).toEqual([talk.sessionId, other.sessionId].sort())
  // Both lines in one file: the write through the old path has reached the renamed folder.
  expect(readFileSync(join(placeOf('calm'), 't.csv'), 'utf8')).toBe('begin\nend\n')
  const { messages } = await get('calm', `sessions/${talk.sessionId}/messages`)
  const card = messages.find(({ runChangeSummary }: Frame) => runChangeSummary)?.runChangeSummary
  // The match demands exactly one file, so go, which came and went during the run, isn't on the
  // card.
  expect(card).toMatchObject({ files: [{ path: 't.csv' }] })

  // From here on busy is a new folder that has nothing to do with the one now called calm, and it
  // must not inherit its sessions.
  mkdirSync(placeOf('busy'))
  writeFileSync(join(placeOf('busy'), 'new.txt'), '')
  await expect.poll(listed, patience).toContain('busy')
  expect((await get('busy', 'sessions')).sessions).toEqual([])
  // A page that hasn't heard of it still shows the conversation there.
  const late = await talk.say('are you there?').ended
  // The old id is taken from the frames of the earlier turn, because the talk itself may have
  // moved on to the new session.
  expect(late.sessionId).not.toBe(turn.frames().at(-1)!.sessionId)
  expect((await get('busy', 'sessions')).sessions).toMatchObject([{ id: late.sessionId }])
})

test('an undo takes everything back although the folder gets another name meanwhile', async () => {
  const { folder } = await server.addWorkspace('一月')
  // The names 1.txt to 500.txt match what seq 500 yields in the command.
  const files = Array.from({ length: 500 }, (_, index) => `${index + 1}.txt`)
  for (const name of files) writeFileSync(join(folder, name), 'before')
  const { talk, card } = await run('一月', 'for i in $(seq 500); do echo after > $i.txt; done')
  const { promise: hasBegun, resolve: begin } = Promise.withResolvers<void>()
  // Watching starts after the run is over, so the first change to one of the files is the sign
  // that the undo has begun.
  const watcher = watch(folder, (_, name) => void (files.includes(name ?? '') && begin()))
  const undo = at('一月', `sessions/${talk.sessionId}/runs/${card.runId}/undo`)
  // Not awaited yet: the rename has to fall into the time in which the undo is writing.
  const undone = server.json('POST', undo, { preRef: card.preRef })
  await hasBegun
  watcher.close()
  renameSync(folder, placeOf('二月'))
  // The undo was asked for under the old name, and still reports that nothing was left out.
  expect(await undone).toMatchObject({ rolledBack: true, partial: false })
  const contents = files.map((name) => readFileSync(join(placeOf('二月'), name), 'utf8'))
  expect([...new Set(contents)]).toEqual(['before'])
  // The old name may linger until the undo is done with it, but then it has to go.
  await expect.poll(() => existsSync(folder), patience).toBe(false)
  expect((await get('二月', 'sessions')).sessions).toMatchObject([{ id: talk.sessionId }])
})

test('a folder that is renamed while no server runs is followed by the next one, also after a kill in the middle', async () => {
  await server.addWorkspace('before')
  const { talk, card } = await run('before', 'echo hello > hello.txt')
  await expect.poll(async () => (await get('before', 'sessions')).sessions.length, patience).toBe(1)
  const before = await readWorkspace('before')
  await server.stop()
  renameSync(placeOf('before'), placeOf('after'))

  const entry = fileURLToPath(new URL('../server/main.js', import.meta.url))
  const notes = join(server.workspaceRoot, '.sorvane/workspace-folders.json')
  // Started by hand and not with restart, because the test needs the process itself to kill it at
  // a chosen moment. It gets the variables of the stopped server, and so works on the same data.
  const child = spawn(process.execPath, [...NODE_FLAGS, entry], { env: server.variables, stdio: 'ignore' })
  const hasBegun = () => JSON.parse(readFileSync(notes, 'utf8')).steps.length > 0
  // Every change in the folder is a chance to look at the notes. As soon as they list a step,
  // SIGKILL ends the process without letting it finish or tidy up.
  const watcher = watch(join(server.workspaceRoot, '.sorvane'), () => hasBegun() && child.kill('SIGKILL'))
  await once(child, 'exit')
  watcher.close()
  // Steps are still listed after the process has died, so the kill did come in the middle.
  // Otherwise the rest would only test an ordinary start.
  expect(hasBegun()).toBe(true)

  // This start finds both the renamed folder and the half-done work, and has to bring the two
  // together.
  server = await server.restart()
  await enter()
  expect(await readWorkspace('after')).toEqual(before)
  const undo = at('after', `sessions/${talk.sessionId}/runs/${card.runId}/undo`)
  await server.json('POST', undo, { preRef: card.preRef })
  expect(existsSync(join(placeOf('after'), 'hello.txt'))).toBe(false)
  // Unlike existsSync, lstat doesn't follow links: the new name has to be the folder itself and
  // not a link to it.
  expect(lstatSync(placeOf('after')).isDirectory()).toBe(true)
})
