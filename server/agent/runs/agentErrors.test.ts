/*
 * Checks how failed calls of the AI service are recognised, classified and worded. The first group
 * runs the real agent program against a scripted service, to see the reports that it truly
 * produces; the others feed texts, messages and errors straight to the functions. Together they
 * cover the way from a report to the text on the page, the decision whether a later attempt makes
 * sense, and the difference between a stop and a crash.
 */
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { type Scripted, startScriptedModel } from '../../../test/kit/scriptedModel.ts'
import { createTestEnvironment, type TestEnvironment } from '../../base/testEnvironment.ts'
import { loadAgentSdk, type SDKMessage } from '../live/agentSdk.ts'
import { isAbortLikeError } from '../live/processes/isAbortLikeError.ts'
import {
  normalizeAgentApiErrorText,
  normalizeAssistantApiError,
  resolveUpstreamError,
  toUserFacingRuntimeMessage,
} from './agentErrors.ts'
import { isContextOverflowError } from './options/compaction.ts'
import { createTestProcesses } from './process/testProcesses.ts'

/**
 * Blocks other than text count as empty, and messages other than the assistant's have no text at
 * all.
 */
const textOf = (message: SDKMessage) =>
  message.type === 'assistant'
    ? message.message.content.map((block) => (block.type === 'text' ? block.text : '')).join('')
    : ''

describe('with the real agent program', () => {
  let env: TestEnvironment
  let agents: ReturnType<typeof createTestProcesses>
  beforeAll(() => {
    env = createTestEnvironment()
    agents = createTestProcesses(env)
  })
  afterAll(() => env.end())

  /** One turn against a service that always answers like this; without an answer nobody is there. */
  async function fail(name: string, answer: Scripted | null) {
    const model = await startScriptedModel(() => answer ?? '')
    const url = model.url
    // Closing the service leaves an address where nobody listens, which gives a real connection
    // failure. The empty answer above is then never served.
    if (answer === null) await model.close()
    const messages: SDKMessage[] = []
    // Without retries the first failure ends the turn, so one report is expected and the test
    // doesn't wait for further attempts.
    const reply = await agents.converse(agents.createRun(name), url, { CLAUDE_CODE_MAX_RETRIES: '0' })
    try {
      for await (const message of reply) messages.push(message)
    } catch {
      // It throws once more what its result has told.
    } finally {
      if (answer !== null) await model.close()
    }
    // Messages that are no failure give null, which becomes an empty list and vanishes in flatMap.
    const found = messages.flatMap((each) => normalizeAssistantApiError(each, textOf(each)) ?? [])
    const result = messages.find((message) => message.type === 'result')
    return { found, upstream: resolveUpstreamError(result, found[0]?.signal) }
  }

  const refusal = (status: number, message: string) => ({ error: { status, message } })
  // Each row holds the expected category, the kind of failure if it is worth another try, and the
  // service's answer. The 403 about a user quota shows the order of the rules: no phrase matches,
  // and the classified kind quota leads to rate_limited before the status could lead to
  // auth_failed.
  it.concurrent.each([
    ['context_too_long', null, refusal(400, 'prompt is too long: 210000 tokens > 200000 maximum')],
    ['vision_not_supported', null, refusal(400, 'This model does not support image input')],
    ['answer_too_long', null, { text: 'And so on and on', stopReason: 'max_tokens' }],
    ['bad_request', null, refusal(400, 'top_k: unknown parameter')],
    ['auth_failed', null, refusal(401, 'invalid x-api-key')],
    ['rate_limited', 'quota', refusal(403, 'insufficient user quota')],
    ['rate_limited', 'quota', refusal(400, 'Your credit balance is too low to access the API.')],
    ['unknown', null, refusal(404, 'model: m')],
    ['rate_limited', 'rate_limit', refusal(429, '限流')],
    ['upstream_unavailable', 'server_error', refusal(500, 'boom')],
    ['upstream_unavailable', 'server_error', { text: 'The reply ends in the mid', breakOff: true }],
    ['upstream_unavailable', 'server_error', null],
  ])('%s, waits for: %s: %j', async (category, retryable, answer) => {
    // The answer is part of the name because categories repeat and the rows run at the same time.
    const { found, upstream } = await fail(`${category}-${JSON.stringify(answer)}`, answer)
    // Comparing the whole list also fails when one failure is reported twice.
    expect(found.map(({ normalized }) => normalized.category)).toEqual([category])
    // A failure that isn't retryable counts as null here, the same as no upstream failure.
    expect(upstream?.retryable ? upstream.kind : null).toBe(retryable)
    const { message, normalized } = found[0]!
    expect(textOf(message)).toBe(normalized.friendlyMessage)
    expect(textOf(message)).not.toMatch(/claude code|anthropic/i)
    // Only an overlong context may count as overflow; an answer that grew too long must not,
    // though both concern length.
    expect(isContextOverflowError(normalized)).toBe(category === 'context_too_long')
  })

  it('tells a stop from a program that gave up or was killed', async () => {
    // The answer is held back for a minute, so the turn is still open when the program is ended.
    const model = await startScriptedModel(() => ({ delayMs: 60_000 }))
    const { query } = await loadAgentSdk()
    // Runs one turn, ends it in the given way and tells whether the error looks like a stop. A
    // turn that ends without an error gives undefined, which fails the comparison below.
    const endBy = async (end: (child: { kill(signal: NodeJS.Signals): boolean }) => void, args = {}) => {
      const abortController = new AbortController()
      const { hook, workingDir, handle } = agents.createRun(crypto.randomUUID())
      const variables = { ANTHROPIC_BASE_URL: model.url, ANTHROPIC_API_KEY: 'any' }
      const options = {
        cwd: workingDir,
        abortController,
        spawnClaudeCodeProcess: hook,
        extraArgs: args,
        env: {
          ...env.processes.baseVariables(),
          ...variables,
          CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
        },
      }
      try {
        for await (const { type } of query({ prompt: 'Wait', options })) {
          // A system message shows that the program is up, so there is a process to kill by then.
          if (type === 'system') end({ kill: (signal) => handle.process!.kill(signal) })
        }
      } catch (error) {
        return isAbortLikeError(error)
      }
    }
    // SIGTERM is how a stop looks. SIGKILL and a program that gives up over an unknown option must
    // not pass for one, or a crash would be taken for the user's wish.
    const ends = [
      endBy((child) => child.kill('SIGTERM')),
      endBy((child) => child.kill('SIGKILL')),
      endBy(() => {}, { 'no-such-option': null }),
    ]
    expect(await Promise.all(ends)).toEqual([true, false, false])
    await model.close()
  })
})

