/*
 * Checks which numbers parseRowsJson turns into texts and which it leaves alone.
 */
import { expect, test } from 'vitest'
import { parseRowsJson } from './parseRowsJson.ts'

test('a number keeps its digits, as a text where it has too many', () => {
  // 1e30 is beyond the safe integers too, but isn't written in plain digits, so it stays a number.
  const rows =
    '[{"card": 110101199003071234, "sum": 1.5}, {"card": 42, "ref": "00123456789012345678", "big": 1e30}]'
  expect(parseRowsJson(rows)).toEqual([
    { card: '110101199003071234', sum: 1.5 },
    { card: 42, ref: '00123456789012345678', big: 1e30 },
  ])
})
