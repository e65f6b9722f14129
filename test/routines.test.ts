/*
 * Creates routines over HTTP, starts them, and checks their outcome in run records, workspace
 * folders, sessions and SQLite databases. A routine's prompt steers the scripted model: it may
 * write a file, run a command, call a tool or get no answer at all. Runs go on in the background,
 * so the tests poll until a status or a file appears. Model and server are shared, and tests that
 * end the server must store the restarted one in the shared variable. Workspaces keep the tests
 * apart, so their names must not clash.
 */
import { execFileSync } from 'node:child_process'
import {
  cpSync,
  existsSync,
  globSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import Sqlite from 'better-sqlite3'
import { zipSync } from 'fflate'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { agentProcesses } from './kit/agentProcesses.ts'
import { openConversation } from './kit/conversation.ts'
import { obedientModel } from './kit/obedientModel.ts'
import { PATIENCE_MS } from './kit/patience.ts'
import { type ScriptedModel, startScriptedModel } from './kit/scriptedModel.ts'
import { type RunningServer, startServer } from './kit/startServer.ts'
import { toolCaller } from './kit/toolCaller.ts'

let model: ScriptedModel
let server: RunningServer
/** Ends with the test: the model says nothing as long as it waits. */
let silence: PromiseWithResolvers<string>

beforeAll(async () => {
  model = await startScriptedModel((request) => {
    // The request hangs on the promise of the current test, which gives a run that stays at work
    // until it is stopped, times out or the promise is resolved.
    if (request.said.includes('say nothing')) return silence.promise
    // Without a tool result the whole chain yields undefined, which counts as not gated. A result
    // that mentions confirmationPlanId goes to toolCaller whatever was said last.
    const isGated = request.toolResults[0]?.text.includes('confirmationPlanId')
    return isGated || request.said.startsWith('mcp__') ? toolCaller(request) : obedientModel(request)
  })
  server = await startServer({
    ANTHROPIC_BASE_URL: model.url,
    ANTHROPIC_API_KEY: 'any key',
    KAVRO_LOCAL_ROUTINES: '1',
  })
  await server.signIn()
})
beforeEach(() => {
  silence = Promise.withResolvers()
  // Vitest runs a function returned from beforeEach after the test. It reads the variable only
  // then, so it releases the latest promise even if the test has replaced the first one.
  return () => silence.resolve('At last')
})
afterAll(async () => {
  await server.stop()
  await model.close()
})

const PATH = '/api/workspace-tasks'
const DAILY = { type: 'daily', time: '09:00' }
/**
 * The statuses at which ended stops waiting. A run in awaiting_approval isn't among them, so ended
 * would poll in vain for one that nobody starts.
 */
const OVER = ['success', 'failed', 'timeout', 'canceled', 'skipped', 'missed']

/** The routines of one workspace, as the page asks for them. */
function routinesOf(workspace: string) {
  // Encoding keeps a slash in a workspace name from splitting the path.
  const path = `${PATH}/${encodeURIComponent(workspace)}`
  // The server is looked up at each call, so an object made before a restart goes on working with
  // the new server.
  const json = (method: string, rest: string, body?: unknown) => server.json(method, path + rest, body)
  const statusOf = async (runId: string) => (await json('GET', `/runs/${runId}`)).status
  return {
    json,
    statusOf,
    // Gives the bare response, for tests that look at a status such as 409 or at headers.
    request: (method: string, rest: string, body?: unknown) => server.request(method, path + rest, body),
    // The id doubles as the name. What is passed in more is spread last, so it can replace the
    // daily schedule as well as add an output or a time limit.
    create: (id: string, prompt: string, more = {}) =>
      json('POST', '/tasks', { id, name: id, schedule: DAILY, action: { prompt }, ...more }),
    // Returns as soon as the run has been accepted. Its work still goes on, so callers wait with
    // until or ended.
    run: async (id: string) => (await json('POST', `/tasks/${id}/run`)).id as string,
    runs: async (filter = '') => (await json('GET', `/runs${filter}`)).items,
    until: (runId: string, status: string) => expect.poll(() => statusOf(runId)).toBe(status),
    // Accepts any final status, so a run that fails shows up in the caller's own check at once and
    // not as a poll that times out. The record is then fetched anew.
    async ended(runId: string) {
      await expect.poll(async () => OVER.includes(await statusOf(runId))).toBe(true)
      return json('GET', `/runs/${runId}`)
    },
  }
}

test('a routine writes its result and its session, in which the user goes on', async () => {
  const { key, folder } = await server.addWorkspace('周报')
  const routines = routinesOf('周报')
  // The placeholder is filled with the routine's id, so the result of report lands in
  // out/report.md.
  const output = { type: 'file', path: 'out/{{taskId}}.md' }
  await routines.create('report', 'please write report.txt "42 orders"', { output })
  const run = await routines.ended(await routines.run('report'))
  expect(run).toMatchObject({ status: 'success', executor: 'session', routine_version: 1, attempts: 1 })
  expect(run.outcome).toMatchObject({ execution: 'success', delivery: 'delivered' })
  expect(readFileSync(join(folder, 'report.txt'), 'utf8')).toBe('42 orders')
  expect(readFileSync(join(folder, 'out/report.md'), 'utf8')).toContain('Done')
  // One each minute would fill the memory with agents, and the disk with copies of their requests.
  await expect.poll(() => agentProcesses(server.workspaceRoot)).toEqual([])
  const transcripts = join(server.workspaceRoot, '.system/users/default/claude-home/.claude/projects')
  // The name of the project directory is left to the glob, as the session id is enough to find the
  // transcript.
  const [transcript] = globSync(`${transcripts}/*/${run.conversation_id}.jsonl`)
  expect(readFileSync(transcript!, 'utf8')).not.toContain('"type":"api-request"')
  const points = `/api/projects/${encodeURIComponent(key)}/snapshots`
  await expect
    .poll(async () => (await server.json('GET', points)).snapshots[0])
    .toMatchObject({ origin: 'run-post', reason: '例行 · report' })

  const table = await routines.request('GET', '/runs/export?status=success')
  expect(table.headers.get('content-disposition')).toContain(encodeURIComponent('task-runs-周报-'))
  // Decoded by way of a buffer because text() on a response drops a leading byte order mark, and
  // the next check expects one.
  const text = Buffer.from(await table.arrayBuffer()).toString()
  expect(text).toMatch(/^\uFEFFid,.*\r\nrun_.*,report,success,manual,0,1,1,/)

  const sessions = `/api/projects/${encodeURIComponent(key)}/sessions`
  const sessionId = run.conversation_id
  expect((await server.json('GET', sessions)).sessions).toMatchObject([
    { id: sessionId, displayName: '例行 · report' },
  ])
  // The session that the run left behind is opened by its id like any other, and isNewSession
  // false shows that the turn continued it.
  const tab = await server.openSocket()
  const turn = openConversation(tab, key, sessionId).say('and what else?')
  expect(await turn.ended).toMatchObject({ exitCode: 0, isNewSession: false })
  await tab.close()
  const { messages } = await server.json('GET', `${sessions}/${sessionId}/messages`)
  // User entries whose content isn't a string, such as tool results, are dropped, which leaves
  // what was really said.
  const said = messages.flatMap(({ type, message }: { type: string; message: { content: unknown } }) =>
    type === 'user' && typeof message.content === 'string' ? message.content : [],
  )
  expect(said).toEqual(['please write report.txt "42 orders"', 'and what else?'])

  await server.json('DELETE', `${sessions}/${sessionId}`)
  // SQLite may still hold recent changes in the write-ahead log, so looking at the main database
  // alone could miss words that were kept.
  const records = ['rundata.db', 'rundata.db-wal'].map((name) =>
    readFileSync(join(server.workspaceRoot, '.sorvane', name), 'utf8'),
  )
  // Comparing a boolean keeps the contents of both databases out of the failure message.
  expect(records.join('').includes('42 orders')).toBe(false)
})

test('a routine has the tools and skills that its person has added', async () => {
  const program = fileURLToPath(new URL('./kit/toolProgram.ts', import.meta.url))
  // The tool program is started with the same Node binary that runs the tests.
  await server.json('POST', '/api/mcp/cli/add', { name: 'notes', command: process.execPath, args: [program] })
  const form = new FormData()
  // The skill is zipped in memory. Its description is a phrase that the prompt doesn't contain, so
  // finding it in a request shows that the skill was offered to the model.
  const skill = '---\nname: night-owl\ndescription: Works at night\n---\n'
  form.append(
    'file',
    new Blob([Uint8Array.from(zipSync({ 'SKILL.md': Buffer.from(skill) }))]),
    'night-owl.zip',
  )
  await server.json('POST', '/api/skills/import', form)
  await server.addWorkspace('night')
  const routines = routinesOf('night')
  // A prompt that starts with mcp__ is sent to toolCaller, which makes the model call the added
  // tool.
  await routines.create('look', 'mcp__notes__look {}')
  const run = await routines.ended(await routines.run('look'))
  expect(run.result_summary).toContain('"called":"look"')
  expect(model.requests.some(({ body }) => JSON.stringify(body).includes('Works at night'))).toBe(true)
})

test('an employee sets a routine up in a conversation, once the user has agreed', async () => {
  const { key, folder } = await server.addWorkspace('office')
  const { data } = await server.json('POST', '/api/mivo/employees', { name: '小王', role: '助理' })
  await server.json('POST', `/api/mivo/employees/${data.employeeId}/assign`, { workspaceId: key })
  const routine = { routineId: 'letters', name: '信件', prompt: 'Sort the letters', schedule: DAILY }
  const tab = await server.openSocket()
  const talk = openConversation(tab, key)
  const turn = talk.say(`mcp__routine-admin__create_routine ${JSON.stringify(routine)}`)
  const card = await turn.card()
  // Must be checked while the card is still unanswered: nothing may be stored before the user
  // agrees.
  expect(existsSync(join(folder, '.task/tasks.json'))).toBe(false)
  await talk.answer(card, { decision: 'allow_once' })
  expect(await turn.ended).toMatchObject({ exitCode: 0 })
  await tab.close()
  // The agent program has a timetable of its own, which would end with its process.
  const offered = model.requests.flatMap(({ body }) => body.tools?.map(({ name }) => name) ?? [])
  expect(offered.filter((name) => name.startsWith('Cron'))).toEqual([])
  // The request named no owner, yet the routine belongs to the employee assigned to the workspace.
  // A set nextFireAt shows that it has also been planned.
  expect((await routinesOf('office').json('GET', '/tasks')).items).toMatchObject([
    { id: 'letters', owner: { type: 'employee', id: data.employeeId }, nextFireAt: expect.any(String) },
  ])
})

test('a workspace that is deleted while it works stays gone', async () => {
  const { key, folder } = await server.addWorkspace('gone')
  const routines = routinesOf('gone')
  // The command makes the folder again on each pass, so a loop that outlived the deletion would
  // bring the workspace back.
  const work = `mkdir -p ${folder}; date > ${folder}/date.txt; sleep 0.1`
  await routines.create('busy', `run \`while true; do ${work}; done\``)
  await routines.run('busy')
  // Deleting before the loop has written something would not test a workspace at work.
  await expect.poll(() => existsSync(join(folder, 'date.txt'))).toBe(true)
  const path = `/api/projects/${encodeURIComponent(key)}`
  await server.json('DELETE', path, { deleteWorkspace: true, force: true })
  // The ww option keeps ps from cutting long command lines, and command= drops the header. The
  // buffer of 64 MiB leaves room for a machine with many processes.
  const commands = () => execFileSync('ps', ['axww', '-o', 'command='], { maxBuffer: 2 ** 26 }).toString()
  await expect.poll(commands).not.toContain(work)
  // This proves something only after the poll above, since a command still alive could recreate
  // the folder a moment later.
  expect(existsSync(folder)).toBe(false)
  // A new workspace of the same name must not inherit the runs or routines of the deleted one.
  await server.addWorkspace('gone')
  expect([await routines.runs(), (await routines.json('GET', '/tasks')).items]).toEqual([[], []])
})

test('what nobody was there to allow isn’t done, and the result says so', async () => {
  await server.addWorkspace('alone')
  const routines = routinesOf('alone')
  await routines.create('push', 'run `git push origin main`', { execution: { approvalPreset: 'auto' } })
  const run = await routines.ended(await routines.run('push'))
  // The run still counts as a success. The mark at the end of its summary is what tells the user
  // that something was left undone.
  expect(run).toMatchObject({ status: 'success', result_summary: expect.stringMatching(/\[needs-review\]$/) })
})

test('a program that is left running costs a routine no result', async () => {
  const { folder } = await server.addWorkspace('leaves')
  const routines = routinesOf('leaves')
  const output = { type: 'file', path: 'result.md' }
  // The agent has begun and answered by then, on a slow machine, too.
  const timeoutSec = Math.ceil(PATIENCE_MS / 2000)
  // The limit is half the test's patience in seconds, so 30000 ms would give 15. The sleep lasts
  // far longer than a usual limit, so a run that waited for it would end as a timeout.
  await routines.create('serve', 'run `sleep 1000` in the background', { timeoutSec, output })
  expect(await routines.ended(await routines.run('serve'))).toMatchObject({ status: 'success' })
  expect(existsSync(join(folder, 'result.md'))).toBe(true)
})

test('a run that is stopped at once does nothing, and the next one begins', async () => {
  const { folder } = await server.addWorkspace('stops')
  const routines = routinesOf('stops')
  await routines.create('first', 'please write first.txt')
  await routines.create('second', 'please write second.txt')
  // Started one after the other, so that the first is the one at work when the cancel arrives.
  const [first, second] = [await routines.run('first'), await routines.run('second')]
  expect(await routines.statusOf(first)).toBe('running')
  // The answer confirms only the request. The status turns to canceled later, when the run has
  // really ended.
  expect(await routines.json('POST', `/runs/${first}/cancel`)).toEqual({ status: 'cancel-requested' })
  expect(await routines.ended(second)).toMatchObject({ status: 'success' })
  // No polling here: once the second run has ended, the first must already be settled.
  expect(await routines.statusOf(first)).toBe('canceled')
  expect(existsSync(join(folder, 'first.txt'))).toBe(false)
})

test('whoever opens the session of a running routine can stop it there, and delete it', async () => {
  const { key } = await server.addWorkspace('watched')
  const routines = routinesOf('watched')
  const sessions = `/api/projects/${encodeURIComponent(key)}/sessions`
  const tab = await server.openSocket()
  // The same silent routine is ended in two ways, by a stop in the conversation and by deleting
  // the session. Both must give the same failure.
  for (const id of ['stopped', 'deleted']) {
    await routines.create(id, 'say nothing')
    const run = await routines.run(id)
    const sessionOf = async () => (await routines.json('GET', `/runs/${run}`)).conversation_id
    // The session id is not there at once after the start, and the steps below need it to find the
    // session.
    await expect.poll(sessionOf).toBeTruthy()
    const { runs: atWork } = await server.json('GET', '/api/agent/active-runs')
    expect(atWork).toContainEqual(expect.objectContaining({ sessionId: await sessionOf() }))
    if (id === 'stopped') openConversation(tab, key, await sessionOf()).stop()
    else await server.json('DELETE', `${sessions}/${await sessionOf()}`)
    // Interrupting the session makes the run failed, unlike a cancel of the run itself, which
    // makes it canceled.
    expect(await routines.ended(run)).toMatchObject({
      status: 'failed',
      error_message: '本次履职的会话被中断，工作没有做完',
    })
  }
  await tab.close()
})

test('a routine never runs beside itself, unless it may queue, and is told to stop in time', async () => {
  await server.addWorkspace('overlap')
  const routines = routinesOf('overlap')
  // The model never answers this prompt, so the limit of five seconds is what ends the run.
  await routines.create('slow', 'say nothing', { timeoutSec: 5 })
  const running = await routines.run('slow')
  const refused = await routines.request('POST', '/tasks/slow/run')
  expect(refused.status).toBe(409)
  // The refusal names the run that is in the way, and the refused attempt is itself recorded as
  // skipped.
  expect(await refused.json()).toMatchObject({
    error: expect.stringContaining(running),
    run: { status: 'skipped', taskId: 'slow' },
  })
  // Changes the routine while its first run is still silent. From here on a second run may queue,
  // and its new prompt gets an answer.
  await routines.json('PUT', '/tasks/slow', {
    execution: { overlapPolicy: 'queue' },
    action: { prompt: 'hello' },
  })
  const waiting = await routines.run('slow')
  expect(await routines.ended(running)).toMatchObject({
    status: 'timeout',
    failure_phase: 'attempted',
    error_message: '超过设定的运行时长仍未完成，本次履职已停止。',
  })
  // The queued run uses the definition as changed, which is version 2, and begins after the first
  // has timed out.
  expect(await routines.ended(waiting)).toMatchObject({ routine_version: 2 })
})

test('definitions that nobody can read are refused, and their bytes stay', async () => {
  const { folder } = await server.addWorkspace('damaged')
  const routines = routinesOf('damaged')
  await routines.create('daily', 'hello')
  const nextOf = async () => (await routines.json('GET', '/tasks')).items[0].nextFireAt
  // The schedule names no time zone. Nine o'clock turns into 01:00 UTC, so it is read as a time
  // eight hours ahead of UTC.
  expect(await nextOf()).toMatch(/T01:00:00.000Z$/)
  const file = join(folder, '.task/tasks.json')
  const whole = readFileSync(file, 'utf8')
  // Cutting the last nine characters removes the closing bracket, so the text is no longer valid
  // JSON.
  writeFileSync(file, whole.slice(0, -9))
  const body = { id: 'other', name: 'other', schedule: DAILY, action: { prompt: 'hello' } }
  expect((await routines.request('POST', '/tasks', body)).status).toBe(409)
  // Saving the new routine over the damaged text would have lost what could still be repaired by
  // hand.
  expect(readFileSync(file, 'utf8')).toBe(whole.slice(0, -9))

  // Whoever repairs the file by hand needs no restart.
  writeFileSync(file, whole.replace('"09:00"', '"10:00"'))
  // The repaired file says ten o'clock, which is 02:00 UTC, so the change was picked up while the
  // server ran.
  await expect.poll(nextOf).toMatch(/T02:00:00.000Z$/)
})

test('a server that is killed, or stops, has its runs told as interrupted, and begins those that waited', async () => {
  const { folder } = await server.addWorkspace('interrupted')
  const routines = routinesOf('interrupted')
  await routines.create('hangs', 'say nothing')
  await routines.create('waits', 'please write waited.txt')
  for (const end of ['kill', 'stop'] as const) {
    // The first run hangs on the silent model while the second waits behind it, so the server ends
    // with one of each kind.
    const [running, waiting] = [await routines.run('hangs'), await routines.run('waits')]
    // A session id shows that the run has truly begun, so there is work to interrupt.
    await expect
      .poll(async () => (await routines.json('GET', `/runs/${running}`)).conversation_id)
      .toBeTruthy()
    await server[end]()
    // Released only after the server has ended, or the answer could still reach the run and
    // complete it. The new promise makes the next round hang again.
    silence.resolve('too late')
    silence = Promise.withResolvers()
    server = await server.restart()
    await server.signIn()
    expect(await routines.ended(running)).toMatchObject({
      status: 'failed',
      error_message: expect.stringContaining('本次履职被中断'),
    })
    // An interruption by the end of the server is told in the run's record, but raises no alert.
    const { items } = await routines.json('GET', `/runs/${running}/events`)
    expect(items.filter((event: { event_type: string }) => event.event_type === 'alert')).toEqual([])
    // The waiting run survives the restart under the same id and is carried out without being
    // asked for again.
    expect(await routines.ended(waiting)).toMatchObject({ status: 'success' })
  }
  expect(existsSync(join(folder, 'waited.txt'))).toBe(true)
})

test('a workspace that is copied or renamed by hand is planned, and each run goes on in one of them', async () => {
  const { folder } = await server.addWorkspace('letters')
  const routines = routinesOf('letters')
  await routines.create('daily', 'please write written.txt')
  const asked = await routines.run('daily')
  await routines.until(asked, 'success')
  const database = new Sqlite(join(folder, '.task/tasks.db'))
  // Puts the finished run back into a state in which it could be started, so that the copy and the
  // original both hold a run that is still open.
  database.exec(`UPDATE runs SET status = 'awaiting_approval'`)
  database.close()

  const placeOf = (name: string) => join(server.workspaceRoot, name)
  // The copy takes the .task folder along, so two workspaces now know the same run id. It must be
  // made before the rename, while the old folder is still there.
  cpSync(folder, placeOf('copies'), { recursive: true })
  // Asking fails until the server has noticed the new folder. The catch turns that into null, so
  // the poll goes on.
  await expect
    .poll(() =>
      routinesOf('copies')
        .statusOf(asked)
        .catch(() => null),
    )
    .toBe('canceled')
  // A renamed folder keeps its open run, while the copy had its own canceled. Otherwise one
  // approval could lead to the same work in two places.
  renameSync(folder, placeOf('post'))
  await expect
    .poll(() =>
      routinesOf('post')
        .statusOf(asked)
        .catch(() => null),
    )
    .toBe('awaiting_approval')
  await routinesOf('post').json('POST', `/runs/${asked}/start`)
  await routinesOf('post').until(asked, 'success')

  // A changed time that shows up in nextFireAt proves that the server follows the definitions in
  // both folders.
  for (const name of ['copies', 'post']) {
    const nextOf = async () => (await routinesOf(name).json('GET', '/tasks')).items[0].nextFireAt
    const file = join(placeOf(name), '.task/tasks.json')
    writeFileSync(file, readFileSync(file, 'utf8').replace('"09:00"', '"10:00"'))
    await expect.poll(nextOf).toMatch(/T02:00:00.000Z$/)
  }
  // Nothing may have made the folder again under its old name.
  expect(existsSync(folder)).toBe(false)
})

test('what was missed while the server was off is made up for once, whatever lies in other workspaces', async () => {
  const hoursAgo = (hours: number) => new Date(Date.now() - hours * 3_600_000).toISOString()
  // Takes hours and minutes out of the ISO string, which is in UTC, hence the time zone. At 14:30
  // UTC, daily(1) gives 13:30, a time that passed an hour ago.
  const daily = (hours: number) => ({ type: 'daily', time: hoursAgo(hours).slice(11, 16), timezone: 'UTC' })
  const broken = await server.addWorkspace('broken')
  const { folder } = await server.addWorkspace('docs')
  // One workspace lies inside another here, and both have a routine with the same id, so their
  // runs must not be mixed up.
  mkdirSync(join(server.workspaceRoot, 'docs/docs'))
  const other = await server.addWorkspace('docs/docs')
  const routines = routinesOf('docs')
  await routines.create('recent', 'hello', { schedule: daily(1) })
  await routines.create('asks', 'hello', { schedule: daily(1), execution: { approvalPreset: 'ask' } })
  await routines.create('old', 'hello', { schedule: daily(10) })
  await routinesOf(other.key).create('recent', 'hello', { schedule: daily(1) })
  await routinesOf('broken').create('recent', 'hello')
  // The server must be down before its databases are edited, so that the time that was set back
  // looks like time spent switched off.
  await server.stop()
  for (const place of [folder, other.folder]) {
    const database = new Sqlite(join(place, '.task/tasks.db'))
    const setBack = database.prepare('UPDATE task_schedule_state SET last_fired_at = ? WHERE task_id = ?')
    // The routine was due 73, 49, 25 and 1 hours ago. With the first of these counted as fired,
    // three were missed, yet a single catch-up run is expected.
    setBack.run(hoursAgo(73), 'recent')
    setBack.run(hoursAgo(73), 'asks')
    // Due 82, 58, 34 and 10 hours ago, so three were missed here, too. The latest is too old to be
    // made up for, and the run is recorded as missed.
    setBack.run(hoursAgo(82), 'old')
    database.close()
  }
  writeFileSync(join(broken.folder, '.task/tasks.db'), 'no database at all, but long enough to look like one')
  // Nor does anybody wait until it can be noted where the workspaces lie.
  const places = join(server.workspaceRoot, '.sorvane/workspace-folders.json')
  rmSync(places)
  mkdirSync(places)

  // The second start must find everything settled and add no further runs, so the same lists are
  // expected both times.
  for (const _ of ['first', 'second']) {
    server = await server.restart()
    await server.signIn()
    const runsOf = (workspace: string) => async () =>
      (await routinesOf(workspace).runs()).map(
        (run: { task_id: string; trigger_type: string; status: string }) =>
          [run.task_id, run.trigger_type, run.status].join(' '),
      )
    await expect.poll(runsOf(other.key)).toEqual(['recent catchup success'])
    // A routine that asks for approval isn't run by the catch-up either, but waits for the user.
    const made = ['old cron missed', 'asks catchup awaiting_approval', 'recent catchup success']
    await expect.poll(runsOf('docs')).toEqual(made)
    await server.stop()
  }
  const database = new Sqlite(join(folder, '.task/tasks.db'), { readonly: true })
  const events = database.prepare('SELECT payload FROM routine_event_outbox').all() as { payload: string }[]
  database.close()
  // Matching an array also checks its length, so old alone has an event. One event covers its
  // three missed times.
  expect(events.map(({ payload }) => JSON.parse(payload))).toMatchObject([
    { routineId: 'old', coveredCount: 3, countAccuracy: 'exact' },
  ])

  server = await server.restart()
  await server.signIn()
  const [{ id }] = await routines.runs('?status=awaiting_approval')
  expect(await routines.json('POST', `/runs/${id}/start`)).toEqual({ status: 'queued' })
  expect(await routines.ended(id)).toMatchObject({ status: 'success' })
  // The approval is used up once the run has ended, so a second start is refused.
  expect((await routines.request('POST', `/runs/${id}/start`)).status).toBe(409)
})
