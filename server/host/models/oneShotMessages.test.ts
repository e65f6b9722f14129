/*
 * Runs model calls against a scripted endpoint and checks what is sent, what comes back and what
 * is logged. A test starts its own set of models, scripts the replies and then inspects the
 * recorded requests and the users that were asked for. The set started last sits in a shared
 * variable that the warnings helper and the cleanup read, so a test has to call the start function
 * first. Failures are expected as results with a reason, not as exceptions.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { AppError } from '../../base/errors.ts'
import { MIN_MAX_TOKENS } from './oneShotMessages.ts'
import { createTestModels, type TestModels } from './testModels.ts'

let current: TestModels
const start = async (options?: Parameters<typeof createTestModels>[0]) => {
  current = await createTestModels(options)
  return current
}
afterEach(() => {
  // Comes first, so that the set is ended with real timers even after the test that fakes them.
  vi.useRealTimers()
  return current.end()
})

const warnings = () => current.env.logged.filter((line) => line.startsWith('warn'))

test('asks the light model of the person, without thinking, and answers with the text', async () => {
  const { models, endpoint, askedFor } = await start({
    script: () => ({ thinking: 'hm', text: 'Four.' }),
    provider: { ANTHROPIC_DEFAULT_HAIKU_MODEL: 'small[1m]' },
  })
  const user = { userId: 7 }
  const result = await models.runOneShotMessages({
    system: 'Be brief',
    prompt: ' 2 + 2? ',
    maxTokens: 200,
    temperature: 0,
    user,
  })
  expect(result).toMatchObject({
    ok: true,
    text: 'Four.',
    model: 'small',
    stopReason: 'end_turn',
    degraded: null,
  })
  expect(askedFor).toEqual([user])
  expect(endpoint.requests[0]!.headers).toMatchObject({ 'x-api-key': 'a-key-nobody-may-read' })
  // The model has lost its suffix, the prompt is trimmed, and the limit of 200 is raised to the
  // minimum of 1024.
  expect(endpoint.requests[0]!.body).toEqual({
    model: 'small',
    max_tokens: MIN_MAX_TOKENS,
    system: 'Be brief',
    messages: [{ role: 'user', content: '2 + 2?' }],
    temperature: 0,
    thinking: { type: 'disabled' },
  })

  // A limit of 2048 lies above the minimum and goes out unchanged. With `disableThinking` false
  // the field is left out, not sent with another value.
  await models.runOneShotMessages({ prompt: 'x', maxTokens: 2 * MIN_MAX_TOKENS, disableThinking: false })
  expect(endpoint.requests[1]!.body).toMatchObject({ max_tokens: 2 * MIN_MAX_TOKENS })
  expect(endpoint.requests[1]!.body).not.toHaveProperty('thinking')
})

test('an endpoint that refuses disabled thinking is asked again once, and remembered', async () => {
  const { models, endpoint } = await start({
    script: ({ body }) =>
      body.thinking
        ? { error: { status: 400, message: 'thinking.type: disabled is not supported' } }
        : 'Yes.',
  })
  const thinkingSent = () => endpoint.requests.map((request) => 'thinking' in request.body)

  expect(await models.runOneShotMessages({ prompt: 'x' })).toMatchObject({ ok: true, text: 'Yes.' })
  expect(await models.runOneShotMessages({ prompt: 'x' })).toMatchObject({ ok: true })
  // The first call sends two requests, one with the field and one without. The second call knows
  // of the refusal and needs only one.
  expect(thinkingSent()).toEqual([true, false, false])
  // The refusal is logged as information, so a call that succeeds in the end leaves no warning.
  expect(warnings()).toEqual([])

  // The memory holds endpoint and model together, so another model is first tried with the field
  // again.
  await models.runOneShotMessages({ prompt: 'x', model: 'other' })
  expect(thinkingSent().slice(3)).toEqual([true, false])
})

test('one limit holds over the first request and its repetition', async () => {
  const { models, endpoint } = await start({
    script({ body }) {
      // Each request takes 600 ms on the fake clock: the first leaves 400 of the 1000 ms, and the
      // second runs over. A fresh limit for each request would let both pass.
      vi.advanceTimersByTime(600)
      return body.thinking ? { error: { status: 400, message: 'no thinking' } } : 'Late'
    },
  })
  // Only the timers are faked, and `performance.now` goes on in real time, so the stop has to come
  // from the timer.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const result = await models.runOneShotMessages({ prompt: 'x', timeoutMs: 1000 })
  expect(result).toMatchObject({ ok: false, text: null, degraded: { reason: 'timeout' } })
  expect(endpoint.requests).toHaveLength(2)
})

test('the key stays with its provider when that sends its callers elsewhere', async () => {
  const { models, endpoint } = await start({
    script: () => (response) => void response.writeHead(307, { location: '/v1/elsewhere' }).end(),
  })
  expect(await models.runOneShotMessages({ prompt: 'x' })).toMatchObject({ ok: false, text: null })
  // The target of the redirect is never requested, because the fetch treats a redirect as an
  // error.
  expect(endpoint.requests.map(({ path }) => path)).toEqual(['/v1/messages'])
})

// Each row holds the expected reason, the endpoint's reply, and words that the warning has to
// contain after the reason.
test.for([
  ['http-404', { error: { status: 404, message: 'no such model' } }, 'no such model'],
  // The word stands only in the model's name, so nothing is sent a second time.
  ['http-400', { error: { status: 400, message: 'small-thinking is unknown' } }, 'is unknown'],
  ['empty-response', { thinking: 'too long', stopReason: 'max_tokens' }, 'thinking'],
  ['invalid-response', { text: 'x'.repeat(50), breakOff: true }, ''],
] as const)('%s is a result, and one warning', async ([reason, reply, told]) => {
  const { models, endpoint } = await start({
    script: () => reply,
    provider: { ANTHROPIC_DEFAULT_HAIKU_MODEL: 'small-thinking' },
  })
  const result = await models.runOneShotMessages({ prompt: 'x', scope: 'a-test' })
  expect(result).toMatchObject({ ok: false, text: null, usage: null, degraded: { reason } })
  // Only an empty response passes its stop reason on, which tells a caller that the limit was used
  // up before any text came.
  expect(result.degraded!.stopReason).toBe('stopReason' in reply ? reply.stopReason : undefined)
  expect(endpoint.requests).toHaveLength(1)
  expect(warnings()).toEqual([expect.stringMatching(new RegExp(`a-test.*${reason}.*${told}`))])
})

test('without a key nothing is sent; a ready environment is taken as it is, even an empty one', async () => {
  const { models, endpoint, askedFor } = await start()
  // The empty object counts as given, so no user's provider is looked up. The missing key then
  // ends the call before a model is chosen, hence the null.
  const result = await models.runOneShotMessages({ prompt: 'x', scope: 'a-test', envOverride: {} })
  expect(result).toMatchObject({ ok: false, model: null, degraded: { reason: 'no-credentials' } })
  expect(warnings()).toEqual([expect.stringContaining('a-test')])
  expect([askedFor, endpoint.requests]).toEqual([[], []])
})

test('a call without a user is made for the bound employee, and for nobody in their place', async () => {
  // Replaced twice below. The routine reads the variable at each call, so the running models
  // notice the change.
  let employee = async () => ({ userContext: { userId: 3 } })
  const { models, endpoint, askedFor, dismissed } = await start({
    routines: { resolveRoutineRunUser: () => employee() as never },
  })
  await models.runOneShotMessages({ prompt: 'x' })
  expect(askedFor).toEqual([{ userId: 3 }])
  dismissed.add(3)
  const refused = await models.runOneShotMessages({ prompt: 'x' })
  expect(refused.degraded).toEqual({ reason: 'member-refused' })

  employee = async () => {
    // This code stops the call, since the bound account can't be used. The plain error further
    // down lets the call go on, with null as the user.
    throw new AppError('ROUTINE_BOUND_USER_UNAVAILABLE', 'no account')
  }
  const results = [
    await models.runOneShotMessages({ prompt: 'x' }),
    await models.runLightChatStream({ system: 's', messages: [{ role: 'user', content: 'x' }] }),
  ]
  for (const { degraded } of results) expect(degraded).toEqual({ reason: 'bound-user-unavailable' })
  // Only the very first call got through; the refused one and the two without an account sent
  // nothing.
  expect(endpoint.requests).toHaveLength(1)

  employee = async () => {
    throw new Error('the database is not ready')
  }
  expect(await models.runOneShotMessages({ prompt: 'x' })).toMatchObject({ ok: true })
  expect(askedFor.at(-1)).toBeNull()
})

test('neither the words of a person nor the key come back through a log line', async () => {
  const { models, env, provider } = await start({
    // The endpoint echoes the key and the whole request, so a warning that quoted its answer
    // unchanged would reveal both.
    script: ({ body, headers }) => ({
      error: { status: 400, message: `Bad request ${headers['x-api-key']}: ${JSON.stringify(body)}` },
    }),
  })
  const request = { system: 'You know a secret', prompt: 'My father is called Ignatius' }
  await models.runOneShotMessages(request)
  // The HTTP client quotes a header that it can't send.
  await models.runOneShotMessages({
    ...request,
    envOverride: { ...provider, ANTHROPIC_API_KEY: 'a-key-with-a\nbreak' },
  })
  // Without this count the search below would also pass on a log that has no warnings.
  expect(warnings()).toHaveLength(2)
  // The rest of the refusal must survive, so dropping the whole text would not do.
  expect(warnings()[0]).toContain('Bad request')
  expect(env.logged.join('\n')).not.toMatch(/Ignatius|know a secret|nobody-may-read|a-key-with/)
})

test('without a configured model a name that the gateway has accepted serves, after a restart too', async () => {
  const { models, endpoint, env, restarted } = await start({
    provider: { ANTHROPIC_DEFAULT_HAIKU_MODEL: undefined },
  })
  const modelsAsked = () => endpoint.requests.map((request) => request.body.model)
  await models.runOneShotMessages({ prompt: 'x' })
  // The address in upper case with a slash must lead to the same gateway as the plain one. Of the
  // four entries only claude-opus-4-8 is a name to learn.
  models.rememberGatewayModels(`${endpoint.url.toUpperCase()}/`, ['<synthetic>', '', 'claude-opus-4-8', null])
  await models.runOneShotMessages({ prompt: 'x' })
  // The haiku is preferred to the sonnet beside it and to the opus learned before, and it is asked
  // for without its suffix.
  models.rememberGatewayModels(endpoint.url, ['claude-haiku-4-5[1m]', 'claude-sonnet-5'])
  await env.closing.closeAll()

  const later = restarted()
  await later.runOneShotMessages({ prompt: 'x' })
  expect(modelsAsked()).toEqual(['claude-haiku-4-5-20251001', 'claude-opus-4-8', 'claude-haiku-4-5'])
  expect(later.recallGatewayModel('http://127.0.0.1:1')).toBeNull()
  // Told once for each source.
  const notices = env.logged.filter((line) => line.includes('未配置轻量模型'))
  // The first call reports the source 'built-in' and the second 'gateway'. The restarted models
  // have no memory of earlier notices and report 'gateway' once more.
  expect(notices).toHaveLength(3)
  // An empty base URL means the official endpoint, for which no learned name is looked up, so the
  // built-in model is left.
  expect(later.resolveOneShotModel({ env: {}, baseUrl: '' })).toMatchObject({ fallback: true })
})

test('a learned name that the gateway doesn’t know any more makes room for the next one', async () => {
  const { models, endpoint } = await start({
    script: ({ body }) =>
      body.model === 'new' ? 'Yes.' : { error: { status: 404, message: 'no such model' } },
    provider: { ANTHROPIC_DEFAULT_HAIKU_MODEL: undefined, ANTHROPIC_DEFAULT_SONNET_MODEL: undefined },
  })
  models.rememberGatewayModels(endpoint.url, ['old-haiku', 'older', 'new'])
  // A 404 makes the models forget the name that was tried, without a second attempt in the same
  // call. This call and the light chat use up one old name each, which leaves 'new' for the third.
  await models.runOneShotMessages({ prompt: 'x' })
  await models.runLightChatStream({ system: 's', messages: [{ role: 'user', content: 'x' }] })
  expect(await models.runOneShotMessages({ prompt: 'x' })).toMatchObject({ ok: true, model: 'new' })
})
