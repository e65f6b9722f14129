/*
 * Drives delegated work from the assistant's conversation, the HTTP routes and the employee's own
 * session, and reads the outcome from the server's answers and its SQLite files. One house serves
 * all the tests. Before each of them the employee gets a model that never answers, which keeps a
 * work running until the test acts on it; tests that need a particular dialogue put their own
 * script in its place. The tests cancel what they start, except for the last, which leaves a works
 * database that the server refuses and therefore has to stay last.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import Sqlite from 'better-sqlite3'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { type Conversation, openConversation } from './kit/conversation.ts'
import {
  CONTRACT,
  type DelegatingHouse,
  isEmployee,
  rows,
  SUBMIT,
  startDelegatingHouse,
  WORKS,
} from './kit/delegatingHouse.ts'
import type { Script } from './kit/scriptedModel.ts'

let house: DelegatingHouse
beforeAll(async () => {
  house = await startDelegatingHouse()
})
/**
 * The promise never settles, so the model's answer stays outstanding and the work can't finish by
 * itself.
 */
const silence = () => new Promise<string>(() => {})
beforeEach(() => {
  house.employee = silence
})
afterAll(() => house.end())

const works = () => join(house.server.workspaceRoot, '.sorvane/continuous-work.db')

/** Says something, lets the assistant call its tools in one go, and answers what they have. */
async function call(talk: Conversation, words: string, ...calls: [tool: string, input: object][]) {
  const lines = calls.map(([tool, input]) => `mcp__mivo-work__${tool} ${JSON.stringify(input)}`)
  const turn = talk.say([words, ...lines].join('\n'))
  await turn.ended
  const answers = turn.reply().split('\n')
  // Answers are picked out of the reply as lines that start with a brace, so each has to be JSON
  // on a single line. They keep the order of the reply, which callers rely on when they
  // destructure.
  return answers.filter((line) => line.startsWith('{')).map((line) => JSON.parse(line))
}

/** Until an employee has read it in what its agent was given. */
const untilTold = (text: string) => {
  // Searches the requests so far, so text sent before the wait began counts too. The body is
  // searched as JSON, where quotes and line breaks are escaped, so `text` must contain neither.
  const isTold = () =>
    house.model.requests.filter(isEmployee).some(({ body }) => JSON.stringify(body).includes(text))
  return expect.poll(isTold).toBe(true)
}

/**
 * Gives a pair for each attempt, with `null` as the end of one that is still going: `[['initial',
 * 'paused'], ['continue_after_pause', null]]`.
 */
const attemptsOf = async (workId: string) =>
  (await house.work(workId)).attempts.map((attempt: Record<string, string>) => [
    attempt.trigger,
    attempt.endState,
  ])

/** Until the agent has a conversation, from when on nothing changes by itself. */
async function untilAtWork(workId: string): Promise<void> {
  await house.until(workId, 'running')
  // The status alone isn't enough, as a work can be `running` before its session id is there.
  const sessionOf = async () => (await house.work(workId)).execution.sessionId
  await expect.poll(sessionOf).toBeTruthy()
}

async function cancel(workId: string): Promise<void> {
  await house.press(workId, 'cancel')
  await house.until(workId, 'canceled')
}

