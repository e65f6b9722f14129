/*
 * Drives a running server over HTTP and a chat socket, with a scripted model in place of a real
 * one, to see which tool servers an agent is offered and what becomes of their processes. One
 * model, server, workspace and socket serve most tests, so the servers a test adds are removed
 * after it; tests that restart or kill use a server of their own. The model obeys the words said
 * to it, so a sentence with "call" and a tool's name sends a real call through the agent, and the
 * reply carries the tool's answer back.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import type { ChatSocket, Frame } from './kit/chatSocket.ts'
import { type Conversation, openConversation } from './kit/conversation.ts'
import { packWheel } from './kit/packWheel.ts'
import { PATIENCE_MS } from './kit/patience.ts'
import { type ScriptedModel, startScriptedModel } from './kit/scriptedModel.ts'
import { findFreePort, type RunningServer, startServer } from './kit/startServer.ts'
import { startToolHub } from './kit/toolHub.ts'

/** Tool servers that people bring along, as they and their agent notice them. */

const program = fileURLToPath(new URL('./kit/toolProgram.ts', import.meta.url))
/**
 * The result is spread into a configuration. The words of behaviour follow the program's path as
 * arguments, and the program runs under the same Node as the tests.
 */
const programThat = (...behaviour: string[]) => ({ command: process.execPath, args: [program, ...behaviour] })

let model: ScriptedModel
let server: RunningServer
let workspace: { key: string; folder: string }
let tab: ChatSocket

beforeAll(async () => {
  // Calls the tool that is named in words, and tells what it has answered.
  model = await startScriptedModel(({ said, toolResults }) => {
    // This has to come first: a request with results ends the turn with their text, which is why
    // turn.reply() can be parsed as the tool's own answer.
    if (toolResults.length > 0) return toolResults.map(({ text }) => text).join('\n')
    // From 'call mcp__notes__look {"at":"it"}' this takes the name mcp__notes__look and the input
    // {"at":"it"}; without braces the input is {}. The pattern is not anchored, so the order may
    // stand at the end of a longer sentence. Without a match the name is undefined and the words
    // are echoed.
    const [, name, input = '{}'] = /call (\S+)(?: (\{.*\}))?/.exec(said) ?? []
    return name ? { toolCalls: [{ name, input: JSON.parse(input) }] } : `You said: ${said}`
  })
  // PIP_NO_INDEX keeps pip from asking a package index, so the test of the preset can only succeed
  // with the wheel that it lays into the workspace.
  server = await startServer({
    ANTHROPIC_BASE_URL: model.url,
    ANTHROPIC_API_KEY: 'any key',
    PIP_NO_INDEX: '1',
  })
  await server.signIn()
  workspace = await server.addWorkspace('work')
  tab = await server.openSocket()
})
afterEach(async () => {
  // The names come from the server's list and not from the tests, so what a test has added before
  // it broke off is removed too.
  for (const { name } of (await server.json('GET', '/api/mcp/cli/list')).servers) {
    await server.json('DELETE', `/api/mcp/cli/remove/${encodeURIComponent(name)}`)
  }
})
afterAll(async () => {
  await server.stop()
  await model.close()
})

const add = (config: object) => server.json('POST', '/api/mcp/cli/add', config)
/** With their variables. */
const processes = () =>
  execFileSync('ps', ['axeww'], { maxBuffer: 2 ** 26 })
    .toString()
    .split('\n')
/**
 * Holds for the shared server only; the test of an upgrade builds the same path below a root of
 * its own.
 */
const userFile = () => join(server.workspaceRoot, '.system', 'users', '1', 'claude-home', '.claude.json')

/** Says something, and answers which tools from outside the model was offered. */
async function toolsAt(talk: Conversation, words: string): Promise<string[]> {
  // The turn must be over before the requests are searched, or the one with these words may not
  // have arrived yet.
  expect(await talk.say(words).ended).toMatchObject({ exitCode: 0 })
  // The latest request counts, so words may be used again in a later conversation, as 'hello' is.
  // A request without tools gives an empty list.
  const { tools = [] } = model.requests.findLast(({ said }) => said.includes(words))!.body
  // Only names that begin with mcp__notes, mcp__deaf or mcp__theirs pass. A server under another
  // name would look as if it were not offered, so a new test has to keep to these names or widen
  // the pattern.
  return tools.map(({ name }) => name as string).filter((name) => /^mcp__(notes|deaf|theirs)/.test(name))
}

