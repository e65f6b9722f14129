/*
 * Runs light chats against a scripted endpoint and checks both the result and what the callbacks
 * received. A test calls start first, which sets the shared current; then endpoint.say queues
 * replies and chat asks one question. The replies range from whole streams cut into tiny packets
 * to streams that break off, stall or carry errors. Recorded requests show what was sent, and
 * whether anything was sent at all.
 */
import type { ServerResponse } from 'node:http'
import { afterEach, expect, test, vi } from 'vitest'
import type { LightChatRequest } from './lightChatStream.ts'
import { createTestModels, streamOf, type TestModels } from './testModels.ts'

let current: TestModels
const start = async (options?: Parameters<typeof createTestModels>[0]) => {
  current = await createTestModels(options)
  return current
}
// Real timers come back first, since a test that fails halfway would otherwise leave end() running
// on a stopped clock.
afterEach(() => {
  vi.useRealTimers()
  return current.end()
})

/** One question, with what the callbacks got. */
async function chat(request: Partial<LightChatRequest> = {}) {
  const shown: string[] = []
  const thought: string[] = []
  const result = await current.models.runLightChatStream({
    system: 'You answer',
    messages: [{ role: 'user', content: 'How are you?' }],
    // The request is spread after these, so a test that passes its own callback replaces the
    // collector, and shown or thought stays empty.
    onDelta: (text) => shown.push(text),
    onReasoningDelta: (text) => thought.push(text),
    ...request,
  })
  return { ...result, shown: shown.join(''), thought: thought.join('') }
}

/** Each piece is a packet of its own. */
function sendInPieces(bytes: Buffer, size: number) {
  return async (response: ServerResponse) => {
    // Without this the socket may hold small writes back and join them, and the cuts would be
    // lost.
    response.socket!.setNoDelay(true)
    for (let at = 0; at < bytes.length; at += size) {
      response.write(bytes.subarray(at, at + size))
      await new Promise((resolve) => setImmediate(resolve))
    }
    response.end()
  }
}

test.for(['\n', '\r\n'])('a stream cut anywhere gives the whole answer (line end %j)', async (lineEnd) => {
  const { endpoint, provider } = await start()
  const reply = { thinking: '想一想 🤔', text: '很好，谢谢！🙂\nAnd you?' }
  const bytes = Buffer.from(streamOf(reply).replaceAll('\n', lineEnd))
  // Pieces of one byte separate every CR from its LF and cut through any multi-byte character;
  // pieces of three shift the cuts to other places.
  for (const size of [1, 3]) {
    endpoint.say(sendInPieces(bytes, size))
    const envOverride = { ...provider, ANTHROPIC_API_KEY: undefined, ANTHROPIC_AUTH_TOKEN: 'token' }
    const result = await chat({ envOverride })
    // The request asks for "middling", but the name reported by message_start replaces it in the
    // result.
    expect(result).toMatchObject({ ok: true, text: reply.text, shown: reply.text, model: 'scripted' })
    expect(result).toMatchObject({
      reasoningContent: reply.thinking,
      thought: reply.thinking,
      stopReason: 'end_turn',
    })
  }
  expect(endpoint.requests[0]).toMatchObject({
    headers: { authorization: 'Bearer token' },
    body: { model: 'middling', max_tokens: 8192, stream: true },
  })
  expect(Object.keys(endpoint.requests[0]!.body)).not.toContain('tools')
})

/**
 * Ends before message_delta, so thinking and text have arrived but neither a stop reason nor the
 * closing message_stop.
 */
const half = streamOf({ thinking: 'hm', text: 'Well' }).split('event: message_delta')[0]!
test.for([
  ['http-403', { error: { status: 403 } }],
  ['max-tokens', { thinking: 'hm', text: 'Well', stopReason: 'max_tokens' }],
  ['context-limit', { thinking: 'hm', text: 'Well', stopReason: 'model_context_window_exceeded' }],
  ['incomplete-response', { thinking: 'hm', text: 'Well', stopReason: 'pause_turn' }],
  ['empty-response', { thinking: 'hm', text: ' ' }],
  ['incomplete-stream', { thinking: 'hm', text: 'Well', breakOff: true }],
  ['incomplete-stream', half],
  ['upstream-error', `${half}data: {"type":"error","error":{"message":"overloaded"}}\n\n`],
  ['invalid-response', `${half}data: {"type":\n\n`],
  ['invalid-response', `${half}data: ${'x'.repeat(1_000_001)}`],
  ['output-limit', `${half}${streamOf({ text: 'x'.repeat(100_000) })}`],
] as const)('%s keeps what has arrived', async ([reason, reply]) => {
  const { endpoint } = await start()
  endpoint.say(typeof reply === 'string' ? (response) => void response.end(reply) : reply)
  const result = await chat()
  expect(result).toMatchObject({ ok: false, degraded: { reason } })
  // An HTTP error is reported before any stream is read, so there is nothing to keep.
  if (reason === 'http-403') return
  // The piece that would cross the output limit is refused before it reaches either the answer or
  // onDelta, so both still agree.
  expect(result).toMatchObject({ reasoningContent: 'hm', thought: 'hm', text: result.shown })
  if (reason !== 'output-limit') expect(result.text.trim()).toBe(reason === 'empty-response' ? '' : 'Well')
})

