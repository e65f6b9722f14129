/*
 * Checks which paths, commands and domains a policy comes to, first from its preset alone and then
 * from single capabilities.
 */
import { expect, test } from 'vitest'
import { buildHostEnforcementPlan } from './hostEnforcementPlan.ts'

test('a policy comes to paths, commands and domains', () => {
  const nothing = { allowedPaths: [], allowedCommands: [], allowedDomains: [] }
  const everything = { allowedPaths: ['./'], allowedCommands: ['*'], allowedDomains: ['*'] }
  expect(buildHostEnforcementPlan({ policy: { approvalPreset: 'full_access' } })).toMatchObject(everything)
  // Plan mode takes back what `full_access` opens.
  expect(
    buildHostEnforcementPlan({ policy: { approvalPreset: 'full_access', planMode: true } }),
  ).toMatchObject(nothing)
  const capability = { target: '', duration: 'session', riskLevel: 'low', metadata: {} }
  // The doubled `docs` must come out once, `manage` without paths must become the workspace `./`
  // for writing, and a process capability counts although its list of modes is empty.
  const capabilities = [
    { ...capability, capability: 'filesystem', mode: ['read'], scope: { paths: ['docs', 'docs'] } },
    { ...capability, capability: 'filesystem', mode: ['manage'], scope: {} },
    { ...capability, capability: 'process', mode: [], scope: { commands: ['git'] } },
  ]
  expect(buildHostEnforcementPlan({ policy: { capabilities } })).toMatchObject({
    ...{ allowedReadPaths: ['docs'], allowedWritePaths: ['./'], allowedPaths: ['docs', './'] },
    ...{ allowedCommands: ['git'], allowedDomains: [] },
  })
})
