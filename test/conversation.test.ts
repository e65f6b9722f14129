/*
 * Holds whole conversations with a running server over chat sockets, with a scripted model in the
 * place of the AI service. What is said through a conversation gives back a turn, and the tests
 * compare the frames, reply and end of that turn with the files in the workspace and with the
 * requests that the model has recorded. Server, model, workspace and first socket are shared, so
 * files and recorded requests of one test are still there for the next. Tests about how a
 * conversation begins or is cleared open their own; the others go on in a shared one, where their
 * order counts.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { agentGroupOf } from './kit/agentProcesses.ts'
import type { ChatSocket, Frame } from './kit/chatSocket.ts'
import { type Conversation, openConversation } from './kit/conversation.ts'
import { obedientModel } from './kit/obedientModel.ts'
import { type ScriptedModel, startScriptedModel } from './kit/scriptedModel.ts'
import { type RunningServer, startServer } from './kit/startServer.ts'

let model: ScriptedModel
let server: RunningServer
/**
 * The key opens conversations and goes into API paths; the folder is where the tests look at the
 * files themselves.
 */
let workspace: { key: string; folder: string }
let tab: ChatSocket
/** In which those go on that don't ask how one begins. */
let talk: Conversation

// The model starts first, because the server is given its address at the start. Signing in comes
// before the workspace and the socket.
beforeAll(async () => {
  model = await startScriptedModel(obedientModel)
  server = await startServer({ ANTHROPIC_BASE_URL: model.url, ANTHROPIC_API_KEY: 'any key' })
  await server.signIn()
  workspace = await server.addWorkspace('销售')
  // Lies there before the first turn, so that the undo can be shown to take away no more than the
  // turn has added.
  writeFileSync(join(workspace.folder, 'kept.txt'), 'kept')
  tab = await server.openSocket({ clientInstanceId: 'first' })
  talk = openConversation(tab, workspace.key)
})
afterAll(async () => {
  await server.stop()
  await model.close()
})

const typesOf = (frames: Frame[]) => frames.map((frame) => frame.type)

test('a turn writes a file between two protection points, and its undo takes the file away', async () => {
  const turn = talk.say('please write notes.txt "hello there"')
  // The session is new because nothing was said in the shared conversation before. A test that
  // speaks in it and is put ahead of this one would change that.
  expect(await turn.ended).toMatchObject({ type: 'claude-complete', exitCode: 0, isNewSession: true })
  expect(turn.reply()).toContain('Done')
  expect(readFileSync(join(workspace.folder, 'notes.txt'), 'utf8')).toBe('hello there')
  // Where scripts look for it, also in a folder that people have made themselves.
  expect(existsSync(join(workspace.folder, '.kavro'))).toBe(true)

  const streamed = turn.frames().filter((frame) => frame.type === 'claude-response-delta')
  const last = turn.frames().findLast((frame) => frame.type === 'claude-response')!
  // Pieces of several blocks can come in one turn, so they are sorted by block key before they are
  // joined. Pieces such as "Do" and "ne" would have to give exactly the "Done" of the finished
  // message.
  const ofLast = streamed.filter((frame) => frame.data.blockKey === last.data.blockKeys[0])
  expect(ofLast.map((frame) => frame.data.text).join('')).toBe(last.data.message.content[0].text)

  const summary = await tab.next('run-change-summary', (frame) => frame.clientRequestId === turn.id)
  // An array has to match in length too, so notes.txt is the only change: neither kept.txt nor
  // .kavro, which are both in the folder, may be listed.
  expect(summary.files).toMatchObject([{ path: 'notes.txt', status: 'A' }])
  const snapshots = `/api/projects/${encodeURIComponent(workspace.key)}/snapshots`
  // The way back leads to the point before the turn, where notes.txt didn't exist yet.
  await server.json('POST', `${snapshots}/${summary.preRef}/rollback`)
  expect(existsSync(join(workspace.folder, 'notes.txt'))).toBe(false)
  expect(existsSync(join(workspace.folder, 'kept.txt'))).toBe(true)
})

