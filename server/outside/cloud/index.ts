import type { FastifyReply, FastifyRequest } from 'fastify'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { decipherCloudSecret } from './cloudSecrets.ts'
import { splitConnectorsByKind, stripEmailConnectorSecrets } from './connectorEntries.ts'
import { cloudUnavailable } from './errors.ts'

export interface CloudNeeds {
  identity: { kavroDb: { getOrg(orgId: string): { name: string | null } | null } }
}

/**
 * The organisation's cloud. This installation has no client for it: what only reads or guards stored
 * configuration works, and whatever would have to ask the cloud says that there is none.
 */
export interface Cloud {
  /** True when people sign in through the cloud; local accounts are then out of use. */
  isKavroOAuthConfigured(): boolean
  /** Ends a member's session with the entitlements behind it, but leaves it a minute. All in seconds. */
  capKavroSessionExp(times: { ttlExp: number; entitlementsExp?: number | null; nowSec: number }): number
  /** Empty for nothing stored; throws when the text, the key or the seal isn't right. */
  decryptKavroSecret(text: string | null | undefined): string
  /** The company's name for a member account, or null. */
  resolveOrgDisplayName(user: { auth_mode?: string | null; kavro_org_id?: string | null }): string | null
  splitConnectorsByKind: typeof splitConnectorsByKind
  stripEmailConnectorSecrets: typeof stripEmailConnectorSecrets
  /** Stands before routes that change what the organisation configures: its members are refused. */
  requireLocalConfigMutable(request: FastifyRequest, reply: FastifyReply): Promise<FastifyReply | undefined>

  /** Null: a member's session can't be renewed without the cloud. */
  refreshKavroSessionForUser(userId: number): Promise<null>
  /** Null: this installation is not enrolled. */
  resolveInstanceCredentials(): null
  exchangeCloudHandoff(...request: unknown[]): Promise<never>
  putOzaWakeAddress(...request: unknown[]): Promise<never>
  deleteOzaWakeAddress(...request: unknown[]): Promise<never>
  sendOzaWake(...request: unknown[]): Promise<never>
  persistKavroEntitlements(...request: unknown[]): Promise<never>

  startConfigProbe(options?: object): { started: false; reason: 'cloud-not-configured' }
  stopConfigProbe(): false
  runOrgMigrationBackfill(options?: object): Promise<{ skipped: true; reason: 'cloud-not-configured' }>
  setConfigChangeAdviceGenerator(generator: unknown): void
  startConfigChangeAdvisor(): { started: false; stop(): void }
  /** The listener is never called: no configuration arrives. */
  onConfigChangeApplied(listener: unknown): () => void
  onConfigAdviceReady(listener: unknown): () => void
}

const KAVRO_SESSION_FLOOR_SECONDS = 60
const LOCKED = '当前配置由 Kavro Cloud 企业模板统一下发，不能在本实例手动修改。'

export function createCloud({ variables, log }: Environment, needs: CloudNeeds): Cloud {
  const noCloud = async (): Promise<never> => {
    throw cloudUnavailable()
  }
  const reason = 'cloud-not-configured'

  return {
    isKavroOAuthConfigured: () => Boolean(variables.KAVRO_CLOUD_URL?.trim()),
    capKavroSessionExp({ ttlExp, entitlementsExp, nowSec }) {
      if (!Number.isFinite(entitlementsExp)) return ttlExp
      return Math.max(Math.min(ttlExp, entitlementsExp!), nowSec + KAVRO_SESSION_FLOOR_SECONDS)
    },
    decryptKavroSecret: (text) => decipherCloudSecret(text, variables.KAVRO_ENC_KEY),
    resolveOrgDisplayName(user) {
      if (user.auth_mode !== 'kavro-cloud' || !user.kavro_org_id) return null
      try {
        const name = needs.identity.kavroDb.getOrg(user.kavro_org_id)?.name?.trim()
        return name && name !== user.kavro_org_id ? name : null
      } catch (error) {
        log.warn('Resolve org display name failed:', messageOf(error))
        return null
      }
    },
    splitConnectorsByKind,
    stripEmailConnectorSecrets,
    async requireLocalConfigMutable(request, reply) {
      if (request.user.auth_mode !== 'kavro-cloud') return undefined
      return reply.code(423).send({ success: false, error: LOCKED })
    },

    refreshKavroSessionForUser: async () => null,
    resolveInstanceCredentials: () => null,
    exchangeCloudHandoff: noCloud,
    putOzaWakeAddress: noCloud,
    deleteOzaWakeAddress: noCloud,
    sendOzaWake: noCloud,
    persistKavroEntitlements: noCloud,

    startConfigProbe: () => ({ started: false, reason }),
    stopConfigProbe: () => false,
    runOrgMigrationBackfill: async () => ({ skipped: true, reason }),
    setConfigChangeAdviceGenerator() {},
    startConfigChangeAdvisor: () => ({ started: false, stop() {} }),
    onConfigChangeApplied: () => () => {},
    onConfigAdviceReady: () => () => {},
  }
}