describe('the text of an error', () => {
  // Phrases win over the status: 429 with "context length" is context_too_long, and 401 with "rate
  // limit" is rate_limited. In the row with 4290 no status is taken from the four digits; the
  // outer message is an object and is passed over, and the inner string gives the detail, with the
  // product's name replaced.
  it.each([
    [
      'context_too_long',
      'API Error: 400 {"message":"prompt is too long"}',
      'API Error 400 · prompt is too long',
    ],
    ['context_too_long', 'API Error: 429 {"message":"context length"}', 'API Error 429 · context length'],
    ['rate_limited', 'Failed: API Error: 429 {"code": "rate_limit"}', 'API Error 429 · rate_limit'],
    [
      'rate_limited',
      'API Error: 401 {"message":"\\u9650\\u6d41: rate limit"}',
      'API Error 401 · 限流: rate limit',
    ],
    ['upstream_unavailable', 'API Error: 502 Bad Gateway', 'API Error 502'],
    ['bad_request', 'API Error: 422 {}', 'API Error 422'],
    ['unknown', 'API Error: 418 {}', 'API Error 418'],
    [
      'unknown',
      'API Error: 4290 {"message":{"message":"Claude is tired"}}',
      'API Error · AI 运行时 is tired',
    ],
    ['unknown', 'API Error: Connection error.', 'API Error'],
  ])('is %s: %s', (category, text, technicalSummary) => {
    const error = normalizeAgentApiErrorText(text)
    expect(error).toMatchObject({ category, technicalSummary, rawText: text })
    expect(error?.friendlyMessage).toMatch(`。\n\n（技术详情：${technicalSummary}）`)
  })

  it('sends members of an organisation to who holds the key', () => {
    const text = 'API Error: 401 {}'
    expect(normalizeAgentApiErrorText(text)?.friendlyMessage).toContain('API Key')
    // The line break after the full stop shows that the member's sentence stands in place of the
    // usual one, directly before the technical details.
    expect(normalizeAgentApiErrorText(text, true)?.friendlyMessage).toMatch(/管理员。\n/)
  })

  it('is cut to a short summary', () => {
    // 300 characters is the longest message that is still taken over. With the 16 characters of
    // "API Error 500 · " before it the summary would have 316, and it is cut to 160.
    const text = `API Error: 500 {"message":"${'错'.repeat(300)}"}`
    expect(normalizeAgentApiErrorText(text)?.technicalSummary).toHaveLength(160)
  })

  it.each([undefined, { text: 'API Error: 400' }, 'no such file'])('is no API error: %j', (text) => {
    expect(normalizeAgentApiErrorText(text)).toBeNull()
  })
})