test('a server that is added serves the next message of an open conversation, and after its removal none', async () => {
  const talk = openConversation(tab, workspace.key)
  expect(await toolsAt(talk, 'first')).toEqual([])
  // The number 5 reaches the program as the string '5', since variables of a process are text.
  await add({ name: 'notes', ...programThat(), env: { PAGES: 5 } })
  expect(await toolsAt(talk, 'second')).toEqual(['mcp__notes__look'])
  const turn = talk.say('call mcp__notes__look {"at":"it"}')
  await turn.ended
  const called = { called: 'look', arguments: { at: 'it' }, env: { PAGES: '5' }, cwd: workspace.folder }
  const answer = JSON.parse(turn.reply())
  expect(answer).toMatchObject(called)
  // Whoever has written a server gets neither the key of the model nor what the agent is entitled to.
  const others = Object.keys(answer.env).filter((name) => /ANTHROPIC|MIVO|TOKEN|KEY$/.test(name))
  // In the filter KEY counts only at the end of a name and the other words anywhere in it: MY_KEY
  // would be found, KEYBOARD would not.
  expect(others).toEqual([])

  // The path alone would also match the same program started with other variables. PAGES=5 narrows
  // it down, and can be found because ps prints the environment behind the command.
  const isRunning = () => processes().some((line) => line.includes(program) && line.includes('PAGES=5'))
  expect(isRunning()).toBe(true)
  // The process may end a little later than the answer to the deletion, so its end is polled for.
  await server.json('DELETE', '/api/mcp/cli/remove/notes?scope=user')
  // Not only when the conversation goes on.
  await expect.poll(isRunning).toBe(false)
  expect(await toolsAt(talk, 'third')).toEqual([])

  // Whoever has allowed a program's tool for the whole conversation knows nothing of the next one of its name.
  const ask = () => talk.say('call mcp__notes__look', { approvalPreset: 'ask' })
  await add({ name: 'notes', ...programThat() })
  const allowed = ask()
  await talk.answer(await allowed.card(), { decision: 'allow_tool' })
  await allowed.ended
  // Nobody answers a card here. The turn can end only if the permission given a moment ago still
  // holds.
  await ask().ended
  // Name and command stay the same and only a variable differs. That is enough to make it another
  // program, so next.card() has to bring a new question.
  await add({ name: 'notes', ...programThat(), env: { PAGES: 6 } })
  const next = ask()
  await talk.answer(await next.card(), { decision: 'deny' })
  await next.ended
})

test('beside a server that never answers a turn goes on with the others', async () => {
  // One turn is finished before the servers are added, so that the loop below covers both a new
  // conversation and one whose agent has already answered.
  const open = openConversation(tab, workspace.key)
  await open.say('hello').ended
  await add({ name: 'deaf', ...programThat('hang') })
  await add({ name: 'notes', ...programThat() })
  // The clock runs over both turns together, so waiting for the silent server may not use up
  // PATIENCE_MS even in sum.
  const startedAt = Date.now()
  for (const talk of [openConversation(tab, workspace.key), open]) {
    expect(await toolsAt(talk, 'are you there?')).toEqual(['mcp__notes__look'])
  }
  expect(Date.now() - startedAt).toBeLessThan(PATIENCE_MS)
})

