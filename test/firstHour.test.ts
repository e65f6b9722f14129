/*
 * Plays a user's first hour against a real server: choosing a data folder, onboarding, the
 * lessons, a team built from a playbook, a first task, and finally a change of user. A scripted
 * model carries out tool calls that are spelled out in the messages, and `givenFor` looks up what
 * the agent was really sent. The tests share `server`, `model`, `mivo` and the state on disk and
 * must run in order: the name saved early is expected in later conversations, and the funnel
 * counts attempts across tests. Restarts reassign `server`, so the helpers read it when called.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openBrowser } from './kit/browser.ts'
import { openConversation } from './kit/conversation.ts'
import { callsAsTold } from './kit/delegatingHouse.ts'
import { startScriptedCloud } from './kit/scriptedCloud.ts'
import { type ScriptedModel, startScriptedModel } from './kit/scriptedModel.ts'
import { type RunningServer, startServer } from './kit/startServer.ts'
import { toolCaller } from './kit/toolCaller.ts'

/** Somebody opens the program for the first time. */

let model: ScriptedModel
/**
 * Reassigned after each restart, so nothing should keep an older reference across one.
 */
let server: RunningServer
/** The key of the assistant's workspace. */
let mivo: string
/** What the organisation provides. */
let cloudPlaybooks: string

beforeAll(async () => {
  // A tool result with a `confirmationPlanId` is a preview that still needs its confirming call,
  // so it goes to `toolCaller`; other requests follow the calls written in the message.
  model = await startScriptedModel((request) => {
    const isPreview = request.toolResults[0]?.text.includes('confirmationPlanId')
    return isPreview ? toolCaller(request) : callsAsTold(request)
  })
  cloudPlaybooks = mkdtempSync(join(tmpdir(), 'cloud-playbooks-'))
  server = await startServer({
    MIVO_CLOUD_PLAYBOOKS_DIR: cloudPlaybooks,
    ANTHROPIC_BASE_URL: model.url,
    ANTHROPIC_API_KEY: 'any key',
    KAVRO_LOCAL_ROUTINES: '1',
  })
  await server.signIn()
})
// Stops whichever server is current by then, and the model after it.
afterAll(async () => {
  await server.stop()
  await model.close()
})

/**
 * Puts the HTTP status beside the fields of the body, so refusals can be matched in one object.
 * The body is spread last, so a top-level `status` in it would win over the HTTP one.
 */
const ask = async (method: string, path: string, body?: object) => {
  const answer = await server.request(method, path, body)
  // biome-ignore lint/suspicious/noExplicitAny: answers have every shape
  return { status: answer.status, ...((await answer.json()) as any) }
}
/**
 * A function, because there is no server yet when the module loads.
 */
const stateFile = () => join(server.workspaceRoot, 'mivo/academy/state.json')
const readState = () => JSON.parse(readFileSync(stateFile(), 'utf8'))
/** All that the agent was given for these words. */
const givenFor = (words: string) =>
  JSON.stringify(
    model.requests.findLast(({ said, body }) => body.tools?.length && said.endsWith(words))!.body,
  )

test('under the desktop shell a new data folder is chosen, and the welcome waits there', async () => {
  const elsewhere = dirname(server.workspaceRoot)
  const [data, userData] = [join(elsewhere, 'My data'), join(elsewhere, 'shell')]
  const path = '/api/onboarding/workspace'
  // This server runs without the desktop variable, so even a usable folder is refused.
  expect(await ask('POST', path, { path: data })).toMatchObject({
    status: 400,
    error: { code: 'WORKSPACE_INVALID', retryable: true },
  })

  let shell = await startServer({ KAVRO_DESKTOP_USER_DATA_DIR: userData })
  await shell.signIn()
  const home = shell.variables.HOME!
  // The home folder, its parent, a folder inside the current root, a relative path and the shell's
  // own data folder are all unfit. The second argument of `expect` below names the path that
  // failed.
  for (const refused of [home, dirname(home), join(shell.workspaceRoot, 'inside'), 'relative', userData]) {
    expect((await shell.request('POST', path, { path: refused })).status, refused).toBe(400)
  }
  // A refusal must leave no trace: none of the folders may have been created while checking.
  expect([data, userData, join(shell.workspaceRoot, 'inside')].filter(existsSync)).toEqual([])
  expect(readdirSync(home)).not.toContain('.system')
  expect((await shell.json('GET', '/api/onboarding/status')).data.currentStep).toBe('workspace')
  expect((await shell.json('POST', path, { path: data })).data.workspace.name).toBe('My data')
  await shell.stop()

  // Choosing the folder doesn't move the running server; the test restarts it with the chosen
  // path, as `WORKSPACE_PATH`.
  shell = await shell.restart({ WORKSPACE_PATH: data })
  await shell.signIn()
  const status = async () => (await shell.json('GET', '/api/onboarding/status')).data
  // The workspace step is done in the new folder, but the welcome is still open there until it is
  // posted once.
  expect(await status()).toMatchObject({ currentStep: 'done', ceremonyPending: true, nameSuggestion: null })
  await shell.json('POST', '/api/onboarding/ceremony', {})
  expect(await status()).toMatchObject({ currentStep: 'done', ceremonyPending: false })
  await shell.stop()
})

