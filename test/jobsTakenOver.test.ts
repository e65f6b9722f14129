/*
 * Tests how the assistant takes over a job from a conversation: it follows the job, revises the
 * result, hands work to an employee elsewhere, is undone, or is cut off by a restart. A scripted
 * model answers the server: `house.others` picks a reply by the request, and `takesOver` plays the
 * steps of a job, reading from the messages how far it is. The tests speak through `ask` or press
 * buttons over HTTP, then poll the stored state. They share one house and the `sales` workspace,
 * which one of them renames.
 */
import { readdirSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pass } from 'node:timers/promises'
import Sqlite from 'better-sqlite3'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Frame } from './kit/chatSocket.ts'
import { type Conversation, openConversation } from './kit/conversation.ts'
import {
  CONTRACT,
  callsAsTold,
  type DelegatingHouse,
  rows,
  startDelegatingHouse,
  WORKS,
} from './kit/delegatingHouse.ts'
import type { Script } from './kit/scriptedModel.ts'

const JOB = '把本周的费用汇总成一份报告'
const CHANGE = '按部门分表'
const QUESTION = '要覆盖哪几个部门？'
const TOOLS = 'mcp__mivo-takeover__'

let house: DelegatingHouse
let sales: { key: string; folder: string }
let atSales: (action: 'assign' | 'unassign') => Promise<unknown>
beforeAll(async () => {
  house = await startDelegatingHouse()
  house.others = (request) => {
    const { body, said } = request
    // A job under way is known by the tools it is offered. This comes first because the texts
    // looked for below are meant for requests without tools.
    if (body.tools?.some(({ name }) => name.startsWith(TOOLS))) return takesOver(request)
    // `请跟进这件事` gives the kind `跟进` and so the reply `[[接活:跟进]]` with a line after it; the
    // conversation later shows that line without the marker. With no match the empty array leaves
    // `kind` undefined.
    const [, kind] = (!body.tools && /^请(跟进|修订|交出)/.exec(said)) || []
    if (kind) return `[[接活:${kind}]]\n好，我来`
    // This is the user's answer to `QUESTION`; the marker `续` lets the waiting job go on.
    return !body.tools && said.startsWith('财务部') ? '[[接活:续]]\n明白了' : callsAsTold(request)
  }
  sales = await house.server.addWorkspace('销售')
  const staff = '/api/mivo/employees'
  const { employeeId } = (await house.server.json('POST', staff, { name: '小李', role: '销售' })).data
  // Reads `sales` at each call, so after the rename below it sends the new key.
  atSales = (action) =>
    house.server.json('POST', `${staff}/${employeeId}/${action}`, { workspaceId: sales.key })
  await atSales('assign')
})
afterAll(() => house.end())

