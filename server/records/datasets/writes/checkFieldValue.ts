/*
 * Judges one value against its field's declaration and answers with a message or null. Empty
 * values are settled first, so the cases by type only see something filled in.
 */
import { z } from 'zod'
import type { SchemaField } from '../catalogue/schemaDialect.ts'
import { textOf } from '../valueText.ts'

const dateOrTime = z.union([z.iso.date(), z.iso.datetime({ offset: true, local: true })])

/** What is wrong with a field's value, in words for whoever fills it in; null when it fits. */
export function checkFieldValue(
  field: Pick<SchemaField, 'type' | 'required' | 'values'>,
  value: unknown,
  { enforceRequired = true }: { enforceRequired?: boolean } = {},
): string | null {
  // 0 and false count as filled in and go on to the check of their type.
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
      return !field.values?.length || field.values.includes(textOf(value))
        ? null
        : `应为其中之一：${field.values.join(' / ')}`
    // A type without a case of its own takes every value.
    default:
      return null
  }
}

/**
 * Lists and objects become NaN, because Number([5]) would be 5 and pass as a number.
 */
function numberOf(value: unknown): number {
  return ['number', 'boolean', 'string'].includes(typeof value) ? Number(value) : Number.NaN
}