test('a workspace keeps what it has when it gets something to begin with', async () => {
  const { folder: workspacePath } = await server.addWorkspace('sales')
  mkdirSync(join(workspacePath, '.task'))
  // The task file is deliberately cut off. It can't be parsed, and must still be left as it is
  // without failing the request.
  const own = { 'START_HERE.md': '我的', '.task/tasks.json': '{ "tasks": [' }
  for (const [name, text] of Object.entries(own)) writeFileSync(join(workspacePath, name), text)
  const complete = (body: object) => ask('POST', '/api/onboarding/complete', body)
  expect(await complete({ workspacePath })).toMatchObject({ status: 200, data: { completed: true } })
  for (const [name, text] of Object.entries(own)) {
    expect(readFileSync(join(workspacePath, name), 'utf8')).toBe(text)
  }
  // What was missing is added beside the user's own files.
  expect(existsSync(join(workspacePath, 'WORKSPACE_GUIDE.md'))).toBe(true)

  const other = await server.addWorkspace('research')
  const { createdTaskIds } = (await complete({ workspacePath: other.folder })).data.starterKit
  const tasks = '/api/workspace-tasks/research/tasks'
  // Runs one of the starter tasks, so that the second completion below meets a task with a
  // history.
  const { id } = await server.json('POST', `${tasks}/${createdTaskIds[0]}/run`, {})
  const run = () => server.json('GET', `/api/workspace-tasks/research/runs/${id}`)
  await expect.poll(async () => (await run()).status).toBe('success')
  // What is there stays as it is, and isn't given again.
  const again = (await complete({ workspacePath: other.folder })).data.starterKit
  // Completing again gives back the same ids, so a repeated request makes no second set of tasks.
  expect(again.createdTaskIds).toEqual(createdTaskIds)

  expect(await complete({ workspacePath: '/etc' })).toMatchObject({
    status: 400,
    error: { code: 'WORKSPACE_INVALID' },
  })
})

test('whatever was answered survives a kill, and a damaged file stays as it is', async () => {
  // Four answers at once go into one state file, so each write has to keep what the others have
  // written.
  await Promise.all([
    ask('POST', '/api/academy/profile', { preferredName: ' 小\u0007明 ' }),
    ask('POST', '/api/academy/triage', { choice: 'direct' }),
    ask('POST', '/api/academy/lessons/onboarding-tour/skip'),
    ask('POST', '/api/academy/lessons/seen'),
  ])
  // A kill gives no chance to save on the way out, so whatever was answered must already be on
  // disk.
  await server.kill()
  expect(readState()).toMatchObject({
    profile: { preferredName: '小 明' },
    triage: { status: 'done', choice: 'direct' },
    lessons: { 'onboarding-tour': { status: 'skipped' } },
    lastSeenLessonsAt: expect.any(String),
  })
  server = await server.restart()
  await server.signIn()

  const good = readFileSync(stateFile())
  // An unreadable file must neither be taken for an empty one nor be replaced. Changes are refused
  // with the reason, while the status page still answers and calls the academy `unknown`.
  writeFileSync(stateFile(), '{')
  expect(await ask('POST', '/api/academy/triage', { choice: 'fresh' })).toMatchObject({
    status: 400,
    error: { code: 'TRIAGE_CHOICE_INVALID', message: expect.stringContaining('课程进度读取失败') },
  })
  expect(await ask('GET', '/api/voyage/status')).toMatchObject({
    status: 200,
    data: { acts: { academy: { status: 'unknown' } }, overall: 'in_progress' },
  })
  expect(readFileSync(stateFile(), 'utf8')).toBe('{')
  // Puts the real state back, which the following tests need.
  writeFileSync(stateFile(), good)
})