/** The assistant at work at a job that it has taken over: one step after the other, whatever the job is. */
const takesOver: Script = ({ body }) => {
  // Content that is a plain string holds no tool calls or results, so only the arrays count.
  const blocks = body.messages.flatMap(({ content }) => (typeof content === 'string' ? [] : content))
  // The script keeps no state of its own: a step is done once its result stands in the messages.
  // This finds the last call of the tool and the result with its id, and gives undefined while
  // either is lacking, which makes the caller send the call.
  const answerOf = (tool: string) => {
    const call = blocks.findLast(({ type, name }) => type === 'tool_use' && name === tool)
    const { content } = blocks.find(({ tool_use_id }) => call && tool_use_id === call.id) ?? {}
    return content && JSON.parse(content[0].text)
  }
  const call = (...calls: [name: string, input?: Record<string, unknown>][]) => ({
    toolCalls: calls.map(([name, input = {}]) => ({ name, input })),
  })
  const told = JSON.stringify(body.messages)
  // Has to come before the check for `种类：跟进`, as the job that is to ask first is of that kind too
  // and would otherwise claim the work at once.
  if (told.includes('先问我'))
    return told.includes('用户回答了你的追问') ? '好，就这几个' : `[[追问]]\n${QUESTION}`
  if (told.includes('种类：跟进')) {
    const claim = `${TOOLS}claim_session_work`
    const input = { contract: CONTRACT, basisQuotes: [{ field: 'goal', quote: JOB }] }
    // The first time there is no result, so the claim is sent; the next time the tool's own
    // `reply` becomes the closing words.
    return answerOf(claim)?.reply ?? call([claim, input])
  }
  if (told.includes('种类：修订')) {
    const [workId] = /wk_[\w-]+/.exec(told)!
    const [look, revise] = ['mcp__mivo-work__get_work', `${TOOLS}revise_work`] as const
    // The work is read before it is revised, because the revision names the `revision` it builds
    // on and carries the rest of the contract over unchanged.
    if (!answerOf(look)) return call([look, { workId }])
    const { revision: baseRevision, contract } = answerOf(look).work
    const changed = { ...contract, requirements: [CHANGE] }
    const input = { workId, baseRevision, contract: changed, userQuote: CHANGE }
    return answerOf(revise) ? '改好了' : call([revise, input])
  }
  const [targets, files, draft] = [
    'mcp__mivo-work__list_work_targets',
    `${TOOLS}list_session_materials`,
    `${TOOLS}draft_handoff`,
  ] as const
  // Both calls go out in one reply, so once the targets are answered the materials are taken to be
  // there as well; `answerOf(files)` below relies on it.
  if (!answerOf(targets)) return call([targets], [files])
  const { routingId, cards } = answerOf(targets)
  const [{ workspaceId, staff }] = cards
  // The ref serves twice: whole as evidence, and without its prefix as the id, so `staff:7` gives
  // the employee `7`.
  const { ref } = staff[0]
  const input = {
    target: { workspaceId, executor: { kind: 'employee', employeeId: ref.replace('staff:', '') } },
    contract: CONTRACT,
    routingId,
    evidenceRefs: [ref],
    materials: answerOf(files).materials.map((material: Frame) => ({ ref: material.ref })),
  }
  return answerOf(draft)?.reply ?? call([draft, input])
}

async function begin(): Promise<Conversation> {
  const talk = openConversation(house.socket, house.finance.key)
  await talk.say(JOB).ended
  return talk
}

/** Says something to the assistant beside the conversation, and answers its word. */
function ask({ sessionId }: Conversation, text: string, fileRefs: object[] = []): Promise<Frame> {
  // Several conversations ask over the same socket at once; the id tells which completed message
  // belongs to this call.
  const clientRequestId = crypto.randomUUID()
  const place = { sessionId, projectName: house.finance.key }
  house.socket.send({ type: 'room-send', ...place, clientRequestId, text, fileRefs, to: { kind: 'mivo' } })
  return house.socket.next('room-message-complete', (frame) => frame.clientRequestId === clientRequestId)
}

/** The assistant begins once its word is stored. */
async function askToFollow(talk: Conversation): Promise<void> {
  await ask(talk, '请跟进这件事')
  await house.socket.next('room-takeover-updated', ({ sessionId }) => sessionId === talk.sessionId)
}

/** What stands beside the conversation. */
async function roomOf({ sessionId }: Conversation): Promise<Frame[]> {
  const session = `/api/projects/${encodeURIComponent(house.finance.key)}/sessions/${sessionId}`
  const { messages } = await house.server.json('GET', `${session}/messages`)
  return messages.filter(({ roomMessageId }: Frame) => roomMessageId)
}

/**
 * Throws while no message has a takeover. A poll counts that as not yet and tries again, but a
 * plain call needs the takeover to be there.
 */
const takeoverIn = async (talk: Conversation) => (await roomOf(talk)).find((each) => each.takeover)!.takeover
const stateIn = async (talk: Conversation) => (await takeoverIn(talk)).state
const worksOf = ({ sessionId }: Conversation) =>
  house.server.json('GET', `${WORKS}?originSessionId=${sessionId}`).then(({ works }) => works)
const poll = <T>(read: () => T) => expect.poll(read)

