/*
 * These tests check how a projection becomes a plan and when two plans share a hash. A helper
 * builds plans from loose objects, so a test names only the parts it needs, even ones of a wrong
 * type. The hash cases first vary what must not count, then what must.
 */
import { expect, it } from 'vitest'
import { buildMcpProjectionPlan, hashMcpProjectionPlan, type ProjectionFacts } from './mcpProjectionPlan.ts'

const planOf = (projection: object, facts: ProjectionFacts = {}) =>
  buildMcpProjectionPlan({ ...facts, projection })

it('describes the servers that are switched on', () => {
  // "email" has an empty list of its own, and that wins over the "send" under "mail"; "excel" has
  // none and takes the one under "spreadsheet".
  const tools = { workspace: ['b', 'a', 'b'], spreadsheet: ['sheet'], mail: ['send'], email: [] }
  const plan = planOf({
    mcpServers: { workspace: true, excel: true, email: true, git: false, ledger: 'true' },
    runtimeExposure: { tools },
  })
  expect(plan.servers).toMatchObject([
    { id: 'email', source: 'system', alwaysLoad: false, toolNames: [] },
    { id: 'excel', alwaysLoad: false, toolNames: ['sheet'] },
    { id: 'workspace', source: 'workspace', alwaysLoad: true, toolNames: ['a', 'b'] },
  ])
  // These are ids of servers, so "excel" stands here and not "spreadsheet".
  expect(plan.deferredToolPacks).toEqual(['email', 'excel'])
  expect(plan.actorScope).toEqual({
    actorType: 'workspace_agent',
    scopeType: 'workspace',
    allowedWorkspaceIds: null,
  })
})

it('has the same hash for the same surface, however it is told', () => {
  const projection = {
    mcpServers: { workspace: true, mail: true },
    runtimeExposure: { tools: { workspace: ['a', 'b'], mail: ['send'] } },
    allowedTools: ['x', 'y'],
    enabledToolPacks: ['workspace', 'mail'],
  }
  const plan = planOf(projection)
  // Differs only in order, in repeated names and in a warning.
  const reordered = planOf({
    mcpServers: { mail: true, workspace: true },
    runtimeExposure: { tools: { mail: ['send'], workspace: ['b', 'a', 'a'] } },
    allowedTools: ['y', 'x', 'x'],
    enabledToolPacks: ['mail', 'workspace'],
    warnings: ['late'],
  })
  expect(reordered.projectionHash).toBe(plan.projectionHash)
  // Without a version the hash falls back to '1', the same default that the builder used.
  const { policyProjectionVersion: _, ...unversioned } = plan
  expect(hashMcpProjectionPlan(unversioned)).toBe(plan.projectionHash)

  const others = [
    planOf({ ...projection, runtimeExposure: { tools: { workspace: ['a', 'b'], mail: [] } } }),
    planOf(projection, { activationVersion: 2 }),
    planOf(projection, { actorScope: { allowedWorkspaceIds: ['w'] } }),
  ]
  // Four different hashes mean that the three variants differ from the plan and also from one
  // another.
  expect(new Set([plan, ...others].map((each) => each.projectionHash)).size).toBe(4)
})

it('shows versions only as digests, in which a text is not a number', () => {
  const { fingerprints } = planOf({}, { capabilitySnapshotVersion: '12', activationVersion: 12 })
  // The beginnings of the digests of the bytes "12", with and without the quotation marks.
  expect(fingerprints).toEqual({
    capabilitySnapshotVersion: 'f9cacf3cb91a12e0',
    activationVersion: '6b51d431df5d7f14',
  })
  expect(planOf({}).fingerprints.activationVersion).toBeNull()
})
