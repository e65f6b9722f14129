/*
 * Checks how a model's sight is decided, in two tables. The first asks
 * `resolveModelSupportsVision` directly and pins both the answer and the source that gave it; the
 * second goes through `createRunVision`, so that the choice of model and address from the agent's
 * environment is covered too.
 */
import { expect, it } from 'vitest'
import type { AgentEnvironment } from './agentEnvironment.ts'
import {
  createRunVision,
  isModelVisionUnresolved,
  type ModelVisionQuestion,
  resolveModelSupportsVision,
} from './runVision.ts'

it('believes a declaration before a probe, and a probe before a name', () => {
  const seen = { supportsVision: true }
  // 'maybe' is neither a yes nor a no, so the probe decides. 'glm-4.5v' matches by its v, which
  // 'glm-4.5' lacks. The host in capitals counts because URL parsing lowers it, while
  // 'anthropic.com.gateway.example' only begins with the domain.
  const cases: [Partial<ModelVisionQuestion>, boolean, string][] = [
    [{ explicitCapability: false, probed: seen }, false, 'provider_setting'],
    [{ env: { AGENT_MODEL_SUPPORTS_VISION: '0' }, probed: seen }, false, 'env'],
    [{ env: { AGENT_MODEL_SUPPORTS_VISION: 'maybe' }, probed: seen }, true, 'probe'],
    [{ model: 'gpt-4o', probed: { supportsVision: false } }, false, 'probe'],
    [{ model: 'GPT-4o-mini' }, true, 'heuristic'],
    [{ model: 'glm-4.5v' }, true, 'heuristic'],
    [{ model: 'glm-4.5' }, false, 'unknown_default'],
    [{ model: ' ' }, false, 'unknown_default'],
    [{ model: 'claude-x' }, true, 'heuristic'],
    [{ model: 'claude-x', baseUrl: 'https://API.anthropic.com/v1' }, true, 'heuristic'],
    [{ model: 'claude-x', baseUrl: 'https://anthropic.com.gateway.example' }, false, 'proxy_unknown_default'],
    [{ model: 'claude-x', baseUrl: 'no address' }, false, 'proxy_unknown_default'],
  ]
  for (const [question, supportsVision, source] of cases) {
    // The empty `env` comes first, so that a row can replace it.
    const capability = resolveModelSupportsVision({ env: {}, ...question })
    expect(capability, JSON.stringify(question)).toEqual({ supportsVision, source })
    expect(isModelVisionUnresolved(capability)).toBe(source.endsWith('unknown_default'))
  }
})

// A gateway address makes a vendor name a no, so the first row can only pass if the slot is
// resolved to gpt-4o.
it.each([
  [
    'sonnet',
    { ANTHROPIC_DEFAULT_SONNET_MODEL: 'gpt-4o[1m]', ANTHROPIC_BASE_URL: 'https://gateway.test' },
    true,
  ],
  ['sonnet', {}, true],
  [null, {}, true],
  ['opus', { ANTHROPIC_BASE_URL: 'https://gateway.test' }, false],
])('the model chosen as %j with %j sees: %s', (model, env, sees) => {
  // No probe result exists here, which leaves the answer to name and address.
  const models = { getProbedVision: () => null, probeModelVision: async () => null }
  const agent = { env, model, resolved: {} } as unknown as AgentEnvironment
  const { resolveModelVisionNow } = createRunVision({}, { models }, {}, agent)
  expect(resolveModelVisionNow().supportsVision).toBe(sees)
})
