/*
 * Exercises the engine adapter through the runs that createTestRuns builds: prewarming, the
 * translation of policies and the reading of engine records. Each test makes its runs with create,
 * which stores their clean-up in the shared end variable. The hook awaits that clean-up after the
 * test, whether it passed or not.
 */
import { afterEach, expect, it } from 'vitest'
import type { ClaudeRunOptions } from '../../types.ts'
import { createTestRuns } from '../testRuns.ts'

/**
 * Begins as a no-op so that the hook can call it even if create throws. It holds one clean-up
 * only: a second create in the same test would overwrite the first one's.
 */
let end = async () => {}
afterEach(() => end())
function create(...parts: Parameters<typeof createTestRuns>) {
  const given = createTestRuns(...parts)
  end = given.end
  return given
}

it('prewarms with the options of a run that nobody has begun', async () => {
  const built: unknown[] = []
  const given = create({
    async buildClaudeOptions(request) {
      built.push(request)
      return { options: { model: 'm' }, projectionHash: 'h' } as ClaudeRunOptions
    },
  })
  const request = { projectName: 'sales', cwd: given.workspace, userMessage: '' }
  expect(await given.runs.prewarmRuntime(request)).toMatchObject({
    warmed: false,
    reason: 'missing_run_scope',
  })
  expect(built).toMatchObject([{ runtime30Prewarm: true, __runtime30: { preflight: { ok: true } } }])
  const startup = expect.any(Function)
  expect(given.held.warmed).toEqual([
    { startup, options: { model: 'm' }, workspaceId: 'sales', projectionHash: 'h' },
  ])

  const nowhere = { ...request, cwd: `${given.workspace}/missing` }
  expect(await given.runs.prewarmRuntime(nowhere)).toMatchObject({ reason: 'preflight_blocked' })
  // Still one, because a blocked preflight returns before the options are built.
  expect(built).toHaveLength(1)
})

it('translates a policy for the engine', () => {
  const { runs } = create()
  const engineOptionsOf = (policy: object) => runs.toEngineOptions({ policy }).engineOptions
  expect(
    engineOptionsOf({ approvalPreset: 'full_access', toolOverrides: { deny: ['Write'] } }),
  ).toMatchObject({
    permissionMode: 'bypassPermissions',
    allowDangerouslySkipPermissions: true,
    disallowedTools: expect.arrayContaining(['Write']),
  })
  // Plan mode wins over full access, and the skip flag follows the resulting mode, not the preset.
  expect(engineOptionsOf({ approvalPreset: 'full_access', planMode: true })).toMatchObject({
    permissionMode: 'plan',
    allowDangerouslySkipPermissions: false,
  })
  expect(runs.planSessionPolicy({ context: { workspaceId: 'sales', sessionId: 's1' } })).toMatchObject({
    workspaceId: 'sales',
    environment: null,
    approvalPreset: 'auto',
    metadata: { sessionId: 's1', source: 'claude-adapter' },
  })
})

it('reads the records of the engine', () => {
  const { runs } = create()
  const rawRequest = { tool_name: 'Bash', tool_input: { command: 'ls' }, tool_use_id: 'toolu_1' }
  expect(runs.normalizeEngineRequest({ rawRequest })).toMatchObject({
    requestId: 'toolu_1',
    toolName: 'Bash',
    input: { command: 'ls' },
  })
  const decisionOn = (behavior: string) =>
    runs.normalizeEngineDecision({ rawDecision: { behavior } })?.decision
  // "ask" is a behavior other than "allow" and so becomes a denial; the empty string counts as no
  // decision, so the optional chain yields undefined.
  expect(['allow', 'ask', ''].map(decisionOn)).toEqual(['allow', 'deny', undefined])
  expect(runs.normalizeEngineRequest({ rawRequest: {} })).toBeNull()
  expect(runs.normalizeEngineEvent({ rawEvent: { type: 'result' } })?.eventType).toBe('result')
})
