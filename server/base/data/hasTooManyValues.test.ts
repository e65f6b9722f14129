/*
 * Checks that separators and brackets count as values only outside texts, and that an even run of
 * backslashes before a quotation mark ends the text.
 */
import { expect, test } from 'vitest'
import { hasTooManyValues } from './hasTooManyValues.ts'

test.each([
  ['a million empty objects', `[${'{},'.repeat(1_000_000)}{}]`, true],
  ['lists in lists', '['.repeat(1_000_000), true],
  ['such a file as a text', JSON.stringify({ content: '[{"a":"\\\\"},{}]'.repeat(1_000_000) }), false],
  ['values behind a text that ends in a backslash', `["\\\\",${'1,'.repeat(1_000_000)}1]`, true],
])('%s', (_, json, tooMany) => {
  expect(hasTooManyValues(json)).toBe(tooMany)
})
