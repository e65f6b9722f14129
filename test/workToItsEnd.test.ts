/*
 * Runs a real server against a scripted model and follows delegated works from the request to the
 * card in the conversation that asked for them. A test sets `house.employee` to decide what the
 * employee's model answers, delegates, then waits on the work's status, its cards, the socket
 * frames or the SQLite files. Several tests kill the server at a chosen moment and restart it on
 * the same folder. One house serves the whole file, so requests, works and workspaces pile up from
 * test to test. The first test expects exactly one run in the house and therefore has to stay
 * first.
 */
import {
  existsSync,
  globSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pass } from 'node:timers/promises'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { agentProcesses } from './kit/agentProcesses.ts'
import { openConversation } from './kit/conversation.ts'
import {
  CONTRACT,
  callsAsTold,
  type DelegatingHouse,
  isEmployee,
  reports,
  rows,
  SUBMIT,
  startDelegatingHouse,
  WORKS,
} from './kit/delegatingHouse.ts'
import { createHoldableGit } from './kit/holdableGit.ts'

let house: DelegatingHouse
const git = createHoldableGit()
beforeAll(async () => {
  // The server is started with the PATH of the holdable git, which lets a later test catch it in
  // the middle of a git call.
  house = await startDelegatingHouse({
    PATH: git.PATH,
    TASK_APPROVAL_PRESET: 'auto',
  })
})
// Tests leave silent or scripted employees behind, `beginBoth` among them. Without this reset the
// next delegation could hang on a promise that never settles.
afterEach(() => {
  house.employee = reports()
  house.others = callsAsTold
})
afterAll(() => house.end())

const poll = <T>(read: () => T) => expect.poll(read)
const phones = () => join(house.server.workspaceRoot, '.sorvane/touchpoints.db')
/**
 * A promise that never settles keeps the model request open, so the employee stays in the middle
 * of its turn until it is stopped or the server dies.
 */
const silence = () => new Promise<string>(() => {})
/**
 * Counts over the whole life of the house, so a test compares it with a number it took earlier and
 * never with a fixed one.
 */
const employeeRequests = () => house.model.requests.filter(isEmployee).length
const runsOf = async (workId: string) => {
  const { attempts } = await house.work(workId)
  return attempts.length as number
}

test('a work is done, and its result stands where it was asked for', async () => {
  const { talk, workId } = await house.delegate()
  await house.until(workId, 'succeeded')
  const told = await house.socket.next('work-result-published')
  expect(told).toMatchObject({ sessionId: talk.sessionId, message: { workResult: { workId } } })
  // `toMatchObject` also compares the length of arrays, so a second work or card for this
  // conversation would fail here.
  const { works } = await house.server.json('GET', `${WORKS}?originSessionId=${talk.sessionId}`)
  expect(works).toMatchObject([{ workId, displayLabel: '已完成' }])
  expect(await house.cards(talk)).toMatchObject([{ messageKind: 'work_result' }])
  expect(house.runs()).toMatchObject([{ trigger_type: 'delegated', status: 'success' }])
  expect(house.socket.frames.filter(({ type }) => type === 'work-result-published')).toHaveLength(1)

  // Whoever asks about it talks to somebody who has read the card, too.
  await talk.say('做得怎么样？').ended
  // `said` ends with the member's question, so the card's words found in it must stand before the
  // question in the same message.
  const { said } = house.model.requests.findLast(({ said }) => said.endsWith('做得怎么样？'))!
  expect(said).toContain('周汇总')

  // Undone like any other run, it is no longer called done.
  const { execution } = await house.work(workId)
  const session = `/api/projects/${encodeURIComponent(execution.projectName)}/sessions/${execution.sessionId}`
  // `card ?? []` makes `flatMap` drop messages that have no change card. One card among five
  // messages gives a list of one.
  const cardsOfRuns = async () =>
    (await house.server.json('GET', `${session}/messages`)).messages.flatMap(
      ({ runChangeSummary: card }: { runChangeSummary?: object }) => card ?? [],
    )
  // The change card may come later than the work's success, and the undo needs both its `runId`
  // and its `preRef`.
  await poll(cardsOfRuns).toHaveLength(1)
  const [{ runId, preRef }] = await cardsOfRuns()
  await house.server.json('POST', `${session}/runs/${runId}/undo`, { preRef })
  expect((await house.work(workId)).displayLabel).toBe('成果已撤销')
  const workResult = { phaseLabel: '成果已撤销', deliveries: [{ state: 'withdrawn' }] }
  expect(await house.cards(talk)).toMatchObject([{ workResult }])
  // `->>` returns the JSON value as text, which is why the empty list is expected as the string
  // '[]' and not as an array.
  const item = `SELECT outcome, files ->> '$.files' AS files FROM tp_items JOIN tp_attention USING (item_id)`
  await poll(() => rows(phones(), `${item} WHERE kind = 'work'`)).toEqual([
    { outcome: 'cancelled', files: '[]' },
  ])
})

