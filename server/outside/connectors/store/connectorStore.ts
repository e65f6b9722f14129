/*
 * Joins the records, the database and mailbox operations and the query results into one store, and
 * adds what concerns both kinds of connector: status, removal, setting aside, restoring and the
 * care of passwords. Changes run through stored.change or changeInstance, which work on the list
 * in its turn and afterwards let the mail side follow. Audit entries are written only after the
 * change has gone through. What callers may see is decided at reading time by isUsable, so a
 * pending migration hides connectors without altering their records.
 */
import { join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Ownership, Provenance } from '../../../host/identity/index.ts'
import type { Reader } from '../bindings/reader.ts'
import type { DatabaseEngine } from '../databases/engines/engine.ts'
import {
  assertConnectorMutable,
  type ConnectorActor,
  type ConnectorInstance,
  isCloudManaged,
  isConnectorAvailableInWorkspace,
  isMailbox,
  isQuarantinedInstance,
  type PublicConnector,
  publicConnector,
} from './connectorInstance.ts'
import { type ConnectorRecordsNeeds, createConnectorRecords } from './connectorRecords.ts'
import { createDatabaseRecords } from './databaseRecords.ts'
import { assertOnlyOfKind, createMailboxRecords } from './mailboxRecords.ts'
import { createQueryResults } from './queryResults.ts'
import { publicOrNull, type Rights, withoutQuarantine, withoutSecret } from './recordChanges.ts'

export type ConnectorStoreNeeds = ConnectorRecordsNeeds & {
  /**
   * Needed only to decide whether a connector of another organisation is hidden while a migration
   * is pending.
   */
  identity: Pick<Ownership, 'blocksForeignCloudAsset' | 'isMigrationPending' | 'resolveBoundIdentity'>
}

export type ConnectorStore = ReturnType<typeof createConnectorStore>

