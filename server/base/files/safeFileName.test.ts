/*
 * Checks that unfit characters are replaced and names are cut to 200 bytes.
 */
import { expect, test } from 'vitest'
import { safeFileName } from './safeFileName.ts'

// Each 长 takes three bytes: 65 of them and `.pdf` make 199, one more would make 202. An ending of
// 301 bytes is too long to be kept whole and is cut like the rest, to 2 + 198.
test.each([
  ['a/b:c.txt', 'a_b_c.txt'],
  [`${'长'.repeat(100)}.pdf`, `${'长'.repeat(65)}.pdf`],
  [`a.${'b'.repeat(300)}`, `a.${'b'.repeat(198)}`],
])('disks take %s as another name', (name, safe) => {
  expect(safeFileName(name)).toBe(safe)
})