test('what ends while its member is in another organisation is told once they are back', async () => {
  // One promise tells the test that the employee has been asked for its last word, the other holds
  // that word back. Between the two the test can change the organisation while the work is still
  // open.
  const [declared, lastWord] = [Promise.withResolvers<void>(), Promise.withResolvers<string>()]
  const sayLastWord = () => {
    declared.resolve()
    return lastWord.promise
  }
  house.employee = reports({}, { lastWord: sayLastWord })
  const { talk, workId } = await house.delegate()
  await declared.promise
  // Delegated while the first employee still holds its last word, so this work has not begun when
  // the member leaves. It ends as failed, and that outcome has to be held back as well.
  const unbegun = await house.delegate()
  const member = house.cloud.member!
  // A copy is changed, so `member` keeps the first organisation and can be put back below.
  house.cloud.member = { ...member, org_id: 'org-2' }
  await house.enter()
  lastWord.resolve('做完了')
  const works = join(house.server.workspaceRoot, '.sorvane/continuous-work.db')
  const held = `SELECT phase FROM cw_works WHERE report_state = 'held_origin_unavailable' ORDER BY rowid`
  // Rows come in the order in which the works were made: the first finished its run, the second
  // never started. Both reports must be held before the empty card lists below mean anything.
  await poll(() => rows(works, held)).toEqual([{ phase: 'succeeded' }, { phase: 'failed' }])
  expect((await house.server.request('GET', `${WORKS}/${workId}`)).status).toBe(404)
  expect([await house.cards(talk), await house.cards(unbegun.talk)]).toEqual([[], []])

  house.cloud.member = member
  await house.enter()
  await poll(() => house.cards(unbegun.talk)).toMatchObject([{ messageKind: 'work_result' }])
  await poll(() => house.cards(talk)).toMatchObject([{ messageKind: 'work_result' }])
  expect(await house.work(workId)).toMatchObject({ displayLabel: '已完成', reportStatus: 'published' })
  expect(await house.work(unbegun.workId)).toMatchObject({
    executionStatus: 'failed',
    reportStatus: 'published',
  })
})

test('a server that dies while the employee works asks before it goes on, and forgets no word', async () => {
  house.employee = silence
  const before = employeeRequests()
  const { talk, workId } = await house.delegate()
  // The steering text has to reach an employee that is already in a model call, so the test waits
  // for one request more than before.
  await poll(employeeRequests).toBeGreaterThan(before)
  const { sessionId } = (await house.work(workId)).execution
  house.socket.send({ type: 'steer-session', sessionId, text: '只要财务部', uuid: crypto.randomUUID() })
  expect(await house.socket.next('steer-session-result')).toMatchObject({ ok: true })
  await house.server.kill()
  // Taken after the kill, when the dead server can send nothing more. Any higher number later
  // comes from the restarted one.
  const asked = employeeRequests()
  await house.restart()
  await house.until(workId, 'waiting_input')
  await poll(() => house.cards(talk)).toMatchObject([{ messageKind: 'work_blocker' }])
  // Polling cannot prove that something does not happen, as it passes at the first look. Three
  // quiet seconds give an unasked continuation or a second card time to show up.
  await pass(3000)
  expect([employeeRequests(), (await house.cards(talk)).length]).toEqual([asked, 1])

  house.employee = reports()
  await house.press(workId, 'continue')
  await house.until(workId, 'succeeded')
  // The text was sent before the kill and appears in no other test, so a request that contains it
  // shows that the word outlived the server.
  expect(house.model.requests.some(({ body }) => JSON.stringify(body).includes('只要财务部'))).toBe(true)
})

