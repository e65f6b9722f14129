/*
 * Takes one running house through undo, a scheduled run, a kill, renamed folders and a copy at
 * another path, and checks that what was connected and made in it still works. The model is a
 * script that turns lines of a prompt into tool calls, so the prompts decide what gets done. The
 * tests share the house and depend on their order: the first makes the reports folder, its
 * conversation and the night task, the second renames folders there and back, and the third copies
 * the data folder and continues what the first began.
 */
import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { zipSync } from 'fflate'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openConversation } from './kit/conversation.ts'
import { type DelegatingHouse, reports, startDelegatingHouse } from './kit/delegatingHouse.ts'
import { PATIENCE_MS } from './kit/patience.ts'
import { startPostgres, type TestPostgres } from './kit/postgres.ts'
import type { ModelRequest } from './kit/scriptedModel.ts'

/** What people connect in one room has to serve in every other: by day, at night, and in other hands. */

const DELIVER = `mkdir -p 'out/周报' && echo '{"schema":1,"entry":"a.html"}' > 'out/周报/mivo.deliverable.json'
  date +%N > 'out/周报/a.html'`
/**
 * The space, the percent sign and the hash each change under `encodeURIComponent`, so an address
 * built without encoding, or encoded twice, would not lead to this workspace.
 */
const REPORTS = '季度 100% #1'
const TOOL_PROGRAM = fileURLToPath(new URL('./kit/toolProgram.ts', import.meta.url))

let house: DelegatingHouse
let postgres: TestPostgres

/** Calls what the words name, one tool a line, and repeats what came of it. */
const worker = ({ said, toolResults }: ModelRequest) => {
  if (toolResults.length > 0) return toolResults.map(({ text }) => text).join('\n')
  // A call is a whole line of a name and a JSON object: `Skill {"skill":"weekly"}` becomes the
  // name `Skill` and the input `{ skill: 'weekly' }`. The two-line `DELIVER` fits as well, because
  // `JSON.stringify` escapes its line break.
  const calls = [...said.matchAll(/^([A-Z]\w+|mcp__[\w-]+) (\{.*\})$/gm)]
  if (calls.length === 0) return said
  return { toolCalls: calls.map(([, name, input]) => ({ name: name!, input: JSON.parse(input!) })) }
}

beforeAll(async () => {
  ;[house, postgres] = await Promise.all([
    startDelegatingHouse(),
    startPostgres('CREATE TABLE orders AS SELECT generate_series(1, 42) AS id'),
  ])
  house.others = worker
  // A slow machine takes longer to save thousands of files than runs wait by default.
  const { config } = await house.server.json('GET', '/api/settings/global')
  config.agent.runtime.snapshotRunPreTimeoutMs = PATIENCE_MS
  await house.server.json('PUT', '/api/settings/global', { config })
})
afterAll(() => Promise.all([house.end(), postgres.stop()]))

const post = (path: string, body: unknown) => house.server.json('POST', `/api/${path}`, body)

/** Gives a workspace its skill and its database; answers the work that needs them and everybody's tool server. */
async function equip(folder: string) {
  await post('workspace-skills/mount', { workspace: folder, skillName: 'weekly' })
  const { config, password } = postgres
  const place = { scope: 'workspace', workspacePath: folder }
  const { data } = await post('connectors', { name: 'CRM', config, password, ...place })
  const query = { connectorInstanceId: data.id, sql: 'SELECT count(*) AS count FROM orders' }
  // `expectToolsAnswered` checks results by position, so this order of database, notes and skill
  // has to match its list. The `notes` server itself isn't added here; the caller must have done
  // that.
  return [
    { name: 'mcp__database__query_database', input: query },
    { name: 'mcp__notes__look', input: {} },
    { name: 'Skill', input: { skill: 'weekly' } },
  ]
}