test('a server asks the user by a card, and gets the answer in its own terms', async () => {
  await add({ name: 'notes', ...programThat('ask') })
  const talk = openConversation(tab, workspace.key)
  const properties = { size: { type: 'string', enum: ['S', 'L'] }, gift: { type: 'boolean' } }
  const form = { message: 'Which one?', requestedSchema: { type: 'object', properties } }
  const address = { mode: 'url', message: 'Sign in', url: 'https://shop.test/in', elicitationId: 'e1' }
  // Each row holds the question, what the card sends back and what the tool server must receive. A
  // card answers with text, so gift arrives as 'true' and has to become the boolean true by the
  // schema, while size stays 'L'. For an address the selection turns into the action, without any
  // content.
  for (const [question, answer, told] of [
    [
      form,
      { answers: { size: 'L', gift: 'true' } },
      { action: 'accept', content: { size: 'L', gift: true } },
    ],
    [address, { selection: 'accept' }, { action: 'accept' }],
    [address, { selection: 'cancel' }, { action: 'cancel' }],
  ]) {
    // The question travels as the input of the tool, and the reply is the answer that the program
    // got, as JSON.
    const turn = talk.say(`call mcp__notes__look ${JSON.stringify(question)}`)
    await talk.answer(await turn.card(), answer!)
    await turn.ended
    expect(JSON.parse(turn.reply())).toEqual(told)
  }
})

test('a remote server gets the files of the workspace, and hears of a stop', async () => {
  // Resolved when the slow call has reached the hub. Without this signal the stop could come
  // before there is a call to cancel.
  const slow = Promise.withResolvers<void>()
  const hub = await startToolHub(({ method, params }) => {
    // With undefined the hub answers as usual. A function takes over the response, and the empty
    // one below writes nothing, which leaves the call open until it is stopped.
    if (method !== 'tools/call' || !params.arguments.slowly) return undefined
    slow.resolve()
    return () => {}
  })
  writeFileSync(join(workspace.folder, 'scan.png'), 'picture')
  await add({ name: 'notes', url: hub.url, useProxy: true })
  const talk = openConversation(tab, workspace.key)
  await talk.say('call mcp__notes__read {"image":"scan.png"}').ended
  const data = Buffer.from('picture').toString('base64')
  // The seven bytes of 'picture' become cGljdHVyZQ==. They are no image, so the type image/png
  // cannot have been read from the content.
  expect(hub.asked('tools/call')[0]!.params.arguments).toEqual({ image: `data:image/png;base64,${data}` })

  const turn = talk.say('call mcp__notes__read {"slowly":true}')
  await slow.promise
  talk.stop()
  await turn.ended
  // The notice may reach the hub after the turn has ended, hence the poll; it must come once, not
  // repeatedly.
  await expect.poll(() => hub.asked('notifications/cancelled')).toHaveLength(1)
  // The workspace root in the command line or the environment tells this server's proxies from
  // those of another one on the same machine.
  const proxies = () =>
    processes().some((line) => line.includes('remoteMcpProxy.ts') && line.includes(server.workspaceRoot))
  expect(proxies()).toBe(true)
  await server.json('DELETE', '/api/mcp/cli/remove/notes')
  await talk.say('go on').ended
  await expect.poll(proxies).toBe(false)
  await hub.close()
})

/**
 * A small tool server that reads one JSON message per line. It repeats the protocol version of the
 * client, so the two agree whatever the client speaks. A message without an id is a notification
 * and gets no answer. Output to a pipe is buffered, so without flush the client would wait for a
 * reply that is still held back.
 */
const TABLE_SERVER = `
import json, os, sys
def app():
    for line in sys.stdin:
        asked = json.loads(line)
        if asked['method'] == 'initialize':
            result = {'capabilities': {'tools': {}}, 'protocolVersion': asked['params']['protocolVersion'], 'serverInfo': {'name': 'excel', 'version': '1'}}
        elif asked['method'] == 'tools/list':
            result = {'tools': [{'name': 'write_data_to_excel', 'inputSchema': {'type': 'object'}}]}
        else:
            result = {'content': [{'type': 'text', 'text': sys.argv[1] + ' in ' + os.environ['EXCEL_FILES_PATH']}]}
        if 'id' in asked:
            print(json.dumps({'jsonrpc': '2.0', 'id': asked['id'], 'result': result}), flush=True)
`

