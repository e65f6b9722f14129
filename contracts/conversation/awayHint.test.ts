/*
 * Pins the two thresholds of the away hint and the choice of its sentence.
 */
import { expect, test } from 'vitest'
import { AWAY_HINT_COPY, awayHintCopy, longByHistory } from './awayHint.ts'

test('a few long turns are needed before the hint comes at once', () => {
  expect(longByHistory({ samples: 2, p50Ms: 1_200_000 })).toBe(false)
  expect(longByHistory({ samples: 3, p50Ms: 119_999 })).toBe(false)
  // Both bounds are inclusive.
  expect(longByHistory({ samples: 3, p50Ms: 120_000 })).toBe(true)
  expect(longByHistory(null)).toBe(false)
})

test('the hint promises only what reaches the user', () => {
  expect(awayHintCopy({ reach: 'mail', desktop: true })).toBe(AWAY_HINT_COPY.desktop)
  expect(awayHintCopy({ reach: 'mail' })).toBe(AWAY_HINT_COPY.mail)
  // 'desktop' is a key of the copy table and 'toString' is inherited by it, so a plain lookup by
  // `reach` would go wrong here.
  for (const reach of ['desktop', 'toString', null]) expect(awayHintCopy({ reach })).toBe(AWAY_HINT_COPY.none)
})