test('a server that dies after the employee’s word takes the result in, without a second run', async () => {
  const isDeclared = Promise.withResolvers<void>()
  house.employee = reports(
    {},
    {
      // The last word is asked for once the result has been declared. Never answering it leaves
      // exactly the gap in which the server is killed.
      lastWord() {
        isDeclared.resolve()
        return silence()
      },
    },
  )
  const { talk, workId } = await house.delegate()
  await isDeclared.promise
  await house.server.kill()
  const asked = employeeRequests()
  await house.restart()
  await house.until(workId, 'succeeded')
  await poll(() => house.cards(talk)).toMatchObject([{ messageKind: 'work_result' }])
  // An unchanged request count and a single attempt show that the result came from what was
  // already recorded, not from asking the employee again.
  expect([employeeRequests(), await runsOf(workId)]).toEqual([asked, 1])
})

test('what an employee leaves declared in a folder counts, also when the server dies before it is delivered', async () => {
  const commands = [
    `mkdir -p out && echo '{"schema":1,"entry":"a.html"}' > out/mivo.deliverable.json && echo 42 > out/a.html`,
    'touch hold',
  ]
  const done = { outcome: 'completed', summary: '两个部门都汇总好了', outputs: [] }
  // The number of assistant messages so far selects the step: 0 runs `commands[0]`, 1 submits, 2
  // runs `commands[1]`, and 3 finds no command and ends with plain words. The submission lists no
  // outputs, so the delivery expected at the end can only come from the declaration in `out`.
  house.employee = ({ body }) => {
    const steps = body.messages.filter(({ role }) => role === 'assistant').length
    if (steps === 1) return { toolCalls: [{ name: SUBMIT, input: done }] }
    const command = commands[steps === 0 ? 0 : steps - 1]
    return command ? { toolCalls: [{ name: 'Bash', input: { command } }] } : '做完了'
  }
  const { workId } = await house.delegate()
  await house.until(workId, 'finalizing')
  // Killing only once git is held places the death after the employee's part and before the
  // delivery. The `hold` file goes before the restart so that git is not held again.
  await poll(git.isHeld).toBe(true)
  await house.server.kill()
  rmSync(join(house.finance.folder, 'hold'))
  await house.restart()
  await house.until(workId, 'succeeded')
  expect((await house.work(workId)).result.deliveries).toMatchObject([{ title: 'out', state: 'published' }])
})

/** The agents that work in the employee's workspace. */
const employees = () =>
  agentProcesses(house.server.workspaceRoot).filter((pid) => {
    // Reads the working folder from `/proc`, so this needs Linux. A process may end between the
    // listing and this call; the link then cannot be read and the process counts as gone.
    try {
      return readlinkSync(`/proc/${pid}/cwd`) === house.finance.folder
    } catch {
      return false
    }
  })

test.each([
  ['has just begun', false],
  ['is at work', true],
])('an employee that %s is gone within seconds of a stop', async (_, isAtWork) => {
  // The endless loop makes this file grow for as long as the command lives, so its size shows life
  // even where no process is found. A missing file counts as 0.
  const ticks = join(house.finance.folder, 'ticks')
  const size = () => (existsSync(ticks) ? statSync(ticks).size : 0)
  const command = 'while :; do date >> ticks; sleep 0.05; done'
  house.employee = () => ({ toolCalls: [{ name: 'Bash', input: { command } }] })
  // Agents that were there before the delegation are left out, so only those of this work are
  // judged.
  const before = employees()
  const isNew = (pid: number) => !before.includes(pid)
  const { workId } = await house.delegate()
  await house.until(workId, 'running')
  // The first case goes on to the stop as soon as the work is called running, without waiting for
  // the command.
  if (isAtWork) {
    await poll(size).toBeGreaterThan(0)
    expect(employees().some(isNew)).toBe(true)
  }
  await pass(100)
  await house.press(workId, 'cancel')
  await expect.poll(async () => (await house.work(workId)).executionStatus).toBe('canceled')
  const left = () => [employeeRequests(), size()]
  // Two readings 1.5 seconds apart must agree. At one tick per 0.05 seconds a surviving loop would
  // add up to about 30 lines, and a surviving agent could send another model request.
  const written = left()
  await pass(1500)
  expect([left(), employees().filter(isNew)]).toEqual([written, []])
})

