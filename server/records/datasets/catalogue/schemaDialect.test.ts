/*
 * Feeds one untidy declaration to readSchemaDialect and pins both what it keeps and what it warns
 * of, then lists inputs that count as no declaration at all.
 */
import { expect, test } from 'vitest'
import { readSchemaDialect } from './schemaDialect.ts'

test('reads what it knows of a declaration and warns of the rest', () => {
  const dialect = readSchemaDialect({
    additionalFields: false,
    fields: [
      { name: ' a ', type: 'String', required: 'yes', description: 'x' },
      { name: 'b', type: 'geo_point', required: true },
      { name: 'c', type: 'enum' },
      { name: 'd', type: 'enum', values: [1, '', ' x '] },
      { name: 'a', type: 'number' },
      { type: 'string' },
      'e',
      null,
    ],
  })
  // The second `a`, the object without a name, 'e' and null leave neither a field nor a warning.
  // 'yes' isn't `true`, so `a` stays optional. Names are trimmed but enum values aren't: [1, '', '
  // x '] becomes ['1', ' x '].
  expect(dialect.fields).toEqual([
    { name: 'a', type: 'string', declaredType: 'string', required: false, values: null, description: 'x' },
    { name: 'b', type: null, declaredType: 'geo_point', required: true, values: null, description: null },
    { name: 'c', type: 'enum', declaredType: 'enum', required: false, values: null, description: null },
    {
      name: 'd',
      type: 'enum',
      declaredType: 'enum',
      required: false,
      values: ['1', ' x '],
      description: null,
    },
  ])
  expect(dialect.warnings).toEqual([
    { field: 'b', reason: 'unknown_type', detail: 'geo_point' },
    { field: 'c', reason: 'enum_without_values' },
  ])
  expect(dialect).toMatchObject({ additionalFields: false, declared: true })
})

test.each([null, 'fields', [], { fields: 'a' }, { additionalFields: false }])(
  '%j declares nothing',
  (schema) => {
    // `additionalFields` falls back to true here, even for the input that says false, because
    // without a `fields` array the whole declaration is set aside.
    expect(readSchemaDialect(schema)).toMatchObject({ fields: [], additionalFields: true, declared: false })
  },
)