/** The databases and mailboxes that are connected. */
export function createConnectorStore(
  env: Environment,
  needs: ConnectorStoreNeeds,
  getDatabaseEngine: (engine: string) => DatabaseEngine,
) {
  const records = createConnectorRecords(env, needs)
  // The database and mailbox operations below receive this same records object, so all changes
  // queue on one list.
  const { stored, secrets, trail, appendAuditEvent, audit, getInstance, changeInstance } = records
  const queryResults = createQueryResults(env, () =>
    join(env.paths.getSystemDir(), 'connectors', 'query-results.json'),
  )

  // Drops the former error and its code, then sets lastError only if one was given. So
  // setStatus(id, 'connected') after 'auth_failed' leaves neither. Answers null when there is no
  // such connector.
  async function setStatus(id: string, status: string, lastError: string | null = null) {
    const now = new Date().toISOString()
    return publicOrNull(
      await changeInstance(id, ({ lastError: _, lastErrorCode: __, ...connector }) => {
        return {
          ...connector,
          status,
          ...(lastError && { lastError }),
          lastTestedAt: now,
        } as ConnectorInstance
      }),
    )
  }

  // isUsable and its helpers stand below this return; as function declarations they are hoisted
  // and can be used here already.
  return {
    isUsable,
    listInstances: stored.list,
    /** Null also when nobody knows without waiting. */
    peekInstance: (id: string) => stored.peek()?.find((connector) => connector.id === id) ?? null,
    getInstance,
    getSecret: secrets.getSecret,
    appendAuditEvent,
    // A line must pass both conditions: it belongs to the connector, if one was named, and mayRead
    // lets it through. Without arguments nothing is filtered out.
    listAuditEvents: (
      { limit = 100, connectorInstanceId }: { limit?: unknown; connectorInstanceId?: string } = {},
      mayRead: Reader['mayRead'] = () => true,
    ) =>
      trail.list(
        { limit, usual: 100 },
        (line) => (!connectorInstanceId || line.connectorInstanceId === connectorInstanceId) && mayRead(line),
      ),
    ...queryResults,
    ...createDatabaseRecords(records, getDatabaseEngine),
    ...createMailboxRecords(records),

    /** Without those that are set aside, and without what a former organisation has left, unless asked for. */
    async listPublicInstances({
      workspacePath = '',
      effective = false,
      includeQuarantined = false,
    }: {
      workspacePath?: string
      /**
       * Only with this does workspacePath count; otherwise connectors of all workspaces are
       * listed.
       */
      effective?: boolean
      /**
       * Also brings back those that a pending migration hides, not just the ones set aside.
       */
      includeQuarantined?: boolean
    } = {}): Promise<PublicConnector[]> {
      const connectors = await stored.list()
      const usable = includeQuarantined ? connectors : connectors.filter(isUsable)
      // Neither set aside nor usable means held back by the migration alone. These are gathered
      // only for the warning, since their absence would otherwise go unexplained.
      const blocked = connectors.filter(
        (connector) => !isQuarantinedInstance(connector) && !isUsable(connector),
      )
      if (blocked.length > 0 && !includeQuarantined) {
        const names = blocked.map(({ name, id }) => name || id).join(', ')
        env.log.warn('[LocalConnectorStore] 组织边界迁移未完成，暂不挂载云管连接器:', names)
      }
      // The filter needs the full record, so the public form is made last.
      return usable
        .filter((connector) => !effective || isConnectorAvailableInWorkspace(connector, workspacePath))
        .map(publicConnector)
    },

    // An unknown id counts as not available instead of failing.
    async isInstanceAvailableInWorkspace(id: string, workspacePath: string | null): Promise<boolean> {
      const connector = await getInstance(id)
      return (
        connector !== null && isUsable(connector) && isConnectorAvailableInWorkspace(connector, workspacePath)
      )
    },

    // Takes the record out first, then its password and its query results, and writes the audit
    // entry last. Answers false, with none of these later steps, when there is no such connector.
    async deleteInstance(
      id: string,
      actor: ConnectorActor = {},
      { allowCloudManaged }: Rights = {},
    ): Promise<boolean> {
      // Set inside the change because stored.change itself returns nothing; the steps after it
      // need the removed record.
      let found: ConnectorInstance | undefined
      await stored.change(async (connectors) => {
        found = connectors.find((connector) => connector.id === id)
        if (!found) return undefined
        // Checked within the change, on the record as it is at that moment. A refusal throws, so
        // the password and results further down stay untouched.
        assertConnectorMutable(found, allowCloudManaged)
        return connectors.filter((connector) => connector !== found)
      })
      if (!found) return false
      await secrets.remove(secrets.placeOf(found))
      await queryResults.forgetQueryResults('connectorInstanceId', [id])
      await audit('connector.deleted', found, { actor })
      return true
    },

    setStatus,

    /** Sets a connector aside, so that it can come back without its password. */
    async quarantineInstance(
      id: string,
      { reason = 'org-migration', provenance = null, stripSecret = true }: Quarantine = {},
    ) {
      // Tells the audit entry whether there was a password to take away. It is set inside the
      // work, where the record is known.
      let credentialsStripped = false
      const updated = await changeInstance(id, (connector) => {
        credentialsStripped = stripSecret && connector.secretRef !== undefined
        // Time and former status are noted only the first time. A second call would otherwise
        // remember 'quarantined' as the status to return to.
        const isFirst = !isQuarantinedInstance(connector)
        const record = {
          ...connector,
          quarantined: true,
          quarantineReason: reason,
          ...(isFirst && {
            quarantinedAt: new Date().toISOString(),
            quarantineRestoreStatus: connector.status || 'disconnected',
          }),
          status: 'quarantined',
          ...(stripSecret && { credentialsStripped: true }),
          ...(provenance && { metadata: { ...connector.metadata, provenance } }),
        }
        // Without its reference the record differs from before, and changeInstance then removes
        // the password itself.
        return stripSecret ? withoutSecret(record) : record
      })
      if (updated)
        await audit('connector.quarantined', updated, { metadata: { reason, credentialsStripped } })
      return publicOrNull(updated)
    },

    // A connector that is not set aside comes back unchanged and without an audit entry; an
    // unknown one gives null.
    async restoreInstance(id: string, { reason = 'user-restore' } = {}) {
      // changeInstance answers the record even when the work left it alone, so its result cannot
      // tell whether anything was restored.
      let isRestored = false
      const updated = await changeInstance(id, (connector, all) => {
        if (!isQuarantinedInstance(connector)) return null
        // Another mailbox may have taken the place in the meantime; then this throws and the
        // connector stays set aside.
        assertOnlyOfKind(connector, all)
        isRestored = true
        const { quarantineRestoreStatus = 'disconnected', ...record } = withoutQuarantine(connector)
        // The remembered status holds only with a password: 'connected' returns as 'connected' if
        // secretRef is still there, otherwise as 'disconnected'.
        return {
          ...record,
          status: record.secretRef ? quarantineRestoreStatus : 'disconnected',
        } as ConnectorInstance
      })
      if (updated && isRestored) {
        const { credentialsStripped = false } = updated
        await audit('connector.restored', updated, { metadata: { reason, credentialsStripped } })
      }
      return publicOrNull(updated)
    },

    /** Never over an earlier stamp. */
    async stampInstanceProvenance(id: string, provenance: Provenance | null) {
      if (!provenance) return null
      // A stamp counts as present once it has an orgId; then the record is answered as it is. One
      // without an orgId is replaced.
      return publicOrNull(
        await changeInstance(id, (connector) =>
          connector.metadata?.provenance?.orgId
            ? null
            : { ...connector, metadata: { ...connector.metadata, provenance } },
        ),
      )
    },

    /**
     * Enciphers the passwords of mailboxes that were stored before there was a key, and removes those that a kill
     * has left without a record.
     */
    async migrateEmailSecretsToEncryptedStore(): Promise<{
      migrated: number
      skipped?: 'no_encryption_key'
    }> {
      // Asked once, so the migration and the answer at the end rest on the same state.
      const canEncipher = needs.cloud.canUseEncryptedSecretStore()
      let migrated = 0
      await stored.change(async (connectors) => {
        if (!canEncipher) return undefined
        for (const connector of connectors) {
          // A mailbox with no secretBackend or with 'file' is still to be moved. Databases stay in
          // the file.
          if (!isMailbox(connector) || !connector.secretRef || connector.secretBackend === 'kavro') continue
          const password = await secrets.getSecret(connector)
          // A reference that leads to no password is left as it is and not counted.
          if (!password) continue
          const place = await secrets.writeEmailSecret(connector, password)
          // Changes the listed record in place, which is why the same array can be returned. The
          // new reference replaces the old one, whose password stays in the file until the orphans
          // are removed below.
          Object.assign(connector, place, { updatedAt: new Date().toISOString() })
          migrated++
        }
        return migrated > 0 ? connectors : undefined
      })
      // In its turn, so that no record is just being written whose password is there already.
      await stored.change(async (connectors) => {
        // Runs with or without a key. After a migration it also clears the old copies, as the
        // saved records no longer name them.
        await secrets.removeOrphans(connectors)
        return undefined
      })
      return canEncipher ? { migrated } : { migrated, skipped: 'no_encryption_key' }
    },

    /** Of all connectors: whoever works here next must not sign in as whoever did before. */
    async forgetConnectorPasswords(): Promise<void> {
      // A failure here, such as a damaged list, is only logged, so that the password file is
      // removed all the same.
      try {
        await stored.change(async (connectors) =>
          connectors.map((connector) =>
            connector.secretRef ? { ...withoutSecret(connector), status: 'disconnected' } : connector,
          ),
        )
      } catch (error) {
        env.log.warn('[Connectors] The records still name passwords that are gone:', messageOf(error))
      }
      await secrets.removeAll()
    },
  }

  /** Whether a run may see it: not what was set aside, and nothing of a former organisation. */
  function isUsable(connector: ConnectorInstance): boolean {
    return !isQuarantinedInstance(connector) && !isBlockedByMigration(connector)
  }

  // Blocks only while a migration is pending. The identity then decides by whether the connector
  // is cloud-managed, its stamp and the bound organisation.
  function isBlockedByMigration(connector: ConnectorInstance): boolean {
    const { identity } = needs
    if (!identity.isMigrationPending()) return false
    return identity.blocksForeignCloudAsset({
      cloudManaged: isCloudManaged(connector),
      provenanceOrgId: connector.metadata?.provenance?.orgId,
      boundOrgId: boundOrgId(),
    })
  }

  function boundOrgId(): string | null {
    try {
      // Nobody bound and a failed lookup both give null, so listing connectors does not fail over
      // it.
      return needs.identity.resolveBoundIdentity()?.orgId ?? null
    } catch {
      return null
    }
  }
}

interface Quarantine {
  reason?: string
  /**
   * Replaces a stamp the record already has, unlike stampInstanceProvenance.
   */
  provenance?: Provenance | null
  /**
   * With false the password stays, and restoring can lead back to the former status.
   */
  stripSecret?: boolean
}
