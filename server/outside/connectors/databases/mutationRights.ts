import { createHash } from 'node:crypto'
import { canonicalJson } from '../../../base/data/canonicalJson.ts'
import { isJsonObject, textOf } from '../../../base/data/jsonValues.ts'
import { type DatabaseConnector, isMailbox } from '../store/connectorInstance.ts'
import type { ConnectorStore } from '../store/connectorStore.ts'
import type { DatabaseEngine } from './engines/engine.ts'
import { type ChangeStatement, validateMutationSql } from './sql/sqlGuard.ts'

export interface MutationInput {
  sql: string
  params?: unknown
  purpose?: string | undefined
  expectedEffect?: string | undefined
  dryRun?: boolean | undefined
  confirmationToken?: string | undefined
}

/** What has to be known of a change of a database before it is made, by those who can't wait. */
export function createMutationRights(
  store: ConnectorStore,
  getDatabaseEngine: (name: string) => DatabaseEngine,
) {
  return {
    /** So that people tell the real one from the one for trials: both may have the same tables. */
    describeDatabase(id: unknown): string | null {
      const connector = store.peekInstance(textOf(id))
      if (!connector || isMailbox(connector)) return null
      const { name, config } = connector
      return `「${name}」的数据库 ${config.database ?? config.filePath}${config.host ? `（${config.host}）` : ''}`
    },

    /**
     * Whether a call with this input would change something, so that a person has to be asked. In doubt it would:
     * nobody can be waited for here.
     */
    canMutationExecute(input: unknown): boolean {
      const { connectorInstanceId, ...call } = (isJsonObject(input) ? input : {}) as Partial<
        MutationInput & { connectorInstanceId: string }
      >
      if (call.dryRun === true) return false
      const connector = store.peekInstance(textOf(connectorInstanceId))
      if (!connector || isMailbox(connector)) return true
      try {
        const engine = getDatabaseEngine(connector.databaseEngine)
        const statement = validateMutationSql(textOf(call.sql), connector.policy, engine)
        return mayExecute(connector, statement, call)
      } catch {
        // It will be refused.
        return false
      }
    },
  }
}

type Confirmation = Pick<MutationInput, 'purpose' | 'params' | 'dryRun' | 'confirmationToken'>

export function mayExecute(
  connector: DatabaseConnector,
  statement: ChangeStatement,
  input: Partial<Confirmation>,
): boolean {
  if (input.dryRun === true || !statement.requiresConfirmation) return true
  return input.confirmationToken === confirmationTokenOf(connector, statement, input)
}

/** Stands for exactly one change of one database: whoever repeats it has seen what it says. */
export function confirmationTokenOf(
  { id, movedAt }: DatabaseConnector,
  { sql }: ChangeStatement,
  { purpose = '', params }: Partial<Confirmation>,
): string {
  const hasParams = Array.isArray(params) ? params.length > 0 : isJsonObject(params)
  const more = [hasParams && canonicalJson([params]), movedAt].filter((part) => typeof part === 'string')
  const parts = [id, sql, purpose, ...more]
  return createHash('sha256').update(parts.join(':')).digest('hex').slice(0, 24)
}