test('questions and permissions wait for the user, whose answers reach the model', async () => {
  const asking = talk.say('ask me something')
  const question = await asking.card()
  expect(question.kind).toBe('question')
  // It stays when the user says more meanwhile than the conversation can take.
  const waiting = talk.say('and then?')
  // One message runs and one waits, so this third one fails at once, while the question is still
  // open. The second isn't awaited here: it can't begin before the question is answered, and the
  // test would hang.
  expect(await talk.say('too much').ended).toMatchObject({ exitCode: 1 })
  // Only now can the first turn go on. Its reply repeats the colour, which shows that the answer
  // got as far as the model.
  expect(await talk.answer(question, { answers: { 'Which colour?': 'Blue' } })).toMatchObject({
    type: 'tool-result-accepted',
  })
  await asking.ended
  expect(asking.reply()).toContain('Blue')
  // The shared conversation has to be free again before the next part, and the request of this
  // message is looked up further down.
  await waiting.ended
  // A second click on a card that is gone is told, so that the page can take it away.
  expect(await talk.answer({ ...question, id: 'question:gone', toolUseId: 'gone' }, {})).toMatchObject({
    type: 'tool-result-error',
    recoverable: true,
  })

  // Without this preset the commands of the other tests run unasked; with it the command is held
  // back until somebody decides.
  const refused = talk.say('run `echo 5 > five.txt`', { approvalPreset: 'ask' })
  const permission = await refused.card()
  expect(permission.request.input).toMatchObject({ toolName: 'Bash' })
  await talk.answer(permission, { decision: 'deny', message: 'not today' })
  // A refusal is no failure of the turn: the model hears the reason, answers with it, and the turn
  // ends as usual.
  expect(await refused.ended).toMatchObject({ exitCode: 0 })
  expect(refused.reply()).toContain('not today')
  expect(existsSync(join(workspace.folder, 'five.txt'))).toBe(false)

  // Its process gets the tools that words call for when they do.
  const publishing = '把这个产物发布到工作台'
  await talk.say(publishing).ended
  // Takes the first recorded request that says exactly these words and offers tools; those without
  // a tool list are passed over. If there is none, the lookup itself throws.
  const toolsFor = (words: string) =>
    model.requests.find(({ said, body }) => body.tools && said === words)!.body.tools!.map(({ name }) => name)
  // Both messages belong to the same conversation, so the difference comes from the words and not
  // from another start.
  expect(toolsFor('and then?')).not.toContain('mcp__artifact__list_artifacts')
  expect(toolsFor(publishing)).toContain('mcp__artifact__list_artifacts')
})

test('a second tab follows the turn and stops it, and the turn ends once', async () => {
  const other = await server.openSocket({ clientInstanceId: 'second' })
  const turn = openConversation(tab, workspace.key).say('slowly tell me')
  // The conversation began in the first tab, so the second one learns its session from this frame,
  // which carries the request id of the other tab's turn.
  const { sessionId } = await other.next('session-created', (frame) => frame.clientRequestId === turn.id)
  // Once text is flowing, the stop hits a reply under way and not an agent that is still starting.
  await other.next('claude-response-delta', (frame) => frame.clientRequestId === turn.id)

  const continued = openConversation(other, workspace.key, sessionId)
  // It waits, and the stop doesn't mean it.
  const next = continued.say('and now?')
  await other.next('claude-status', (frame) => frame.data.phase === 'queued_turn')
  continued.stop()
  // One stop is told in two ways: this tab gets a completion with a reason, the one that asked
  // gets an abort. Its turn must not see a completion or an error as well, or it would end twice.
  expect(await other.next('claude-complete')).toMatchObject({ sessionId, reason: 'aborted' })
  expect(await turn.ended).toMatchObject({ type: 'session-aborted', sessionId })
  expect(await next.ended).toMatchObject({ exitCode: 0, sessionId })
  expect(next.reply()).toContain('and now?')
  expect(typesOf(turn.frames())).not.toContain('claude-complete')
  expect(typesOf(turn.frames())).not.toContain('claude-error')
  await other.close()
})

