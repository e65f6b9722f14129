import { join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { createAuditTrail } from '../auditTrail.ts'
import { createStoredList } from '../storedList.ts'
import { type ConnectorInstance, isMailbox, newId, readConnector } from './connectorInstance.ts'
import { type ConnectorSecretsNeeds, createConnectorSecrets, type SecretPlace } from './connectorSecrets.ts'

export type ConnectorRecordsNeeds = ConnectorSecretsNeeds & {
  mail: {
    /** After every change of a connector, whichever way it came about. Never fails. */
    followOwnMailbox(): Promise<unknown>
    /** The same for the mailbox to which people write. */
    applyEmailRuntimeConfig(): Promise<unknown>
  }
}

export type ConnectorRecords = ReturnType<typeof createConnectorRecords>

/**
 * The records of connectors, their passwords and what was done with them. A password is written before the record that
 * names it, and an old one goes last: whenever the server ends in between, every record still has its password.
 */
export function createConnectorRecords(env: Environment, needs: ConnectorRecordsNeeds) {
  const pathOf = (name: string) => join(env.paths.getSystemDir(), 'connectors', name)
  const list = createStoredList(env, () => pathOf('instances.json'), readConnector)
  const stored: typeof list = {
    ...list,
    async change(work) {
      await list.change(work)
      await needs.mail.followOwnMailbox()
      await needs.mail.applyEmailRuntimeConfig()
    },
  }
  const secrets = createConnectorSecrets(env, needs, () => pathOf('secrets.json'))
  const trail = createAuditTrail(env, () => pathOf('audit.jsonl'))

  async function appendAuditEvent(event: Record<string, unknown>) {
    const line = {
      id: newId('audit'),
      timestamp: new Date().toISOString(),
      connectorType: 'database',
      connectorFamily: 'database',
      databaseEngine: 'postgresql',
      ...event,
    }
    await trail.append(line)
    return line
  }

  const audit = (action: string, connector: ConnectorInstance, more: Record<string, unknown> = {}) => {
    const { id: connectorInstanceId, connectorType, connectorFamily } = connector
    const databaseEngine = isMailbox(connector) ? undefined : connector.databaseEngine
    const about = { connectorInstanceId, connectorType, connectorFamily, databaseEngine }
    return appendAuditEvent({ action, ...about, ok: true, ...more })
  }

  const getInstance = async (id: string): Promise<ConnectorInstance | null> =>
    (await stored.list()).find((connector) => connector.id === id) ?? null

  /**
   * Changes one record; null when there is none. The work answers the new record, or null to leave everything as it
   * is, and may say where a password has gone.
   */
  async function changeInstance(
    id: string,
    work: (
      connector: ConnectorInstance,
      all: readonly ConnectorInstance[],
    ) => Promise<ConnectorInstance | null> | ConnectorInstance | null,
  ): Promise<ConnectorInstance | null> {
    let found: ConnectorInstance | undefined
    let left: SecretPlace = {}
    await stored.change(async (connectors) => {
      found = connectors.find((connector) => connector.id === id)
      if (!found) return undefined
      const changed = await work(structuredClone(found), connectors)
      if (!changed) return undefined
      const [before, after] = [found, changed].map(secrets.placeOf) as [SecretPlace, SecretPlace]
      if (before.secretRef !== after.secretRef) left = before
      found = { ...changed, updatedAt: new Date().toISOString() }
      return connectors.map((connector) => (connector.id === id ? found! : connector))
    })
    await secrets.remove(left)
    return found ?? null
  }

  return { stored, secrets, trail, appendAuditEvent, audit, getInstance, changeInstance }
}
