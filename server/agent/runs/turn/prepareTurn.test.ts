/*
 * Plays conversations through the making of the prompt and the end of a turn, and checks that
 * whatever the agent missed reaches it once. Each test opens its own house of session and room
 * stores, says something, and then either delivers the prompt or stops the turn. Saying alone
 * marks nothing as told; only delivery does, so the order of these calls is what each test is
 * about. Results are read from the next prompt and from the session's history.
 */
import { expect, it, onTestFinished } from 'vitest'
import { createTestSessions, turnOf } from '../../../workspaces/sessions/testSessions.ts'
import { ASSISTANT, createTestRooms, EMPLOYEE, SCOPE } from '../../rooms/testRooms.ts'
import type { RunPayload } from '../request/runRequest.ts'
import type { ClaudeRunOptions } from '../types.ts'
import { endOfRun } from './completion/outcome.ts'
import { createKeepFailedTurn, createKeepTurn } from './completion/tellEnd.ts'
import type { Turn } from './openRun.ts'
import { askRoomsBesideStart, composePrompt } from './prepareTurn.ts'
import { createSteerConversation } from './runControl.ts'
import { createTestTurn } from './testTurn.ts'
import { createUnheardWords } from './unheardWords.ts'

/** Conversations on real stores. The agent program is played by the test, which decides how far it comes. */
function openHouse() {
  const { env, sessions, addWorkspace, writeTranscript, end } = createTestSessions()
  const { rooms, store, end: endRooms } = createTestRooms()
  // Both stores are closed however the test ends, so a failed expectation leaves nothing open.
  onTestFinished(async () => void (await Promise.all([end(), endRooms()])))
  const projectName = addWorkspace('sales')
  const unheardWords = createUnheardWords(env.log, { sessions })
  const keepFailedTurn = createKeepFailedTurn(env.log, { sessions }, createKeepTurn(env.log, { sessions }))
  const nothing = () => {}
  const needs = {
    rooms,
    artifacts: { guideGatedArtifacts: async () => '' },
    assistant: {
      // Hands the prompt back unchanged, so the expectations see only what unheard words and rooms
      // add.
      prepareOzaStandingTurn: async (prompt: string) => ({ prompt, onPromptDelivered: nothing }),
    },
  }
  const parts = { ...unheardWords, getStandingContextMark: () => null, setStandingContextMark: nothing }

  async function say(command: string, payload: RunPayload = {}, built: Partial<ClaudeRunOptions> = {}) {
    // The payload comes last and so wins over the defaults: a test moves to another project or
    // session by passing its own projectName or sessionId.
    const given = { command, projectName, cwd: '/sales', runId: crypto.randomUUID(), ...payload }
    const { turn } = createTestTurn(given, built)
    // The lookup of the words returns the command itself; no memory is put in front of it.
    const found = await askRoomsBesideStart(needs as never, parts, turn, async () => command)
    return { turn, prompt: await composePrompt(needs as never, parts as never, turn, found) }
  }
  /** The agent program has got the prompt, and asks the model. */
  async function deliver(turn: Turn) {
    // The mark is set before the callback runs, so whatever the callback notes belongs to a turn
    // whose model has already answered.
    turn.marks.firstRuntimeModelEventRecorded = true
    await turn.onPromptDelivered([])
  }
  async function stop(turn: Turn) {
    turn.handle.markAborted()
    await keepFailedTurn(turn, endOfRun(turn, null))
  }
  // Entries from a transcript hold their text under message, others directly in content; both come
  // out as bare content, so they can be compared in one list.
  const historyOf = async (id: string) =>
    (await sessions.getSessionHistory(projectName, id, '1')).messages.map(
      ({ message, content }) => (message as { content: unknown } | undefined)?.content ?? content,
    )
  return {
    ...unheardWords,
    rooms,
    sessions,
    store,
    projectName,
    writeTranscript,
    say,
    deliver,
    stop,
    historyOf,
  }
}

/**
 * What a transcript holds after a stop. It has the type of a user's entry, yet the histories
 * expected below leave it out.
 */
const INTERRUPTED = {
  type: 'user',
  sessionId: 's1',
  message: { role: 'user', content: [{ type: 'text', text: '[Request interrupted by user]' }] },
}

it('tells an agent that was stopped too early with the next message what it has missed, once', async () => {
  const house = openHouse()
  house.writeTranscript(house.projectName, 's1', [...turnOf('s1', 'hello', { minutesAgo: 5 }), INTERRUPTED])
  const { turn: early } = await house.say('paint it teal')
  // The prompt has been sent off, but no model event followed and the transcript lacks the words.
  // That still counts as not heard.
  early.protection.runPromptDispatched = true
  await house.stop(early)
  // Like any stopped turn, and no failure.
  expect((await house.historyOf('s1')).slice(2)).toEqual(['paint it teal'])

  // The same words again aren't doubled by the kept ones. This prompt is never delivered, so the
  // kept words stay unheard for the next one.
  expect((await house.say('paint it teal')).prompt).toBe('paint it teal')
  // A typed command works only at the very start of a prompt, so nothing may be put in front of
  // it, and what is unheard has to wait.
  expect((await house.say('/compact')).prompt).toBe('/compact')
  // This one doesn't reach the agent either.
  const { turn: second } = await house.say('and the door')
  await house.stop(second)
  const { turn, prompt } = await house.say('go on with that')
  // Both stopped messages come in the order they were said, before the new one. The s flag lets
  // the dots run across line breaks.
  expect(prompt).toMatch(/没有送到你这里.*\npaint it teal\n\nand the door\n.*\n\ngo on with that$/s)
  await house.deliver(turn)
  expect((await house.say('and then?')).prompt).toBe('and then?')
})