test('thinking keeps the first limit at bay, signs of life alone do not', async () => {
  const { endpoint } = await start()
  // Cut before the first delta: events do arrive, but they bring no text or thinking that would
  // clear the first-token timer.
  const signs = half.split('event: content_block_delta')[0]!
  endpoint.say(
    { thinking: 'hm', text: 'Well' },
    (response) => void response.write(half),
    (response) => void response.write(signs),
  )
  // Only these two are faked, so the network and its callbacks go on as usual while the clock
  // stands still.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const pass = () => void vi.advanceTimersByTime(1000)
  // The first-token timer is cleared before the callback runs, so moving the clock by its full
  // 1000 ms stops nothing, and the total limit of 90,000 ms is still far off.
  const slow = await chat({ firstTokenTimeoutMs: 1000, onReasoningDelta: pass })
  expect(slow).toMatchObject({ ok: true, text: 'Well' })
  // Here the same step reaches the total limit inside onDelta. The text was added to the answer
  // before the callback, so it survives.
  const cut = await chat({ totalTimeoutMs: 1000, onDelta: pass })
  expect(cut).toMatchObject({ text: 'Well', degraded: { reason: 'total-timeout' } })

  vi.useRealTimers()
  const silent = await chat({ firstTokenTimeoutMs: 100 })
  expect(silent).toMatchObject({ degraded: { reason: 'first-token-timeout' } })
})

test('a caller who cancels hears nothing more', async () => {
  const { endpoint } = await start()
  const cancelled = { ok: false, degraded: { reason: 'cancelled' } }
  const duringThinking = new AbortController()
  endpoint.say((response) => void response.end(half))
  const { signal } = duringThinking
  // The signal is checked before each event is taken, so the text that follows the thinking in the
  // same reply is never added.
  const result = await chat({ signal, onReasoningDelta: () => duringThinking.abort() })
  expect(result).toMatchObject({ ...cancelled, reasoningContent: 'hm', text: '', shown: '' })
  // A signal that is already aborted ends the call before a request goes out, hence still one
  // request.
  expect(await chat({ signal })).toMatchObject(cancelled)
  expect(endpoint.requests).toHaveLength(1)

  endpoint.say({ delayMs: 5000, text: 'Late' })
  const waiting = await chat({ signal: AbortSignal.timeout(30) })
  expect(waiting).toMatchObject(cancelled)
  // Well below the 5000 ms delay, which shows that cancelling doesn't wait for the reply.
  expect(waiting.latencyMs).toBeLessThan(4000)
})

test('an endpoint that does not know the effort is asked again once, and remembered', async () => {
  const refusal = { error: { status: 400, message: 'output_config: unknown field' } }
  const { endpoint } = await start({ script: ({ body }) => (body.output_config ? refusal : 'Well') })
  expect(await chat({ effort: 'medium' })).toMatchObject({ ok: true })
  expect(await chat({ effort: 'medium' })).toMatchObject({ ok: true })
  // The first chat sends the effort, is refused and repeats without it; the second leaves it out
  // from the start.
  expect(endpoint.requests.map((request) => request.body.output_config)).toEqual([
    { effort: 'medium' },
    undefined,
    undefined,
  ])
  endpoint.say({ error: { status: 400, message: 'too long' } })
  // Another model, because the refusal is remembered per endpoint and model. This 400 doesn't
  // mention the effort, so it isn't retried and adds just one request.
  expect(await chat({ effort: 'medium', model: 'other' })).toMatchObject({ degraded: { reason: 'http-400' } })
  expect(endpoint.requests).toHaveLength(4)
})

test('without a key or a model nothing is sent', async () => {
  const { endpoint, provider } = await start({ provider: { ANTHROPIC_DEFAULT_SONNET_MODEL: undefined } })
  // An empty override leaves no key, and that is found out before a model is chosen.
  expect(await chat({ envOverride: {} })).toMatchObject({ degraded: { reason: 'no-credentials' } })
  expect(await chat()).toMatchObject({ degraded: { reason: 'no-model' }, model: null })
  expect(endpoint.requests).toEqual([])
  current.env.variables.MIVO_BTW_MODEL = 'ours'
  await chat({ envOverride: { ...provider, MIVO_BTW_MODEL: 'theirs' } })
  // The server's own variable wins over the one in the caller's override.
  expect(endpoint.requests[0]!.body.model).toBe('ours')
})