test('a name and a lesson have to be given', async () => {
  const answers = [
    await ask('POST', '/api/academy/profile', { preferredName: ' ' }),
    await ask('POST', '/api/academy/lessons/%20/skip'),
  ]
  const codes = ['PREFERRED_NAME_REQUIRED', 'ACADEMY_LESSON_INVALID']
  expect(answers).toMatchObject(codes.map((code) => ({ status: 400, error: { code } })))
})

test('a page says a few short things about an event, and never when it was', async () => {
  // Twelve fields of 200 characters, against the eight of 80 that are kept below.
  const much = Object.fromEntries(Array.from({ length: 12 }, (_, at) => [`field${at}`, 'x'.repeat(200)]))
  // The number and the object come before the long fields, yet eight long ones are still recorded,
  // so dropped values take up no place.
  const event = { name: 'meet_ready', timestamp: '1999', userId: 9, nested: {}, ...much }
  expect((await ask('POST', '/api/academy/events', event)).data).toEqual({ recorded: true })
  // An unknown name is answered without an error but not recorded. The last line of the log is
  // therefore still the `meet_ready` event.
  expect((await ask('POST', '/api/academy/events', { name: 'anything' })).data).toEqual({ recorded: false })
  const lines = readFileSync(join(dirname(stateFile()), 'events.jsonl'), 'utf8')
    .trim()
    .split('\n')
  const { name, timestamp, ...fields } = JSON.parse(lines.at(-1)!)
  expect(name).toBe('meet_ready')
  // The time is the server's own, not the `1999` that the page sent.
  expect(Date.now() - Date.parse(timestamp)).toBeLessThan(60_000)
  expect(Object.values(fields)).toEqual(Array(8).fill('x'.repeat(80)))

  // Agents work in that folder, too.
  const log = join(dirname(stateFile()), 'events.jsonl')
  const elsewhere = join(dirname(server.workspaceRoot), 'elsewhere')
  renameSync(log, `${log}.kept`)
  // The link points to a file that doesn't exist. Appending through it would create that file,
  // which the check below rules out.
  symlinkSync(elsewhere, log)
  expect((await ask('POST', '/api/academy/events', event)).data).toEqual({ recorded: false })
  expect(existsSync(elsewhere)).toBe(false)
  // Renaming replaces the link itself and brings the real log back.
  renameSync(`${log}.kept`, log)
})

test('the assistant opens one conversation as the user has chosen, and knows their name in each', async () => {
  // Kept for the later tests, which talk to the assistant in this workspace again.
  mivo = (await server.addWorkspace('mivo')).key
  const socket = await server.openSocket()
  const { data } = await ask('POST', '/api/academy/triage', { choice: 'fresh' })
  expect(data.landing).toEqual({ kind: 'mivo', branch: 'fresh-augment' })
  // Opened again with its session id after the restart, hence not a constant.
  let first = openConversation(socket, mivo)
  await first.say('你好').ended
  await first.say('然后呢').ended
  await openConversation(socket, mivo).say('另外').ended
  // Searches the whole request body, so earlier messages of the conversation count as well as the
  // system prompt.
  const hasScript = (words: string, script = '带我从零开始') => givenFor(words).includes(`【首航·${script}】`)
  // The script stays with the first conversation through its later turns, and a second
  // conversation doesn't get it.
  expect(['你好', '然后呢', '另外'].map((words) => hasScript(words))).toEqual([true, true, false])
  expect(givenFor('另外').includes('用户希望被称为「小 明」')).toBe(true)

  await server.kill()
  server = await server.restart()
  await server.signIn()
  first = openConversation(await server.openSocket(), mivo, first.sessionId)
  await first.say('接着说').ended
  // The link between the conversation and its script survives the kill, so it can't live in memory
  // alone.
  expect(hasScript('接着说')).toBe(true)

  // The message spells out the call for the scripted model, and the `auto` preset lets it run
  // without a confirmation card.
  const record = (input: object) =>
    first.say(`mcp__academy__record_triage_choice ${JSON.stringify(input)}`, { approvalPreset: 'auto' }).ended
  const before = readState().triage
  // An empty or absent choice must leave the triage untouched. Role and goal are still saved, and
  // the second call keeps the role given by the first.
  await record({ choice: '', role: '店长' })
  await record({ primaryGoal: '把账理清' })
  expect(readState().triage).toEqual(before)
  const { completed, personalization } = (await ask('GET', '/api/onboarding/status')).data
  expect([completed, personalization]).toMatchObject([
    true,
    { configured: true, role: '店长', primaryGoal: '把账理清', startMode: 'chat' },
  ])
  await record({ choice: 'direct' })
  expect(readState().triage).toMatchObject({ choice: 'direct', scriptPlayed: false })
  // In a conversation that goes on, too, nothing is left of what was chosen before.
  await first.say('先看看').ended
  // After the change to `direct`, the next turn carries the new script, and the old one is nowhere
  // in the request.
  expect([hasScript('先看看'), hasScript('先看看', '自己逛逛')]).toEqual([false, true])
})