test('a job is given away once for each message, and its user alone sees and stops it', async () => {
  const talk = openConversation(house.socket, house.mivo.key)
  const { routingId } = await house.call(talk, 'list_work_targets', {})
  const { employeeId } = house
  const target = { workspaceId: '费用', executor: { kind: 'employee', employeeId } }
  const input = { target, contract: CONTRACT, routingId, evidenceRefs: [`staff:${employeeId}`] }
  // The same input goes out twice within one message. The second answer is marked as replayed and
  // names the first work, and the counts below show that neither a second row nor a second run was
  // made.
  const receipts = await call(talk, '交给小王', ['delegate_work', input], ['delegate_work', input])
  const { workId } = receipts[0]
  expect(receipts).toMatchObject([
    {
      ok: true,
      replayed: false,
      displayStatus: 'waiting',
      reply: expect.stringContaining('已交给小王（审核员）'),
    },
    { ok: true, replayed: true, workId },
  ])
  expect(rows(works(), 'SELECT count(*) AS count FROM cw_works')).toEqual([{ count: 1 }])
  const runs = rows(join(house.finance.folder, '.task/tasks.db'), 'SELECT trigger_type FROM runs')
  expect(runs).toEqual([{ trigger_type: 'delegated' }])

  const listed = await house.server.json('GET', `${WORKS}?originSessionId=${talk.sessionId}`)
  expect(listed.works).toMatchObject([
    { workId, executor: { name: '小王' }, workspace: { projectName: house.finance.key } },
  ])
  expect((await house.server.json('GET', `${WORKS}?originSessionId=other`)).works).toEqual([])
  expect((await house.server.request('GET', WORKS)).status).toBe(404)
  const foreign = await house.server.request('GET', `${WORKS}/wk_foreign`)
  expect([foreign.status, await foreign.json()]).toEqual([
    404,
    { ok: false, code: 'WORK_NOT_FOUND', error: '找不到这件工作', executed: false },
  ])

  await untilAtWork(workId)
  const before = await house.work(workId)
  // The body also claims a source and an owner. The cancel is stored as `user_button` all the
  // same, so the `source` sent along has no say.
  const stop = (expectedStateSeq: unknown) =>
    house.server.request('POST', `${WORKS}/${workId}/cancel`, {
      expectedStateSeq,
      source: 'x',
      ownerUserId: '99',
    })
  // Stopping needs the current `stateSeq`. One behind gets 409, the string `'4'` gets 400, and
  // neither changes the work; the number just read gets 200.
  expect((await stop(before.stateSeq - 1)).status).toBe(409)
  expect((await stop('4')).status).toBe(400)
  expect(await house.work(workId)).toEqual(before)
  expect((await stop((await house.work(workId)).stateSeq)).status).toBe(200)
  await house.until(workId, 'canceled')
  expect(rows(works(), `SELECT cancel_source FROM cw_works WHERE work_id = '${workId}'`)).toEqual([
    { cancel_source: 'user_button' },
  ])
})

const BLOCKED = {
  outcome: 'blocked',
  summary: '销售部的明细还没有',
  gaps: [{ key: 'sales', need: '销售部明细', impact: '汇总不完整', resolvableBy: [{ kind: 'file' }] }],
}

/** Calls the tool with each input in turn, and keeps the answers. */
function submits(inputs: object[], answers: object[] = []): Script {
  const left = [...inputs]
  // An answer arrives with the request after its call, so four inputs take five requests: the
  // first has no result to keep, and the fifth stores the fourth answer and ends with words.
  return ({ toolResults: [result] }) => {
    if (result) answers.push(JSON.parse(result.text))
    const input = left.shift()
    return input ? { toolCalls: [{ name: SUBMIT, input: { ...input } }] } : '说完了'
  }
}