test('what nobody was there to allow is told with the result, also after a kill', async () => {
  const isDeclared = Promise.withResolvers<void>()
  const push = { name: 'Bash', input: { command: 'git push origin main' } }
  const finish = reports(
    { openIssues: ['还没有推送'] },
    {
      lastWord() {
        isDeclared.resolve()
        return silence()
      },
    },
  )
  house.employee = (request) => {
    // Step 0 tries the push. At step 1 the push has left a tool result, so the request is passed
    // on with an empty list and `finish` sees a turn in which no tool has answered yet. Later
    // requests go through unchanged.
    const steps = request.body.messages.filter(({ role }) => role === 'assistant').length
    if (steps === 0) return { toolCalls: [push] }
    return finish(steps === 1 ? { ...request, toolResults: [] } : request)
  }
  const { talk, workId } = await house.delegate()
  await isDeclared.promise
  await house.server.kill()
  await house.restart()
  await house.until(workId, 'succeeded')
  await poll(() => house.cards(talk)).toMatchObject([{ messageKind: 'work_result' }])
  const [card] = await house.cards(talk)
  // The card must name the push that was not carried out, although the server that turned it down
  // died before the result was told.
  const reasonText = expect.stringMatching('需要你批准，没有执行：把代码推送出去')
  expect(card!.workResult).toMatchObject({ phaseLabel: '已完成', reasonText })
})

const database = () => join(house.server.workspaceRoot, '.sorvane/continuous-work.db')

test('a declaration that names another run’s delivery leaves the work unfinished, and its card clean', async () => {
  const first = await house.delegate()
  await house.until(first.workId, 'succeeded')
  // The stored body of the first submission is handed in again word for word by the second
  // employee, so its `deliveryRequestId` belongs to a run that is not its own.
  const [submission] = rows(
    database(),
    `SELECT body_json AS body FROM cw_outcomes WHERE work_id = '${first.workId}' AND kind = 'submission'`,
  ) as { body: string }[]
  const input = JSON.parse(submission!.body)
  house.employee = ({ toolResults }) =>
    toolResults.length > 0 ? '做完了' : { toolCalls: [{ name: SUBMIT, input }] }
  const { talk, workId } = await house.delegate()
  await house.until(workId, 'incomplete')
  await poll(() => house.cards(talk)).toMatchObject([{ messageKind: 'work_result' }])
  const [card] = await house.cards(talk)
  const reasonText = '提交的成果不是这次执行产生的'
  expect(card!.workResult).toMatchObject({ reasonText, deliveries: [{ state: 'not_owned' }] })
  const [delivered] = (await house.work(first.workId)).result.deliveries
  // Both identifiers of the foreign delivery are looked for in the whole card, so neither may slip
  // in through any of its fields.
  for (const id of [delivered.ref.deliveryId, input.outputs[0].deliveryRequestId]) {
    expect(JSON.stringify(card)).not.toContain(id)
  }
})

test('“停下” beside the conversation of an employee who is slow to stop is answered truly, and “停了？” stops nothing', async () => {
  const file = join(house.finance.folder, 'stubborn')
  // An empty trap makes the shell ignore these signals, and `sleep` inherits that, so a polite
  // stop has no effect for five seconds. `touch` comes after the trap: once the file exists, the
  // signals are already ignored.
  const command = `trap '' TERM INT HUP; touch stubborn; sleep 5`
  house.employee = () => ({ toolCalls: [{ name: 'Bash', input: { command } }] })
  const { workId } = await house.delegate()
  await poll(() => existsSync(file)).toBe(true)
  const { sessionId } = (await house.work(workId)).execution
  const place = { sessionId, projectName: house.finance.key }
  // A page opens it from the list.
  const list = `/api/projects/${encodeURIComponent(place.projectName)}/sessions`
  await poll(async () => JSON.stringify(await house.server.json('GET', list))).toContain(sessionId)
  /** What the assistant is told before it answers. */
  const factsFor = async (text: string, clientRequestId: string) => {
    // The reply is matched by `clientRequestId`, and the model request by the text it starts with.
    // Neither of the two questions starts with the other, so `findLast` cannot mix them up.
    house.socket.send({ type: 'room-send', ...place, clientRequestId, text, to: { kind: 'mivo' } })
    await house.socket.next('room-message-complete', (frame) => frame.clientRequestId === clientRequestId)
    return JSON.stringify(house.model.requests.findLast(({ said }) => said.startsWith(text))!.body)
  }
  // The question goes first, while the work is still under way. In the other order there would be
  // nothing left that it could wrongly stop.
  expect(await factsFor('停了？', 'ask-it-1')).toContain('平台没有停下或改动任何工作')
  expect(await factsFor('停下', 'stop-1')).toContain('用户刚才要求停止，平台已经处理：已请求停止')
  await house.until(workId, 'canceled')
})

