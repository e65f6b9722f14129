import { z } from 'zod'
import { isRecord } from '../../../../contracts/isRecord.ts'
import type { SchemaDialect, SchemaField } from '../catalogue/schemaDialect.ts'
import { valueText } from '../valueText.ts'
import { fieldOf, normalizeBusinessKey, type Payload } from './record.ts'

/** What is wrong with one field of one row, counted from 1; the field is null when it is the whole row. */
export interface RecordError {
  row: number
  field: string | null
  reason: string
}

type CheckedPayload =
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

const dateOrTime = z.union([z.iso.date(), z.iso.datetime({ offset: true, local: true })])

/** What is wrong with a field's value, in words for whoever fills it in; null when it fits. */
export function checkFieldValue(
  field: Pick<SchemaField, 'type' | 'required' | 'values'>,
  value: unknown,
  { enforceRequired = true }: { enforceRequired?: boolean } = {},
): string | null {
  if (value === null || value === undefined || value === '') {
    return field.required && enforceRequired ? '必填字段缺失或为空' : null
  }
  switch (field.type) {
    case 'string':
      return typeof value === 'string' || typeof value === 'number' ? null : '应为文本'
    case 'number':
      return Number.isFinite(numberOf(value)) ? null : '应为数字'
    case 'integer':
      return Number.isInteger(numberOf(value)) ? null : '应为整数'
    case 'boolean':
      return [true, false, 'true', 'false'].includes(value as boolean) ? null : '应为是/否'
    case 'date':
      return typeof value === 'string' && dateOrTime.safeParse(value.trim()).success
        ? null
        : '应为日期（YYYY-MM-DD 或 ISO 时间）'
    case 'enum':
      return !field.values?.length || field.values.includes(valueText(value))
        ? null
        : `应为其中之一：${field.values.join(' / ')}`
    default:
      return null
  }
}

function numberOf(value: unknown): number {
  return ['number', 'boolean', 'string'].includes(typeof value) ? Number(value) : Number.NaN
}
