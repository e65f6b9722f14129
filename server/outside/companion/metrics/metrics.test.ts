/*
 * Checks that weeks begin on Monday at local midnight, one minute before and exactly at it in
 * Shanghai, and that Berlin's week of the March clock change has 167 hours.
 */
import { expect, test } from 'vitest'
import { weekOf } from './weekFigures.ts'

test.each([
  ['Asia/Shanghai', '2026-11-12T04:00:00Z', '2026-11-09', 168],
  ['Asia/Shanghai', '2026-11-15T15:59:00Z', '2026-11-09', 168],
  ['Asia/Shanghai', '2026-11-15T16:00:00Z', '2026-11-16', 168],
  ['Europe/Berlin', '2026-03-25T12:00:00Z', '2026-03-23', 167],
])('in %s the week of %s begins on %s and has %d hours', (timeZone, at, weekStart, hours) => {
  const week = weekOf(Date.parse(at), timeZone)
  expect(week.weekStart).toBe(weekStart)
  expect((week.endMs - week.startMs) / 3_600_000).toBe(hours)
})
