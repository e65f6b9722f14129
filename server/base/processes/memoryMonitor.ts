import { getHeapStatistics } from 'node:v8'
import type { Closing } from '../closing.ts'
import { messageOf } from '../errors.ts'
import type { Log } from '../log.ts'

const DEFAULT_INTERVAL_MS = 5 * 60_000
const SHORTEST_INTERVAL_MS = 10_000
/** A timer of more milliseconds than this fires at once, again and again. */
const LONGEST_INTERVAL_MS = 2 ** 31 - 1
const WARNING_SHARE = 0.8

interface MonitorOptions {
  /** `KAVRO_MEMORY_LOG_INTERVAL_MS` as it stands in the environment. */
  intervalMs: string | number | null | undefined
  /** Further counts for each line, open sessions for instance. */
  extras?: () => Record<string, unknown>
}

/** Writes a memory line now and then, for finding out how the heap grew. Null when it is switched off. */
export function startMemoryMonitor(
  log: Log,
  closing: Closing,
  options: MonitorOptions,
): NodeJS.Timeout | null {
  const intervalMs = resolveMemoryInterval(options.intervalMs)
  if (intervalMs === null) return null
  let previousHeap: number | null = null
  const sample = () => {
    try {
      const line = describeMemory(previousHeap, options.extras)
      previousHeap = line.heapUsed
      const isTight = line.share >= WARNING_SHARE
      log[isTight ? 'warn' : 'info'](`[Memory] ${line.text}`)
    } catch (error) {
      log.warn('[Memory] sample failed', messageOf(error))
    }
  }
  sample()
  const timer = setInterval(sample, intervalMs).unref()
  closing.add('the memory log', () => clearInterval(timer))
  return timer
}

/** Null switches the log off. */
export function resolveMemoryInterval(value: string | number | null | undefined): number | null {
  if (value === undefined || value === null || value === '') return DEFAULT_INTERVAL_MS
  const interval = Number(value)
  if (!Number.isFinite(interval) || interval <= 0) return null
  return Math.min(Math.max(SHORTEST_INTERVAL_MS, interval), LONGEST_INTERVAL_MS)
}

function describeMemory(previousHeap: number | null, extras?: () => Record<string, unknown>) {
  const memory = process.memoryUsage()
  const ceiling = getHeapStatistics().heap_size_limit
  const share = ceiling > 0 ? memory.heapUsed / ceiling : 0
  const figures = {
    uptimeMin: Math.round(process.uptime() / 60),
    rssMb: inMegabytes(memory.rss),
    heapUsedMb: inMegabytes(memory.heapUsed),
    heapTotalMb: inMegabytes(memory.heapTotal),
    heapLimitMb: inMegabytes(ceiling),
    heapUsedPct: Math.round(share * 100),
    heapDeltaMb: previousHeap === null ? null : inMegabytes(memory.heapUsed - previousHeap),
    externalMb: inMegabytes(memory.external),
    arrayBuffersMb: inMegabytes(memory.arrayBuffers),
    ...readExtras(extras),
  }
  return { text: JSON.stringify(figures), heapUsed: memory.heapUsed, share }
}

function readExtras(extras?: () => Record<string, unknown>): Record<string, unknown> {
  try {
    return extras?.() ?? {}
  } catch {
    return {}
  }
}

const inMegabytes = (bytes: number) => Math.round(bytes / 1024 / 1024)