/** A work that waits for a file, and one that is under way. */
async function beginBoth() {
  // The first employee reports a gap that a file can fill, then ends its turn once the tool has
  // answered. Its work must reach `waiting_input` before the employee falls silent, or it would
  // hang as well. The silence stays in place for the caller, who sets another employee when works
  // should go on.
  const gaps = [{ key: 'sales', need: '明细', impact: '不完整', resolvableBy: [{ kind: 'file' }] }]
  const input = { outcome: 'blocked', summary: '还缺明细', gaps }
  house.employee = ({ toolResults }) =>
    toolResults.length > 0 ? '说完了' : { toolCalls: [{ name: SUBMIT, input }] }
  const waiting = await house.delegate()
  await house.until(waiting.workId, 'waiting_input')
  house.employee = silence
  const running = await house.delegate()
  await house.until(running.workId, 'running')
  return { waiting, running }
}

test('works of an archived workspace say so, and go on when it is back', async () => {
  const { waiting, running } = await beginBoth()
  // The running work never ends by itself, so this one stays in the queue behind it.
  const queued = await house.delegate()

  const { key } = house.finance
  await house.server.json('DELETE', `/api/projects/${encodeURIComponent(key)}`, { force: true })
  // Looks at the newest card only, since a conversation can receive several. Without any card it
  // gives undefined and the poll goes on.
  const told = async ({ talk }: typeof waiting) => (await house.cards(talk)).at(-1)?.workBlocker
  const workspace = { name: '费用' }
  await poll(() => told(running)).toMatchObject({ blockerKind: 'execution_interrupted', workspace })
  const headline = expect.stringContaining('工作空间不在列表里')
  for (const work of [waiting, queued]) await poll(() => told(work)).toMatchObject({ headline })
  // A phone asks for nothing that nobody could bring.
  const asked = `SELECT count(*) AS count FROM tp_items WHERE phase = 'waiting' AND attention = 'needed'`
  await poll(() => rows(phones(), asked)).toEqual([{ count: 0 }])

  // Set before the workspace comes back, because the queued work starts without being asked. The
  // interrupted one waits for `continue`.
  house.employee = reports()
  expect((await house.server.addWorkspace('费用')).key).toBe(key)
  const assignment = `/api/mivo/employees/${house.employeeId}/assign`
  await house.server.json('POST', assignment, { workspaceId: key })
  await house.until(queued.workId, 'succeeded')
  await poll(() => told(waiting)).toMatchObject({ blockerKind: 'missing_input' })
  await house.press(running.workId, 'continue')
  await house.until(running.workId, 'succeeded')
})

test('a work in the queue goes on when the server dies and its folder gets another name', async () => {
  house.employee = silence
  const running = await house.delegate()
  await house.until(running.workId, 'running')
  const queued = await house.delegate()
  // This workspace is made and deleted only so that the folder's later name has a deleted
  // predecessor. The rename happens while the server is down, so it finds the new name at its
  // start.
  const former = await house.server.addWorkspace('费用 2')
  const deletion = { deleteWorkspace: true, force: true }
  await house.server.json('DELETE', `/api/projects/${encodeURIComponent(former.key)}`, deletion)
  await house.server.kill()
  const { folder } = house.finance
  renameSync(folder, `${folder} 2`)
  house.employee = reports()
  await house.restart()
  await house.until(queued.workId, 'succeeded')
  // The deleted one of that name had nothing to do with it.
  const talk = openConversation(house.socket, house.mivo.key, queued.talk.sessionId)
  const contract = { ...CONTRACT, requirements: ['再加一张图表'] }
  const revision = { workId: queued.workId, baseRevision: 1, contract, userQuote: '再加一张图表' }
  expect(await house.call(talk, 'revise_work', revision)).toMatchObject({ ok: true })
  await house.until(queued.workId, 'succeeded')
  // Gives the folder its old name back while the server runs. Later tests use `house.finance` and
  // count on that name.
  renameSync(`${folder} 2`, folder)
  await poll(async () => (await house.work(queued.workId)).workspace).toMatchObject({ workspaceId: '费用' })
})

/**
 * Makes a transcript what it is when its agent was stopped just after it had been told something: without that. On a
 * busy machine it is so already.
 */
