/*
 * Checks which changes to a run's options make its identity differ from that of a held session,
 * and under which name diffFingerprints reports the difference. One baseline identity is built
 * first; each case lays its changes over the same options and compares the outcome with that
 * baseline. Null means that the two count as equal.
 */
import { expect, it } from 'vitest'
import type { Options } from '../../../live/agentSdk.ts'
import { diffFingerprints } from '../../../live/fingerprint.ts'
import type { ClaudeRunOptions } from '../../types.ts'
import { buildLiveSessionIdentity as buildIdentity } from './fingerprints.ts'

const options: Options = {
  cwd: '/w',
  env: { HOME: '/home/u1', ANTHROPIC_API_KEY: 'a secret key' },
  additionalDirectories: ['/b', '/a'],
}
const skills = [
  { name: 'quotes', revision: 'r1' },
  { name: 'invoices', revision: 'r1' },
]

it('names what only another process can change', () => {
  // The helper is a const declared below the test; that works because the body runs only after the
  // whole module has been evaluated.
  const held = buildIdentity(toRunOptions(options, { skillRefs: skills }))
  const differs = (changed: Options, given: object = {}) =>
    diffFingerprints(
      held,
      buildIdentity(toRunOptions({ ...options, ...changed }, { skillRefs: skills, ...given })),
    )
  // Repeats the default of the helper below, so that flipping locked is the only difference in its
  // case.
  const config = { source: 'settings', providerId: 'p1', baseUrl: '', locked: false }

  expect(differs({ additionalDirectories: ['/a', '/b'], model: 'm', permissionMode: 'plan' })).toBeNull()
  // Reversed, the list reads invoices r1, quotes r1, quotes r0. The last entry for quotes is r0,
  // where the held identity has r1.
  expect(differs({}, { skillRefs: [{ name: 'quotes', revision: 'r0' }, ...skills].reverse() })).toBe(
    'skillInvocations',
  )
  // Now it reads quotes r0, invoices r1, quotes r1. The last entry of a name counts, so quotes is
  // at r1 again, and the changed order of names doesn't matter.
  expect(differs({}, { skillRefs: [{ name: 'quotes', revision: 'r0' }, ...skills.toReversed()] })).toBeNull()

  // Cases and expected names are paired by position, so a new case needs its name at the same
  // place below.
  expect([
    differs({ effort: 'max' }),
    differs({ cwd: '/other' }),
    differs({ env: { ...options.env, HOME: '/home/u2' } }),
    differs({}, { toolSettings: { allowedTools: ['Bash'], disallowedTools: [] } }),
    differs({}, { employeeContext: { employeeId: 'e1', directiveVersion: 2 } }),
    differs({}, { resolvedAgentConfig: { ...config, locked: true } }),
    differs({ env: { ...options.env, ANTHROPIC_API_KEY: 'a corrected key' } }),
    differs({ maxTurns: 3 }),
    differs({ disallowedTools: ['Read(./wages.txt)'] }),
    differs({}, { instructionsStamp: 'changed' }),
    differs({}, { saidByRooms: { preferredName: '小林' } }),
  ]).toEqual([
    ...['providerFingerprint', 'place', 'place', 'toolsSettings', 'employee', 'agentConfig', 'credentials'],
    ...['launch', 'launch', 'instructions', 'saidByRooms'],
  ])
  // A changed key is noticed above as credentials, yet the key's own text must not be readable in
  // the identity.
  expect(JSON.stringify(held)).not.toContain('secret')
})

/** What the options builder would give, as far as the identity of a session looks at it. */
const toRunOptions = (options: Options, given: Partial<ClaudeRunOptions> = {}) =>
  ({
    options,
    workingDir: options.cwd ?? '',
    toolSettings: { allowedTools: [], disallowedTools: [] },
    employeeContext: null,
    skillRefs: [],
    instructionsStamp: '',
    saidByRooms: {},
    resolvedAgentConfig: { source: 'settings', providerId: 'p1', baseUrl: '', locked: false },
    ...given,
  }) as unknown as ClaudeRunOptions