// Follows a lesson from finding its teacher to losing them. A step counts only when the user has
// taken a turn for it.
test('a colleague gives the lesson, and each step is the user’s own', async () => {
  const { key: workspaceId, folder } = await server.addWorkspace('classroom')
  const staff = '/api/mivo/employees'
  const { employeeId } = (
    await server.json('POST', staff, { name: '林老师', skills: [{ name: 'onboarding-tour' }] })
  ).data
  const lesson = async () => (await server.json('GET', '/api/academy/lessons')).data.lessons[0]
  // Having the skill isn't enough: the colleague gives the lesson only once assigned to a
  // workspace.
  expect((await lesson()).binding).toBeNull()
  await server.json('POST', `${staff}/${employeeId}/assign`, { workspaceId })
  expect((await lesson()).binding).toEqual({
    workspaceId,
    teacherEmployeeId: employeeId,
    teacherName: '林老师',
    courseReady: true,
  })
  // Begins a second attempt, which the funnel at the end of this test counts as a re-entry.
  await server.json('POST', '/api/academy/triage/reset')
  const { landing } = (await ask('POST', '/api/academy/triage', { choice: 'fresh' })).data
  expect(landing).toMatchObject({ kind: 'teacher', binding: { teacherEmployeeId: employeeId } })

  const talk = openConversation(await server.openSocket(), workspaceId)
  const lessonId = 'onboarding-tour'
  const call = (tool: string, input: object) => `mcp__academy__${tool} ${JSON.stringify(input)}`
  const report = (act: string) => call('report_lesson_progress', { lessonId, act, evidence: '做到了' })
  // Joins several calls into one user turn, which is how the test tries to read the state and
  // report a step in one go.
  const say = async (...calls: string[]) => {
    const turn = talk.say(calls.join('\n'), { approvalPreset: 'auto' })
    await turn.ended
    return turn.reply()
  }
  // Reading and reporting within the same turn is refused, and `nextAct` stays at `meet`. The same
  // report alone in the next turn is accepted and moves it on to `assign`.
  expect(await say(call('get_lesson_state', { lessonId }), report('meet'))).toContain('STEP_NEEDS_USER_TURN')
  expect(givenFor(report('meet')).includes('## 当前课堂约定')).toBe(true)
  expect((await lesson()).progress.nextAct).toBe('meet')
  await say(report('meet'))
  expect((await lesson()).progress).toMatchObject({ status: 'in_progress', nextAct: 'assign' })
  const tasks = '/api/workspace-tasks/classroom'
  // A routine that reports a step by itself. Its run succeeds, but no user took part, so the
  // lesson must not advance.
  const action = { type: 'claude-prompt', prompt: report('assign') }
  const schedule = { type: 'daily', time: '09:00' }
  await server.json('POST', `${tasks}/tasks`, { id: 'eager', name: 'Eager', schedule, action })
  const { id } = await server.json('POST', `${tasks}/tasks/eager/run`, {})
  const run = () => server.json('GET', `${tasks}/runs/${id}`)
  await expect.poll(async () => (await run()).status).toBe('success')
  expect((await lesson()).progress.nextAct).toBe('assign')

  expect(readState().lessons[lessonId].binding).toMatchObject({ workspaceId })
  // Nobody is led to a place that is no longer there.
  const away = `${server.workspaceRoot} away`
  renameSync(folder, away)
  // A missing folder only hides the binding: it returns with the folder. Deleting the workspace,
  // further down, clears the stored one too.
  expect((await lesson()).binding).toBeNull()
  renameSync(away, folder)
  expect((await lesson()).binding).toMatchObject({ workspaceId })
  const path = `/api/projects/${encodeURIComponent(workspaceId)}`
  await server.json('DELETE', path, { force: true, deleteWorkspace: true })
  expect((await lesson()).binding).toBeNull()
  expect(readState().lessons[lessonId].binding).toBeNull()
  // The newest attempt comes first, so the re-entry stands before the original one.
  expect((await server.json('GET', '/api/voyage/funnel')).data).toMatchObject({
    attemptCount: 2,
    attempts: [{ reentry: true, choice: 'fresh', reachedAfterMs: { learnt: null } }, { reentry: false }],
  })
})