function forgetPrompt(sessionId: string): void {
  const homes = join(house.server.workspaceRoot, '.system/users/*/claude-home')
  const [file] = globSync(join(homes, `.claude/projects/*/${sessionId}.jsonl`))
  const lines = file ? readFileSync(file, 'utf8').split('\n') : []
  // The first prompt is the user line without a parent. If the file or that line is missing, there
  // is nothing to forget and the function returns.
  const at = lines.findIndex(
    (line) => line.startsWith('{"parentUuid":null') && line.includes('"type":"user"'),
  )
  if (!file || at === -1) return
  const { uuid } = JSON.parse(lines.splice(at, 1)[0]!)
  // The line that followed the removed one becomes the new beginning. If the prompt had uuid `p`,
  // the first `"parentUuid":"p"` turns into null, so the chain does not point at a line that is
  // gone.
  writeFileSync(file, lines.join('\n').replace(`"parentUuid":"${uuid}"`, '"parentUuid":null'))
}

test('what was said to an employee brings the work on, although the conversation or the workspace goes', async () => {
  house.employee = silence
  const { workId } = await house.delegate()
  const { key } = house.finance
  const path = `/api/projects/${encodeURIComponent(key)}`
  async function speakTo(attemptNo: number): Promise<string> {
    // Attempts are counted from 1 and the array from 0. A new attempt has no session at first,
    // hence the optional steps and the poll.
    const sessionOf = async () => (await house.work(workId)).attempts[attemptNo - 1]?.execution?.sessionId
    await poll(sessionOf).toBeTruthy()
    const sessionId = await sessionOf()
    openConversation(house.socket, key, sessionId).say(`差旅费单独列 ${attemptNo}`)
    // Waiting until the words are recorded keeps the deletion that follows from overtaking them.
    await house.socket.next('work-supplement-recorded', (frame) => frame.sessionId === sessionId)
    return sessionId
  }

  const conversation = await speakTo(1)
  // Deleting the conversation of a work under way leads to a second attempt in a new session,
  // which `speakTo(2)` waits for.
  await house.server.json('DELETE', `${path}/sessions/${conversation}?acknowledgeActiveWork=1`)
  const next = await speakTo(2)
  expect(next).not.toBe(conversation)
  await house.server.json('DELETE', path, { force: true })
  await house.until(workId, 'waiting_input')
  forgetPrompt(next)

  house.employee = reports()
  await house.server.addWorkspace('费用')
  const assignment = `/api/mivo/employees/${house.employeeId}/assign`
  await house.server.json('POST', assignment, { workspaceId: key })
  await house.until(workId, 'succeeded')
  const told = JSON.stringify(house.model.requests.findLast(isEmployee)!.body)
  const everything = [CONTRACT.goal, '差旅费单独列 1', '差旅费单独列 2']
  // Keeps the phrases that the last employee request lacks, so a failure names the lost ones. Both
  // remarks must be there, though each was said in a different session.
  expect(everything.filter((words) => !told.includes(words))).toEqual([])
})

test('works of a deleted workspace end with it, and a new one of its name has none', async () => {
  const done = await house.delegate()
  await house.until(done.workId, 'succeeded')
  const { waiting, running } = await beginBoth()
  const path = `/api/projects/${encodeURIComponent(house.finance.key)}`
  // With `deleteWorkspace` the works end as canceled. The same call with `force` alone leaves them
  // to be continued.
  await house.server.json('DELETE', path, { deleteWorkspace: true, force: true })
  expect((await house.server.addWorkspace('费用')).key).toBe(house.finance.key)
  for (const { talk, workId } of [waiting, running]) {
    await house.until(workId, 'canceled')
    const reasonText = '处理它的工作空间已经移除'
    const told = async () => (await house.cards(talk)).at(-1)?.workResult
    await poll(told).toMatchObject({ workId, reasonText })
  }
  const { cards } = await house.call(done.talk, 'list_work_targets', {})
  expect(cards).toMatchObject([{ workspaceId: '费用' }])
  // The finished work belonged to the deleted workspace, so its success may not count for the new
  // one, although both have the same key.
  expect(cards[0]).not.toHaveProperty('trackRecord')
  const contract = { ...CONTRACT, requirements: ['再加一张图表'] }
  const revision = { workId: done.workId, baseRevision: 1, contract, userQuote: '再加一张图表' }
  expect(await house.call(done.talk, 'revise_work', revision)).toMatchObject({
    ok: false,
    message: expect.stringContaining('空间已经移除'),
  })
})
