/*
 * Sorts seven timestamps of mixed form in one go and checks the order by their original places.
 */
import { expect, test } from 'vitest'
import { sortByTime } from './sortByTime.ts'

test('times are told apart in every form, and equal ones keep their order', () => {
  const times = [
    '2026-01-01T10:00:00.000Z',
    '2026-01-01T10:00:00.001Z',
    '2026-01-01T12:00:00+02:00',
    '2026-01-01T09:59:59Z',
    'rubbish',
    Date.parse('2026-01-01T10:00:00Z'),
    undefined,
  ]
  const sorted = sortByTime(times.map((timestamp, place) => ({ timestamp, place })))
  // Places 4 and 6 count as time 0; places 0, 2 and 5 are one instant and stay in that order.
  expect(sorted.map(({ place }) => place)).toEqual([4, 6, 3, 0, 2, 5, 1])
})
