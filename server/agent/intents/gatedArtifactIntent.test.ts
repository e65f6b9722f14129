/*
 * Sorting of gated artifact types is checked with four texts: one unrelated, one with the type's
 * name, one with a word that merely hints at it, and one that is a returned result. Each test
 * system is closed once its test is over. The comparisons cover all three lists, so a type that
 * landed in two of them would fail.
 */
import { afterEach, expect, test } from 'vitest'
import type { Variables } from '../../base/processes/processes.ts'
import { createTestIntents, testIntent, verdict } from './testIntents.ts'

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
  for (const end of opened.splice(0)) await end()
})

function create(variables: Variables = {}) {
  const answer = verdict({ key: 'email', matched: true, quote: '发给张总' })
  const test = createTestIntents({ definitions: DEFINITIONS, variables, answer })
  opened.push(test.end)
  return test
}

test('tells which gated artifact types a message stirs', () => {
  const { intents } = create()
  const type = 'evidence.workspace'
  // Spreading this and replacing one list states that the other two stay empty.
  const none = { fastMatches: [], candidates: [], suppressed: [] }
  expect(intents.collectGatedArtifactIntent('你好')).toEqual(none)
  expect(intents.collectGatedArtifactIntent('建一块evidence.workspace')).toEqual({
    ...none,
    fastMatches: [{ artifactType: type, matchedBy: 'explicit_type_name', quote: type }],
  })
  // A recall name alone is no match: it yields a candidate with the criterion to judge by, and the
  // word that was found becomes the hint.
  expect(intents.collectGatedArtifactIntent('核验一下')).toEqual({
    ...none,
    candidates: [{ artifactType: type, criterion: '是否要核验', hint: '核验' }],
  })
  // Both the suppressing pattern and the type's name occur here, and the type must appear under
  // `suppressed` alone.
  expect(intents.collectGatedArtifactIntent('{"artifactType":"evidence.workspace"}')).toEqual({
    ...none,
    suppressed: [{ artifactType: type, matchedBy: 'own_result_return' }],
  })
})
