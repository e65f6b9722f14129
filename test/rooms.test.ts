import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { createEnvironment, type Environment } from '../server/base/environment.ts'
import { startSystem, stopSystem } from '../server/lifecycle.ts'
import { createSystem, type System } from '../server/system.ts'
import { type ChatSocket, openChatSocket } from './kit/chatSocket.ts'
import { cleanVariables } from './kit/cleanVariables.ts'
import { openConversation } from './kit/conversation.ts'
import { obedientModel } from './kit/obedientModel.ts'
import { type ScriptedModel, startScriptedModel } from './kit/scriptedModel.ts'
import { findFreePort } from './kit/startServer.ts'

/** The whole system in this process, so that somebody can answer for the assistant. */
let env: Environment
let system: System
let model: ScriptedModel
let workspace: string
let tab: ChatSocket

beforeAll(async () => {
  model = await startScriptedModel(obedientModel)
  const port = await findFreePort()
  const variables = cleanVariables({
    ...{ HOST: '127.0.0.1', PORT: String(port) },
    ...{ ANTHROPIC_BASE_URL: model.url, ANTHROPIC_API_KEY: 'any key' },
  })
  mkdirSync(variables.HOME!, { recursive: true })
  env = createEnvironment(variables, { logSink: () => {} })
  system = createSystem(env)
  const employee = { employeeId: 'wang', name: '小王', skills: [], directiveVersion: 1, prompt: '' }
  system.employees = { ...system.employees, resolveAssignedEmployeePrompt: async () => employee as never }
  await startSystem(system, env)

  const address = `127.0.0.1:${port}`
  let token = ''
  const post = async (path: string, body: object) => {
    const headers = { 'content-type': 'application/json', authorization: `Bearer ${token}` }
    const answer = await fetch(`http://${address}${path}`, {
      ...{ method: 'POST', headers, body: JSON.stringify(body) },
    })
    return (await answer.json()) as { token: string; project: { name: string } }
  }
  token = (await post('/api/auth/register', { username: 'somebody', password: 'a long password' })).token
  const path = join(variables.WORKSPACE_PATH!, 'sales')
  mkdirSync(path)
  workspace = (await post('/api/projects/create-manual', { path })).project.name
  tab = await openChatSocket(`ws://${address}/ws`, { token })
})
afterAll(async () => {
  await stopSystem(system, env)
  await model.close()
})

test('the assistant answers beside a working employee, who hears of it in the next turn', async () => {
  const talk = openConversation(tab, workspace)
  const ask = (clientRequestId: string) =>
    tab.send({
      ...{ type: 'room-send', sessionId: talk.sessionId, projectName: workspace, clientRequestId },
      ...{ text: '去年卖了多少？', to: { kind: 'mivo' } },
    })
  const toWang = { employeeId: 'wang' }
  await talk.say('hello', toWang).ended
  // As long as nobody can answer for it, the page is told so.
  ask('first')
  expect(await tab.next('room-send-rejected')).toMatchObject({
    ...{ clientRequestId: 'first', reason: 'no-executor', userMessage: '该参与者暂不可用' },
  })

  system.rooms.registerParticipantExecutor('mivo', {
    async run({ inbound, emit }) {
      emit({ type: 'room-message-delta', text: '42' })
      emit({ type: 'room-message-complete', text: `${inbound.text}42 件。` })
    },
  })
  const working = talk.say('run `sleep 1`', toWang)
  await tab.next('claude-response', (frame) => frame.clientRequestId === working.id)
  ask('second')
  const answer = await tab.next('room-message-complete')
  expect(answer).toMatchObject({ text: '去年卖了多少？42 件。', persisted: true })
  expect(working.frames().some((frame) => frame.type === 'claude-complete')).toBe(false)
  await working.ended

  await talk.say('and now?', toWang).ended
  await talk.say('and then?', toWang).ended
  const heard = (words: string) => {
    const request = model.requests.find(({ said, body }) => body.tools?.length && said.endsWith(words))!
    return JSON.stringify(request.body.messages.findLast(({ role }) => role === 'user'))
  }
  expect(heard('and now?')).toContain('Oza：去年卖了多少？42 件。')
  expect(heard('and then?')).not.toContain('42')
})

test('work in the background is shown, and its owner stops it alone', async () => {
  const talk = openConversation(tab, workspace)
  // The second turn runs in the process of the first.
  await talk.say('hello').ended
  const turn = talk.say('run `sleep 50` in the background')
  const hasStatus = (status: string) => (frame: { data: { tasks: { status: string }[] } }) =>
    frame.data.tasks.some((task) => task.status === status)
  const shown = await tab.next('task-executions', hasStatus('running') as never)
  const [{ taskId, attemptId, title }] = shown.data.tasks
  expect(title).toBe('sleep 50')
  const stop = { type: 'task-stop', requestId: 'stop', conversationId: talk.sessionId, taskId, attemptId }
  tab.send({ ...stop, requestId: 'wrong', conversationId: 'elsewhere' })
  expect(await tab.next('task-stop-result')).toMatchObject({ ok: false, reason: 'not_found' })
  tab.send(stop)
  expect(await tab.next('task-stop-result')).toMatchObject({ ok: true })
  const stopped = await tab.next('task-executions', hasStatus('stopped') as never)
  expect(stopped.data.tasks).toMatchObject([{ taskId, control: { state: 'confirmed' } }])
  expect(await turn.ended).toMatchObject({ exitCode: 0 })
})
