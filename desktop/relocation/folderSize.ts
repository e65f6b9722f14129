/*
 * Measures a folder with `du` and words byte counts for the user; an unknown size is null in both
 * functions.
 */
import { existsSync } from 'node:fs'
import type { Processes } from '../../server/base/processes/processes.ts'

const MEASURE_TIMEOUT_MS = 20_000
const MAX_OUTPUT_BYTES = 1024 * 1024

/** Null when nobody can tell, or not in time. */
export async function measureDirectorySizeBytes(
  processes: Processes,
  folder: string,
): Promise<number | null> {
  if (!existsSync(folder)) return 0
  const limits = { timeoutMs: MEASURE_TIMEOUT_MS, maxOutputBytes: MAX_OUTPUT_BYTES }
  const measured = await processes.run('du', ['-sk', folder], limits).catch(() => null)
  // `du` also fails when it could read only a part, and a partial total would be too small.
  if (measured?.code !== 0) return null
  const kibibytes = Number.parseInt(measured.stdout.toString(), 10)
  return Number.isFinite(kibibytes) ? kibibytes * 1024 : null
}

const UNITS = ['B', 'KB', 'MB', 'GB', 'TB']

export function formatBytesForHuman(bytes: number | null): string {
  if (bytes === null || !Number.isFinite(bytes)) return '未知'
  let value = bytes
  let unit = 0
  while (value >= 1024 && unit < UNITS.length - 1) {
    value /= 1024
    unit += 1
  }
  // 1536 gives "1.5 KB" and 10240 gives "10 KB": the decimal is kept only below 10.
  return `${value.toFixed(unit === 0 || value >= 10 ? 0 : 1)} ${UNITS[unit]}`
}
