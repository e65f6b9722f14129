/*
 * Turns the id of a connector into what is needed to work with its database, and keeps the rules
 * for results and errors that go with it. Opening a connector doesn't connect yet: the functions
 * handed back share its engine, target and policy, and a connection is left to useDatabase when
 * there is work.
 */
import { AppError, codeOf, messageOf } from '../../../base/errors.ts'
import type { ConnectorAccess } from '../bindings/connectorAccess.ts'
import { refusal } from '../refusal.ts'
import { type ConnectorActor, type DatabaseConnector, isMailbox } from '../store/connectorInstance.ts'
import type { ConnectorStore } from '../store/connectorStore.ts'
import type { DatabaseEngine, OpenDatabase, Wanted } from './engines/engine.ts'
import { maskFailure } from './maskRows.ts'
import type { GuardedStatement } from './sql/sqlGuard.ts'
import { useDatabase } from './useDatabase.ts'

/** Of one result; the rest is cut off as if it were more rows. */
const RESULT_BYTES = 4_000_000

export type OpenConnector = ReturnType<typeof createOpenConnector>

export function createOpenConnector(
  store: ConnectorStore,
  access: ConnectorAccess,
  getDatabaseEngine: (name: string) => DatabaseEngine,
) {
  /** The connector that an actor may use for this, with everything to reach its database. */
  return async (id: string, toolName: string, actor: ConnectorActor, operation = 'read') => {
    // Comes before the secret is fetched, so a refusal ends the call without touching it. Whoever
    // names no operation asks to read.
    const connector = await access.assertConnectorAccess({
      connectorInstanceId: id,
      operation,
      toolName,
      actor,
    })
    if (isMailbox(connector)) throw refusal('Only database connectors are supported by this runtime')
    const engine = getDatabaseEngine(connector.databaseEngine)
    const target = { config: connector.config, password: await store.getSecret(connector) }
    const { queryTimeoutMs, mutationTimeoutMs } = connector.policy
    // Fixed to reading and to the time limit of queries. A change has to use target and
    // mutationTimeoutMs itself.
    const read = <Result>(work: (database: OpenDatabase) => Promise<Result>) =>
      useDatabase(engine, target, { mode: 'read', timeoutMs: queryTimeoutMs }, work)
    // Durations count from here, without the check of access and the fetching of the secret.
    const startedAt = Date.now()
    // The further fields are spread last, so they replace those of the same name, such as
    // durationMs.
    const audit = (action: string, ok: boolean, more: object) =>
      store.appendAuditEvent({
        action,
        connectorInstanceId: id,
        connectorFamily: 'database',
        actor,
        ok,
        databaseEngine: connector.databaseEngine,
        durationMs: Date.now() - startedAt,
        ...more,
      })
    return {
      connector,
      engine,
      target,
      read,
      audit,
      mutationTimeoutMs,
      elapsed: () => Date.now() - startedAt,
    }
  }
}

/** The driver's own error goes, too: it tells more than its message. */
export function withoutValues(
  error: unknown,
  statement: GuardedStatement,
  sensitiveFields: readonly string[],
): Error {
  const message = maskFailure(messageOf(error), statement, sensitiveFields)
  // An unchanged message means that nothing was masked, and the error keeps its type and stack.
  // Otherwise only its code and the masked text go on.
  if (error instanceof Error && message === error.message) return error
  return new AppError(codeOf(error) ?? 'DATABASE_ERROR', message, { statusCode: 400 })
}

/**
 * Origins are asked for only if there are sensitive fields: masking needs them for nothing else,
 * and PostgreSQL has to run another query to find them.
 */
export const wantedOf = ({ sensitiveFields }: DatabaseConnector['policy'], rows: number): Wanted => ({
  rows,
  bytes: RESULT_BYTES,
  origins: sensitiveFields.length > 0,
})
