import type { Dataset } from '../../datasets/catalogue/dataset.ts'
import { readSchemaDialect } from '../../datasets/catalogue/schemaDialect.ts'
import type { DatasetRecord } from '../../datasets/writes/record.ts'

/** Records as the rows of a table: the key first, then the fields as they are declared, then any others. */
export function toTable({ businessKey, schema }: Dataset, records: readonly DatasetRecord[]) {
  const keyField = businessKey ?? 'business_key'
  // The payload's own value of the key field takes the place of the first member.
  const rows = records.map((record) => ({ [keyField]: record.businessKey, ...record.payload }))
  const names = new Set([keyField, ...readSchemaDialect(schema).fields.map(({ name }) => name)])
  for (const row of rows) for (const name of Object.keys(row)) names.add(name)
  return { businessKey: keyField, columns: [...names].map((key) => ({ key })), rows }
}
