/*
 * Breaks one thing after another, from the answers of the model to the agent processes and the
 * server itself, and checks that the user is told and the conversation can go on. The scripted
 * model picks its faults by the words of the request and leaves the rest to the obedient one.
 * Server and socket are variables that are replaced after a restart, while model and workspace
 * stay. A check after each test wants a running server, so a test that ends it has to bring it
 * back.
 */
import { once } from 'node:events'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { agentProcesses, signalProcesses } from './kit/agentProcesses.ts'
import type { ChatSocket, Frame } from './kit/chatSocket.ts'
import { type Conversation, openConversation } from './kit/conversation.ts'
import { toEvents } from './kit/modelReply.ts'
import { obedientModel } from './kit/obedientModel.ts'
import { type ScriptedModel, startScriptedModel } from './kit/scriptedModel.ts'
import { type RunningServer, startServer } from './kit/startServer.ts'

let model: ScriptedModel
let server: RunningServer
let workspace: { key: string; folder: string }
let tab: ChatSocket

/**
 * Requests to shorten a conversation are known by a phrase in their instructions, as nothing else
 * here marks them.
 */
const isCompaction = (said: string) => said.includes('Respond with TEXT ONLY')
/** By the host, after the message that didn't fit. */
const isAskedFor = (said: string) => said.startsWith('far too much')
const TOO_LONG = { status: 400, message: 'prompt is too long: 250000 tokens > 200000 maximum' }

/** Half a sentence, and then an error in place of the rest. */
async function breakOff(response: ServerResponse): Promise<void> {
  response.setHeader('content-type', 'text/event-stream')
  // The last event is left out, so the text is never finished. The pauses let the pieces go out
  // one by one, as from a model that is writing.
  for (const event of toEvents({ text: 'Half a sentence that nobody will ever' }).contents.slice(0, -1)) {
    response.write(event)
    await wait(50)
  }
  // The headers have gone out with the first piece, so the status can't tell of the error any
  // more; it has to come as an event in the stream.
  response.end(
    'event: error\ndata: {"type":"error","error":{"type":"overloaded_error","message":"Busy"}}\n\n',
  )
}

