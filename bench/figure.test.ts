/*
 * Hands fixed measurements straight to describe and matches the end of the line that comes back,
 * so nothing is timed here.
 */
import { expect, test } from 'vitest'
import { describe, type Figure, type Measured } from './figure.ts'

const verdictOf = (goal: Figure['goal'], measured: Measured) =>
  describe({ name: 'n', what: 'w', unit: 'ms', goal, measure: async () => measured }, measured)

test('a figure is met on the right side of its goal, and only within its limit', () => {
  // The medians are 30 and 20, so the ratio is 1.5 and the outlier of 1000 does not count.
  const slower: Measured = { ours: [1, 30, 1000], bare: [20, 5, 20] }
  expect(verdictOf({ atMost: 1.5 }, slower)).toMatch(/30\.0 ms +20\.0 ms +1\.50 +at most 1\.5 +met$/)
  expect(verdictOf({ atMost: 1.4 }, slower)).toMatch(/MISSED$/)
  expect(verdictOf({ atLeast: 1.5 }, slower)).toMatch(/met$/)
  expect(verdictOf({ atLeast: 1.6 }, slower)).toMatch(/MISSED$/)
  // A value equal to its limit already misses it.
  const also = { what: 'memory', value: 64, unit: 'MB', below: 64 }
  expect(verdictOf({ atMost: 2 }, { ...slower, also: [also] })).toMatch(/MISSED \(memory 64 MB, limit 64\)$/)
})