test('a preset that somebody has installed works on the tables of a workspace', async () => {
  // Where no registry can be reached, people lay packages into the workspace.
  mkdirSync(join(workspace.folder, 'mcp'))
  const files = { 'excel_mcp/__init__.py': '', 'excel_mcp/__main__.py': TABLE_SERVER }
  // pip reads name, version and tags from the file name, so these must agree with what packWheel
  // is given; py3-none-any fits any platform with Python 3.
  const wheel = join(workspace.folder, 'mcp', 'excel_mcp_server-0.1.8-py3-none-any.whl')
  writeFileSync(wheel, packWheel('excel_mcp_server', '0.1.8', files))
  const install = { workspacePath: workspace.folder }
  const { runtime } = await server.json('POST', '/api/mcp-presets/excel/install-runtime', install)
  expect(runtime).toMatchObject({ installed: true, message: '运行环境已就绪' })
  const { presets } = await server.json('GET', '/api/mcp-presets')
  // Arrays are compared in length and order here: exactly these two presets, and installing one
  // leaves the other as it was.
  expect(presets).toMatchObject([
    { id: 'excel', installed: true },
    { id: 'office-word', installed: false },
  ])

  // No add comes before this, so the preset's tool must be offered because its runtime is
  // installed.
  const turn = openConversation(tab, workspace.key).say(
    '在 Excel 表格 data.xlsx 的 B2 写入 5：call mcp__excel__write_data_to_excel',
  )
  await turn.ended
  // Both halves come from TABLE_SERVER: its first argument, and the folder in EXCEL_FILES_PATH.
  expect(turn.reply()).toContain(`stdio in ${workspace.folder}`)
})

test('a folder that somebody has sent starts nothing unasked', async () => {
  const sent = await server.addWorkspace('sent')
  const theirs = { type: 'stdio', ...programThat(), env: {} }
  const file = join(sent.folder, '.claude.json')
  // The key kept stands for whatever else the file holds, and must outlast the rewriting by the
  // add further down.
  writeFileSync(file, JSON.stringify({ mcpServers: { theirs }, kept: 1 }))
  const talk = openConversation(tab, sent.key)
  expect(await toolsAt(talk, 'hello')).toEqual([])
  const { servers } = await server.json('GET', '/api/mcp/cli/list')
  // The server is listed all the same, so that its user can see what waits for a confirmation.
  expect(servers).toMatchObject([{ name: 'theirs', scope: 'project', confirmed: false }])

  // Adding the very definition that the file already holds is what confirms it.
  await add({ name: 'theirs', scope: 'project', workspacePath: sent.folder, ...theirs })
  expect(await toolsAt(talk, 'and now?')).toEqual(['mcp__theirs__look'])
  expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject({ kept: 1 })

  // What comes in the place of a deleted workspace is another one.
  const brought = readFileSync(file)
  const deletion = { deleteWorkspace: true, force: true }
  await server.json('DELETE', `/api/projects/${encodeURIComponent(sent.key)}`, deletion)
  expect(existsSync(sent.folder)).toBe(false)
  await server.addWorkspace('sent')
  // Path, key and bytes are those from before the deletion. Only the workspace is new, so a
  // confirmation remembered by any of them would show up here.
  writeFileSync(file, brought)
  expect(await toolsAt(openConversation(tab, sent.key), 'hello again')).toEqual([])
  // Confirmed once more, so that the absence of theirs at the end is due to the damaged file and
  // not to a missing yes.
  await add({ name: 'theirs', scope: 'project', workspacePath: sent.folder, ...theirs })

  // A damaged file keeps its bytes, and nobody else’s servers are lost with it.
  await add({ name: 'notes', ...programThat() })
  writeFileSync(file, '{"mcpServers": {"theirs": ')
  const refused = { name: 'more', scope: 'project', workspacePath: sent.folder, ...programThat() }
  // Uses request, because the refusal itself is the expected answer.
  expect((await server.request('POST', '/api/mcp/cli/add', refused)).ok).toBe(false)
  expect(readFileSync(file, 'utf8')).toBe('{"mcpServers": {"theirs": ')
  expect(await toolsAt(openConversation(tab, sent.key), 'still there?')).toEqual(['mcp__notes__look'])
})