test('the assistant builds a team after one yes, and one of them gives the lesson', async () => {
  // A fresh start. The teacher's workspace was deleted in the test before, so the landing is the
  // assistant again.
  await server.json('POST', '/api/academy/triage/reset')
  const { landing } = (await ask('POST', '/api/academy/triage', { choice: 'fresh' })).data
  expect(landing.kind).toBe('mivo')
  const socket = await server.openSocket()
  const talk = openConversation(socket, mivo)
  await talk.say('开始吧').ended
  expect(givenFor('开始吧')).toContain('【首航·带我从零开始】')
  const playbook = JSON.stringify({ playbookId: 'starter-daily-assistant' })
  // Sent without an approval preset, so a card appears, and a single `allow_once` has to carry the
  // whole build.
  const turn = talk.say(`mcp__workspace-admin__apply_org_playbook ${playbook}`)
  await talk.answer(await turn.card(), { decision: 'allow_once' })
  await turn.ended
  const { handoff } = JSON.parse(turn.reply()).data
  expect(handoff).toMatchObject({ teacherName: '许文', workspaceDisplayName: '日常事务' })
  const [attempt] = (await server.json('GET', '/api/voyage/funnel')).data.attempts
  // Building the team is reached in this attempt, while `learnt` stays null until a lesson is
  // finished.
  expect(attempt.reachedAfterMs).toMatchObject({ build: expect.any(Number), learnt: null })

  const { workspaceId, teacherEmployeeId: employeeId } = handoff
  const teacher = async () => (await server.json('GET', '/api/academy/lessons')).data.lessons[0].binding
  expect(await teacher()).toMatchObject({ workspaceId, teacherEmployeeId: employeeId, courseReady: true })
  await openConversation(socket, workspaceId).say('开始上课', { employeeId }).ended
  // The new teacher's conversation gets the classroom rules and the lesson without the test
  // mentioning either.
  expect(givenFor('开始上课')).toContain('## 当前课堂约定')
  expect(givenFor('开始上课')).toContain('onboarding-tour')
})

/**
 * Shared by the playbook and the checks, so the directive taught is the one later looked for in
 * the request.
 */
const improvement = { label: '按日期排', directive: '待办按日期排列。' }

