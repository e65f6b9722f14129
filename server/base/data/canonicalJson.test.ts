/*
 * Pins the canonical text value by value, then the digest and the short fingerprint built on it.
 * The table goes through canonicalJson alone; the last test adds contentHash, toFingerprint and
 * parseJsonInput.
 */
import { expect, test } from 'vitest'
import { canonicalJson, contentHash, parseJsonInput, toFingerprint } from './canonicalJson.ts'

// Only the outermost text is parsed, so a nested '123' stays a text. Keys compare as texts: "10"
// comes before "9" because "1" sorts before "9". An absent value drops its key in an object but
// becomes null in a list, where leaving it out would shift the later items.
test.each<[string, unknown, string]>([
  ['sorted keys without blanks', { name: '甲', level: 3 }, '{"level":3,"name":"甲"}'],
  ['a text that holds JSON', '{ "level" : 3 , "name" : "甲" }', '{"level":3,"name":"甲"}'],
  ['any other text', '{ level', '"{ level"'],
  ['a nested text that would parse', { a: '123', b: ['{}'] }, '{"a":"123","b":["{}"]}'],
  ['keys by code units', { a: 1, _: 1, B: 1, é: 1, 10: 1, 9: 1 }, '{"10":1,"9":1,"B":1,"_":1,"a":1,"é":1}'],
  [
    'absent values',
    { a: undefined, f: () => 1, b: [undefined, () => 1, Symbol('s')] },
    '{"b":[null,null,null]}',
  ],
  [
    'numbers',
    [-0, 1e21, 0.1, Number.NaN, Number.NEGATIVE_INFINITY, 2n ** 70n],
    '[0,1e+21,0.1,null,null,"1180591620717411303424"]',
  ],
  [
    'dates and the like',
    { at: new Date(0), left: { toJSON: () => undefined } },
    '{"at":"1970-01-01T00:00:00.000Z"}',
  ],
  ['no normalisation of letters', ['é', 'e\u0301'], '["é","e\u0301"]'],
])('%s', (_, value, text) => {
  expect(canonicalJson(value)).toBe(text)
})

test('stored fingerprints stay valid', () => {
  // Digests of the exact bytes {"level":3,"name":"甲"}, as they stand in existing databases.
  const hash = contentHash({ name: '甲', level: 3 })
  expect(hash).toBe('bd0c6ad4e483bbd10f7db5ac981dfe1fc25213b22b59678604a7cd368ad639b1')
  // The text has its keys in the other order; it is parsed and sorted before hashing, hence the
  // same digest.
  expect(contentHash('{"name":"甲","level":3}')).toBe(hash)
  expect([toFingerprint(hash), toFingerprint(null), toFingerprint('')]).toEqual([
    hash.slice(0, 12),
    null,
    null,
  ])
  expect([parseJsonInput('1'), parseJsonInput('x'), parseJsonInput(null)]).toEqual([1, 'x', null])
})
