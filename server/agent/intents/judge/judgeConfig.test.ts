/*
 * Checks how variables and a profile add up to the judge's configuration, one row per case. A row
 * lists just the fields it is about, and the rest of the result is not compared.
 */
import { expect, test } from 'vitest'
import type { Variables } from '../../../base/processes/processes.ts'
import { type JudgeConfig, resolveIntentJudgeConfig } from './judgeBackends.ts'

// `abc` and `-5` are no usable timeouts, so the next variable or the default 4000 applies. The
// mail profile borrows the artifact model, but not the other way round; `nobody` is no profile and
// falls back to `all`.
test.each<[string, Variables, Partial<JudgeConfig>]>([
  ['all', {}, { backend: 'oneshot', timeoutMs: 4000, model: null, disabledBy: null }],
  [
    'artifact-arbiter',
    { INTENT_JUDGE_TIMEOUT_MS: 'abc', ARTIFACT_INTENT_ARBITER_TIMEOUT_MS: '9000' },
    { timeoutMs: 9000 },
  ],
  ['email-arbiter', { EMAIL_INTENT_ARBITER_TIMEOUT_MS: '-5' }, { timeoutMs: 4000 }],
  ['email-arbiter', { INTENT_JUDGE_MODEL: '', ARTIFACT_INTENT_ARBITER_MODEL: 'small' }, { model: 'small' }],
  ['artifact-arbiter', { EMAIL_INTENT_ARBITER_MODEL: 'small' }, { model: null }],
  ['artifact-arbiter', { EMAIL_INTENT_ARBITER_DISABLED: '1' }, { backend: 'oneshot' }],
  [
    'email-arbiter',
    { EMAIL_INTENT_ARBITER_DISABLED: ' On ', INTENT_JUDGE_BACKEND: 'typesafe' },
    { backend: 'disabled', disabledBy: 'EMAIL_INTENT_ARBITER_DISABLED' },
  ],
  ['all', { INTENT_JUDGE_BACKEND: ' Disabled' }, { backend: 'disabled', disabledBy: 'INTENT_JUDGE_BACKEND' }],
  [
    'nobody',
    { INTENT_JUDGE_BACKEND: 'oracle' },
    { backend: 'oneshot', unknownBackend: true, legacyProfile: 'all' },
  ],
])('%s with %o', (legacyProfile, variables, expected) => {
  expect(resolveIntentJudgeConfig(variables, { legacyProfile })).toMatchObject(expected)
})
