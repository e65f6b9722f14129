/**
 * Collects counters and histogram samples in memory and sums them up on request. Each call to
 * `createMetrics` has its own two maps, in which a name and its tags form one key. Recording only
 * appends to a list; sorting and percentiles are worked out when a snapshot or summary is asked
 * for.
 */
type Tags = Record<string, string | number | boolean>

interface HistogramStatistics {
  count: number
  min: number
  max: number
  average: number
  p50: number
  p95: number
  p99: number
}

/** Every request of the process feeds the one collector: without a limit its lists would grow for ever. */
const MAX_HISTOGRAM_SAMPLES = 1000

/** Counters and durations of the running process; nothing is persisted. */
export type Metrics = ReturnType<typeof createMetrics>

export function createMetrics() {
  const startedAt = Date.now()
  const counters = new Map<string, number>()
  const histograms = new Map<string, number[]>()

  function recordHistogram(name: string, value: number, tags: Tags = {}): void {
    const key = keyOf(name, tags)
    const samples = histograms.get(key) ?? []
    // Only a new list needs storing; later samples go into the same array. As one is pushed right
    // away, no stored list is ever empty.
    if (samples.length === 0) histograms.set(key, samples)
    samples.push(value)
    // Drops the oldest sample, so the statistics, `count` included, cover at most the latest 1000.
    if (samples.length > MAX_HISTOGRAM_SAMPLES) samples.shift()
  }

  const statistics = () =>
    Object.fromEntries([...histograms].map(([key, samples]) => [key, summarise(samples)]))

  return {
    recordHistogram,
    incrementMetric(name: string, tags: Tags = {}): void {
      const key = keyOf(name, tags)
      counters.set(key, (counters.get(key) ?? 0) + 1)
    },
    /** Records the time since a start in epoch milliseconds. */
    recordTiming(name: string, startedAtMs: number, tags: Tags = {}): void {
      recordHistogram(name, Date.now() - startedAtMs, tags)
    },
    getMetricsSnapshot: () => ({
      startedAt: new Date(startedAt).toISOString(),
      generatedAt: new Date().toISOString(),
      counters: Object.fromEntries(counters),
      histograms: statistics(),
    }),
    getMetricsSummary: () => ({ counters: Object.fromEntries(counters), histograms: statistics() }),
    // Leaves `startedAt` as it was.
    resetMetrics(): void {
      counters.clear()
      histograms.clear()
    },
  }
}

/** `name{a=1,b=2}`, with the tags in order of their names. */
function keyOf(name: string, tags: Tags): string {
  // Sorted, so that the same tags given in another order count under the same key.
  const labels = Object.keys(tags)
    .sort()
    .map((tag) => `${tag}=${tags[tag]}`)
  return labels.length === 0 ? name : `${name}{${labels.join(',')}}`
}

function summarise(samples: readonly number[]): HistogramStatistics {
  // Sorts a copy: the stored list must stay in order of arrival for the oldest to be dropped
  // first.
  const sorted = [...samples].sort((a, b) => a - b)
  // Takes the nearest rank, without interpolation: of 1000 samples, 0.95 picks index 949, the
  // 950th smallest. A single sample is every percentile.
  const percentile = (share: number) => sorted[Math.max(0, Math.ceil(sorted.length * share) - 1)]!
  return {
    count: sorted.length,
    min: sorted[0]!,
    max: sorted.at(-1)!,
    average: sorted.reduce((sum, sample) => sum + sample, 0) / sorted.length,
    p50: percentile(0.5),
    p95: percentile(0.95),
    p99: percentile(0.99),
  }
}
