import type { Variables } from '../../base/processes/processes.ts'
import { createTestEnvironment } from '../../base/testEnvironment.ts'
import { asNeighbours, type TestNeighbours } from '../../base/testNeighbours.ts'
import { listSystemMcpToolNames, listSystemTools } from '../tools/registry/systemToolRegistry.ts'
import { defineIntent } from './defineIntent.ts'
import { createIntents, type IntentsNeeds } from './index.ts'
import type { IntentDefinition, IntentExposure } from './intentDefinition.ts'
import type { RunOneShot } from './judge/judgeBackends.ts'
import type { RunRequest } from './runRequest.ts'

/** The subsystem with neighbours that have everything, and a model that answers as it is told. */
export function createTestIntents(
  options: {
    definitions?: IntentDefinition[]
    variables?: Variables
    needs?: Partial<TestNeighbours<IntentsNeeds>>
    answer?: RunOneShot
  } = {},
) {
  const env = createTestEnvironment(options.variables)
  /** What the model was asked. */
  const asked: Parameters<RunOneShot>[0][] = []
  const channelOf = ({ externalChannel, untrustedChannel }: RunRequest) =>
    externalChannel?.trim() || (untrustedChannel ? 'unknown' : null)
  const needs = asNeighbours<IntentsNeeds>({
    tools: { listSystemTools, listSystemMcpToolNames },
    permissions: {
      isUntrustedExternalChannel: (run) => channelOf(run) !== null,
      getUntrustedChannelName: channelOf,
    },
    models: {
      runOneShotMessages(request) {
        asked.push(request)
        return options.answer?.(request) ?? Promise.reject(new Error('No model expected'))
      },
    },
    versions: { hasRegisteredFiles: () => true },
    ledger: { countConfirmedFacts: () => ({ totalConfirmed: 1 }) },
    datasets: {
      collectDatasetDeclarations: (skills) => ({ declarations: [...skills], usage: {}, conflicts: [] }),
      getRecordStoreSummary: () => ({ count: 1 }),
    },
    memory: { resolveMemoryGovernanceState: () => ({ ok: true }) },
    mail: { isMailSendAvailableSync: () => true },
    routines: { isRoutineHostingAvailable: () => true },
    artifacts: { listArtifactTypeModules: () => [], getArtifactTypeRegistryVersion: () => 1 },
    ...options.needs,
  })
  const { definitions } = options
  const intents = createIntents(env, needs, definitions && { definitions, contributors: [] })
  return { env, asked, intents, needs, end: () => env.end() }
}

/** An intent with tools of its own. */
export function testIntent(
  key: string,
  {
    exposure,
    ...fields
  }: Omit<IntentDefinition, 'key' | 'exposure'> & { exposure?: Partial<IntentExposure> },
): IntentDefinition {
  const own = { mcpServer: key, toolPack: key, tools: () => [`mcp__${key}__tool`] }
  return defineIntent({ key, exposure: { ...own, ...exposure }, ...fields })
}

/** The model's verdict in the form in which the one-shot channel hands it on. */
export function verdict(...decisions: object[]): RunOneShot {
  return async () => ({
    ok: true,
    text: JSON.stringify({ decisions }),
    usage: { output_tokens: 20 },
    degraded: null,
  })
}
