/*
 * Checks what a page receives for the events of a run, and how a run's cost is read from the
 * agent's result. Events go through the real emitter into test pages that collect the messages,
 * partly by way of a run's event sink.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import { buildMeta, createRunEventSink, getSdkRunCost, type StandardRunEvent } from './runEvents.ts'
import { createTestPage, createTestRuns } from './testRuns.ts'

/**
 * Shared by all tests here, so a test that hides a conversation has to show it again.
 */
let given: ReturnType<typeof createTestRuns>
beforeAll(() => {
  given = createTestRuns()
})
afterAll(() => given.end())

const created: StandardRunEvent = {
  type: 'conversation.updated',
  conversationId: 'c1',
  providerConversationRef: 's1',
  originalProviderConversationRef: null,
  isResumed: false,
  isNewSessionFromResume: false,
}

it('ends a run with one message that never holds an empty figure', () => {
  const { messages, sink } = createTestPage()
  const end: StandardRunEvent = {
    type: 'run.completed',
    providerConversationRef: 's1',
    exitCode: 1,
    isNewSession: false,
    totalCostUsd: null,
  }
  // The unknown cost is left out, while the missing timedOut becomes false and clientRequestId
  // stays as null.
  given.runs.emitCompatibilityEvent(sink, end, {})
  // The duration of 0 must arrive, since only null and undefined count as unknown.
  const figures = { numTurns: 2, durationMs: 0, resultSubtype: 'success', timedOut: true }
  given.runs.emitCompatibilityEvent(
    sink,
    { ...end, ...figures },
    buildMeta({ clientRequestId: 'r1', employeeId: null, capabilities: { streamText: true } }),
  )
  const message = { type: 'claude-complete', exitCode: 1, sessionId: 's1', isNewSession: false }
  expect(messages).toEqual([
    { ...message, timedOut: false, clientRequestId: null },
    { ...message, ...figures, clientRequestId: 'r1', capabilities: { streamText: true } },
  ])
})

it('adds what a message does not say itself', () => {
  const { messages, sink } = createTestPage()
  const meta = buildMeta({ runId: 'run-1', conversationId: 'c1', projectName: 'sales' })
  // The type has no entry in the table and goes out as it is. Its own projectName, "mivo", wins
  // over "sales" from the meta.
  const message = { type: 'room-message-complete', sessionId: 's1', projectName: 'mivo' }
  given.runs.emitCompatibilityEvent(sink, message, meta)
  expect(messages).toEqual([{ ...message, runId: 'run-1', conversationId: 'c1' }])
})

it('keeps a duty that works in the background from the page until it is published', () => {
  const page = createTestPage()
  const duty = createTestPage({ internalProactive: true })
  // Visibility goes by the agent's session "s1", which the event names, and not by the "c1" in the
  // meta.
  given.held.hidden.add('s1')
  given.runs.emitCompatibilityEvent(createRunEventSink(page.sink), created, { conversationId: 'c1' })
  // The event sink passes on the duty's internalProactive mark, which skips the visibility check.
  given.runs.emitCompatibilityEvent(createRunEventSink(duty.sink), created)
  expect(page.messages).toEqual([])
  expect(duty.messages).toMatchObject([{ type: 'session-created', sessionId: 's1' }])

  given.held.hidden.clear()
  given.runs.emitCompatibilityEvent(createRunEventSink(page.sink), created)
  expect(page.messages).toMatchObject([{ type: 'session-created', originalSessionId: null }])
})

it('sends to whatever is open, and to what knows no state', () => {
  const closed = createTestPage({ readyState: 3 })
  const collector = createTestPage()
  given.runs.emitCompatibilityEvent(closed.sink, created)
  // Only send is handed over, so there is no state to hold against it.
  given.runs.emitCompatibilityEvent({ send: collector.sink.send }, created)
  // Without a socket the sink has no state either, so the event gets as far as send, which then
  // does nothing.
  given.runs.emitCompatibilityEvent(createRunEventSink(null), created)
  expect(closed.messages).toEqual([])
  expect(collector.messages).toHaveLength(1)
})

// The presence of run_cost_usd decides, not its value: with null there, the 100 of the session
// isn't used instead.
it.each([
  [null, null],
  [{ total_cost_usd: 3 }, 3],
  [{ totalCostUsd: 2 }, 2],
  // The whole session's cost is no answer for one run of it.
  [{ total_cost_usd: 100, run_cost_usd: null }, null],
  [{ total_cost_usd: 100, run_cost_usd: 0 }, 0],
])('%j has cost %s', (result, cost) => expect(getSdkRunCost(result)).toBe(cost))
