/*
 * Tests the check of a single value and the check of a whole row, both against declarations read
 * by readSchemaDialect. A value's check answers null or a message; a row's check answers the
 * payload to keep, or errors with row and field. The row tests share one dialect that doesn't
 * declare the key field "id".
 */
import { expect, test } from 'vitest'
import { readSchemaDialect } from '../catalogue/schemaDialect.ts'
import { checkFieldValue, validateRecordPayload } from './validateRecordPayload.ts'

test.each<[string, unknown[], unknown[]]>([
  ['string', ['a', 3], [true, {}]],
  ['number', [1.5, true, ' 2e3 ', '0x1f', '-.5'], ['1,5', 'Infinity', [3]]],
  ['integer', [4, '4.0', 1e3], ['x', 1.5]],
  ['boolean', [false, 'true'], ['TRUE', 1]],
  [
    'date',
    ['2028-02-29', ' 2026-01-02T10:00:00Z ', '2026-01-02T10:00:00+08:00'],
    ['2026-02-29', '2026-1-2', 20260102],
  ],
  ['enum', ['a', 3], ['b', 'A']],
  ['geo_point', [{ any: 'thing' }], []],
])('%s takes %j, not %j', (type, good, bad) => {
  // The list of values counts for enum only: 1.5 passes as a number without being in it. Enum
  // compares as text, so 3 matches "3", but "A" doesn't match "a".
  const [field] = readSchemaDialect({ fields: [{ name: 'f', type, values: ['a', '3'] }] }).fields
  expect(good.map((value) => checkFieldValue(field!, value))).toEqual(good.map(() => null))
  expect(bad.map((value) => checkFieldValue(field!, value))).toEqual(
    bad.map(() => expect.stringMatching(/^应为/)),
  )
})

const dialect = readSchemaDialect({
  additionalFields: false,
  fields: [{ name: 'name', required: true }, { name: 'toString' }, { name: '__proto__' }],
})
const validate = (payload: unknown, options = {}) =>
  validateRecordPayload({ dialect, businessKeyField: 'id', payload, row: 2, ...options })

test('keeps what is declared, and the key field even when only the declaration’s head names it', () => {
  // JSON.parse makes "__proto__" a property of the object's own, where a literal would set the
  // prototype. The key field's name is trimmed, and so is the business key, while the payload
  // keeps the value's blanks.
  const payload = JSON.parse('{" id ":" E 1 ","name":"n","extra":1,"":2,"__proto__":{"x":1}}')
  const checked = validate(payload)
  expect(checked).toMatchObject({ ok: true, businessKey: 'E 1', dropped: ['extra'] })
  expect(checked.ok && JSON.stringify(checked.payload)).toBe('{"id":" E 1 ","name":"n","__proto__":{"x":1}}')
})

test('names every field that is wrong', () => {
  const missingKey = { row: 2, field: 'id', reason: expect.stringContaining('业务键缺失') }
  expect(validate({ name: '' }).errors).toEqual([
    { row: 2, field: 'name', reason: '必填字段缺失或为空' },
    missingKey,
  ])
  // Required fields can be waived, the key can't: without it a row belongs to no record.
  expect(validate({}, { enforceRequired: false }).errors).toEqual([missingKey])
  // All objects read the same, so that one record would take the place of another.
  expect(validate({ name: 'n', id: { a: 1 } }).errors).toEqual([missingKey])
  expect(validate(['x']).errors).toEqual([{ row: 2, field: null, reason: '整行不是一个对象' }])
})
