/*
 * The direct questions to the intent system are tested here against a small catalogue of two
 * definitions and a model with one fixed answer. `create` builds a fresh system for a test and
 * registers its shutdown, which runs after that test. The cases cover agreement with the full
 * resolution, file listings, gated artifact types and the model's say on mail.
 */
import { afterEach, expect, test } from 'vitest'
import type { Variables } from '../../base/processes.ts'
import { createTestIntents, testIntent, verdict } from './testIntents.ts'

/**
 * The keys and the group are not free to choose: the spreadsheet detector looks up `spreadsheet`,
 * and the gated artifact question resolves the group `artifact`.
 */
const DEFINITIONS = [
  testIntent('spreadsheet', {
    sources: { files: { extensions: ['.xlsx'] } },
    legacy: { view: 'files' },
  }),
  testIntent('evidence.workspace', {
    group: 'artifact',
    sources: {
      suppress: [/"artifactType"/],
      fast: [{ contains: 'evidence.workspace', matchedBy: 'explicit_type_name' }],
      recall: { names: ['核验'], criterion: '是否要核验' },
    },
  }),
]

const opened: (() => Promise<void>)[] = []
afterEach(async () => {
  // `splice(0)` empties the list while handing out its contents, so no system is ended a second
  // time after the next test.
  for (const end of opened.splice(0)) await end()
})

function create(variables: Variables = {}) {
  // The model gives this answer whatever it is asked, so differing results below come from the
  // checks around it.
  const answer = verdict({ key: 'email', matched: true, quote: '发给张总' })
  const test = createTestIntents({ definitions: DEFINITIONS, variables, answer })
  opened.push(test.end)
  return test
}

test('single questions get the answer that the whole resolution gives', () => {
  const { intents } = create()
  const run = { inputFiles: ['a.xlsx'] }
  expect(intents.detectSpreadsheetIntent(run)).toEqual(intents.resolveIntents(run).byKey.spreadsheet)
  // A path is preferred to a name, while a bare string with another extension, a name without one
  // and null are passed over without an error.
  const listing = [{ path: 'data/a.xlsx', name: 'a.xlsx' }, 'b.pdf', { name: 'notes' }, null]
  expect(intents.summarizeSpreadsheetFiles(listing)).toEqual({
    matchedFiles: ['data/a.xlsx'],
    matchedExtensions: ['.xlsx'],
  })
})

test('tells which gated artifact types a message stirs', () => {
  const { intents } = create()
  const type = 'evidence.workspace'
  const none = { fastMatches: [], candidates: [], suppressed: [] }
  expect(intents.collectGatedArtifactIntent('你好')).toEqual(none)
  expect(intents.collectGatedArtifactIntent('建一块evidence.workspace')).toEqual({
    ...none,
    fastMatches: [{ artifactType: type, matchedBy: 'explicit_type_name', quote: type }],
  })
  expect(intents.collectGatedArtifactIntent('核验一下')).toEqual({
    ...none,
    candidates: [{ artifactType: type, criterion: '是否要核验', hint: '核验' }],
  })
  // The text also contains the type's full name, which would be a fast match; suppression takes
  // precedence.
  expect(intents.collectGatedArtifactIntent('{"artifactType":"evidence.workspace"}')).toEqual({
    ...none,
    suppressed: [{ artifactType: type, matchedBy: 'own_result_return' }],
  })
})

test('asks the model about mail alone', async () => {
  const question = { candidate: { criterion: '是否要发邮件' }, userMessage: '把结论发给张总' }
  const { asked, intents } = create({ INTENT_JUDGE_TIMEOUT_MS: '1234', EMAIL_INTENT_ARBITER_MODEL: 'small' })
  expect(await intents.resolveEmailUserIntent(question)).toEqual({
    matched: true,
    matchedBy: 'intent_arbiter',
    quote: '发给张总',
  })
  // The timeout arrives as a string and has to reach the model call as a number.
  expect(asked).toEqual([
    expect.objectContaining({ scope: 'email-arbiter', maxTokens: 400, model: 'small', timeoutMs: 1234 }),
  ])
  const miss = { matched: false, matchedBy: null, quote: null }
  // The fixed answer still says matched, but its quote does not occur in this message, so it is
  // rejected. The next call has no candidate and misses as well.
  expect(await intents.resolveEmailUserIntent({ ...question, userMessage: '发给李四' })).toEqual(miss)
  expect(await intents.resolveEmailUserIntent({ userMessage: '你好' })).toEqual(miss)
  // `degraded` sets a switched-off judge apart from a plain no, and the empty `asked` proves that
  // no call went out.
  const silent = create({ INTENT_JUDGE_DISABLED: '1' })
  expect(await silent.intents.resolveEmailUserIntent(question)).toEqual({ ...miss, degraded: 'disabled' })
  expect(silent.asked).toEqual([])
})