it('keeps nothing of a stopped turn whose words the agent has, and shows once what it writes down late', async () => {
  const house = openHouse()
  const { turn: written } = await house.say('paint it teal')
  written.protection.runPromptDispatched = true
  // The transcript has the words before the turn is stopped, which proves that the agent got them
  // even without a model event.
  house.writeTranscript(house.projectName, 's1', [turnOf('s1', 'paint it teal')[0]!, INTERRUPTED])
  await house.stop(written)
  const { turn: answered } = await house.say('and the door')
  await house.deliver(answered)
  await house.stop(answered)
  // Neither turn left anything behind: the first was found in the transcript, the second had an
  // answer from the model.
  expect(await house.sessions.getSessionMetadata(house.projectName, 's1', '1')).toBeUndefined()

  const { turn: late } = await house.say('be quick')
  late.protection.runPromptDispatched = true
  await house.stop(late)
  // Now the order is reversed: the turn was kept when it stopped, and the transcript catches up
  // afterwards. The history must not show the words twice, nor the next prompt repeat them.
  house.writeTranscript(house.projectName, 's1', [turnOf('s1', 'be quick')[0]!, INTERRUPTED])
  expect(await house.historyOf('s1')).toEqual(['be quick'])
  expect((await house.say('go on')).prompt).toBe('go on')
})

it('keeps what was said before the agent had a session, and lets go of it with what is cleared', async () => {
  const house = openHouse()
  // With no session yet, the id that the page made up is all that ties its messages together.
  const page = { sessionId: null, conversationId: null, clientSessionId: 'new-session-1' }
  const { turn: early } = await house.say('paint it teal', page)
  await house.stop(early)
  const { turn, prompt } = await house.say('go on with that', page)
  expect(prompt).toContain('paint it teal')
  // Moves what was kept under the page's id to the session that the agent has named. The turn gets
  // that id too, before delivery notes the words as heard.
  await house.followSession(turn, 'new-session-1', 's1')
  turn.sessionId = 's1'
  expect(await house.historyOf('s1')).toEqual(['paint it teal'])
  await house.deliver(turn)
  expect((await house.say('and then?')).prompt).toBe('and then?')

  const { turn: another } = await house.say('and the door', page)
  await house.stop(another)
  // Following a turn that clears the conversation drops the kept words instead of moving them, so
  // the new session begins empty.
  await house.followSession((await house.say('/clear', page)).turn, 'new-session-1', 's2')
  expect(await house.historyOf('s2')).toEqual([])
})

it('tells what happened in the room until a prompt with it has arrived', async () => {
  const house = openHouse()
  const begun = house.store.beginMessage({
    scope: SCOPE,
    author: ASSISTANT,
    inbound: { authorId: '1', text: 'how many?' },
  })
  // Also narrows the type, so that the message can be read below.
  if (!begun.ok) throw new Error(begun.reason)
  const { message_id: messageId } = begun.message
  house.store.completeMessage({ scope: SCOPE, messageId, content: 'forty-two' })
  const room = { projectName: SCOPE.workspaceId, sessionId: SCOPE.conversationId }
  const say = () =>
    house.say('go on', room, { employeeContext: { employeeId: EMPLOYEE.id } } as Partial<ClaudeRunOptions>)

  const { turn: stopped, prompt } = await say()
  expect(prompt).toContain('forty-two')
  await house.stop(stopped)
  // The stopped turn's prompt held the answer but never arrived, so the room tells it again.
  const { turn, prompt: again } = await say()
  expect(again).toContain('forty-two')

  const pushed: string[] = []
  let ok = false
  const runtime = {
    // push returns the new length, which is above zero, so an accepted message yields { ok: true
    // }. A refused one is not recorded.
    pushInput: (message: string) => (ok ? pushed.push(message) && { ok } : { ok, reason: 'input_refused' }),
  }
  const needs = { rooms: house.rooms, live: { buildStreamUserMessage: (words: string) => words } }
  const locate = () => ({ run: turn, runtime, reason: null })
  const steer = createSteerConversation({ info() {} } as never, needs as never, locate as never)
  // The turn's own prompt is on its way with it.
  ok = true
  await steer('talk', { text: 'quickly' })
  // From here on the turn's own prompt no longer counts as under way, and its delivery callback
  // was never called, so the answer is still untold.
  turn.marks.firstRuntimeModelEventRecorded = true
  ok = false
  // Refused, so the catch-up it carried doesn't count as told; the next accepted message has to
  // bring it.
  await steer('talk', { text: 'more quickly' })
  ok = true
  await steer('talk', { text: 'please' })
  await steer('talk', { text: 'thank you' })
  // Of four messages three got through: the first bare, 'please' with the answer in front, and the
  // last bare again because the answer has been told by then.
  expect(pushed).toEqual(['quickly', expect.stringMatching(/forty-two.*please$/s), 'thank you'])
  expect((await say()).prompt).toBe('go on')
})
