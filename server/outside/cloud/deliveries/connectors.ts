import { isJsonObject, textOf } from '../../../base/data/jsonValues.ts'
import { AppError } from '../../../base/errors.ts'
import type { Identity } from '../../../host/identity/index.ts'
import { permissionsOf } from '../../connectors/bindings/capabilityBinding.ts'
import type { Connectors } from '../../connectors/index.ts'
import { isCloudManaged, isMailbox } from '../../connectors/store/connectorInstance.ts'
import type { Mail } from '../../mail/index.ts'
import { isMailEntry } from '../connectorEntries.ts'
import type { Channel, Owner } from './channel.ts'
import type { Delivery } from './deliveryLists.ts'

export interface DeliveredConnectorsNeeds {
  connectors: Pick<
    Connectors,
    | 'capabilityBindings'
    | 'createDatabaseInstance'
    | 'listInstances'
    | 'quarantineInstance'
    | 'testDatabaseConnection'
    | 'updateDatabaseInstance'
  >
  identity: Pick<Identity, 'stampProvenance'>
  mail: Pick<Mail, 'provisionMailTemplate'>
}

const ACTOR = { source: 'kavro-cloud' }
const MARK = 'kavro:'

/** The company's databases, and the mailboxes that its people are to connect. */
export function createDeliveredConnectors(needs: DeliveredConnectorsNeeds): Channel {
  const { connectors, identity, mail } = needs
  const { capabilityBindings: bindings } = connectors

  /** It is there from the first moment on, when the stamp isn't yet. */
  const installationIdOf = ({ orgId }: Pick<Owner, 'orgId'>, key: string) => `${MARK}${orgId}:${key}`
  const findDelivered = async (installationId: string) =>
    (await connectors.listInstances()).find((each) => each.installationId === installationId)

  async function createDatabase(input: { name: string }, installationId: string): Promise<string> {
    const isTaken = (await connectors.listInstances()).some(
      (each) => !isMailbox(each) && !each.quarantined && each.name === input.name,
    )
    if (isTaken) {
      const words = `已有自己添加的同名数据库连接（${input.name}），保留原样`
      throw new AppError('CONNECTOR_NAME_TAKEN', words)
    }
    const policyVersion = 'kavro-cloud-v1'
    return (await connectors.createDatabaseInstance({ ...input, installationId, policyVersion }, ACTOR)).id
  }

  async function placeDatabase({ key, name, entry }: Delivery, owner: Owner): Promise<string> {
    const installationId = installationIdOf(owner, key)
    const { config, engine, kind, policy, secrets } = entry
    const password = isJsonObject(secrets) ? textOf(secrets.password) : ''
    const input = {
      name,
      databaseEngine: textOf(engine) || textOf(kind).replace(/^database\.?/i, '') || undefined,
      config,
      ...(password && { password }),
      ...(isJsonObject(policy) && { policy }),
    }
    const present = await findDelivered(installationId)
    const id = present?.id ?? (await createDatabase(input, installationId))
    const provenance = identity.stampProvenance({ ...owner, sourceKey: key, materializedBy: 'provisioning' })
    const metadata = { source: 'kavro-cloud', kavroPresetId: key, provenance }
    const rights = { allowCloudManaged: true, revive: true }
    const placed = await connectors.updateDatabaseInstance(
      id,
      { ...(present && input), metadata },
      ACTOR,
      rights,
    )
    await bindings.upsertBinding(
      {
        id: bindingIdOf(owner.orgId, id),
        capabilityType: 'connector',
        instanceId: id,
        scope: 'global',
        status: 'active',
        permissions: permissionsOf(placed ?? {}),
        source: 'kavro-cloud',
        metadata: { orgId: owner.orgId, kavroPresetId: key },
      },
      ACTOR,
    )
    return id
  }

  async function setAside(id: string, orgId: string, reason: string): Promise<void> {
    await connectors.quarantineInstance(id, { reason })
    await bindings.deleteBinding(bindingIdOf(orgId, id), ACTOR)
  }

  return {
    async install(delivery, { owner, putInPlace }) {
      if (isMailEntry(delivery.entry)) {
        const installationId = installationIdOf(owner, delivery.key)
        await putInPlace(() => mail.provisionMailTemplate(delivery, { owner, installationId }))
        return
      }
      const id = await putInPlace(() => placeDatabase(delivery, owner))
      // The connector says whether it can be reached; it is there all the same.
      await connectors.testDatabaseConnection(id, ACTOR).catch(() => {})
    },

    async isHere(key, owner) {
      const present = await findDelivered(installationIdOf(owner, key))
      return present !== undefined && !present.quarantined
    },

    async withdraw(key, owner) {
      const present = await findDelivered(installationIdOf(owner, key))
      if (present) await setAside(present.id, owner.orgId, 'withdrawn')
    },

    async leaveOthers(presentOrgId) {
      const mark = presentOrgId === null ? null : installationIdOf({ orgId: presentOrgId }, '')
      for (const { id, installationId = '', quarantined, ...connector } of await connectors.listInstances()) {
        const orgId = connector.metadata?.provenance?.orgId
        const isMarked = installationId.startsWith(MARK)
        const isOthers = orgId
          ? orgId !== presentOrgId
          : isMarked && (!mark || !installationId.startsWith(mark))
        if (quarantined || !isOthers || !isCloudManaged(connector)) continue
        await setAside(id, orgId ?? '', 'org-migration')
      }
      // What people had activated of its tool servers means nothing with the next organisation.
      for (const { id, source, metadata } of await bindings.listBindings({ includeExpired: true })) {
        const isDelivered = source === 'connector-activation' || id.startsWith(MARK)
        const { orgId } = metadata
        if (isDelivered && orgId && orgId !== presentOrgId) await bindings.deleteBinding(id, ACTOR)
      }
    },
  }
}

const bindingIdOf = (orgId: string, instanceId: string) => `${MARK}${orgId}:connector:${instanceId}`
