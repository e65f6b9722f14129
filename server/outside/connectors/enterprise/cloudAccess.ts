import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { NOBODY, type UserId } from '../../../base/installation/userId.ts'
import type { UserDb } from '../../../host/accounts/index.ts'
import type { Identity, KavroDb } from '../../../host/identity/index.ts'
import type { Cloud } from '../../cloud/index.ts'
import { type AccessTokenState, type CloudAccessIdentity, createAccessTokens } from './accessTokens.ts'
import {
  type CloudConnectorsNeeds,
  createCloudConnectors,
  type EnterpriseConnector,
} from './cloudConnectors.ts'
import { type ConnectorListSnapshot, createConnectorList } from './connectorList.ts'
import { createTokenBroker } from './tokenBroker.ts'

export type CloudAccessNeeds = CloudConnectorsNeeds & {
  accounts: { userDb: Pick<UserDb, 'getUserRefreshTokenById' | 'listKavroCloudUsers'> }
  identity: Pick<Identity, 'isOwner'> & { kavroDb: Pick<KavroDb, 'getBinding'> }
  cloud: Pick<Cloud, 'decryptKavroSecret' | 'resolveInstanceCredentials'>
}

interface Asked {
  /** Nobody for what works by itself, which the owner has set going. */
  userId?: UserId
  maxWaitMs?: number
}

/** One of the organisation's tool servers, as a run gets it: without any key but the capability to ask for one. */
export interface EnterpriseConnectorMount {
  serverName: string
  publicationId: string
  name: string
  url: string
  brokerUrl: string
  capability: string
}

const RECOVER_WAIT_MS = 1000

/** The tool servers that the organisation publishes for whoever works here. */
export function createCloudAccess(env: Environment, needs: CloudAccessNeeds) {
  const { log } = env
  const cloud = createCloudConnectors(needs)
  const tokens = createAccessTokens({
    resolveIdentity,
    requestToken: cloud.requestToken,
    onStateChange(change) {
      if (change.state !== 'ok') log.warn('[CloudAccess] access token state changed', change)
    },
  })
  const broker = createTokenBroker(env.closing, tokens)
  const list = createConnectorList({
    listConnectors: cloud.listConnectors,
    resolveIdentity() {
      const fingerprint = tokens.getIdentityFingerprint()
      const identity = fingerprint === null ? null : resolveIdentity()
      return identity && { fingerprint: fingerprint!, entitlementsToken: identity.entitlementsToken }
    },
  })

  /** Null unless the installation belongs to a member who has signed in here. */
  function resolveIdentity(): CloudAccessIdentity | null {
    try {
      const { org_id, sub, employee_id, company_id } = needs.identity.kavroDb.getBinding() ?? {}
      const instanceId = org_id && sub && needs.cloud.resolveInstanceCredentials()?.instanceId
      if (!org_id || !sub || !instanceId) return null
      const { userDb } = needs.accounts
      const member = userDb.listKavroCloudUsers().find(({ kavro_sub }) => kavro_sub === sub)
      const account = member?.kavro_org_id === org_id ? userDb.getUserRefreshTokenById(member.id) : null
      if (!account?.kavro_refresh_token) return null
      return {
        employeeId: employee_id || sub,
        companyId: company_id || org_id,
        instanceId,
        entitlementsToken: needs.cloud.decryptKavroSecret(account.kavro_refresh_token),
      }
    } catch {
      return null
    }
  }

  /** The keys are the owner's own. Colleagues may still be signed in, and have other rights there. */
  const isGrantedTo = (userId: UserId) => userId === NOBODY || needs.identity.isOwner({ id: Number(userId) })

  /** By address. What was refused a while ago is asked for once more, all at the same time. */
  async function tokenStatesOf({ connectors, listState }: ConnectorListSnapshot) {
    const states = await Promise.all(
      connectors.map(({ connection: { url } }) =>
        listState === 'rejected'
          ? tokens.getState(url)
          : tokens.recoverIfCooledDown(url, { maxWaitMs: RECOVER_WAIT_MS }),
      ),
    )
    return (connector: EnterpriseConnector): AccessTokenState | null =>
      states[connectors.indexOf(connector)] ?? null
  }

  return {
    /** For a run, which goes on without them whatever happens here. */
    async prepareEnterpriseConnectorMounts({
      userId = NOBODY,
      maxWaitMs = 1500,
    }: Asked = {}): Promise<EnterpriseConnectorMount[]> {
      try {
        if (!isGrantedTo(userId)) return []
        const snapshot = await list.getSnapshot({ maxWaitMs })
        if (!snapshot || snapshot.listState === 'rejected' || snapshot.connectors.length === 0) return []
        const brokerUrl = await broker.start()
        const stateOf = await tokenStatesOf(snapshot)
        return snapshot.connectors.flatMap((connector) => {
          const { publicationId, name, connection } = connector
          const { url, transport } = connection
          const serverName = enterpriseConnectorServerName(publicationId)
          const isUsable = transport === 'streamable-http' && stateOf(connector)?.state !== 'revoked'
          const capability = serverName && isUsable ? broker.issueCapability(url) : null
          if (!serverName || !capability) return []
          return [{ serverName, publicationId, name, url, brokerUrl, capability }]
        })
      } catch (error) {
        log.warn('[CloudAccess] enterprise connector mounts skipped:', messageOf(error))
        return []
      }
    },

    async listEnterpriseConnectorsForDisplay({ userId = NOBODY, maxWaitMs = 3000 }: Asked = {}) {
      if (!isGrantedTo(userId)) return []
      const snapshot = await list.getSnapshot({ maxWaitMs })
      if (!snapshot) return []
      const stateOf = await tokenStatesOf(snapshot)
      return snapshot.connectors.map((connector) => {
        const { publicationId, name, connection, tools, health } = connector
        const { state = 'unknown' } = stateOf(connector) ?? {}
        const isInvalid = snapshot.listState === 'rejected' || state === 'revoked'
        const key = enterpriseConnectorServerName(publicationId)
        const authState = isInvalid ? 'auth_invalid' : state
        return { key, publicationId, name, url: connection.url, tools, health, authState }
      })
    },

    /** The next person on this machine gets nothing of what the last one was granted. */
    clearCloudAccessState(reason: 'logout' | 'rebind'): void {
      tokens.clear()
      broker.revokeAll()
      list.reset()
      log.info('[CloudAccess] cleared:', reason)
    },
  }
}

/** Part of the names of its tools. Null for an id without a single usable character. */
export function enterpriseConnectorServerName(publicationId: string): string | null {
  const name = publicationId
    .trim()
    .replace(/[^A-Za-z0-9_-]+/g, '_')
    .slice(0, 48)
  return name ? `enterprise-${name}` : null
}
