/*
 * Drives the judgement from collecting questions to rebuilding the projection, with a scripted
 * model in place of a real one. `createJudging` wires two test intents into a test host; `collect`
 * resolves a run and gathers its questions, `start` sends them off, and `asked` shows what reached
 * the model. The tests cover the single shared call, the sifting of answers, failures, what is
 * asked at all, and the wait for blocking verdicts.
 */
import { afterEach, expect, test } from 'vitest'
import type { Variables } from '../../../base/processes/processes.ts'
import type { RunRequest } from '../runRequest.ts'
import { createTestIntents, testIntent, verdict } from '../testIntents.ts'
import type { RunOneShot } from './judgeBackends.ts'

const MAIL = testIntent('email', {
  exposure: { excludeActors: ['mivo'] },
  sources: {
    fast: [/发邮件/],
    recall: { hints: ['发给'], criterion: '用户是否要求发邮件' },
  },
  arbiter: { blocking: true, maxTokens: 400 },
  trust: { untrustedChannel: 'deny' },
  availability: (readGate) => readGate('mail'),
  legacy: { judgeSwitch: 'email-arbiter', projection: { field: 'view' } },
})
const PANEL = testIntent('review.panel', {
  group: 'artifact',
  sources: { recall: { names: ['核对板'], criterion: '用户是否要亲自核对', performer: 'user' } },
  arbiter: { maxTokens: 800 },
  legacy: { judgeSwitch: 'artifact-arbiter' },
})
/**
 * Contains the mail hint 发给 and the panel's name 核对板, but not 发邮件, so both intents are left for
 * the judge to decide.
 */
const MESSAGE = '把核对板上的结论发给张总'
/**
 * The quote is the last six characters of `MESSAGE`, word for word; the rows below that alter it
 * expect a no.
 */
const YES = { key: 'email', matched: true, quote: '结论发给张总' }

const opened: (() => Promise<void>)[] = []
afterEach(async () => {
  // `splice(0)` empties the list while handing over its entries, so the next test doesn't end the
  // same hosts again.
  for (const end of opened.splice(0)) await end()
})

function createJudging(answer?: RunOneShot, variables: Variables = {}) {
  const test = createTestIntents({ definitions: [MAIL, PANEL], variables, ...(answer && { answer }) })
  opened.push(test.end)
  const { intents } = test
  const collect = (run: RunRequest = {}) =>
    intents.collectJudgeQuestions(intents.resolveIntents({ userMessage: MESSAGE, ...run }))
  const start = (run: RunRequest = {}) =>
    intents.startIntentJudgement({ questions: collect(run), userMessage: MESSAGE, conversationId: 'c1' })
  return { ...test, collect, start }
}

test('all candidates of a run go to the model in one call', async () => {
  // The second answer names its question by `artifactType`, and is still expected under
  // `review.panel`.
  const { asked, start } = createJudging(verdict(YES, { artifactType: 'review.panel', matched: false }))
  const judgement = start()
  // Only the mail intent is blocking, so the panel's answer must be absent here and shows up in
  // `all`.
  expect(await judgement.blocking()).toEqual({ email: { matched: true, quote: '结论发给张总' } })
  expect(await judgement.all()).toMatchObject({
    email: { matched: true },
    'review.panel': { matched: false },
  })
  expect(asked).toHaveLength(1)
  // The shared call takes the larger budget of the two, 800 over 400; 4000 and null are the
  // defaults when no variable is set.
  expect(asked[0]).toMatchObject({ scope: 'intent-judge', maxTokens: 800, timeoutMs: 4000, model: null })
  const lines = asked[0]!.prompt!.split('\n')
  // Serializing leaves out undefined fields, and the mail intent has neither names nor a
  // performer; its hints don't go to the model.
  expect(lines).toContain('{"key":"email","criterion":"用户是否要求发邮件"}')
  expect(lines).toContain(
    '{"key":"review.panel","criterion":"用户是否要亲自核对","names":["核对板"],"performer":"user"}',
  )
  expect(lines.slice(lines.indexOf('<user_message>')).slice(0, 3)).toEqual([
    '<user_message>',
    MESSAGE,
    '</user_message>',
  ])
})

// The words 发给 do occur in the message, so that row is about length. In the last two rows a yes
// wins in either order.
test.each<[string, object[], boolean]>([
  ['words that the user never wrote', [{ ...YES, quote: '请发邮件给张总' }], false],
  ['too short a quote', [{ ...YES, quote: '发给' }], false],
  ['no quote', [{ ...YES, quote: undefined, confidence: 1 }], false],
  ['a yes that is not quite one', [{ ...YES, matched: 'true' }], false],
  ['a yes to something that nobody asked', [{ ...YES, key: 'git' }], false],
  ['a no and then a yes', [{ key: 'email', matched: false }, YES], true],
  ['a yes and then a no', [YES, { key: 'email', matched: false }], true],
])('takes %s for what it is', async (_, decisions, matched) => {
  const verdicts = await createJudging(verdict(...decisions))
    .start()
    .all()
  expect(verdicts.email?.matched ?? false).toBe(matched)
  expect(verdicts).not.toHaveProperty('git')
})

const failure = (degraded: { reason: string; stopReason?: string }): RunOneShot => {
  return async () => ({ ok: false, text: null, usage: null, degraded })
}

