import type { Environment } from '../../../base/environment.ts'
import { type CredentialSource, type MemoryAccess, readFlag } from './memoryAccess.ts'

/** What may be done with the memory service at present. */
export interface OpenVikingConfig {
  enabled: boolean
  credentialSource: CredentialSource
  /** The organisation has paused its memory; nothing is deleted. */
  companyMemoryDisabled: boolean
  /** Without a slash at its end. */
  baseUrl: string
  apiKey: string
  tenantId: string | null
  defaultUserId: string | null
  /** Whose memories those of this key are, as the house names them in its own records. */
  owner: string
  /** Of one request. */
  timeoutMs: number
  memory: {
    enabled: boolean
    retrievalEnabled: boolean
    archiveEnabled: boolean
    incrementalWriteEnabled: boolean
    recallEnabled: boolean
    cacheEnabled: boolean
    /** How many hits a search asks for. */
    retrievalLimit: number
    /** The longest block of memories in a prompt. */
    blockMaxChars: number
    /** How many entries of each type the service may recall. */
    recallQuotas: Record<string, number>
  }
  /** 0 is none. */
  retrieval: { scoreThreshold: number }
}

export const TIMEOUT_MS = 5000
const RETRIEVAL_LIMIT = 8
const BLOCK_MAX_CHARS = 2000

/** Computed afresh at every use, so that credentials count from the moment at which somebody stores them. */
export function createMemoryConfig(
  { variables, log }: Pick<Environment, 'log' | 'variables'>,
  { memoryOwner, resolveOpenVikingCredentialState }: MemoryAccess,
): () => OpenVikingConfig {
  let isOverrideKnown = false

  /** Once for each time at which the organisation pauses what the operator has switched on. */
  function noteOverride(isOverridden: boolean): void {
    if (isOverridden && !isOverrideKnown) {
      log.warn(
        '[OpenViking] OPENVIKING_ENABLED=true 被云端企业记忆开关覆盖:本实例已绑定云端身份,企业开关属租户治理动作,优先于 env 强开(迭代 07 §2.1)。记忆保持关闭(停报停读);需要恢复请在管理台重新打开该企业的记忆开关。',
      )
    }
    isOverrideKnown = isOverridden
  }

  return () => {
    const { source, baseUrl, apiKey, tenantId, userId } = resolveOpenVikingCredentialState()
    const wanted = readFlag(variables.OPENVIKING_ENABLED)
    const companyMemoryDisabled = source === 'cloud-disabled'
    noteOverride(wanted === true && companyMemoryDisabled)
    const enabled = !companyMemoryDisabled && (wanted ?? source === 'cloud')
    const isCloud = source === 'cloud'
    const isOn = enabled && (readFlag(variables.OPENVIKING_MEMORY_ENABLED) ?? isCloud)
    const threshold = Number.parseFloat(variables.OPENVIKING_SEARCH_SCORE_THRESHOLD ?? '')
    return {
      enabled,
      credentialSource: source,
      companyMemoryDisabled,
      baseUrl: baseUrl.trim().replace(/\/+$/, ''),
      apiKey,
      tenantId,
      defaultUserId: userId,
      owner: memoryOwner(),
      timeoutMs: TIMEOUT_MS,
      memory: {
        enabled: isOn,
        retrievalEnabled: isOn && (readFlag(variables.OPENVIKING_MEMORY_RETRIEVAL_ENABLED) ?? isCloud),
        archiveEnabled: isOn && (readFlag(variables.OPENVIKING_MEMORY_ARCHIVE_ENABLED) ?? isCloud),
        incrementalWriteEnabled:
          isOn && (readFlag(variables.OPENVIKING_MEMORY_INCREMENTAL_WRITE_ENABLED) ?? false),
        recallEnabled: isOn && (readFlag(variables.OPENVIKING_MEMORY_RECALL_ENABLED) ?? false),
        cacheEnabled: readFlag(variables.OPENVIKING_MEMORY_CACHE_ENABLED) ?? false,
        retrievalLimit: RETRIEVAL_LIMIT,
        blockMaxChars: BLOCK_MAX_CHARS,
        recallQuotas: {},
      },
      retrieval: { scoreThreshold: Number.isFinite(threshold) ? threshold : 0 },
    }
  }
}
