/*
 * Drives generators through a scripted transport, so that a test decides the answers and can count
 * the requests. The helper returns the generator together with the list of sent requests, and the
 * tests look at both, because a question that is turned down early must leave that list empty.
 * Covered are the extraction of JSON, the shape of a success, the reasons of failures, the two
 * lifetimes in the cache, and pictures.
 */
import { expect, test } from 'vitest'
import { createLog } from '../../base/log.ts'
import { extractJsonObject } from './jsonAnswer.ts'
import { defineOneShotGenerator, type GeneratorSpec } from './oneShotGenerator.ts'
import type { OneShotRequest, OneShotResult } from './oneShotMessages.ts'

type Spec = GeneratorSpec<string, string>

/** A generator that asks for a name; the transport answers with the next of the given texts or failures. */
function createNamer(answers: (string | Error | { reason: string })[], changes: Partial<Spec> = {}) {
  const sent: OneShotRequest[] = []
  const spec: Spec = {
    scope: 'namer',
    system: 'Name it',
    buildPrompt: (input) => (input ? { prompt: input } : null),
    accept: (parsed) => parsed.name as string | undefined,
    fallback: (reason) => `none: ${reason}`,
    disabledFlag: 'NAMER_OFF',
    cache: { degradedTtlMs: 1000, maxEntries: 2 },
    ...changes,
  }
  const generator = defineOneShotGenerator(spec, {
    variables: {},
    log: createLog(() => {}),
    async runOneShotMessages(request): Promise<OneShotResult> {
      sent.push(request)
      // Once the script is used up, further requests get this valid answer, so a test with an
      // empty list still succeeds.
      const answer = answers.shift() ?? '{"name": "last"}'
      // An Error plays a transport that throws; an object with a reason plays one that reports its
      // failure as a result.
      if (answer instanceof Error) throw answer
      const facts = { latencyMs: 5, model: 'm', stopReason: null }
      return typeof answer === 'string'
        ? { ok: true, text: answer, usage: { output_tokens: 3 }, degraded: null, ...facts }
        : { ok: false, text: null, usage: null, degraded: answer, ...facts, stopReason: null }
    },
  })
  return { generator, sent }
}

// The brace inside the string must not end the object, and a closing brace before an opening one
// makes none.
test.for([
  ['```JSON\n{"a": 1}\n```', { a: 1 }],
  ['Here: {"a": {"b": "}"}} — done.', { a: { b: '}' } }],
  ['} no {', null],
  ['{a: 1}', null],
  ['', null],
] as const)('the object in %j', ([text, expected]) => {
  expect(extractJsonObject(text)).toEqual(expected)
})

test('an accepted answer is the value of the model', async () => {
  const { generator, sent } = createNamer(['{"name": "Ada"}'], { maxTokens: 900 })
  expect(await generator.run('who?')).toEqual({
    ok: true,
    generatedBy: 'model',
    value: 'Ada',
    reason: null,
    cached: false,
    latencyMs: 5,
    usage: { output_tokens: 3 },
    model: 'm',
    fingerprint: expect.stringMatching(/^[0-9a-f]{24}$/),
  })
  expect(sent[0]).toMatchObject({ scope: 'namer', prompt: 'who?', temperature: 0, maxTokens: 900 })
})

const fail = () => {
  throw new Error('a fault of the feature')
}
// The last number counts the requests: 0 where preparation already ended the run, 1 where the
// failure came with the answer or after it.
test.for<[string, string, Parameters<typeof createNamer>, number]>([
  ['no-material', '', [[]], 0],
  ['build-failed', 'x', [[], { buildPrompt: fail }], 0],
  ['transport-threw', 'x', [[new Error('x')]], 1],
  ['http-500', 'x', [[{ reason: 'http-500' }]], 1],
  ['unparsable-output', 'x', [['I would say Ada']], 1],
  ['no-valid-output', 'x', [['{"name": null}']], 1],
  ['accept-failed', 'x', [[], { accept: fail }], 1],
])('%s is a result with the fallback', async ([reason, input, given, calls]) => {
  const { generator, sent } = createNamer(...given)
  const result = await generator.run(input)
  expect(result).toMatchObject({ ok: false, generatedBy: 'fallback', value: `none: ${reason}`, reason })
  expect(sent).toHaveLength(calls)
})

test('a switched off generator sends nothing, and a faulty fallback harms nobody', async () => {
  // The flag is found in the call's own env, as the host has no variables. The throwing fallback
  // leaves the value null without replacing the reason.
  const { generator, sent } = createNamer([], { fallback: fail })
  const result = await generator.run('x', { env: { NAMER_OFF: 'yes' } })
  expect(result).toMatchObject({ ok: false, value: null, reason: 'disabled' })
  expect(sent).toEqual([])
})

test('an answer is reused while the prompt stays the same, a failure only for a while', async () => {
  const { generator, sent } = createNamer(['{"name": "Ada"}', { reason: 'timeout' }, '{"name": "Bob"}'])
  // The second call starts before the first is answered, so both share one request.
  const [first, second] = await Promise.all([generator.runCached('a', 'x'), generator.runCached('a', 'x')])
  expect(second).toEqual(first)
  expect(await generator.runCached('a', 'x')).toEqual({ ...first, cached: true })
  expect(sent).toHaveLength(1)

  // Shifts only the clock that judges the age of an entry. With a limit of 1000 ms, the timeout is
  // still reused 500 ms later and asked again 5000 ms later.
  const after = (milliseconds: number) => ({ now: () => Date.now() + milliseconds })
  expect(await generator.runCached('a', 'y')).toMatchObject({ reason: 'timeout', cached: false })
  expect(await generator.runCached('a', 'y', after(500))).toMatchObject({ reason: 'timeout', cached: true })
  expect(await generator.runCached('a', 'y', after(5000))).toMatchObject({ value: 'Bob', cached: false })
  expect(sent).toHaveLength(3)

  // With room for two entries, storing c pushes out a, so a is asked again although its prompt is
  // the same.
  await generator.runCached('b', 'y')
  await generator.runCached('c', 'y')
  expect(await generator.runCached('a', 'y')).toMatchObject({ cached: false })
})

test('pictures go before the question and belong to its fingerprint', async () => {
  const { generator, sent } = createNamer([], {
    buildPrompt: (data) => ({
      prompt: 'who?',
      images: [
        { mediaType: ' Image/PNG', data },
        { mediaType: 'text/plain', data: 'QQ==' },
      ],
    }),
  })
  const results = [await generator.run('QUFB'), await generator.run('QkJC')]
  // The words are equal in both runs, so only the picture data can make the fingerprints differ.
  expect(new Set(results.map((result) => result.fingerprint)).size).toBe(2)
  expect(sent[0]!.messages).toEqual([
    {
      role: 'user',
      content: [
        { type: 'image', source: { type: 'base64', media_type: 'image/png', data: 'QUFB' } },
        { type: 'text', text: 'who?' },
      ],
    },
  ])
  // One picture fails the Base64 check and the other has a refused type. None is left, so the text
  // alone isn't sent.
  expect(await generator.run('no base64!')).toMatchObject({ reason: 'no-material' })
})