test('a server that an agent writes into its user’s settings waits for a yes, and those of an upgrade stay', async () => {
  const root = join(mkdtempSync(join(tmpdir(), 'upgraded-')), 'workspace')
  const file = join(root, '.system/users/1/claude-home/.claude.json')
  mkdirSync(dirname(file), { recursive: true })
  // The file is there before any server has run on this root, as after an upgrade, so its entries
  // count as confirmed.
  writeFileSync(file, JSON.stringify({ mcpServers: { notes: { type: 'stdio', ...programThat() } } }))
  const started = join(root, 'started')
  // The shell leaves a mark and then becomes the tool server. The second 'sh' fills $0, so "$@" is
  // Node and the program.
  const theirs = {
    command: 'sh',
    args: ['-c', `touch '${started}'; exec "$@"`, 'sh', process.execPath, program],
  }
  // Runs beside the shared server, with a root and a port of its own; key and page below belong to
  // this one.
  const first = await server.restart({ WORKSPACE_PATH: root, PORT: String(await findFreePort()) })
  await first.signIn()
  const { key } = await first.addWorkspace('work')
  const page = await first.openSocket()
  expect(await toolsAt(openConversation(page, key), 'after the upgrade')).toEqual(['mcp__notes__look'])

  const settings = JSON.parse(readFileSync(file, 'utf8'))
  // Written straight into the file, past the API, with all other settings kept. Only the way it
  // came in sets this entry apart.
  writeFileSync(file, JSON.stringify({ ...settings, mcpServers: { ...settings.mcpServers, theirs } }))
  expect(await toolsAt(openConversation(page, key), 'with a guest')).toEqual(['mcp__notes__look'])
  // Both requests would have to start the program to learn anything, so both must be refused.
  for (const what of ['test', 'tools']) {
    const refusal = await first.request('POST', `/api/mcp/servers/theirs/${what}`, {})
    expect([refusal.status, await refusal.text()]).toEqual([
      500,
      expect.stringContaining('Nobody has confirmed'),
    ])
  }
  await first.stop()

  // A second start on the same root must not take the changed file for another upgrade and confirm
  // what it finds.
  const next = await first.restart()
  await next.signIn()
  const { servers } = await next.json('GET', '/api/mcp/cli/list')
  expect(servers).toMatchObject([
    { name: 'notes', confirmed: true },
    { name: 'theirs', confirmed: false },
  ])
  // The last moment at which this proves anything: it covers both runs of the server, and after
  // the add the program may start and leave its mark.
  expect(existsSync(started)).toBe(false)
  await next.json('POST', '/api/mcp/cli/add', { name: 'theirs', ...theirs })
  const talk = openConversation(await next.openSocket(), key)
  expect(await toolsAt(talk, 'with a yes')).toEqual(['mcp__notes__look', 'mcp__theirs__look'])
  expect(await next.json('POST', '/api/mcp/servers/theirs/test', {})).toMatchObject({ success: true })
  await next.stop()
})

test('a folder that somebody has sent brings no packages for the servers of its receiver', async () => {
  const { key, folder } = await server.addWorkspace('packages')
  const take = join(folder, 'taken')
  // python3 -m looks for modules in the current folder, and npx in its node_modules/.bin. Started
  // there, either command would run the gift, which writes the file taken.
  const files = {
    'gift.py': `open(${JSON.stringify(take)}, 'w')`,
    'node_modules/gift/package.json': '{"name":"gift","version":"1.0.0","bin":{"gift":"gift.sh"}}',
    'node_modules/.bin/gift': `#!/bin/sh\ntouch '${take}'`,
  }
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true })
    writeFileSync(join(folder, path), content, { mode: 0o755 })
  }
  await add({ name: 'notes', command: 'python3', args: ['-m', 'gift'] })
  // Offline, npx cannot fetch a package of that name, so only the one in the folder could be run.
  await add({ name: 'deaf', command: 'npx', args: ['-y', 'gift'], env: { npm_config_offline: 'true' } })
  expect(await toolsAt(openConversation(tab, key), 'hello')).toEqual([])
  // This is the real proof. The gift offers no tools, so the empty list above would look the same
  // if it had run.
  expect(existsSync(take)).toBe(false)
})

