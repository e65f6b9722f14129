/*
 * Turns what people enter into database records and changes existing ones. The input is checked
 * and normalised by the rules of its engine before a password is written; the password is then
 * stored within the change of the list, just ahead of the record that names it. The audit entry
 * follows once the record is saved, and callers get the public form. The small functions at the
 * end read input that may be flat or nested, and settle engine and scope.
 */
import { isDeepStrictEqual } from 'node:util'
import { isJsonObject, textOf } from '../../../base/data/jsonValues.ts'
import { normalizePolicy } from '../databases/databasePolicy.ts'
import type { DatabaseEngine } from '../databases/engines/engine.ts'
import { refusal } from '../refusal.ts'
import {
  assertConnectorMutable,
  type ConnectorActor,
  type DatabaseConnector,
  isMailbox,
  newId,
  normalizeDatabaseEngine,
  normalizeWorkspacePath,
  type PublicConnector,
  publicConnector,
} from './connectorInstance.ts'
import type { ConnectorRecords } from './connectorRecords.ts'
import {
  type ConnectorInput,
  forItsOldAddressOnly,
  newRecord,
  passwordOf,
  publicOrNull,
  type Rights,
  updateRecord,
} from './recordChanges.ts'

/** The databases among the connectors, as people enter them. */
export function createDatabaseRecords(
  { stored, secrets, changeInstance, audit }: ConnectorRecords,
  getDatabaseEngine: (engine: string) => DatabaseEngine,
) {
  return {
    async createDatabaseInstance(input: ConnectorInput, actor: ConnectorActor = {}) {
      // Settled first, because the id, the definition, the config rules and the fallback name
      // depend on the engine.
      const databaseEngine = normalizeDatabaseEngine(engineNameOf(input))
      const engine = getDatabaseEngine(databaseEngine)
      const password = passwordOf(input)
      // Refused before anything is written, so a failed attempt leaves no record and no password.
      if (engine.requiresPassword && !password) throw refusal(`${engine.label} password is required`)
      const place = placeOf(input)
      const config = engine.normalizeConfig(configOf(input))
      const record: DatabaseConnector = {
        id: newId(`conn_${databaseEngine}`),
        connectorType: 'database',
        connectorFamily: 'database',
        databaseEngine,
        definitionId: textOf(input.definitionId) || `database.${databaseEngine}`,
        name: textOf(input.name) || config.database || config.filePath || engine.label,
        ...place,
        config,
        policy: normalizePolicy(input.policy),
        status: 'requires_config',
        ...newRecord(input, actor),
      }
      // The password is written in the list's turn. The removal of orphans waits for the same
      // turn, so it cannot take the password before the record names it.
      await stored.change(async (connectors) => {
        // Adds secretRef to the record itself, so the list, the audit entry and the answer all
        // carry it.
        if (password) Object.assign(record, await secrets.writeDatabaseSecret(databaseEngine, password))
        return [...connectors, record]
      })
      const { scope } = place
      const metadata = { connectorFamily: 'database', databaseEngine, scope }
      await audit('connector.created', record, { actor, metadata })
      return publicConnector(record)
    },

    async updateDatabaseInstance(
      id: string,
      input: ConnectorInput,
      actor: ConnectorActor = {},
      rights: Rights = {},
      /** With all that the connector is about to be; when it fails, nothing is changed. */
      beforeSaving: (connector: PublicConnector) => Promise<void> = async () => {},
    ) {
      // Whatever throws in this work leaves the record as it was. An unknown id gives null and no
      // audit entry.
      const updated = await changeInstance(id, async (connector) => {
        assertConnectorMutable(connector, rights.allowCloudManaged)
        if (isMailbox(connector)) throw refusal('Only database connectors can be changed here')
        const databaseEngine = normalizeDatabaseEngine(engineNameOf(input) ?? connector.databaseEngine)
        const engine = getDatabaseEngine(databaseEngine)
        // The path is taken out here and put back below only where the scope calls for it; a
        // database that becomes global would otherwise keep its old workspace.
        const { workspacePath: _, ...record } = updateRecord(connector, input, rights)
        const place = placeOf(input, connector)
        const password = passwordOf(input)
        // Given fields go over the present ones: { port: 6543 } keeps host and database. Without a
        // config object the present one stays untouched.
        const config = isJsonObject(input.config)
          ? engine.normalizeConfig({ ...connector.config, ...input.config })
          : connector.config
        // movedAt is renewed only if the normalised config really differs, so sending the same
        // values again does not count as a move.
        const changed = {
          ...record,
          ...(input.scope === undefined ? pick(connector, 'scope', 'workspacePath') : place),
          databaseEngine,
          config,
          ...(!isDeepStrictEqual(config, connector.config) && { movedAt: new Date().toISOString() }),
          ...(isJsonObject(input.policy) && {
            policy: normalizePolicy({ ...connector.policy, ...input.policy }),
          }),
        } as DatabaseConnector
        // Comes before the new password is written, so a failure leaves nothing behind.
        await beforeSaving(publicConnector(changed))
        // Without a new password the old one may stay only if the address did: another database
        // name keeps it, another host loses it.
        if (!password) return forItsOldAddressOnly(changed, connector)
        // The new reference makes changeInstance remove the old password after saving.
        return { ...changed, ...(await secrets.writeDatabaseSecret(databaseEngine, password)) }
      })
      if (updated) await audit('connector.updated', updated, { actor })
      return publicOrNull(updated)
    },
  }
}

/** Where a database serves. Without a scope everything stays as it was. */
function placeOf(input: ConnectorInput, before: Partial<DatabaseConnector> = {}) {
  // Anything other than 'workspace' counts as 'global'.
  const scope = (input.scope ?? before.scope) === 'workspace' ? ('workspace' as const) : ('global' as const)
  // projectPath is looked at only when workspacePath is absent; if neither gives a path, the
  // former one holds.
  const workspacePath =
    normalizeWorkspacePath(input.workspacePath ?? input.projectPath) ||
    normalizeWorkspacePath(before.workspacePath)
  if (scope === 'workspace' && !workspacePath) {
    throw refusal('Workspace path is required for workspace-scoped connectors')
  }
  // A global database carries no workspacePath at all.
  return { scope, ...(scope === 'workspace' && { workspacePath }) }
}

/**
 * Leaves out names whose value is undefined, so the record gets no empty fields.
 */
const pick = <From extends object, Name extends keyof From>(from: From, ...names: Name[]) =>
  Object.fromEntries(names.filter((name) => from[name] !== undefined).map((name) => [name, from[name]]))

/**
 * People may send the settings in config or flat beside the name; flat input is handed over whole,
 * and normalizeConfig has to choose from it.
 */
const configOf = ({ config, ...input }: ConnectorInput) => (isJsonObject(config) ? config : input)

/** Undefined when nobody says. */
export function engineNameOf({ databaseEngine, engine, connectorFamily, config }: ConnectorInput): unknown {
  // 'database' names the kind of connector and no engine, so the search goes on to
  // config.databaseEngine. Any other family is taken as the engine's name.
  const family = connectorFamily === 'database' ? undefined : connectorFamily
  return databaseEngine ?? engine ?? family ?? (isJsonObject(config) ? config.databaseEngine : undefined)
}
