import { isRecord } from '../../../../contracts/isRecord.ts'
import type { SchemaDialect } from '../catalogue/schemaDialect.ts'
import { checkFieldValue } from './checkFieldValue.ts'
import { fieldOf, normalizeBusinessKey, type Payload } from './record.ts'

/** What is wrong with one field of one row, counted from 1; the field is null when it is the whole row. */
export interface RecordError {
  row: number
  field: string | null
  reason: string
}

export type CheckedPayload =
  | { ok: true; payload: Payload; businessKey: string; errors: []; dropped: string[] }
  | { ok: false; errors: RecordError[]; dropped: string[] }

/** Checks a row against the declared fields. Its values stay as they are; undeclared fields may be dropped. */
export function validateRecordPayload({
  dialect,
  businessKeyField,
  payload: given,
  row = 0,
  enforceRequired = true,
}: {
  dialect: SchemaDialect
  businessKeyField: string
  payload: unknown
  row?: number
  enforceRequired?: boolean
}): CheckedPayload {
  if (!isRecord(given) || Array.isArray(given)) {
    return { ok: false, errors: [{ row, field: null, reason: '整行不是一个对象' }], dropped: [] }
  }

  // A declaration that names the key field but doesn't list it still means it.
  const isWanted = (name: string) =>
    !dialect.declared || dialect.additionalFields || dialect.byName.has(name) || name === businessKeyField
  const dropped: string[] = []
  const kept: [string, unknown][] = []
  for (const [key, value] of Object.entries(given)) {
    const name = key.trim()
    if (!name) continue
    if (isWanted(name)) kept.push([name, value])
    else dropped.push(name)
  }
  // Unlike an assignment this also keeps a field named "__proto__" as a field.
  const payload = Object.fromEntries(kept)

  const errors: RecordError[] = []
  for (const field of dialect.fields) {
    const reason = checkFieldValue(field, fieldOf(payload, field.name), { enforceRequired })
    if (reason) errors.push({ row, field: field.name, reason })
  }
  const businessKey = normalizeBusinessKey(fieldOf(payload, businessKeyField))
  if (!businessKey) {
    errors.push({ row, field: businessKeyField, reason: '业务键缺失：这一行认不出对应的是哪条业务记录' })
  }
  return errors.length > 0
    ? { ok: false, errors, dropped }
    : { ok: true, payload, businessKey, errors: [], dropped }
}