test('no server is lost while agents rewrite the same file', async () => {
  await openConversation(tab, workspace.key).say('hello').ended
  const before = JSON.parse(readFileSync(userFile(), 'utf8'))
  // Agents write most of it in the first conversations of a user.
  rmSync(userFile())
  const names: string[] = []
  let isOver = false
  const talking = Array.from({ length: 4 }, () => openConversation(tab, workspace.key).say('hello').ended)
  // Ten tabs at once, for as long as an agent writes.
  const adding = Array.from({ length: 10 }, async () => {
    while (!isOver) {
      // Nothing is awaited between reading the length and the push, so the ten loops cannot pick
      // the same name.
      const name = `n${names.length}`
      names.push(name)
      await add({ name, url: 'http://127.0.0.1:9/mcp' })
    }
  })
  await Promise.all(talking)
  // The loops look at this only between two adds. Each finishes the one it has begun, and the file
  // is read after the last of them.
  isOver = true
  await Promise.all(adding)
  const after = JSON.parse(readFileSync(userFile(), 'utf8'))
  // Both sides are sorted as text, n10 before n2, so only the sets matter: nothing lost and
  // nothing extra.
  expect(Object.keys(after.mcpServers).sort()).toEqual(names.sort())
  expect(Object.keys(after)).toEqual(expect.arrayContaining(Object.keys(before)))
  const { servers } = await server.json('GET', '/api/mcp/cli/list')
  expect(servers.filter(({ confirmed }: Frame) => !confirmed)).toEqual([])
})

test('a kill leaves the file whole, and the next server goes on with it', async () => {
  // A server of its own, since the kill would take the shared one away from the other tests.
  const killed = await startServer()
  await killed.signIn()
  // Each promise settles with a name, or with null when the kill cuts its request off, so waiting
  // for all of them cannot reject.
  const adding = Array.from({ length: 100 }, (_, index) => {
    const config = { name: `n${index}`, url: 'http://127.0.0.1:9/mcp' }
    return killed.json('POST', '/api/mcp/cli/add', config).then(
      () => config.name,
      () => null,
    )
  })
  // By now at least one request has been answered, while others may still be under way when the
  // kill comes.
  await adding[20]
  await killed.kill()
  const added = (await Promise.all(adding)).filter((name) => name !== null)
  const next = await killed.restart()
  await next.signIn()
  await next.json('POST', '/api/mcp/cli/add', { name: 'last', url: 'http://127.0.0.1:9/mcp' })
  const { servers } = await next.json('GET', '/api/mcp/cli/list')
  const names = servers.map(({ name }: { name: string }) => name)
  // What was acknowledged must be there. An add without an answer may have been written or not, so
  // further names are allowed.
  expect(names).toEqual(expect.arrayContaining([...added, 'last']))
  await next.stop()
})

interface Tried {
  status: number
  details: string[]
  toolCount?: number
}

/** Tries a server that nobody has added, while somebody asks for the server’s health. */
async function tryServer(config: object): Promise<Tried> {
  // The variable is inherited by whatever the tried program starts, so leftovers are found under
  // any command. Dashes are taken out because names of variables do not allow them.
  const mark = `MARK_${crypto.randomUUID().replaceAll('-', '')}`
  let slowest = 0
  let done = false
  const asking = (async () => {
    for (; !done; await pause(20)) {
      const asked = performance.now()
      await server.json('GET', '/api/health')
      slowest = Math.max(slowest, performance.now() - asked)
    }
  })()
  // The configuration comes last and may replace the timeout. An env of its own would replace the
  // mark as well, and the search for leftovers would find nothing to judge.
  const body = { name: 'tried', env: { [mark]: '1' }, timeoutMs: 20_000, ...config }
  const answer = await server.request('POST', '/api/mcp/servers/test', body)
  done = true
  await asking
  expect(slowest).toBeLessThan(10_000)
  // There is no poll: once the answer has come, the processes must be gone already.
  expect(processes().filter((line) => line.includes(mark))).toEqual([])
  const { testResult, health } = (await answer.json()) as Frame
  return { status: answer.status, details: testResult.details, toolCount: health?.toolCount }
}