// A row gives the model, the variables, the expected `degraded` and a pattern for the log line.
// `gives no list` parses as JSON but has no `decisions` array, hence `unknown`; `typesafe`
// declines without calling a model.
test.each<[string, RunOneShot | undefined, Variables, object, RegExp]>([
  ['runs out of time', failure({ reason: 'timeout' }), {}, { reason: 'timeout' }, /timeout/],
  [
    'thinks until its budget is spent',
    failure({ reason: 'empty-response', stopReason: 'max_tokens' }),
    {},
    { reason: 'empty-response' },
    /max_tokens/,
  ],
  [
    'chats',
    async () => ({ ok: true, text: '好的，我来发。', usage: { output_tokens: 9 }, degraded: null }),
    {},
    { reason: 'unparsable-verdict', outputTokens: 9, verdictSnippet: '好的，我来发。' },
    /unparsable-verdict/,
  ],
  [
    'gives no list',
    async () => ({ ok: true, text: '{"key":"email"}', usage: null, degraded: null }),
    {},
    { reason: 'unknown' },
    /unknown/,
  ],
  ['breaks', undefined, {}, { reason: 'unexpected-error', error: 'No model expected' }, /unexpected-error/],
  [
    'is not built yet',
    undefined,
    { INTENT_JUDGE_BACKEND: 'typesafe' },
    { reason: 'backend-not-implemented' },
    /not-implemented/,
  ],
])('a judge that %s costs the run nothing but the verdict', async (_, answer, variables, degraded, line) => {
  const { env, start } = createJudging(answer, variables)
  const judgement = start()
  expect([await judgement.blocking(), await judgement.all()]).toEqual([{}, {}])
  expect(judgement.degraded).toMatchObject(degraded)
  // Both promises rest on the same call, so the failure is logged once.
  expect(env.logged.filter((logged) => logged.includes('[IntentJudge] degraded'))).toEqual([
    expect.stringMatching(line),
  ])
})

test('asks only what may be asked and would change something', async () => {
  const keys = (run: RunRequest = {}, variables: Variables = {}) =>
    createJudging(undefined, variables)
      .collect(run)
      .map(({ key }) => key)
  expect(keys()).toEqual(['email', 'review.panel'])
  // 发邮件 hits the fast pattern, which settles the mail intent without a judge, and the panel isn't
  // named.
  expect(keys({ userMessage: '发邮件，发给张总' })).toEqual([])
  expect(keys({ externalChannel: 'email' })).toEqual(['review.panel'])
  expect(keys({ actorType: 'mivo' })).toEqual(['review.panel'])
  expect(keys({}, { EMAIL_INTENT_ARBITER_DISABLED: 'true' })).toEqual(['review.panel'])
  expect(keys({}, { ARTIFACT_INTENT_ARBITER_DISABLED: 'true' })).toEqual(['email'])
  expect(keys({}, { INTENT_JUDGE_DISABLED: 'yes' })).toEqual([])
  expect(keys({}, { INTENT_JUDGE_BACKEND: 'disabled' })).toEqual([])
  const { asked, intents, collect } = createJudging()
  intents.registerIntentAvailabilityGate('mail', () => false)
  expect(collect().map(({ key }) => key)).toEqual(['review.panel'])
  expect(await intents.startIntentJudgement({ questions: [], userMessage: MESSAGE }).all()).toEqual({})
  expect(await intents.startIntentJudgement({ questions: collect(), userMessage: ' ' }).all()).toEqual({})
  // Empty verdicts alone wouldn't prove that no call was made, since a failed call ends in `{}`
  // too.
  expect(asked).toEqual([])
})

test('a confirmed intent brings its tools before they are assembled', async () => {
  const model = Promise.withResolvers<void>()
  const { intents, start } = createJudging(async (request) => {
    await model.promise
    return verdict(YES)(request)
  })
  const run = { userMessage: MESSAGE }
  const project = (runtimeHints: Record<string, unknown>) => {
    const resolved = intents.resolveIntents({ ...run, runtimeHints })
    // `applyBlockingJudgement` reads `intents` to see what has already matched, so the projection
    // must carry the matches.
    return { ...intents.projectIntentExposure(resolved), intents: resolved.matches }
  }
  const runtimeHints = { git: true }
  const projection = project(runtimeHints)
  expect(projection.mcpServers.email).toBe(false)

  const applied = intents.applyBlockingJudgement({
    projection,
    judgement: start(),
    runtimeHints,
    rebuild: project,
  })
  // The timer wins while the model is held back; this shows that the projection really waits for
  // the blocking verdict.
  const first = await Promise.race([
    applied,
    new Promise((resolve) => setTimeout(resolve, 20, 'still waiting')),
  ])
  expect(first).toBe('still waiting')
  model.resolve()
  const rebuilt = await applied
  expect(rebuilt.confirmed).toEqual(['email'])
  expect(rebuilt.projection).toMatchObject({
    mcpServers: { email: true },
    fields: { email: { matchedBy: 'intent_arbiter', reason: 'email intent confirmed by judge' } },
  })
  // The confirmation goes into a copy of the hints; the caller's object stays as it was.
  expect(runtimeHints).toEqual({ git: true })

  // The rebuilt projection already counts mail as matched, so the same yes confirms nothing new
  // and the projection comes back unchanged.
  const again = await intents.applyBlockingJudgement({
    projection: rebuilt.projection,
    judgement: start(),
    rebuild: () => expect.unreachable('what is certain needs no second projection'),
  })
  expect(again).toEqual({ projection: rebuilt.projection, confirmed: [] })
})
