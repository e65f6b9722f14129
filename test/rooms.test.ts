/*
 * Puts questions to an assistant beside a running conversation and checks what the page is shown,
 * what the model was sent and what the history keeps. A real server talks to a scripted model,
 * whose recorded requests serve as evidence. The tests share one model, one server and one socket,
 * while each opens a conversation of its own. The restart tests put a new server and socket into
 * the shared variables, so helpers must read these at the time of the call.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { ChatSocket, Frame } from './kit/chatSocket.ts'
import { type Conversation, openConversation } from './kit/conversation.ts'
import { obedientModel } from './kit/obedientModel.ts'
import { type ScriptedModel, startScriptedModel } from './kit/scriptedModel.ts'
import { type RunningServer, startServer } from './kit/startServer.ts'

let model: ScriptedModel
let server: RunningServer
let workspace: { key: string; folder: string }
let tab: ChatSocket

beforeAll(async () => {
  // One question gets a reply that stops after its first words, which the test of broken answers
  // needs. Other requests go to the obedient model.
  model = await startScriptedModel((request) =>
    request.said === '有几件事？' ? { text: '一共三件：第一件', breakOff: true } : obedientModel(request),
  )
  server = await startServer({ ANTHROPIC_BASE_URL: model.url, ANTHROPIC_API_KEY: 'any key' })
  await server.signIn()
  workspace = await server.addWorkspace('sales')
  tab = await server.openSocket()
})
afterAll(async () => {
  await server.stop()
  await model.close()
})

/** Asks the assistant something beside a conversation, as the page does. */
function ask({ sessionId }: Conversation, text: string, projectName = workspace.key) {
  // The socket carries frames of several requests at once, so a fresh id marks this question and
  // the filter picks out the frames that belong to it.
  const clientRequestId = crypto.randomUUID()
  const isMine = (frame: Frame) => frame.clientRequestId === clientRequestId
  const place = { sessionId, projectName }
  tab.send({ type: 'room-send', ...place, clientRequestId, text, to: { kind: 'mivo' } })
  // The question has been sent by now. The caller may await a frame with next, or read with shown
  // the text that has streamed in so far.
  return {
    next: (type: string) => tab.next(type, isMine),
    shown: () =>
      tab.frames
        .filter((frame) => isMine(frame) && frame.type === 'room-message-delta')
        .map((frame) => frame.text)
        .join(''),
  }
}

const historyOf = async ({ sessionId }: Conversation): Promise<Frame[]> => {
  const session = `/api/projects/${encodeURIComponent(workspace.key)}/sessions/${sessionId}`
  return (await server.json('GET', `${session}/messages`)).messages
}
/** What the model was sent with the question. */
const requestWith = (words: string) =>
  model.requests.findLast(({ said, body }) => !body.tools && said.includes(words))!.body