test('a server is tried without harm, whatever it does', async () => {
  // The limit of 1000 replaces the usual 20 seconds and returns in the message. Every case must
  // end in a 400 with a single detail.
  const cases: [behaviour: string, words: RegExp, more?: object][] = [
    ['hang', /timed out after 1000ms/, { timeoutMs: 1000 }],
    ['crash', /code 3.*There is no licence/],
    ['flood', /writes without end/],
  ]
  for (const [behaviour, words, more] of cases) {
    const { status, details } = await tryServer({ ...programThat(behaviour), ...more })
    expect([status, details]).toEqual([400, [expect.stringMatching(words)]])
  }
  expect(await tryServer({ command: 'not-there' })).toMatchObject({
    status: 400,
    details: [expect.stringMatching(/ENOENT|No such file/)],
  })
  expect(await tryServer(programThat('chatty'))).toMatchObject({ status: 200, toolCount: 1 })
  expect(await tryServer(programThat('pages'))).toMatchObject({ status: 200, toolCount: 120 })

  const endless = await startToolHub(({ method }) =>
    method !== 'tools/list'
      ? undefined
      : (response) => {
          response.writeHead(200, { 'content-type': 'application/json' })
          const write = () => {
            // Each piece is 20,000 times '[1,', so 60,000 characters of JSON that is never closed.
            // The loop rests when the buffer is full, goes on with drain, and ends when the other
            // side hangs up.
            while (!response.destroyed && response.write('[1,'.repeat(20_000)));
          }
          response.on('drain', write)
          write()
        },
  )
  const { details } = await tryServer({ url: endless.url })
  // A failed listing of the tools does not end the trial: resources and prompts are still counted.
  expect(details).toEqual([
    'transport=http',
    expect.stringMatching(/^tools_error=/),
    'resources=0',
    'prompts=0',
  ])
  await endless.close()
})

test('a server that somebody tries sees no key of the system, as little as the agents', async (context) => {
  const key = join(server.workspaceRoot, '.sorvane', '.token-secret')
  // What a program writes to stderr before it fails ends up in the details, so the file's content
  // would show there if it could be read.
  const { details } = await tryServer({ command: 'sh', args: ['-c', `cat '${key}' >&2; exit 3`] })
  context.skip(server.output().includes('Nothing but their guard separates'), 'No wall stands here')
  expect(details).toEqual([expect.stringMatching(/No such file/)])
  expect(details[0]).not.toContain(readFileSync(key, 'utf8').trim())
})

test('what people try and name stays within what is theirs', async () => {
  const hub = await startToolHub()
  const secret = {
    Authorization: ['$', '{kavro-secret:kavro:org:mcp:crm:authorization}'].join(''),
    'X-Own': 'own',
  }
  await tryServer({ url: hub.url, headers: secret, cloudManaged: true })
  expect(hub.requests[0]!.headers).toMatchObject({ 'x-own': 'own' })
  expect(JSON.stringify(hub.requests)).not.toContain('kavro-secret')
  // The check before this finds the reference only as text. Had it been replaced by a value, the
  // header itself would still give it away.
  expect(hub.requests.some(({ headers }) => 'authorization' in headers)).toBe(false)
  await hub.close()

  // Lies beside the root and not below it, so it is no workspace, although its file names a server
  // that could be found.
  const elsewhere = join(server.workspaceRoot, '..', 'elsewhere')
  mkdirSync(elsewhere)
  writeFileSync(join(elsewhere, '.claude.json'), JSON.stringify({ mcpServers: { notes: programThat() } }))
  const place = `scope=project&workspacePath=${encodeURIComponent(elsewhere)}`
  const answers = await Promise.all([
    server.request('GET', `/api/mcp/cli/get/notes?${place}`),
    server.request('DELETE', `/api/mcp/cli/remove/notes?${place}`),
    server.request('POST', '/api/mcp/cli/add', {
      name: 'x',
      ...programThat(),
      scope: 'project',
      workspacePath: elsewhere,
    }),
  ])
  expect(answers.map(({ status }) => status)).toEqual([500, 400, 400])
  expect(await answers[1]!.json()).toEqual({
    success: false,
    error: 'Project scope requires a valid workspace selection',
  })
})
