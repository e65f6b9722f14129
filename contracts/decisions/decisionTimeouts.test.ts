/*
 * Checks the order of given value, environment and default, together with rounding and the upper
 * limit.
 */
import { expect, test } from 'vitest'
import { normalizeDecisionTimeouts } from './decisionTimeouts.ts'

test.each([
  [undefined, undefined, 3_600_000],
  [undefined, '90000', 90_000],
  [1500.7, '90000', 1500],
  ['2000', undefined, 2000],
  [999_999_999, undefined, 86_400_000],
  // A given value decides even when it is unusable.
  [0, '90000', 3_600_000],
  ['abc', '90000', 3_600_000],
  [undefined, '', 3_600_000],
  [Number.POSITIVE_INFINITY, undefined, 3_600_000],
])('a question with %s given and %s in the environment waits %d ms', (question, variable, expected) => {
  // Only the question's variable is set, so the other two kinds must keep their defaults. An empty
  // variable becomes 0 and means the default too.
  const environment = { KAVRO_DECISION_TIMEOUT_QUESTION_MS: variable }
  expect(normalizeDecisionTimeouts({ question }, environment)).toEqual({
    permission: 1_800_000,
    question: expected,
    elicitation: 600_000,
  })
})
