import { createHash } from 'node:crypto'
import { expect, test } from 'vitest'
import { buildJsonSchema } from './buildJsonSchema.ts'

test('the schema that the cloud pins is still the same', () => {
  const schema = buildJsonSchema()
  expect(Object.keys(schema)).toEqual(['$schema', '$id', 'title', 'description', 'oneOf', 'definitions'])
  // Another fingerprint means that the cloud's checks no longer fit: it needs a new version of the contract.
  const fingerprint = createHash('sha256').update(JSON.stringify(schema)).digest('hex')
  expect(fingerprint.slice(0, 12)).toBe('5551c1a1a699')
})