/** Whoever has done the work has had an answer of each of its tools. */
function expectToolsAnswered({ toolResults }: ModelRequest): void {
  // The table was made with 42 rows, and the pattern takes the count as a number or as a string.
  // The slice lets further results follow these three, such as that of `Bash`.
  expect(toolResults.slice(0, 3)).toMatchObject([
    { failed: false, text: expect.stringMatching(/"count": "?42/) },
    { failed: false, text: expect.stringContaining('"called":"look"') },
    { failed: false, text: expect.stringContaining('weekly') },
  ])
}

test('a report is taken back and brought back, written again at night, and made by somebody else', async () => {
  const folder = join(house.server.workspaceRoot, '季度 100% #1')
  for (let index = 0; index < 5000; index++) {
    const part = join(folder, `部门 ${index % 50}`)
    // The first fifty rounds make one folder each, and later files fall into them by remainder:
    // file 57 goes to `部门 7`, and each folder ends up with 100 files.
    if (index < 50) mkdirSync(part, { recursive: true })
    writeFileSync(join(part, `费用${index}.csv`), `${index}`)
  }
  const { key } = await house.server.addWorkspace('季度 100% #1')
  const at = (path: string) => `projects/${encodeURIComponent(key)}/${path}`
  const get = (path: string) => house.server.json('GET', `/api/${at(path)}`)
  const talk = openConversation(house.socket, key)
  await talk.say(`写周报\nBash ${JSON.stringify({ command: DELIVER })}`).ended
  const { runId, preRef } = await house.socket.next('run-change-summary')
  // Puts the file on disk beside the record of its delivery, since undo and rollback have to move
  // both. Each step raises the revision: 1 when written, 2 when undone, 3 when brought back, 4
  // after the night run.
  const delivered = async () => {
    const [{ delivery }] = (await get('deliveries')).items
    return [existsSync(join(folder, 'out/周报/a.html')), delivery.state, delivery.revision]
  }
  expect(await delivered()).toEqual([true, 'active', 1])
  const { backupRef } = await post(at(`sessions/${talk.sessionId}/runs/${runId}/undo`), { preRef })
  expect(await delivered()).toEqual([false, 'withdrawn', 2])
  await post(at(`snapshots/${backupRef}/rollback`), {})
  expect(await delivered()).toEqual([true, 'active', 3])

  const skill = new FormData()
  const text = Buffer.from('---\nname: weekly\ndescription: 写周报\n---\nCount the orders.')
  skill.append('file', new Blob([Uint8Array.from(zipSync({ 'SKILL.md': text }))]), 'weekly.zip')
  await post('skills/import', skill)
  await post('mcp/cli/add', { name: 'notes', command: process.execPath, args: [TOOL_PROGRAM] })
  const work = [...(await equip(folder)), { name: 'Bash', input: { command: DELIVER } }]
  const prompt = ['夜里查数据库', ...work.map(({ name, input }) => `${name} ${JSON.stringify(input)}`)].join(
    '\n',
  )
  const routines = `workspace-tasks/${encodeURIComponent('季度 100% #1')}`
  const schedule = { type: 'daily', time: '03:00' }
  await post(`${routines}/tasks`, { id: 'night', name: '夜班', schedule, action: { prompt } })
  const { id } = await post(`${routines}/tasks/night/run`, {})
  const run = () => house.server.json('GET', `/api/${routines}/runs/${id}`)
  await expect.poll(async () => (await run()).status).toBe('success')
  // Four results mark the request that followed the tool calls: three from `equip` and one from
  // `Bash`.
  expectToolsAnswered(house.model.requests.findLast(({ toolResults }) => toolResults.length === work.length)!)
  await expect.poll(delivered).toEqual([true, 'active', 4])

  await house.server.kill()
  await house.restart()
  const { sessions } = await get('sessions')
  // The night run's conversation comes before the older one. The copy test counts on this order
  // when it takes the last session to go on with.
  expect(sessions.map((session: { id: string }) => session.id)).toEqual([
    (await run()).conversation_id,
    talk.sessionId,
  ])
  expect(await delivered()).toEqual([true, 'active', 4])

  const sameWork = await equip(house.finance.folder)
  const report = reports()
  // The number of results tells the steps apart. With none the employee calls the three tools;
  // with one or two it leaves the request to `report` as it is; with three it checks them and
  // hands `report` an empty list, as if nothing had been called yet.
  house.employee = (request) => {
    const { toolResults } = request
    if (toolResults.length === 0) return { toolCalls: sameWork }
    if (toolResults.length < sameWork.length) return report(request)
    expectToolsAnswered(request)
    return report({ ...request, toolResults: [] })
  }
  const given = await house.delegate()
  await expect
    .poll(() => house.cards(given.talk))
    .toMatchObject([{ messageKind: 'work_result', content: expect.stringContaining('周汇总（第 1 版）') }])
})

test('workspaces whose folders people rename keep all of it', async () => {
  const { workspaceRoot } = house.server
  const places = [REPORTS, '费用']
  const listed = async () => {
    const projects = await house.server.json('GET', '/api/projects')
    return projects.map(({ id }: { id: string }) => id).sort()
  }
  // Renames on disk without telling the server, then waits until its list of projects shows the
  // new names. Names pair up by index, so both lists need the same length and order.
  const rename = async (from: string[], to: string[]) => {
    for (const [index, name] of from.entries()) {
      renameSync(join(workspaceRoot, name), join(workspaceRoot, to[index]!))
    }
    await expect.poll(listed, { timeout: PATIENCE_MS }).toEqual(['mivo', ...to].sort())
  }
  const before = await readHouse(workspaceRoot)
  const others = ['年度 100% #2', '花销']
  await rename(places, others)
  // The answers are turned back into the old names before comparing. Names occur raw and encoded,
  // and `100% #2` reads `100%25%20%232` in the second form, so a single replacement wouldn't catch
  // both.
  let told = JSON.stringify(await readHouse(workspaceRoot, others))
  for (const [index, name] of others.entries()) {
    told = told.replaceAll(name, places[index]!)
    told = told.replaceAll(encodeURIComponent(name), encodeURIComponent(places[index]!))
  }
  expect(JSON.parse(told)).toEqual(before)
  await rename(others, places)
  expect(await readHouse(workspaceRoot)).toEqual(before)
})

test('a copy at another path has all of it and goes on, and the original stays as it is', async () => {
  const { workspaceRoot: original } = house.server
  await post('mivo/skills', { name: 'monthly', description: '写月报' })
  await post('onboarding/complete', { workspacePath: house.finance.folder })
  // Behind a plain name one that folders of the system can't have.
  const copy = `${original} 副本 2`
  const before = await readHouse(original)
  await house.server.stop()
  cpSync(original, copy, { recursive: true, verbatimSymlinks: true, preserveTimestamps: true })
  // Taken after the stop, so that what the server writes while shutting down doesn't count as a
  // change made by the one at the other path.
  const untouched = contentsOf(original)

  house.server = await house.server.restart({ WORKSPACE_PATH: copy })
  await house.enter()
  expect(await readHouse(copy)).toEqual(before)
  expect(contentsOf(original)).toEqual(untouched)

  const key = keyOf(join(copy, '季度 100% #1'))
  const project = `/api/projects/${encodeURIComponent(key)}`
  const { sessions } = await house.server.json('GET', `${project}/sessions`)
  const talk = openConversation(house.socket, key, sessions.at(-1).id)
  await talk.say('然后呢').ended
  expect(JSON.stringify(house.model.requests.at(-1)!.body.messages)).toContain('写周报')

  const routines = `workspace-tasks/${encodeURIComponent('季度 100% #1')}`
  const { id } = await post(`${routines}/tasks/night/run`, {})
  const run = () => house.server.json('GET', `/api/${routines}/runs/${id}`)
  await expect.poll(async () => (await run()).status).toBe('success')
  expectToolsAnswered(house.model.requests.findLast(({ toolResults }) => toolResults.length === 4)!)
})

/**
 * Drops the leading slash and turns the others into dashes: `/data/费用` becomes `data-费用`. It needs
 * an absolute path with forward slashes.
 */
const keyOf = (folder: string) => folder.slice(1).replaceAll('/', '-')

/** What every room answers, with one word for the place of the data folder. */
async function readHouse(root: string, names = [REPORTS, '费用']): Promise<unknown> {
  // Answers are kept under the path that asked for them, so a changed session or work id shows as
  // a difference too.
  const answers: Record<string, unknown> = {}
  const read = async (path: string) => {
    const answer = await house.server.json('GET', `/api/${path}`)
    answers[path] = answer
    return answer
  }
  const ofHouse = [
    'projects',
    'mivo/employees',
    'mivo/skills',
    'skills/installed',
    'connectors',
    'mcp/cli/list',
    'onboarding/status',
    'academy/lessons',
  ]
  for (const path of ofHouse) await read(path)
  for (const name of [...names, 'mivo']) {
    const key = encodeURIComponent(keyOf(join(root, name)))
    const project = `projects/${key}`
    await read(`files/resolve?project=${key}&paths=${encodeURIComponent('周汇总.md,out/周报/a.html')}`)
    const { sessions } = await read(`${project}/sessions`)
    for (const { id } of sessions) {
      for (const what of ['messages', 'artifacts']) await read(`${project}/sessions/${id}/${what}`)
      const { works } = await read(`mivo/works?originSessionId=${id}`)
      for (const { workId } of works) await read(`touchpoints/items/work:${workId}/locate`)
    }
    for (const what of ['deliveries', 'snapshots', 'config']) await read(`${project}/${what}`)
    for (const what of ['tasks', 'runs']) await read(`workspace-tasks/${encodeURIComponent(name)}/${what}`)
    await read(`workspace-skills/effective?workspace=${encodeURIComponent(join(root, name))}`)
  }
  // The folder can appear raw, encoded, as a key, as an encoded key and shortened to its last
  // part. When the copy is read, text that still names the original's path isn't replaced, and the
  // comparison fails.
  const places = [
    root,
    encodeURIComponent(root),
    keyOf(root),
    encodeURIComponent(keyOf(root)),
    `.../${basename(root)}`,
  ]
  // A tool has told its variables, among them where the agent program keeps notes for a while.
  const told = JSON.stringify(answers).replace(/CHILD_NOTES_DIR[\\"]+:[^,]+/g, '')
  return JSON.parse(places.reduce((text, place) => text.replaceAll(place, 'HERE'), told))
}

function contentsOf(folder: string): Map<string, string> {
  const files = readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name))
  // `latin1` maps each byte to one character, so different binary contents never read alike, as
  // they could in UTF-8, where invalid bytes are replaced.
  return new Map(files.map((file) => [file, readFileSync(file, 'latin1')]))
}