test('a job is followed from the menu, done in the conversation in which it began, and revised there', async () => {
  const talk = await begin()
  // Both requests send this same `clientRequestId`, by which the second has to find the takeover
  // of the first.
  const place = { projectName: house.finance.key, sessionId: talk.sessionId, clientRequestId: 'menu-1' }
  const follow = () => house.server.json('POST', `${WORKS}/follow-session`, place)
  // A page whose answer was lost asks again.
  expect((await follow()).takeover.takeoverId).toBe((await follow()).takeover.takeoverId)
  await poll(() => worksOf(talk)).toMatchObject([{ displayLabel: '已完成', reportStatus: 'published' }])
  const [{ execution }] = await worksOf(talk)
  expect(execution.sessionId).toBe(talk.sessionId)
  const kinds = (await roomOf(talk)).map(({ messageKind }) => messageKind ?? 'chat')
  expect(kinds).toEqual(['work_notice', 'chat', 'work_result'])

  await ask(talk, `请修订：${CHANGE}`)
  // Gives one entry for each result, in order: `null` for the first, which has no version before
  // it, then the note of the revised one. The match also fails on a list of another length.
  const resultsIn = async () =>
    (await roomOf(talk)).flatMap(({ workResult }) => (workResult ? [workResult.previousVersion] : []))
  // The employee has written the same report again.
  await poll(resultsIn).toMatchObject([null, { note: expect.stringContaining('还是上一版') }])
})

test('a job that the user takes back at once or at the last moment leaves nothing behind', async () => {
  const talks = await Promise.all([begin(), begin()])
  await Promise.all(talks.map(askToFollow))
  const undo = async (talk: Conversation) => {
    const { takeoverId } = await takeoverIn(talk)
    return house.server.json('POST', `${WORKS}/takeovers/${takeoverId}/undo`)
  }
  expect(await undo(talks[0]!)).toMatchObject({ status: 'undone' })
  const { undoUntil } = await takeoverIn(talks[1]!)
  // Sleeps until one second before the limit: with 5 s left it waits 4 s, which leaves the request
  // a second to arrive in time.
  await pass(Date.parse(undoUntil) - Date.now() - 1000)
  expect(await undo(talks[1]!)).toMatchObject({ status: 'undone' })
  // Reaches about three seconds past that limit, so a job that began there in spite of the undo
  // would show up below.
  await pass(4000)
  for (const talk of talks) {
    expect((await roomOf(talk)).map(({ content }) => content)).toEqual(['请跟进这件事', '好，我来'])
    expect([await stateIn(talk), await worksOf(talk)]).toEqual(['undone', []])
  }
})

