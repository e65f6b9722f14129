import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { isMultiUserMode } from '../../../base/installation/multiUserMode.ts'
import { NOBODY } from '../../../base/installation/userId.ts'
import type { AccountIdentity, UserDb } from '../../../host/accounts/index.ts'
import type { Identity } from '../../../host/identity/index.ts'

export interface MemoryAccessNeeds {
  accounts: { userDb: Pick<UserDb, 'getLocalAccount'> }
  identity: Pick<Identity, 'boundUserFor' | 'resolveBoundIdentity'> & {
    kavroDb: Pick<Identity['kavroDb'], 'getContextPlane' | 'getPrimaryOrg'>
  }
  cloud: { isKavroOAuthConfigured(): boolean }
}

export type CredentialSource = 'cloud' | 'cloud-disabled' | 'env' | 'none'

/** With which key the memory service is asked, and as whom it knows the one who asks. */
export interface MemoryCredentials {
  source: CredentialSource
  baseUrl: string
  apiKey: string
  /** Opaque ids of the service. */
  tenantId: string | null
  userId: string | null
}

/** One key is one person: whose memories they are is asked at every use, since installations change hands. */
export interface MemoryAccess {
  resolveOpenVikingCredentialState(): MemoryCredentials
  /** Under which name the house keeps what it knows about this person's memories. */
  memoryOwner(): string
  /** Whether a run or a request is of the person whose memories these are. */
  isOfMemoryOwner(userId: string | number | null | undefined): boolean
}

const NO_CREDENTIALS: MemoryCredentials = {
  source: 'none',
  baseUrl: '',
  apiKey: '',
  tenantId: null,
  userId: null,
}

export function createMemoryAccess(
  { variables, log }: Pick<Environment, 'log' | 'variables'>,
  needs: MemoryAccessNeeds,
  /** Whether a key of the environment is this person's. */
  isKeyOf: (apiKey: string, owner: string) => boolean,
): MemoryAccess {
  let hasWarnedOfOrgs = false

  /** Whoever can sign in here now. */
  function presentAccount(): AccountIdentity | null {
    if (!needs.cloud.isKavroOAuthConfigured()) return needs.accounts.userDb.getLocalAccount() ?? null
    return needs.identity.boundUserFor(needs.identity.resolveBoundIdentity())
  }

  /** Never a guess between several. */
  function resolvePrimaryOrgId(): string | null {
    const bound = needs.identity.resolveBoundIdentity()?.orgId ?? null
    const { orgId, orgCount } = needs.identity.kavroDb.getPrimaryOrg()
    if (orgCount > 1 && !hasWarnedOfOrgs) {
      hasWarnedOfOrgs = true
      log.warn(`[OpenViking] kavro_orgs 存在 ${orgCount} 行(预期 1)，绑定身份 org=${bound ?? '未知'}`)
    }
    return bound ?? (orgCount === 1 ? orgId : null)
  }

  /** What the organisation has provided stays stored when its cloud is switched off; somebody else may work here then. */
  function readCloudContextPlane() {
    if (!needs.cloud.isKavroOAuthConfigured()) return null
    try {
      return needs.identity.kavroDb.getContextPlane(resolvePrimaryOrgId())
    } catch (error) {
      log.warn('[OpenViking] 读取云端上下文面凭据失败，回退 env:', messageOf(error))
      return null
    }
  }

  const accountOwner = () => `account/${presentAccount()?.id ?? ''}`

  return {
    resolveOpenVikingCredentialState() {
      const tenantId = variables.OPENVIKING_TENANT_ID?.trim() || null
      if (readFlag(variables.OPENVIKING_ENABLED) === false) return { ...NO_CREDENTIALS, tenantId }
      if (isMultiUserMode(variables)) return NO_CREDENTIALS
      const plane = readCloudContextPlane()
      if (plane?.status === 'disabled') return { ...NO_CREDENTIALS, source: 'cloud-disabled' }
      if (plane) {
        const { baseUrl, apiKey, accountId, userId } = plane
        return { source: 'cloud', baseUrl: baseUrl ?? '', apiKey, tenantId: accountId, userId }
      }
      const baseUrl = variables.OPENVIKING_BASE_URL?.trim() ?? ''
      const apiKey = variables.OPENVIKING_API_KEY?.trim() ?? ''
      if (!baseUrl || !apiKey || !presentAccount() || !isKeyOf(apiKey, accountOwner())) return NO_CREDENTIALS
      return { source: 'env', baseUrl, apiKey, tenantId, userId: null }
    },

    memoryOwner() {
      const bound = needs.identity.resolveBoundIdentity()
      return bound && readCloudContextPlane() ? `${bound.orgId}/${bound.sub ?? ''}` : accountOwner()
    },

    isOfMemoryOwner(userId) {
      if (isMultiUserMode(variables)) return false
      const isNobodys = userId === undefined || userId === null || userId === NOBODY
      return isNobodys || String(userId) === String(presentAccount()?.id)
    },
  }
}

/** Undefined for whatever says neither yes nor no. */
export function readFlag(value: string | undefined): boolean | undefined {
  const word = value?.trim().toLowerCase() ?? ''
  if (['1', 'true', 'yes', 'on'].includes(word)) return true
  if (['0', 'false', 'no', 'off'].includes(word)) return false
  return undefined
}
