/*
 * Changes one option of a run at a time and compares its fingerprint with that of the unchanged
 * run, once in the warm and once in the live scope. The two flags of a row say whether they should
 * be equal.
 */
import { expect, it } from 'vitest'
import type { Options } from '../agentSdk.ts'
import { buildProviderFingerprint } from './providerFingerprint.ts'

const given: Options = {
  model: 'large',
  permissionMode: 'default',
  effort: 'low',
  canUseTool: async () => null,
  env: { ANTHROPIC_BASE_URL: 'https://models', ANTHROPIC_API_KEY: 'precious' },
}
const { canUseTool: _, ...unasked } = given
// Another key leaves both equal because only the form, key or token, enters. Model and permission
// mode tell runs apart in the warm scope alone.
it.each<[string, Options, boolean, boolean]>([
  ['another key', { ...given, env: { ...given.env, ANTHROPIC_API_KEY: 'other' } }, true, true],
  ['a token', { ...given, env: { ...given.env, ANTHROPIC_AUTH_TOKEN: 'precious' } }, false, false],
  ['no permission callback', unasked, false, false],
  ['another effort', { ...given, effort: 'high' }, false, false],
  ['full access from the start', { ...given, allowDangerouslySkipPermissions: true }, false, false],
  ['another model', { ...given, model: 'small' }, false, true],
  ['another permission mode', { ...given, permissionMode: 'plan' }, false, true],
])('of a run with %s', (_, other, isSameWarm, isSameLive) => {
  const live = { scope: 'live' } as const
  expect(buildProviderFingerprint(other) === buildProviderFingerprint(given)).toBe(isSameWarm)
  expect(buildProviderFingerprint(other, live) === buildProviderFingerprint(given, live)).toBe(isSameLive)
  // Holds for the key of the base run and for the token in the second row.
  expect(buildProviderFingerprint(other)).not.toContain('precious')
})