/** A playbook of the organisation with a person in each room, and something small to begin with. */
function provideFirstTask(id: string, version: string, rooms: string[]): void {
  const task = {
    id: 'todo',
    label: '整理待办',
    instruction: '把材料整理成待办，存为「待办.md」。',
    improvements: [improvement],
  }
  // Person `e-n` works in room `r-n`, and `e-0` is in the spotlight. With `前台` as the first room,
  // the task belongs to `前台的人`.
  const manifest = {
    meta: { id, name: '前台小组', version, tagline: '有人接待' },
    workspaces: rooms.map((displayName, at) => ({ id: `r-${at}`, name: `front-${at}`, displayName })),
    employees: rooms.map((room, at) => ({ id: `e-${at}`, name: `${room}的人` })),
    assignments: rooms.map((_, at) => ({ employee: `e-${at}`, workspace: `r-${at}` })),
    teaching: { spotlight: 'e-0', firstTasks: [task] },
  }
  const folder = join(cloudPlaybooks, id)
  mkdirSync(folder, { recursive: true })
  // Writing the same id again replaces the manifest, which is how the tests publish a newer
  // version.
  writeFileSync(join(folder, 'playbook.json'), JSON.stringify(manifest))
}
const offer = async () => (await ask('GET', '/api/voyage/first-tasks')).data
/**
 * Takes the plan and hash from an offer made earlier, so a test can confirm one that is out of
 * date. The material becomes the end of the opener, by which `givenFor` finds the request.
 */
const pick = ({ confirmation: { planId, manifestHash } }: Awaited<ReturnType<typeof offer>>) =>
  ask('POST', '/api/voyage/first-task', { taskId: 'todo', planId, manifestHash, ownMaterial: '周一开会' })
/** How much of it is done. */
function countSteps(id: string): number {
  // No state file means that nothing has been built yet, hence zero.
  const state = join(server.workspaceRoot, `mivo/playbooks/state/${id}.json`)
  return existsSync(state) ? Object.keys(JSON.parse(readFileSync(state, 'utf8')).steps).length : 0
}

test('a first task is done by a colleague who is made for it once, and who learns', async () => {
  const rooms = ['前台', '后院', '仓库']
  const listRooms = async () => {
    const workspaces: { displayName: string; fullPath: string }[] = await server.json('GET', '/api/projects')
    return workspaces.filter(({ displayName }) => rooms.includes(displayName))
  }

  provideFirstTask('front-office', '1.0.0', rooms)
  const old = await offer()
  expect(old).toMatchObject({ playbookName: '前台小组', confirmation: { mode: 'build', needsBuild: true } })
  // A new version between the offer and the yes makes the old plan stale: it is refused with 409,
  // and no room is built from it.
  provideFirstTask('front-office', '1.0.1', rooms)
  expect(await pick(old)).toMatchObject({ status: 409, error: { code: 'FIRST_TASK_PLAN_STALE' } })
  expect(await listRooms()).toEqual([])

  // The kill breaks the connection, and the catch turns that into null, which shows that the
  // request really was cut off.
  const cutOff = pick(await offer()).catch(() => null)
  // Polls every millisecond to catch the build after at least four steps, before it is through.
  await expect.poll(() => countSteps('front-office'), { interval: 1 }).toBeGreaterThanOrEqual(4)
  await server.kill()
  expect(await cutOff).toBeNull()
  server = await server.restart()
  await server.signIn()
  // Picking again takes up the interrupted build. The counts below prove that each room and each
  // person exists once.
  const { data: begun } = await pick(await offer())
  expect(begun.landing).toMatchObject({ kind: 'task', taskId: 'todo' })
  expect(begun.opener).toContain('【我的材料】\n周一开会')
  const built = await listRooms()
  expect(built.map(({ displayName }) => displayName).sort()).toEqual([...rooms].sort())
  const staff: { name: string }[] = (await server.json('GET', '/api/mivo/employees')).data
  expect(staff.filter(({ name }) => name.endsWith('的人'))).toHaveLength(3)

  const taught = { kind: 'option', index: 0, content: improvement.directive }
  const step = (name: string, body = {}) => ask('POST', `/api/voyage/first-task/${name}`, body)
  // A second try makes sense only after something was taught, so it is refused until then.
  expect(await step('retry')).toMatchObject({ status: 400, error: { code: 'FIRST_TASK_NOT_IMPROVED' } })
  // Two clicks at once must both succeed with the same lesson.
  for (const answer of await Promise.all([step('improve', taught), step('improve', taught)])) {
    expect(answer).toMatchObject({ status: 200, data: { label: '按日期排' } })
  }
  const { workspaceId, employeeId, opener, files } = (await step('retry')).data
  // The second result gets a name of its own, so both can be compared.
  expect(files).toEqual({ before: '待办.md', after: '待办-再试.md' })
  await openConversation(await server.openSocket(), workspaceId).say(opener, { employeeId }).ended
  expect(givenFor('周一开会')).toContain(improvement.directive)

  // A newer release waits for its update, and takes nobody from their work.
  provideFirstTask('front-office', '1.1.0', rooms)
  expect((await offer()).confirmation).toMatchObject({ mode: 'reuse', needsBuild: false })

  const voyage = async () => (await server.json('GET', '/api/voyage/status')).data
  expect(await voyage()).toMatchObject({ landing: { kind: 'task' }, coach: { employeeName: '前台的人' } })
  // Without `deleteWorkspace` the workspace is only archived, and its folder stays on disk to be
  // added again below.
  await server.json('DELETE', `/api/projects/${encodeURIComponent(workspaceId)}`, { force: true })
  // Nobody is led to an archived workspace, nor offered what nobody there could do.
  expect(await voyage()).toMatchObject({ landing: { kind: 'teacher' }, coach: null })
  expect((await voyage()).journey.scope.variant).toBeUndefined()
  expect(await offer()).toBeNull()
  expect(await step('retry')).toMatchObject({ status: 400, error: { code: 'FIRST_TASK_EMPLOYEE_GONE' } })
  await server.json('POST', '/api/projects/create-manual', {
    path: built.find(({ displayName }) => displayName === '前台')!.fullPath,
  })
  // Adding the folder again doesn't revive the offer.
  expect(await offer()).toBeNull()
  rmSync(join(cloudPlaybooks, 'front-office'), { recursive: true })
  // With the playbook gone, the answer names that cause instead of the missing colleague.
  expect(await step('retry')).toMatchObject({ status: 404, error: { code: 'PLAYBOOK_NOT_FOUND' } })
})