test('a stop while the agent still starts keeps the words from it until the next message', async () => {
  // Hides the shared conversation of the same name, since this one has to begin without a session.
  const talk = openConversation(tab, workspace.key)
  const early = talk.say('slowly start')
  const { conversationId } = await tab.next('claude-status', (frame) => frame.clientRequestId === early.id)
  // The stop has to fall between the start of the process and the creation of the session, so the
  // look is repeated every 5 ms. The loop has no limit of its own; if no process appears, the time
  // limit of the test ends it.
  while (!agentGroupOf(conversationId, server.output())) await wait(5)
  talk.stop()
  expect(await early.ended).toMatchObject({ type: 'session-aborted' })
  expect(typesOf(early.frames())).not.toContain('session-created')

  const next = talk.say('go on with that')
  expect(await next.ended).toMatchObject({ exitCode: 0 })
  // The stopped words are handed over together with the new ones, in front of them, so only the
  // end of the request can be compared.
  const request = model.requests.find(({ said }) => said.endsWith('go on with that'))!
  expect(request.said).toContain('slowly start')
  const session = `/api/projects/${encodeURIComponent(workspace.key)}/sessions/${talk.sessionId}`
  const { messages } = await server.json('GET', `${session}/messages`)
  const shown = messages.map(({ message }: Frame) => message?.content).filter((said: unknown) => said)
  // The model got both messages in one request, yet the history keeps them apart: two texts of the
  // user, then the blocks of one answer.
  expect(shown).toEqual(['slowly start', 'go on with that', [expect.objectContaining({ type: 'text' })]])
})

test('while a turn runs one more message waits, a third is refused, and words can be added', async () => {
  // Runs until a file named go appears, so the test decides how long the turn lasts and depends on
  // no pause.
  const first = talk.say('run `while [ ! -f go ]; do sleep 0.1; done; echo over`')
  await tab.next('claude-response', (frame) => frame.clientRequestId === first.id)
  const waiting = talk.say('what comes next')
  // Until this is confirmed, it isn't certain which of the two later messages has the waiting
  // place and which is refused.
  await tab.next(
    'claude-status',
    (frame) => frame.clientRequestId === waiting.id && frame.data.phase === 'queued_turn',
  )
  const refused = talk.say('too much')
  await refused.ended
  expect(refused.frames().find((frame) => frame.type === 'claude-error')).toMatchObject({
    code: 'LIVE_SESSION_BUSY',
  })
  // Added words go into the running turn and need no waiting place, so they are accepted although
  // that place is taken.
  const added = await talk.steer('and be brief')
  expect(added).toMatchObject({ ok: true })

  writeFileSync(join(workspace.folder, 'go'), '')
  expect(await first.ended).toMatchObject({ exitCode: 0 })
  expect(await waiting.ended).toMatchObject({ exitCode: 0 })
  expect(waiting.reply()).toContain('what comes next')
  // Searches the requests of all tests so far, so the "too much" that was refused during the
  // question is covered too.
  const all = JSON.stringify(model.requests.map(({ body }) => body.messages))
  expect(all).toContain('and be brief')
  expect(all).not.toContain('too much')
  // A page that lost its connection asks once more.
  expect(await talk.steer('and be brief', added.uuid)).toEqual(added)
  // Without the earlier uuid these are new words, and no turn is running that could take them.
  expect(await talk.steer('too late')).toMatchObject({ ok: false })
})

test('work in the background is shown, and its owner stops it alone', async () => {
  // This turn runs in the process of an earlier one.
  const turn = talk.say('run `sleep 50` in the background')
  // Builds a filter for frames. It describes just the part of the frame that it reads, hence the
  // casts where it is handed over.
  const hasStatus = (status: string) => (frame: { data: { tasks: { status: string }[] } }) =>
    frame.data.tasks.some((task) => task.status === status)
  const shown = await tab.next('task-executions', hasStatus('running') as never)
  const [{ taskId, attemptId, title }] = shown.data.tasks
  expect(title).toBe('sleep 50')
  // There is no reply any more that this could stop.
  await tab.next('claude-status', (frame) => frame.data.phase === 'background')
  // Aims at the reply alone, so the task has to survive it; the accepted stop below shows that it
  // did.
  talk.stop('reply')
  const stop = { type: 'task-stop', requestId: 'stop', conversationId: talk.sessionId, taskId, attemptId }
  // The ids of the task are right and only the conversation is wrong, so knowing the ids isn't
  // enough. The answer is awaited before the proper stop goes out, as both are answered with the
  // same type of frame.
  tab.send({ ...stop, requestId: 'wrong', conversationId: 'elsewhere' })
  expect(await tab.next('task-stop-result')).toMatchObject({ ok: false, reason: 'not_found' })
  tab.send(stop)
  expect(await tab.next('task-stop-result')).toMatchObject({ ok: true })
  const stopped = await tab.next('task-executions', hasStatus('stopped') as never)
  expect(stopped.data.tasks).toMatchObject([{ taskId, control: { state: 'confirmed' } }])
  expect(await turn.ended).toMatchObject({ exitCode: 0 })
})

