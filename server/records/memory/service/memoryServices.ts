import { isDeepStrictEqual } from 'node:util'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { type BrowseService, createBrowseService } from '../governance/browsing.ts'
import type { OpenVikingConfig } from './memoryConfig.ts'
import { createCallCounters, createOpenVikingClient, type OpenVikingClient } from './openVikingClient.ts'
import { createRetrievalBreaker, type RetrievalBreaker } from './retrievalBreaker.ts'

/** The memory service as one person's key reaches it. Who begins something with it ends it with it. */
export interface OpenVikingServices {
  config: OpenVikingConfig
  client: OpenVikingClient
  breaker: RetrievalBreaker
  browseService: BrowseService
}

export type GovernanceState =
  { ok: true; services: OpenVikingServices } | { ok: false; reason: 'company-disabled' | 'memory-disabled' }

export interface MemoryServices {
  /** Of the present key. Another one, another person or another switch brings new ones. */
  getOpenVikingServices(): OpenVikingServices
  /** After new entitlements: the same key may be good again. */
  invalidateOpenVikingServices(): void
  /** Whether memories can be read now, and if not, why. Never fails. */
  resolveMemoryGovernanceState(): GovernanceState
}

export function createMemoryServices(
  { log }: Pick<Environment, 'log'>,
  getOpenVikingConfig: () => OpenVikingConfig,
): MemoryServices {
  const counters = createCallCounters()
  let current: OpenVikingServices | null = null

  function getOpenVikingServices(): OpenVikingServices {
    const config = getOpenVikingConfig()
    if (current && isDeepStrictEqual(current.config, config)) return current
    const client = createOpenVikingClient(log, config, counters)
    const browseService = createBrowseService(client)
    current = { config, client, breaker: createRetrievalBreaker(), browseService }
    return current
  }

  return {
    getOpenVikingServices,
    invalidateOpenVikingServices() {
      current = null
    },
    resolveMemoryGovernanceState() {
      try {
        const services = getOpenVikingServices()
        if (services.config.companyMemoryDisabled) return { ok: false, reason: 'company-disabled' }
        if (isMemoryOn(services)) return { ok: true, services }
      } catch (error) {
        log.warn('[OpenViking] It can’t be told whether there is a memory:', messageOf(error))
      }
      return { ok: false, reason: 'memory-disabled' }
    },
  }
}

/** What every use of memories asks first. */
export const isMemoryOn = ({ config, client }: Pick<OpenVikingServices, 'client' | 'config'>) =>
  config.memory.enabled && client.isConfigured()