test('the assistant answers while the agent goes on working', async () => {
  const talk = openConversation(tab, workspace.key)
  await talk.say('the code word is swordfish').ended
  // The loop runs until a file named go exists, which keeps the agent's turn open for as long as
  // the test needs.
  const working = talk.say('run `while [ ! -f go ]; do sleep 0.1; done`')
  // Without this wait the question could be asked before the agent has begun, and the test would
  // not show that both work at once.
  await tab.next('claude-response', (frame) => frame.clientRequestId === working.id)

  const question = ask(talk, '刚才说了什么？')
  const answer = await question.next('room-message-complete')
  expect(answer).toMatchObject({ text: 'You said: 刚才说了什么？', persisted: true, retrieved: false })
  expect(question.shown()).toBe(answer.text)
  // Must be checked before go is written, since the turn may end at any moment after that.
  expect(working.frames().some((frame) => frame.type === 'claude-complete')).toBe(false)
  writeFileSync(join(workspace.folder, 'go'), '')
  expect(await working.ended).toMatchObject({ exitCode: 0 })

  const { system, messages } = requestWith('刚才说了什么')
  // The s flag lets the dots cross line breaks, so this checks that the three pieces stand in this
  // order anywhere in the prompt.
  expect(system).toMatch(/你是 Oza.*## 声音.*日期：/s)
  expect(JSON.stringify(messages)).toContain('[用户] the code word is swordfish')
  const kept = (await historyOf(talk)).find((message) => message.roomMessageId === answer.messageId)
  expect(kept).toMatchObject({ content: answer.text, author: { kind: 'mivo', name: 'Oza' } })
})

test('a question about the organisation’s records is answered from them', async () => {
  const talk = openConversation(tab, workspace.key)
  await talk.say('hello').ended
  const answer = await ask(talk, '我们这周记了什么？').next('room-message-complete')
  expect(answer.usage).toMatchObject({ org_facts: true, retrieved: false })
  // The facts are expected in the last message, the one with the question, and not in the system
  // prompt.
  expect(requestWith('这周记了什么').messages.at(-1)!.content).toContain('组织里还没有任何表')
})

test('an answer that breaks off keeps its words, on the page and in the history', async () => {
  const talk = openConversation(tab, workspace.key)
  await talk.say('hello').ended
  const failed = await ask(talk, '有几件事？').next('room-message-error')
  // The words that arrived come first, then a blank line, then a notice of the interruption.
  expect(failed).toMatchObject({
    reason: 'incomplete-stream',
    text: expect.stringMatching(/^一共三件：第一件\n\n.*中断/),
  })
  expect(JSON.stringify(await historyOf(talk))).toContain('一共三件：第一件')
})

// A stopped server can still save the words and add a notice, while a killed one leaves an empty
// message. The ends are wrapped in functions because the table is built before beforeAll has set
// the server.
test.each([
  ['is restarted', () => server.stop(), /^One word.*\n\n.*中断/s],
  ['dies', () => server.kill(), /^$/],
])('an answer has an end when the server %s, and the next question is answered', async (_, end, words) => {
  const talk = openConversation(tab, workspace.key)
  await talk.say('hello').ended
  // The first delta proves that the answer is under way, and gives the id by which it is found
  // after the restart.
  const { messageId } = await ask(talk, 'slowly tell me').next('room-message-delta')
  await end()
  // The shared variables must take the new server and socket, as later tests and afterAll go on
  // with them.
  server = await server.restart()
  await server.signIn()
  tab = await server.openSocket()
  const kept = (await historyOf(talk)).find((message) => message.roomMessageId === messageId)
  expect(kept).toMatchObject({
    status: 'degraded',
    reason: 'interrupted',
    content: expect.stringMatching(words),
  })
  // The interrupted answer must not block the conversation for the next question.
  expect(await ask(talk, '还在吗？').next('room-message-complete')).toMatchObject({ persisted: true })
})

test('in its own workspace the assistant speaks as itself', async () => {
  const projects: Frame[] = await server.json('GET', '/api/projects')
  const own = projects.find((project) => project.type === 'mivo')!
  await openConversation(tab, own.name).say('who are you?').ended
  // Requests that offer tools are the agent's, which sets them apart from answers given beside a
  // conversation.
  const request = model.requests.find(({ said, body }) => body.tools?.length && said === 'who are you?')!
  expect(JSON.stringify(request.body)).toMatch(/你是 Oza.*## 长期吩咐/)
})

test('an employee hears once what the assistant has answered', async () => {
  const office = await server.addWorkspace('office')
  const staff = '/api/mivo/employees'
  const { employeeId } = (await server.json('POST', staff, { name: '小王' })).data
  await server.json('POST', `${staff}/${employeeId}/assign`, { workspaceId: office.key })
  const talk = openConversation(tab, office.key)
  await talk.say('hello').ended
  await ask(talk, '去年卖了 42 件吗？', office.key).next('room-message-complete')
  expect(JSON.stringify(requestWith('去年卖了').messages)).toContain('[小王] You said: hello')
  // Two turns are needed: the first must pass on the assistant's answer, the second must not
  // repeat it.
  await talk.say('and now?').ended
  await talk.say('and then?').ended
  const heard = (words: string) => {
    const request = model.requests.find(({ said, body }) => body.tools?.length && said.endsWith(words))!
    // Looks at the last user message alone, so that words from earlier turns in the same request
    // don't count as heard again.
    return JSON.stringify(request.body.messages.findLast(({ role }) => role === 'user'))
  }
  expect(heard('and now?')).toContain('Oza：You said: 去年卖了 42 件吗？')
  expect(heard('and then?')).not.toContain('42')
})
