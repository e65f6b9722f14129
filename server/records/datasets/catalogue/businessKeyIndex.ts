import { createHash } from 'node:crypto'
import type { Prepare } from '../../../base/data/preparedStatements.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import { toNumber } from '../valueText.ts'
import type { Dataset } from './dataset.ts'

/**
 * Lets a query find records by their key field without reading the whole dataset, which it can do as well.
 * Datasets with a field of the same name share the index; the records of others stay out of it.
 */
export function ensureBusinessKeyIndex(prepare: Prepare, { id, businessKey }: Dataset, log: Log): void {
  const field = payloadField(businessKey)
  if (!field) return
  const suffix = createHash('sha256').update(`${businessKey}`).digest('hex').slice(0, 12)
  try {
    prepare(
      `CREATE INDEX IF NOT EXISTS idx_records_bkx_${suffix}
         ON records (dataset_id, ${field}) WHERE ${field} IS NOT NULL`,
    ).run()
  } catch (error) {
    log.warn(`[RecordStore] no index on the business key of ${id}:`, messageOf(error))
  }
}

/**
 * Narrows a query to what that index finds for a value of the key field. It may be more than what is asked for,
 * since SQLite has no booleans and compares numbers by their value.
 */
export function businessKeyCondition(businessKey: string | null, text: string) {
  const field = payloadField(businessKey)
  if (!field || !text) return null
  const number = text === 'true' ? 1 : text === 'false' ? 0 : toNumber(text)
  return { sql: `${field} IN (@text, @number)`, parameters: { text, number } }
}

/**
 * A payload's field as an SQL expression; null for a name that isn't plain. The name comes from a skill's
 * declaration and becomes a part of the statement, so nothing but letters, digits and "_" gets through.
 */
function payloadField(name: string | null): string | null {
  return name && /^[A-Za-z0-9_]+$/.test(name) ? `json_extract(payload_json, '$.${name}')` : null
}