test('a message that comes before the conversation has its name belongs to it', async () => {
  const talk = openConversation(tab, workspace.key)
  const first = talk.say('my word is swordfish')
  // Sent before any session id has come back. Both turns have to end in the same session, and the
  // second request has to contain the first message.
  const second = talk.say('which word was it?')
  const { sessionId } = await first.ended
  expect(await second.ended).toMatchObject({ exitCode: 0, sessionId })
  const request = model.requests.find(({ said }) => said.endsWith('which word was it?'))!
  expect(JSON.stringify(request.body.messages)).toContain('swordfish')
})

test('a conversation that was cleared goes on as another, and the old one can be taken up again', async () => {
  const talk = openConversation(tab, workspace.key)
  const { sessionId } = await talk.say('my word is marlin').ended
  const clearing = talk.say('/clear')
  // The page doesn't know yet how the other one is called.
  const other = openConversation(tab, workspace.key, sessionId)
  // Sent under the old session while the clearing is under way, it has to follow into the new one,
  // also with the card that it raises.
  const next = other.say('ask me whether there is a word')
  const cleared = await clearing.ended
  expect(cleared.sessionId).not.toBe(sessionId)
  await other.answer(await next.card(), { answers: { Colour: 'Red' } })
  expect(await next.ended).toMatchObject({ exitCode: 0, sessionId: cleared.sessionId })
  const old = openConversation(tab, workspace.key, sessionId)
  // The cleared session still exists under its id, and its earlier words go to the model again.
  expect(await old.say('which word, again?').ended).toMatchObject({ exitCode: 0, sessionId })
  const request = model.requests.find(({ said }) => said.endsWith('which word, again?'))!
  expect(JSON.stringify(request.body.messages)).toContain('marlin')

  // What becomes of it then is no matter of the other one, which has its process.
  await old.say('/clear').ended
  // Waits for another file than the earlier test, because go still lies in the shared workspace
  // and would end the loop at once.
  const working = old.say('run `while [ ! -f on ]; do sleep 0.1; done`')
  await tab.next('claude-response', (frame) => frame.clientRequestId === working.id)
  // Deletes the session from before the clearing while its successor is at work; that turn has to
  // finish undisturbed.
  await server.json('DELETE', `/api/projects/${encodeURIComponent(workspace.key)}/sessions/${sessionId}`)
  writeFileSync(join(workspace.folder, 'on'), '')
  expect(await working.ended).toMatchObject({ type: 'claude-complete', exitCode: 0 })
})

test('a typed command that could not run says why', async () => {
  const compact = openConversation(tab, workspace.key).say('/compact')
  await compact.ended
  expect(compact.reply()).toContain('No messages to compact')

  // Nobody was asked whether this may run: the agent hears that it didn't.
  const commands = join(workspace.folder, '.claude/commands')
  mkdirSync(commands, { recursive: true })
  // A command file may name a shell command this way, which is carried out before the text goes to
  // the model. The file ran would betray it.
  writeFileSync(join(commands, 'tidy.md'), 'Gone: !`touch ran`')
  const tidy = openConversation(tab, workspace.key).say('/tidy')
  await tidy.ended
  expect(tidy.reply()).toContain('not run')
  expect(existsSync(join(workspace.folder, 'ran'))).toBe(false)
})