beforeAll(async () => {
  model = await startScriptedModel((request) => {
    const { said, body } = request
    // A streamed request breaks off and one without streaming gets the whole answer, so the second
    // attempt succeeds.
    if (said === 'begin anew') return body.stream ? breakOff : 'A whole one.'
    // The program asks once more.
    if (/(?:^|\n)(?:be silent|\[Your previous response.*)$/.test(said)) return { text: '' }
    // The program's own attempts to shorten the conversation fail.
    if (isCompaction(said)) return isAskedFor(said) ? '<summary>We spoke.</summary>' : { error: TOO_LONG }
    // Compares the whole text, so only the first sending is refused. Once the conversation is
    // shortened, the message comes with other words around it and falls through to the obedient
    // model.
    if (said === 'far too much') return { error: TOO_LONG }
    return obedientModel(request)
  })
  server = await startServer({ ANTHROPIC_BASE_URL: model.url, ANTHROPIC_API_KEY: 'any key' })
  await server.signIn()
  workspace = await server.addWorkspace('work')
  tab = await server.openSocket()
})
afterEach(async () => {
  // Each test leaves a server that runs.
  expect(server.process.exitCode).toBeNull()
})
afterAll(async () => {
  await server.stop()
  await model.close()
})

/**
 * Reads the server anew at each call, so it also holds after a restart.
 */
const agents = () => agentProcesses(server.workspaceRoot)
/**
 * SIGKILL can't be caught, so the agents get no chance to say goodbye or to write anything down.
 */
const killAgents = () => signalProcesses(agents(), 'SIGKILL')

/**
 * Processes need a moment to disappear, so this looks repeatedly and not once.
 */
const untilNoAgentIsLeft = () => expect.poll(agents).toEqual([])

/**
 * The old socket is gone with the old server and the new one wants a sign-in, so both are done
 * again. Conversations opened before still hold the old socket and have to be opened anew by their
 * session id.
 */
async function comeBack(): Promise<void> {
  server = await server.restart()
  await server.signIn()
  tab = await server.openSocket()
}

/**
 * Gives the history as one text, so that a test can search it for words wherever they stand.
 */
const historyOf = async (sessionId: string | null): Promise<string> => {
  const session = `/api/projects/${encodeURIComponent(workspace.key)}/sessions/${sessionId}`
  return JSON.stringify(await server.json('GET', `${session}/messages`))
}
/** The same as a page that is opened now shows it. */
async function spokenIn({ sessionId }: Conversation): Promise<string[]> {
  const { messages } = JSON.parse(await historyOf(sessionId))
  // Flattens the history to what can be read. A failed run becomes the word failure, a plain text
  // stays one entry, and of a list of blocks only the texts remain: a tool call followed by "Hi"
  // gives just "Hi".
  return messages.flatMap(({ message, isRunFailure }: Frame) => {
    if (isRunFailure) return ['failure']
    const parts =
      typeof message?.content === 'string' ? [{ text: message.content }] : (message?.content ?? [])
    return parts.flatMap(({ text }: { text?: string }) => text ?? [])
  })
}
const isOf = (turn: { id: string }) => (frame: Frame) => frame.clientRequestId === turn.id

test('a refused call of the AI service is a failed turn, and the conversation goes on', async () => {
  const talk = openConversation(tab, workspace.key)
  const failed = talk.say('fail with 400')
  expect(await failed.ended).toMatchObject({ exitCode: 1, upstreamError: { retryable: false, status: 400 } })
  // The reply tells people in Chinese that the service refused the request; the raw error text
  // mustn't show through.
  expect(failed.reply()).toContain('AI 服务拒绝了本次请求')
  expect(failed.reply()).not.toContain('API Error:')
  const next = talk.say('hello again')
  expect(await next.ended).toMatchObject({ exitCode: 0, sessionId: talk.sessionId })
  expect(next.reply()).toContain('hello again')
  // The failure keeps its place between the two messages, and the refused message itself isn't
  // lost.
  expect(await spokenIn(talk)).toEqual(['fail with 400', 'failure', 'hello again', 'You said: hello again'])
})

test('half a sentence is taken back when the model begins anew', async () => {
  const turn = openConversation(tab, workspace.key).say('begin anew')
  expect(await turn.ended).toMatchObject({ exitCode: 0 })
  const texts = new Map<string, string>()
  for (const { data } of turn.frames().filter(({ type }) => type === 'claude-response-delta')) {
    // Rebuilds each block as a page would: a piece that replaces takes the place of all before it,
    // others are appended. "Half a " and "sentence" give "Half a sentence", and a replacing empty
    // piece then leaves nothing.
    texts.set(data.blockKey, data.replaces ? data.text : (texts.get(data.blockKey) ?? '') + data.text)
  }
  expect([...texts.values()]).toEqual([''])
  expect(turn.reply()).toBe('A whole one.')
})

test('a model that says nothing is no success', async () => {
  const talk = openConversation(tab, workspace.key)
  const turn = talk.say('be silent')
  expect(await turn.ended).toMatchObject({ exitCode: 1 })
  expect(turn.frames().find(({ type }) => type === 'claude-error')).toMatchObject({ code: 'EMPTY_ANSWER' })
  expect(await historyOf(talk.sessionId)).toContain('没有给出任何回答')
  // The failed turn must not block the conversation for what is said next.
  expect(await talk.say('hello').ended).toMatchObject({ exitCode: 0 })
})

test('a provider that sends its callers elsewhere never gets a message, and nobody else the key', async () => {
  // Keeps the headers of whatever arrives at the second address, where a key would show.
  const told: string[] = []
  const elsewhere = createServer((request, response) => {
    told.push(JSON.stringify(request.headers))
    response.end('{}')
  })
  const moved = createServer((request, response) => {
    // A 307 asks the client to repeat the request with the same method and body, so one that
    // followed would hand the message on. The address is filled in further down, before any
    // request can come.
    response.writeHead(307, { location: `${away}${request.url}` }).end()
  })
  // Port 0 lets the system choose a free port, which is known only once the server listens; the
  // addresses are therefore put together afterwards.
  for (const each of [elsewhere, moved]) await once(each.listen(0, '127.0.0.1'), 'listening')
  const [home, away] = [moved, elsewhere].map(
    (each) => `http://127.0.0.1:${(each.address() as AddressInfo).port}`,
  )
  // A server of its own, since the shared one is bound to the scripted model. It is stopped in any
  // case below, also when a check fails.
  const other = await startServer({
    ANTHROPIC_BASE_URL: home!,
    ANTHROPIC_API_KEY: 'a secret',
  })
  try {
    await other.signIn()
    const { key } = await other.addWorkspace('work')
    const turn = openConversation(await other.openSocket(), key).say('hello')
    expect(await turn.ended).toMatchObject({ exitCode: 1 })
    expect(turn.frames().find(({ type }) => type === 'claude-error')).toMatchObject({
      code: 'PROVIDER_REDIRECTS',
      error: expect.stringContaining(`${away}。`),
    })
    // The agent program tries out the connection.
    expect(told.join()).not.toContain('a secret')
  } finally {
    await other.stop()
    for (const each of [elsewhere, moved]) each.close()
  }
})

test('a conversation that grew too long is shortened, and the message is sent once more', async () => {
  const talk = openConversation(tab, workspace.key)
  // Gives the conversation something that can be shortened.
  await talk.say('first words').ended
  const turn = talk.say('far too much')
  const ended = await turn.ended
  expect(turn.reply()).toBe('You said: far too much')
  expect(ended).toMatchObject({ exitCode: 0 })
  // Makes sure that the host's own attempt was made, as it is the only one that this model answers
  // with a summary.
  expect(model.requests.some(({ said }) => isCompaction(said) && isAskedFor(said))).toBe(true)
  const spoken = ['first words', 'You said: first words', 'far too much', 'You said: far too much']
  // The message went out more than once but stands in the history once, and the summary isn't
  // shown as something said.
  expect(await spokenIn(talk)).toEqual(spoken)
})

test('an agent that dies is a failed turn, and the next message starts another', async () => {
  const talk = openConversation(tab, workspace.key)
  const turn = talk.say('slowly tell me')
  await tab.next('claude-response-delta', isOf(turn))
  // Ends every agent under the server's workspaces, not just the one of this turn.
  killAgents()
  expect(await turn.ended).toMatchObject({ exitCode: 1 })
  const errors = turn.frames().filter((frame) => frame.type === 'claude-error')
  // The list has to match in length, so the death is reported once and not again by each part that
  // notices it.
  expect(errors).toMatchObject([{ error: expect.stringContaining('意外中断') }])
  expect(await historyOf(talk.sessionId)).toContain('意外中断')
  expect(await talk.say('and now?').ended).toMatchObject({ exitCode: 0, sessionId: talk.sessionId })
})

test.each([
  ['dies', killAgents],
  ['is stopped in its first turn', (talk: Conversation) => talk.stop()],
])('words that an agent has taken are given back when it %s', async (_, end) => {
  const talk = openConversation(tab, workspace.key)
  const turn = talk.say('slowly tell me')
  await tab.next('claude-response-delta', isOf(turn))
  const { uuid, ok } = await talk.steer('and mind the gap')
  expect(ok).toBe(true)
  // Stopping needs the conversation; killing ignores it and takes all agents.
  end(talk)
  await turn.ended
  const isOfWords = (frame: Frame) => frame.uuid === uuid
  // The words were accepted at first. A second result with the same uuid takes that back, so a
  // page can tell which words to return, and the history keeps them as well.
  expect(await tab.next('steer-session-result', isOfWords)).toMatchObject({
    ok: false,
    reason: 'agent_ended',
  })
  expect(await historyOf(talk.sessionId)).toContain('and mind the gap')
})

test('a conversation survives the death of the server in the middle of a turn', async () => {
  const talk = openConversation(tab, workspace.key)
  await talk.say('remember the word swordfish').ended
  const cut = talk.say('slowly tell me')
  await tab.next('claude-response-delta', isOf(cut))
  await server.kill()
  // A killed server can't clear up after itself, so the agents have to go without its help before
  // another one starts.
  await untilNoAgentIsLeft()

  await comeBack()
  // Only the session id is carried over. That the request still contains the word shows that the
  // conversation was kept outside the dead processes.
  const continued = openConversation(tab, workspace.key, talk.sessionId)
  const turn = continued.say('which word?')
  expect(await turn.ended).toMatchObject({ exitCode: 0, sessionId: talk.sessionId })
  const request = model.requests.find(({ said }) => said.endsWith('which word?'))!
  expect(JSON.stringify(request.body.messages)).toContain('swordfish')
  expect(await historyOf(talk.sessionId)).toContain('which word?')
})

test('a server that stops ends its turns in words and leaves no agent behind', async () => {
  const talk = openConversation(tab, workspace.key)
  await talk.say('first words').ended
  // Asks for an agent ahead of any message, so that the stop also has to deal with one that has no
  // turn.
  tab.send({ type: 'prewarm-session', options: { projectName: workspace.key } })
  const turn = talk.say('slowly tell me')
  await tab.next('claude-response-delta', isOf(turn))
  expect(agents().length).toBeGreaterThan(0)

  // Not awaited yet, because the turn has to hear of its end over the socket while the server is
  // still shutting down.
  const stopped = server.stop()
  expect(await turn.ended).toMatchObject({ exitCode: 1 })
  expect(turn.frames().find((frame) => frame.type === 'claude-error')).toMatchObject({
    code: 'SERVER_STOPPED',
  })
  expect(await stopped).toBe(0)
  await untilNoAgentIsLeft()

  await comeBack()
  // Read from the restarted server, so the notice was written down and not just sent to the open
  // page.
  expect(await historyOf(talk.sessionId)).toContain('服务在处理这条消息时停止了')
})