test('what a job is handed over with arrives once, and the first press counts', async () => {
  const file = (name: string) => join(house.finance.folder, name)
  const drafted = async (name: string) => {
    writeFileSync(file(name), name)
    const talk = await begin()
    await ask(talk, '请交出一部分', [{ path: name }])
    // The three drafts are made at the same time on one socket; without this check one could take
    // another's card.
    const isMine = ({ sessionId }: Frame) => sessionId === talk.sessionId
    const { message } = await house.socket.next('work-notice-published', isMine)
    const { draftId, actions } = message.workNotice
    expect(actions).toHaveLength(2)
    // Answers status and body as a pair, so that refusals can be compared like any other answer.
    const press = async (button: string) => {
      const answer = await house.server.request('POST', `${WORKS}/handoff-drafts/${draftId}/${button}`)
      return [answer.status, await answer.json()]
    }
    return { talk, press }
  }
  const [twice, against, edited] = await Promise.all(['a.csv', 'b.csv', 'c.csv'].map(drafted))

  // People rename the folder to which it would go.
  const folder = `${sales.folder}部`
  renameSync(sales.folder, folder)
  // The drafts were made under the old key. That a confirmed one lands in the renamed folder below
  // shows that it follows the workspace.
  sales = { folder, key: `${sales.key}部` }
  const listed = async () => (await house.server.json('GET', '/api/projects')).map(({ name }: Frame) => name)
  await poll(listed).toContain(sales.key)

  await atSales('unassign')
  // The card follows a moment later.
  const refused = [400, { error: expect.stringContaining('没有交出') }]
  await poll(() => twice!.press('confirm')).toMatchObject(refused)
  // The same draft is confirmed next, so the refusals before must not have used it up.
  await atSales('assign')

  // Both presses have to end at one work: they share its id, and the table holds a single run. The
  // match goes by position, so it counts on the press sent first being the one that isn't a
  // replay.
  const presses = await Promise.all([twice!.press('confirm'), twice!.press('confirm')])
  const { workId } = presses[0]![1] as Frame
  expect(presses).toMatchObject([
    [200, { status: 'confirmed' }],
    [200, { status: 'confirmed', replayed: true, workId }],
  ])
  expect(rows(join(sales.folder, '.task/tasks.db'), 'SELECT trigger_type FROM runs')).toHaveLength(1)
  const inbox = join(sales.folder, '.kavro/work-inbox')
  expect(readdirSync(join(inbox, workId, 'handoff'))).toEqual(['a.csv'])
  await house.until(workId, 'succeeded')
  const resultsIn = async () =>
    (await roomOf(twice!.talk)).filter(({ messageKind }) => messageKind === 'work_result')
  await poll(resultsIn).toHaveLength(1)

  const rivals = () => Promise.all([against!.press('confirm'), against!.press('decline')])
  // Either button may win, hence the sorting in the check. `first` itself keeps the order: if it
  // is [200, 409], confirming won, and the same two presses must give [200, 409] again after the
  // restart.
  const first = (await rivals()).map(([status]) => status)
  expect(first.toSorted()).toEqual([200, 409])

  // The file no longer has the content it had when the draft was made. Confirming is refused
  // without running anything, and the draft can still be declined.
  writeFileSync(file('c.csv'), 'changed')
  expect(await edited!.press('confirm')).toMatchObject([
    409,
    { code: 'WORK_INPUT_UNAVAILABLE', executed: false },
  ])
  expect(await edited!.press('decline')).toMatchObject([200, { status: 'declined' }])
  expect(await worksOf(edited!.talk)).toEqual([])
  // Checked after a confirmed, a contested and a declined draft: none of them may leave files in
  // staging.
  expect(readdirSync(join(inbox, '.handoff-staging'))).toEqual([])

  await house.server.kill()
  await house.restart()
  expect((await rivals()).map(([status]) => status)).toEqual(first)
})

test('a restart ends the job that was being done, and an answer goes on where the question was asked', async () => {
  const talk = await begin()
  // Begins with `请跟进`, so it is taken on like the others, while `先问我` makes `takesOver` ask before
  // it claims anything.
  await ask(talk, '请跟进这件事，先问我')
  await poll(() => stateIn(talk)).toBe('awaiting_user')
  expect((await roomOf(talk)).at(-1)).toMatchObject({ content: QUESTION })
  const [cutOff, unbegun] = [await begin(), await begin()]
  await askToFollow(cutOff)
  await askToFollow(unbegun)
  await house.server.kill()
  // As if the server had died between its word and the job.
  const rooms = new Sqlite(join(house.server.workspaceRoot, '.sorvane/session-rooms.db'))
  // Only the takeover goes, while the assistant's word stays in the conversation. The next start
  // has to notice that nothing followed it and say so.
  rooms.prepare('DELETE FROM room_takeovers WHERE conversation_id = ?').run(unbegun.sessionId)
  rooms.close()
  await house.restart()
  expect((await roomOf(unbegun)).at(-1)).toMatchObject({ content: expect.stringContaining('没有接成') })
  expect(await stateIn(cutOff)).toBe('failed')
  expect((await roomOf(cutOff)).at(-1)).toMatchObject({ content: expect.stringContaining('什么都没改') })
  // Begins with `财务部`, which `house.others` answers with the marker to go on.
  await ask(talk, '财务部和销售部')
  await poll(() => stateIn(talk)).toBe('done')
  expect((await roomOf(talk)).at(-1)).toMatchObject({ content: '好，就这几个' })
  // The agent still knows what it was told in the first turn.
  const isAnswered = ({ body }: { body: object }) =>
    ['种类：跟进', '用户回答了你的追问'].every((text) => JSON.stringify(body).includes(text))
  // Both texts must be in one and the same request: the task from before the restart and the
  // answer given after it.
  expect(house.model.requests.some(isAnswered)).toBe(true)
})
