/*
 * Checks what createRunCommand puts around a turn, with the turn itself replaced by a small body
 * that each test supplies. The start helper runs that body and hands back the promise of the run
 * together with a list of side-channel events that fills up meanwhile. The tests then compare the
 * result, the events and the keys still held on the organisation, for turns that complete, stop,
 * fail or never begin. The last test turns to listing, stopping and steering while nothing runs.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { createRunEventSink } from '../request/runEvents.ts'
import type { RunPayload } from '../request/runRequest.ts'
import { createTestPage, createTestRuns } from '../request/testRuns.ts'
import { createTakeResult } from './messages/agentMessages.ts'
import { createRunCommand, type DispatchedRequest } from './runCommand.ts'
import { createTestTurn, resultOf } from './testTurn.ts'

let given: ReturnType<typeof createTestRuns>
// Made anew for every test, so a workspace archived in one isn't archived in the next.
beforeEach(() => {
  given = createTestRuns()
})
afterEach(() => given.end())

const request = { command: 'Hello', projectName: 'sales', cwd: '/w/sales', clientRequestId: 'r1', novelty: 1 }

/** Runs a turn with the given body and keeps what the side channel tells. */
function start(body: (request: DispatchedRequest) => unknown, payload: RunPayload = request) {
  const events: string[] = []
  // Already a run event sink, so the command uses it as it is instead of wrapping it, and the
  // listener below hears its events.
  const eventSink = createRunEventSink(createTestPage().sink, {
    onRuntimeEvent: ({ type, stage }) => void events.push(`${type} ${stage}`),
  })
  const executeTurn = async (dispatched: DispatchedRequest) => body(dispatched)
  // The stub comes after the spread and so replaces only the turn; the other parts stay as
  // createTestRuns gives them.
  const runCommand = createRunCommand(given.needs, { ...given.runs, executeTurn })
  return { events, ended: runCommand(payload, eventSink) }
}

it('gives the body the request as it came, holds the organisation and measures the turn', async () => {
  let dispatched: DispatchedRequest | undefined
  const { ended } = start((received) => {
    dispatched = received
    // The hold is there before the body starts. The workspace id falls back to the project name,
    // hence "sales" twice, and the missing projectPath adds no fourth key.
    expect(given.held.organisation).toEqual(['sales', 'sales', '/w/sales'])
    const { telemetry } = received.__runtime30
    telemetry.meta.providerConversationRef = 's1'
    telemetry.mark('first_text')
    expect(telemetry.mark('background_wait_started', { tasks: 1 })).toMatchObject({ tasks: 1 })
  })
  const { metrics, ...result } = await ended

  expect(dispatched).toMatchObject({ ...request, channel: 'interactive' })
  expect(dispatched).not.toHaveProperty('userMessage')
  // The session id set on the telemetry inside the body comes back through its final metrics.
  // Without a structured task there is no "structured" key.
  expect(result).toEqual({ status: 'completed', conversationId: null, providerConversationRef: 's1' })
  // What a page calls its message names no run: somebody else's may have the same name.
  expect(dispatched!.runId).toMatch(/^[0-9a-f-]{36}$/)
  expect(metrics).toMatchObject({ runId: dispatched!.runId, workspaceId: 'sales', runtimeMode: '3.0' })
  expect(Object.keys(metrics.stages)).toEqual(['request_normalized', 'first_text', 'completed'])
  expect(given.held.organisation).toEqual([])
})

it('hands over what a structured task has brought, or why it has brought nothing', async () => {
  const outputFormat = { type: 'json_schema', schema: { type: 'object', required: ['total'] } }
  const task = { ...request, structuredTask: { id: 'sum', outputFormat } }
  const answer = async (result: object) => {
    const { ended } = start(({ __runtime30 }) => {
      const { turn } = createTestTurn(task)
      const needs = {
        progress: { telemetry: { recordSdkSessionCost: () => null } },
        models: { rememberGatewayModels() {} },
      }
      const reports = { dropLiveStatus() {}, emitStatus() {} }
      // The result is written to the test turn's own context, so it is copied into the one that
      // the command reads after the body. The command's telemetry has to survive the copy, since
      // it measures the end.
      createTakeResult(given.env.log, needs as never, reports as never)(turn, resultOf(result))
      Object.assign(__runtime30, turn.runtime30, { telemetry: __runtime30.telemetry })
    }, task)
    return (await ended).structured
  }
  const structured_output = { total: 3 }
  // The error has to be null and not undefined, or the command would leave out "structured"
  // altogether.
  expect(await answer({ structured_output })).toEqual({ output: structured_output, error: null })
  expect(await answer({ structured_output: {} })).toEqual({
    output: {},
    error: { code: 'structured_output_invalid', specId: 'sum', errors: ['missing total'] },
  })
  expect(await answer({ subtype: 'error_max_turns' })).toMatchObject({
    error: { code: 'max_turns_exceeded' },
  })
})

const failure = (fields: object) => Object.assign(new Error('over'), fields)
it.each([
  ['was stopped and returns', null, 'aborted'],
  ['throws a stop', failure({ code: 'ABORT_ERR' }), 'aborted'],
  ['throws a marked stop', failure({ aborted: true }), 'aborted'],
  ['fails', failure({}), 'failed'],
])('tells the end once when the body %s', async (_, error, status) => {
  // A stop can end in two ways: the body returns with the outcome set in its context, or it throws
  // an error that counts as a stop.
  const { events, ended } = start(({ __runtime30 }) => {
    if (error) throw error
    __runtime30.outcome = 'aborted'
  })
  if (error) await expect(ended).rejects.toBe(error)
  else await expect(ended).resolves.toMatchObject({ status })
  // The exact list also proves that the end isn't reported a second time.
  expect(events).toEqual(['run.started request_normalized', `run.finished ${status}`])
  expect(given.held.organisation).toEqual([])
})

it('runs nothing in an archived workspace', async () => {
  given.held.archived.add('sales')
  // Entering the organisation fails after the start was reported but before the turn, so the body
  // is never called and the run still gets its end.
  const { events, ended } = start(() => expect.unreachable())
  await expect(ended).rejects.toThrow('WORKSPACE_ARCHIVED')
  expect(events.at(-1)).toBe('run.finished failed')
})

it('has nothing to stop and nothing to steer while no turn runs', async () => {
  const { runs } = given
  expect(runs.listActiveConversations()).toEqual([])
  expect(await runs.abortConversation('c1')).toBe(false)
  expect(await runs.steerConversation('c1', { text: 'faster' })).toEqual({
    ok: false,
    reason: 'no_live_session',
  })
})
