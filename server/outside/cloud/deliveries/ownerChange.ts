import { join } from 'node:path'
import { isJsonObject, textOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { codeOf, messageOf } from '../../../base/errors.ts'
import type { Identity } from '../../../host/identity/index.ts'
import type { Connectors } from '../../connectors/index.ts'
import { isCloudManaged } from '../../connectors/store/connectorInstance.ts'
import type { Mail } from '../../mail/index.ts'
import type { Mcp } from '../../mcp/index.ts'
import type { SecretStore } from '../secretStore.ts'
import type { Channel } from './channel.ts'
import type { DeliveryRecords } from './deliveryRecords.ts'
import { createRestingRoutines, type RestingRoutinesNeeds } from './restingRoutines.ts'

export interface OwnerChangeNeeds extends RestingRoutinesNeeds {
  connectors: Pick<Connectors, 'listInstances' | 'stampInstanceProvenance'>
  identity: Pick<
    Identity,
    'boundUserFor' | 'kavroDb' | 'readProvenance' | 'resolveBoundIdentity' | 'stampProvenance'
  >
  mail: Pick<Mail, 'followOwnMailbox'>
  mcp: Pick<
    Mcp,
    | 'listQuarantinedMcpEntries'
    | 'listRegisteredMcpServers'
    | 'quarantineMcpEntry'
    | 'restoreMcpEntry'
    | 'upsertRegisteredMcpServer'
  >
}

/** They pass, and the rest can be done then. Whatever else fails once would fail for ever, and keep everybody waiting. */
const PASSING = ['ENOSPC', 'EDQUOT', 'EMFILE', 'ENFILE', 'EBUSY', 'SQLITE_FULL', 'SQLITE_BUSY']

/**
 * What is out of use, and what comes back, when the installation belongs to another organisation or person. Every step
 * looks at what is there, so that it can be cut off anywhere and begun anew.
 */
export function createOwnerChange(
  env: Pick<Environment, 'log'>,
  needs: OwnerChangeNeeds,
  parts: {
    channels: readonly Channel[]
    records: DeliveryRecords
    secretStore: Pick<SecretStore, 'forgetOrganisationSecrets'>
  },
) {
  const { log } = env
  const { channels, records, secretStore } = parts
  const { identity, mcp } = needs
  const { kavroDb } = identity
  const routines = createRestingRoutines(env, needs)

  /** Servers in workspaces that bear an organisation's stamp wait there until it is back. */
  async function settleWorkspaceServers(presentOrgId: string | null): Promise<void> {
    const orgOf = (entry: unknown) => identity.readProvenance(entry)?.orgId
    for (const { name, workspacePath, provenance } of await mcp.listRegisteredMcpServers({})) {
      if (!workspacePath || !provenance?.orgId || provenance.orgId === presentOrgId) continue
      await mcp.quarantineMcpEntry(join(workspacePath, '.claude.json'), name)
    }
    for (const { configPath, name, entry } of await mcp.listQuarantinedMcpEntries()) {
      const isOurs = presentOrgId !== null && orgOf(entry) === presentOrgId
      if (isOurs && entry.quarantineReason === 'org-migration') await mcp.restoreMcpEntry(configPath, name)
    }
  }

  /** False when something is left that will pass. */
  async function settle(): Promise<boolean> {
    const { org_id: orgId = null, sub = null } = kavroDb.getBinding() ?? {}
    const before = kavroDb.getSettledOwner()
    // The next person of an organisation gets everything anew, and nothing of the last one.
    const kept = before.sub === null || before.sub === sub ? orgId : null
    let isPassing = false
    const attempt = async (words: string, act: () => Promise<unknown>) => {
      try {
        await act()
      } catch (error) {
        isPassing ||= PASSING.includes(codeOf(error) ?? '')
        log.warn(`[KavroCloud] Something of the former organisation is left (${words}):`, messageOf(error))
      }
    }
    if (orgId) await attempt('its routines', () => routines.settleRoutines(orgId))
    const left = kavroDb.getBinding()?.prev_org_id
    if (left && left !== orgId)
      await attempt('its secrets', () => secretStore.forgetOrganisationSecrets(left))
    for (const channel of channels) await attempt('what it has delivered', () => channel.leaveOthers(kept))
    await attempt('tool servers of workspaces', () => settleWorkspaceServers(kept))
    if (isPassing) return false
    records.forgetOthers(kept)
    kavroDb.keepSettledOwner({ org_id: orgId, sub })
    // Until now nobody had one here.
    await needs.mail.followOwnMailbox()
    return true
  }

  return {
    settle,
    routines,

    /** Whatever was delivered before anything was stamped counts as the present organisation's. */
    async stampOld(orgId: string): Promise<{ servers: number; connectors: number }> {
      const stamp = identity.stampProvenance({ orgId, materializedBy: 'backfill' })
      const stamped = { servers: 0, connectors: 0 }
      for (const connector of await needs.connectors.listInstances()) {
        if (!isCloudManaged(connector) || textOf(connector.metadata?.provenance?.orgId)) continue
        await needs.connectors.stampInstanceProvenance(connector.id, stamp)
        stamped.connectors++
      }
      // Those of everybody first: what is left then stands in the member's own file.
      const user = identity.boundUserFor(identity.resolveBoundIdentity())
      for (const userId of ['default', ...(user ? [String(user.id)] : [])]) {
        for (const server of await mcp.listRegisteredMcpServers({ userId })) {
          const { config: _, provenance, ...stored } = server
          if (server.scope !== 'user' || !server.cloudManaged || !server.confirmed || provenance) continue
          const kavro = { ...(isJsonObject(server.kavro) && server.kavro), provenance: stamp }
          await mcp.upsertRegisteredMcpServer({ ...stored, userId, kavro, allowCloudManaged: true })
          stamped.servers++
        }
      }
      return stamped
    },
  }
}
