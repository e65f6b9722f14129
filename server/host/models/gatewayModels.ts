import { createHash } from 'node:crypto'
import { z } from 'zod'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { createLearnedTable } from './learnedTable.ts'
import { isOfficialEndpoint, toEndpointModel } from './messagesApi.ts'

const MAX_NAMES = 20

/** Which model names each gateway has accepted in agent turns, for calls that nobody configured a model for. */
export interface GatewayModels {
  rememberGatewayModels(baseUrl: string | undefined, names: readonly unknown[]): void
  /** A small model that the gateway knows, else another one, else null. */
  recallGatewayModel(baseUrl: string | undefined): string | null
  /** For a name that the gateway doesn't know any more. */
  forgetGatewayModel(baseUrl: string, name: string): void
}

export function createGatewayModels(env: Environment): GatewayModels {
  const known = createLearnedTable(env, 'gateway-models.json', z.array(z.string()))
  const logFailure = (error: unknown) =>
    env.log.warn('[GatewayModels] The model names of gateways could not be saved:', messageOf(error))

  return {
    rememberGatewayModels(baseUrl = '', names) {
      if (isOfficialEndpoint(baseUrl)) return
      const before = known.get(keyOf(baseUrl)) ?? []
      const learned = new Set(names.filter(isModelName).map(toEndpointModel))
      for (const name of before) learned.delete(name)
      if (learned.size === 0) return
      known.set(keyOf(baseUrl), [...learned, ...before].slice(0, MAX_NAMES)).catch(logFailure)
    },
    recallGatewayModel(baseUrl = '') {
      const names = known.get(keyOf(baseUrl)) ?? []
      return names.find((name) => /haiku/i.test(name)) ?? names[0] ?? null
    },
    forgetGatewayModel(baseUrl, name) {
      const before = known.get(keyOf(baseUrl)) ?? []
      if (!before.includes(name)) return
      known
        .set(
          keyOf(baseUrl),
          before.filter((each) => each !== name),
        )
        .catch(logFailure)
    },
  }
}

/** Turns also report keys such as "<synthetic>", which stand for no model. */
function isModelName(name: unknown): name is string {
  return typeof name === 'string' && name.trim() !== '' && !name.trim().startsWith('<')
}

/** The file tells nobody which gateways a person uses. */
function keyOf(baseUrl: string): string {
  const normalised = baseUrl.trim().replace(/\/+$/, '').toLowerCase()
  return createHash('sha256').update(normalised).digest('hex')
}
