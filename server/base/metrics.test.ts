/*
 * Checks how counters are keyed, how old samples drop out, and that a reset empties both.
 */
import { expect, test } from 'vitest'
import { createMetrics } from './metrics.ts'

test('counts by name and tags, and keeps the newest thousand samples', () => {
  const metrics = createMetrics()
  metrics.incrementMetric('runs', { channel: 'mail', ok: true })
  metrics.incrementMetric('runs', { ok: true, channel: 'mail' })
  metrics.incrementMetric('runs')
  // Records 1001 samples, 0 to 1000. The oldest, 0, is dropped, which leaves 1 to 1000 with an
  // average of 500.5.
  for (let sample = 0; sample <= 1000; sample++) metrics.recordHistogram('size', sample)
  expect(metrics.getMetricsSummary()).toEqual({
    counters: { 'runs{channel=mail,ok=true}': 2, runs: 1 },
    histograms: { size: { count: 1000, min: 1, max: 1000, average: 500.5, p50: 500, p95: 950, p99: 990 } },
  })
  metrics.resetMetrics()
  expect(metrics.getMetricsSummary()).toEqual({ counters: {}, histograms: {} })
})