// Without an error field on the message, only a text that begins with the marker is a report. A
// marker quoted inside a sentence is the model's own words and stays.
it('leaves alone what the model has said about errors', () => {
  const said = (text: string) =>
    ({ type: 'assistant', message: { id: 'm1', content: [{ type: 'text', text }] } }) as SDKMessage
  const rewrite = (text: string) => normalizeAssistantApiError(said(text), text)
  expect(rewrite('You saw "API Error: 401"')).toBeNull()
  // Leading blanks don't hide a report. Only the content is replaced; the id and other fields of
  // the inner message remain.
  expect(rewrite('  API Error: 401 {}')?.message.message).toMatchObject({
    id: 'm1',
    content: [{ type: 'text' }],
  })
})

it('has no upstream failure in a run that ended by its own limit, or well', () => {
  const signal = { status: 503, sdkError: 'server_error', text: 'API Error: 503' }
  const result = (fields: object) => fields as Parameters<typeof resolveUpstreamError>[0]
  // Without a result the remembered signal decides alone; in the next case the result's own status
  // is enough without a signal.
  expect(resolveUpstreamError(null, signal)).toMatchObject({ kind: 'server_error', status: 503 })
  expect(resolveUpstreamError(result({ api_error_status: 429, is_error: true }), null)?.kind).toBe(
    'rate_limit',
  )
  // The signal still tells of a 503, but the run was ended by its budget, so no later attempt is
  // due. The same signal is ignored after a turn that ended well.
  expect(resolveUpstreamError(result({ subtype: 'error_max_budget_usd', is_error: true }), signal)).toBeNull()
  expect(resolveUpstreamError(result({ subtype: 'success', is_error: false }), signal)).toBeNull()
})

// The word "aborted" isn't proof of a stop: within the stderr of a process that exited with code 1
// it belongs to a crash.
it.each([
  [true, Object.assign(new Error('write'), { code: 'EPIPE' })],
  [true, new DOMException('Stopped', 'AbortError')],
  [true, 'Conversation aborted'],
  [true, new Error('Cannot write to terminated process (pid 7)')],
  [false, new Error('Claude Code process exited with code 1. stderr: Operation aborted')],
  [false, Object.assign(new Error('no such file'), { code: 'ENOENT' })],
  [false, null],
])('takes it for a stop (%s): %s', (isStop, error) => {
  expect(isAbortLikeError(error)).toBe(isStop)
})

// The first two rows are rewritten, the longer names before the single words and with any spacing
// or case. The rest map to themselves, because paths, model names, packages and identifiers must
// stay usable.
it.each([
  ['Claude Agent SDK failed: Anthropic overloaded', 'AI 运行时 failed: AI 运行时 overloaded'],
  ['调用 Claude 失败：claude  code CLI 超时', '调用 AI 运行时 失败：AI 运行时 超时'],
  ...[
    'model claude-opus-5 not available',
    'see .claude/ and CLAUDE.md',
    'POST /anthropic/v1/messages',
    'ClaudeAgentEngineAdapter, Claude-3, @Anthropic-ai',
  ].map((text) => [text, text]),
])('names no maker in "%s"', (text, shown) => {
  expect(toUserFacingRuntimeMessage(text)).toBe(shown)
  // A text may pass through more than once, so a second pass must change nothing.
  expect(toUserFacingRuntimeMessage(shown)).toBe(shown)
})
