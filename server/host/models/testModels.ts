import { type ModelReply, toEvents } from '../../../test/kit/modelReply.ts'
import { type Script, startScriptedModel } from '../../../test/kit/scriptedModel.ts'
import type { Variables } from '../../base/processes/processes.ts'
import { createTestEnvironment } from '../../base/testEnvironment.ts'
import { asNeighbours } from '../../base/testNeighbours.ts'
import { createModels, type ModelsNeeds } from './index.ts'

/** The subsystem with a person whose provider is a scripted model. */
export async function createTestModels(
  options: { script?: Script; provider?: Variables; routines?: ModelsNeeds['routines'] } = {},
) {
  const env = createTestEnvironment()
  const endpoint = await startScriptedModel(options.script)
  const provider: Variables = {
    ANTHROPIC_BASE_URL: endpoint.url,
    ANTHROPIC_API_KEY: 'a-key-nobody-may-read',
    ANTHROPIC_DEFAULT_HAIKU_MODEL: 'small',
    ANTHROPIC_DEFAULT_SONNET_MODEL: 'middling',
    ...options.provider,
  }
  /** For whom a provider was looked up. */
  const askedFor: unknown[] = []
  const dismissed = new Set<number>()
  const needs = asNeighbours<ModelsNeeds>({
    cloud: { isMemberRefused: async (userId) => dismissed.has(userId) },
    settings: {
      async resolveAiConfig(user) {
        askedFor.push(user)
        return { env: provider }
      },
    },
    routines: options.routines ?? { resolveRoutineRunUser: () => null },
  })
  return {
    env,
    endpoint,
    provider,
    askedFor,
    dismissed,
    models: createModels(env, needs),
    /** A second server on the same files. */
    restarted: () => createModels(env, needs),
    async end() {
      await endpoint.close()
      await env.end()
    },
  }
}

export type TestModels = Awaited<ReturnType<typeof createTestModels>>

/** The whole stream of a reply as one text, to be cut and spoilt. */
export function streamOf(reply: ModelReply): string {
  const { contents, end } = toEvents(reply)
  return [...contents, ...end].join('')
}