test('an employee says once what is missing, and the user’s words in its session bring the work on', async () => {
  const answers: object[] = []
  const changed = { ...BLOCKED, summary: '都好了' }
  // `done` with gaps attached is refused at `outcome` and leaves room for a corrected report. The
  // blocked one is then accepted, repeating it unchanged is a replay, and a different summary
  // after that is a conflict.
  house.employee = submits([{ ...BLOCKED, outcome: 'done' }, BLOCKED, BLOCKED, changed], answers)
  const { workId } = await house.delegate()
  await house.until(workId, 'waiting_input')
  expect(answers).toMatchObject([
    { ok: false, code: 'WORK_SCOPE_UNCLEAR', issues: [expect.stringMatching(/^outcome: /)] },
    { ok: true, replayed: false },
    { ok: true, replayed: true },
    { ok: false, code: 'WORK_REQUEST_CONFLICT' },
  ])

  // The resumed attempt would otherwise meet the used-up script, which says `说完了` at once instead
  // of staying at work.
  house.employee = silence
  const { sessionId } = (await house.work(workId)).execution
  const talk = openConversation(house.socket, house.finance.key, sessionId)
  const obeyed = async (words: string) => {
    const { id } = talk.say(words)
    return house.socket.next('work-supplement-recorded', ({ clientRequestId }) => clientRequestId === id)
  }
  expect(await obeyed('先停一下')).toMatchObject({ note: expect.stringContaining('补上材料') })
  expect(await attemptsOf(workId)).toEqual([['initial', 'blocked']])
  // Two messages go out without waiting in between. One resumes the work and the other is just
  // added, so together they cost a single new attempt. The routes are sorted because either
  // message may be the one that resumes.
  const said = ['明细在这里：一共 42 笔', '财务部的也更新了'].map((words) => talk.say(words))
  const receipts = await Promise.all(
    said.map(({ id }) =>
      house.socket.next('work-supplement-recorded', ({ clientRequestId }) => clientRequestId === id),
    ),
  )
  expect(receipts.map(({ route }) => route).sort()).toEqual(['supplement_and_resume', 'supplement_only'])
  await house.until(workId, 'running')
  expect(await attemptsOf(workId)).toEqual([
    ['initial', 'blocked'],
    ['supplement', null],
  ])
  const { work } = await house.server.json('GET', `${WORKS}?executionSessionId=${sessionId}`)
  expect(work).toMatchObject({ workId, active: true, sessionSupplements: [{}, { text: '财务部的也更新了' }] })
  // No turn of their own has answered them.
  expect(said.flatMap((turn) => turn.frames()).filter(({ type }) => type === 'session-resumed')).toEqual([])

  const path = `/api/projects/${encodeURIComponent(house.finance.key)}/sessions/${sessionId}`
  const refused = await house.server.request('DELETE', path)
  expect([refused.status, await refused.json()]).toMatchObject([409, { code: 'SESSION_HAS_ACTIVE_WORK' }])
  expect(await obeyed('停下')).toMatchObject({ note: expect.stringContaining('停') })
  await house.until(workId, 'canceled')
  expect((await house.server.request('DELETE', `${path}?acknowledgeActiveWork=1`)).status).toBe(200)
})

test('a paused work waits for “继续”, whatever arrives meanwhile', async () => {
  const { talk, workId } = await house.delegate()
  await untilAtWork(workId)
  expect(await house.press(workId, 'pause')).toMatchObject({ status: 'pausing' })
  await house.until(workId, 'waiting_input')
  writeFileSync(join(house.mivo.folder, '明细.csv'), 'a,b')
  const supply = { workId, attachments: [{ path: '明细.csv' }] }
  const [supplied] = await call(talk, '明细补上了', ['supply_work', supply])
  expect(supplied).toMatchObject({ ok: true, queued: false, displayLabel: '已暂停' })
  expect(await attemptsOf(workId)).toEqual([['initial', 'paused']])

  const { sessionId } = (await house.work(workId)).execution
  const employee = openConversation(house.socket, house.finance.key, sessionId)
  // Words like these resume a blocked work, but a paused one records them and asks for `继续`.
  employee.say('差旅费单独列')
  expect((await house.socket.next('work-supplement-recorded')).note).toContain('你说“继续”后')
  employee.say('继续')
  await house.until(workId, 'running')
  expect(await attemptsOf(workId)).toEqual([
    ['initial', 'paused'],
    ['continue_after_pause', null],
  ])
  await untilTold(`.kavro/work-inbox/${workId}/1/明细.csv`)
  await cancel(workId)
})

