/*
 * Pins down how arguments are reduced to shapes, how two sets of paths are compared and which
 * paths an error text names.
 */
import { expect, test } from 'vitest'
import { diffKeyPaths, flattenKeyPaths, locateErrorPaths } from './keyPaths.ts'

// Depth stops at four segments. List items share one path, so `rows[]` joins the keys of both.
// `field20261120` has three digits in a row, which makes its whole object a map.
test.each([
  [{ a: { b: { c: { d: { e: 1 } } } } }, { 'a.b.c.d': 'object(1)' }],
  [
    {
      rows: [
        { id: 1, extra: { note: '张三' } },
        { id: 2, flag: true },
      ],
    },
    { rows: 'array(2)', 'rows[].extra.note': 'string(2)', 'rows[].flag': 'boolean', 'rows[].id': 'number' },
  ],
  // Keys that are data themselves.
  [
    { by: { 张三: 1 }, bills: { field20261120: 1 } },
    { bills: 'map(1)', by: 'map(1)' },
  ],
  [{ 'a@example.com': { secret: 1 } }, { '<keys>': 'map(1)' }],
  [
    { none: {}, nothing: null },
    { none: 'object(0)', nothing: 'null' },
  ],
  ['text', {}],
])('%j has the shape %j', (input, shape) => {
  expect(flattenKeyPaths(input)).toEqual({ shape, truncated: false })
})

// Fifteen groups of ten keys would give 150 paths; the limit keeps 64. Fifteen keys are still
// below the twenty that make a map.
test('a shape has an end', () => {
  const letters = [...'abcdefghijklmno']
  const group = Object.fromEntries(letters.slice(0, 10).map((letter) => [letter, 1]))
  const { shape, truncated } = flattenKeyPaths(Object.fromEntries(letters.map((letter) => [letter, group])))
  expect([Object.keys(shape).length, truncated]).toEqual([64, true])
})

test('what was put elsewhere is told apart from what was left out', () => {
  expect(diffKeyPaths(['keyword', 'old', 'same'], ['new', 'param.keyword', 'same'])).toEqual({
    moved: ['keyword→param.keyword'],
    removed: ['old'],
    added: ['new'],
  })
})

// `id` alone is too short and `type` too common, but a dotted path counts when the text holds it
// whole.
test('an error names arguments, and not everyday words', () => {
  expect(locateErrorPaths('bad value for limit', ['limit', 'value'])).toEqual(['limit'])
  expect(locateErrorPaths('param.id is missing', ['param.id'])).toEqual(['param.id'])
  expect(locateErrorPaths('id is wrong; type mismatch', ['id', 'type'])).toEqual([])
})
