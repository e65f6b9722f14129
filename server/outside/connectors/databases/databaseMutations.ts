/*
 * Runs a change on a connected database and can later recall it from the audit trail. A call opens
 * the connector for writing, checks the statement against its policy and, where consent is
 * missing, returns a confirmation token without touching the data. Repeated with that token, the
 * change runs in a write transaction, its rows are masked, and the outcome is audited before it is
 * returned as data and as a report. A failure is audited too and thrown on without sensitive
 * values.
 */
import { isJsonObject, textOf } from '../../../base/data/jsonValues.ts'
import type { ConnectorAccess } from '../bindings/connectorAccess.ts'
import { refusal } from '../refusal.ts'
import { type ConnectorActor, newId } from '../store/connectorInstance.ts'
import type { ConnectorStore } from '../store/connectorStore.ts'
import { createMutationReportArtifact, type MutationResult } from './databaseArtifacts.ts'
import { maskRows } from './maskRows.ts'
import { confirmationTokenOf, type MutationInput, mayExecute } from './mutationRights.ts'
import { type OpenConnector, wantedOf, withoutValues } from './openConnector.ts'
import { findSensitiveNames } from './sensitiveNames.ts'
import { bindParameters } from './sql/bindParameters.ts'
import { summarizeForAudit, summarizeSql, validateMutationSql } from './sql/sqlGuard.ts'
import { useDatabase } from './useDatabase.ts'

/** Changes of databases, each with a yes to exactly this one wherever the connector wants it. */
export function createDatabaseMutations(
  store: ConnectorStore,
  access: ConnectorAccess,
  openConnector: OpenConnector,
) {
  return {
    async executeDatabaseMutation(id: string, input: MutationInput, actor: ConnectorActor) {
      const opened = await openConnector(id, 'execute_database_mutation', actor, 'write')
      const { connector, engine, target, audit, mutationTimeoutMs, elapsed } = opened
      // Comes before the question of consent, so nobody is asked to confirm a statement that the
      // policy forbids.
      const statement = validateMutationSql(input.sql, connector.policy, engine)
      const { purpose = '', expectedEffect = '', params = [] } = input
      // Anything but a literal true, even the text 'true', means a real change.
      const dryRun = input.dryRun === true
      const { kind } = statement
      // Two summaries with different readers: this one goes back to the caller with its values,
      // while the one for the audit trail has its text literals replaced by '…'.
      const sqlSummary = summarizeSql(statement)
      const audited = { sqlSummary: summarizeForAudit(statement) }
      const { databaseEngine } = connector
      const mutationId = newId('mut')
      const about = {
        mutationId,
        connectorInstanceId: id,
        databaseEngine,
        sqlSummary,
        kind,
        purpose,
        expectedEffect,
      }
      // Ends before parameters are bound or the database is used. The token is derived from
      // connector, statement and input, and the caller sends it back with the same change.
      if (!mayExecute(connector, statement, input)) {
        const confirmationToken = confirmationTokenOf(connector, statement, input)
        const error = { code: 'CONFIRMATION_REQUIRED', message: 'Mutation requires explicit confirmation' }
        return { ok: false as const, requiresConfirmation: true, confirmationToken, data: about, error }
      }

      const action = dryRun ? 'database.mutation.dry_run' : 'database.mutation'
      const { sql, values } = bindParameters(statement, params)
      const wanted = wantedOf(connector.policy, connector.policy.maxInlineRows)
      // Stands outside the try because the catch needs it. It begins with the names of the policy
      // and is replaced once the database has been asked, so even an early failure is masked by
      // the policy's names.
      let sensitiveFields: readonly string[] = connector.policy.sensitiveFields
      try {
        const changes = statement.tables.references
        const transaction = { mode: 'write' as const, timeoutMs: mutationTimeoutMs, dryRun, changes }
        // In SQLite a plain EXPLAIN lists the instructions of its virtual machine; QUERY PLAN
        // gives the readable plan.
        const explain = databaseEngine === 'sqlite' ? 'EXPLAIN QUERY PLAN' : 'EXPLAIN'
        const found = await useDatabase(engine, target, transaction, async (database) => {
          // Has to happen before the statement runs, so that its rows and its error message are
          // both covered.
          sensitiveFields = await findSensitiveNames(engine, database, statement, sensitiveFields)
          return database.run(dryRun ? `${explain} ${sql}` : sql, values, wanted)
        })
        // A plan has none of the stored values.
        const { rows } = maskRows(found, statement, dryRun ? [] : sensitiveFields)
        const affectedRows = found.rowCount ?? 0
        // The elapsed time is read once here, so data, report and meta show the same number. A dry
        // run returns its rows as a plan and gives no affectedRows.
        const result = {
          ...about,
          ...(dryRun ? { dryRun: true, plan: rows } : { dryRun: false, affectedRows, rows }),
          createdAt: new Date().toISOString(),
          executionTimeMs: elapsed(),
        }
        // requireMutation reads these three back under the same names.
        const metadata = { ...(!dryRun && { affectedRows }), purpose, expectedEffect }
        await audit(action, true, { ...audited, mutationId, metadata })
        const { executionTimeMs } = result
        return {
          ok: true as const,
          data: result,
          artifact: createMutationReportArtifact(result, { actor }),
          meta: { mutationId, executionTimeMs },
        }
      } catch (error) {
        // The cleaned error is what gets audited and thrown. Its audit line carries no mutationId,
        // so requireMutation does not find a failed change.
        const failure = withoutValues(error, statement, sensitiveFields)
        await audit(action, false, { ...audited, error: failure.message, metadata: { purpose } })
        throw failure
      }
    },

    /** A change that was made or planned, as it stands in the audit trail. */
    async requireMutation(mutationId: string, actor: ConnectorActor): Promise<MutationResult> {
      // Searches the events that the store returns for a limit of 1000. A change beyond them
      // counts as not found.
      const line = (await store.listAuditEvents({ limit: 1000 })).find(
        (each) => each.mutationId === mutationId,
      )
      const connectorInstanceId = textOf(line?.connectorInstanceId)
      if (!line || !connectorInstanceId) throw refusal('Mutation not found', 404)
      // Access can be checked only now, since the connector is known from the audit line. It comes
      // before any detail is returned.
      await access.assertConnectorAccess({ connectorInstanceId, actor })
      const { affectedRows, purpose, expectedEffect } = isJsonObject(line.metadata) ? line.metadata : {}
      const sqlSummary = textOf(line.sqlSummary)
      // Audit lines are loosely typed, so each field is read with a fallback. The kind is not
      // stored but taken from the first word of the summary: UPDATE users … gives update. The dry
      // run is recognised by the action under which it was audited.
      return {
        mutationId,
        connectorInstanceId,
        databaseEngine: textOf(line.databaseEngine),
        sqlSummary,
        kind: /^\w+/.exec(sqlSummary)?.[0].toLowerCase() ?? '',
        dryRun: line.action === 'database.mutation.dry_run',
        ...(typeof affectedRows === 'number' && { affectedRows }),
        purpose: textOf(purpose),
        expectedEffect: textOf(expectedEffect),
        executionTimeMs: Number(line.durationMs) || 0,
      }
    },
  }
}