test('a running work that is revised stops, and goes on with the new file', async () => {
  const { talk, workId } = await house.delegate()
  await house.until(workId, 'running')
  writeFileSync(join(house.finance.folder, '汇率.csv'), '7.1')
  const revision = {
    workId,
    baseRevision: 1,
    contract: { ...CONTRACT, inputRefs: [{ kind: 'workspace_file', path: '汇率.csv' }] },
    userQuote: '按汇率表折算成人民币',
  }
  // Both calls are based on revision 1. The first makes revision 2, so the second is out of date
  // and gets a conflict, not a replay as when delegating twice.
  const [revised, repeated] = await call(
    talk,
    '按汇率表折算成人民币',
    ['revise_work', revision],
    ['revise_work', revision],
  )
  expect(revised).toMatchObject({ ok: true, status: 'revised', revision: 2, effect: 'stopping' })
  expect(repeated).toMatchObject({
    ok: false,
    code: 'WORK_REVISION_CONFLICT',
    details: { currentRevision: 2 },
  })
  await expect
    .poll(() => attemptsOf(workId))
    .toEqual([
      ['initial', 'superseded'],
      ['revision', null],
    ])
  await house.until(workId, 'running')
  await untilTold('汇率.csv')
  expect((await house.work(workId)).inputs).toMatchObject([{ path: '汇率.csv' }])
  await cancel(workId)
})

test('in the employee’s own session the user changes the agreement, and stops the work', async () => {
  // Holds back the employee's first answer until the user's words have been accepted, so that its
  // change of the contract comes after them.
  const said = Promise.withResolvers<void>()
  const input = {
    baseRevision: 1,
    contract: { ...CONTRACT, requirements: ['再加一张图表'] },
    userQuote: '再加一张图表',
  }
  const calls = [{ toolCalls: [{ name: 'mcp__delegated-work__revise_work_contract', input }] }]
  house.employee = async () => {
    await said.promise
    return calls.shift() ?? silence()
  }
  const { workId } = await house.delegate()
  await untilAtWork(workId)
  const sessionOf = async () => (await house.work(workId)).execution.sessionId
  const talk = openConversation(house.socket, house.finance.key, await sessionOf())
  expect(await talk.steer('顺便再加一张图表')).toMatchObject({ ok: true })
  said.resolve()
  await expect
    .poll(() => attemptsOf(workId))
    .toEqual([
      ['initial', 'superseded'],
      ['revision', null],
    ])
  await untilAtWork(workId)
  await untilTold('新加要求：再加一张图表')
  // The session is looked up again, since the new attempt may have another one. Stopping the
  // conversation cancels the whole work, and the record says `execution_session` instead of
  // `user_button`.
  openConversation(house.socket, house.finance.key, await sessionOf()).stop()
  await house.until(workId, 'canceled')
  expect(rows(works(), `SELECT cancel_source FROM cw_works WHERE work_id = '${workId}'`)).toEqual([
    { cancel_source: 'execution_session' },
  ])
})

test('a server that was killed between a work and its run orders the run, once', async () => {
  const { workId } = await house.delegate()
  await house.until(workId, 'running')
  await house.server.kill()
  const database = new Sqlite(works())
  // Leaves a work that is recorded but has no run: queued, with its run ids and attempts gone. The
  // server is down meanwhile, so it can't write over the edit. `exec` takes several statements at
  // once, which `prepare` doesn't.
  database.exec(`
    UPDATE cw_works SET phase = 'queued', run_id = NULL, run_workspace_id = NULL, engine_run_id = NULL
    WHERE work_id = '${workId}';
    DELETE FROM cw_attempts WHERE work_id = '${workId}'
  `)
  database.close()
  await house.restart()
  await house.until(workId, 'running')
  expect(await attemptsOf(workId)).toEqual([['initial', null]])
  await cancel(workId)
})

test('a file that a newer program has written costs the works, and nothing else', async () => {
  const { workId } = await house.delegate()
  await house.server.kill()
  const database = new Sqlite(works())
  // SQLite leaves `user_version` to the application. The tables aren't touched, so the number is
  // what makes the server turn the works away.
  database.pragma('user_version = 4')
  database.close()
  // Read after closing and before the restart, so the last check can show that the server left the
  // file as it was, byte for byte.
  const before = readFileSync(works())
  await house.restart()
  const asked = await house.server.request('GET', `${WORKS}/${workId}`)
  expect([asked.status, await asked.json()]).toMatchObject([409, { code: 'WORK_TARGET_UNAVAILABLE' }])
  const turn = openConversation(house.socket, house.mivo.key).say('你好')
  await turn.ended
  expect(turn.reply()).toBe('你好')
  expect(readFileSync(works()).equals(before)).toBe(true)
})