// Changes the owner of a running installation in the middle of a build, and checks that nothing of
// the first user reaches the second.
test('the next person is greeted anew, and by no other name', async () => {
  const cloud = await startScriptedCloud({ ai: { api_key: 'sk', base_url: model.url } })
  await server.stop()
  server = await server.restart(cloud.variables)
  await server.signIn()
  const provider = { providerType: 'deepseek', apiKey: 'hers' }
  // With the cloud's variables in place, the provider is no longer the user's to change.
  expect(await ask('POST', '/api/onboarding/provider/save', provider)).toMatchObject({
    status: 423,
    error: { code: 'CONFIG_LOCKED' },
  })

  // She begins with a task, and leaves while its team is being built.
  const rooms = Array.from({ length: 30 }, (_, at) => `${at + 1}号房`)
  provideFirstTask('hotel', '1.0.0', rooms)
  const begun = pick(await offer())
  await expect.poll(() => countSteps('hotel'), { interval: 1 }).toBeGreaterThan(0)

  // The cloud answers the next login as this member.
  cloud.member = { sub: 'm-2', org_id: 'org-2', email: 'ben@example.com', name: '王小本' }
  const browser = openBrowser()
  const { text } = await browser.open(`${server.url}/api/auth/kavro/login`)
  // The login page asks for confirmation before changing the owner, and the ticket in its form is
  // what the rebind needs. Without such a page the match is null and the test fails here.
  const ticket = /name="ticket" value="([^"]+)"/.exec(text)![1]!
  await browser.open(`${server.url}/api/auth/kavro/rebind`, { ticket })
  // The server is still running, so the open request gets a proper refusal and needs no catch,
  // unlike the one cut off by a kill.
  expect(await begun).toMatchObject({ status: 409, error: { code: 'PLAYBOOK_OWNER_LEFT' } })
  await server.signIn()
  // The first user's choice is gone, so the newcomer is asked again.
  expect(readState().triage).toMatchObject({ status: 'pending', choice: null })
  await server.json('POST', '/api/onboarding/complete', {})
  // The welcome is due once more. The suggestion comes from the new member's account, with `王小本`
  // giving `小本`.
  expect((await server.json('GET', '/api/onboarding/status')).data).toMatchObject({
    ceremonyPending: true,
    ceremonyPreferredName: '',
    nameSuggestion: { given: '小本' },
  })
  await openConversation(await server.openSocket(), mivo).say('我是新来的').ended
  // The assistant's workspace is the same as before, but the saved name must not appear anywhere
  // in the request.
  expect(givenFor('我是新来的').includes('小 明')).toBe(false)
  await cloud.close()
})
