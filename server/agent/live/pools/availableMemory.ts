import { readFileSync } from 'node:fs'
import * as system from 'node:os'

interface MemorySources {
  readFile?: (path: string) => string
  freemem?: () => number
}

const BYTES_PER_MB = 2 ** 20
/** Where a container has no limit, the first version of control groups names a number close to 2^63. */
const NO_LIMIT = 2 ** 60
const GROUP = '/sys/fs/cgroup'
const OLD_GROUP = '/sys/fs/cgroup/memory'

/**
 * How many whole megabytes new processes may take; null when nobody can tell. What a container has left counts
 * before what its machine has.
 */
export function readAvailableMemoryMb({
  readFile = (path) => readFileSync(path, 'utf8'),
  freemem = system.freemem,
}: MemorySources = {}): number | null {
  const contentOf = (path: string) => attempt(() => readFile(path)) ?? ''
  const numberIn = (path: string) => toNumber(contentOf(path))

  const limit = numberIn(`${GROUP}/memory.max`) ?? numberIn(`${OLD_GROUP}/memory.limit_in_bytes`)
  const newUsage = numberIn(`${GROUP}/memory.current`)
  const usage = newUsage ?? numberIn(`${OLD_GROUP}/memory.usage_in_bytes`)
  if (limit !== null && usage !== null && limit < NO_LIMIT) {
    // Pages of files that were read count as used, but the system gives them back at once.
    const cache =
      newUsage === null
        ? lineOf(contentOf(`${OLD_GROUP}/memory.stat`), 'total_inactive_file')
        : lineOf(contentOf(`${GROUP}/memory.stat`), 'inactive_file')
    return Math.max(0, toMegabytes(limit - Math.max(0, usage - cache)))
  }
  const free = attempt(freemem)
  return free !== null && Number.isFinite(free) ? toMegabytes(free) : null
}

function lineOf(statistics: string, name: string): number {
  const line = statistics.split('\n').find((each) => each.startsWith(`${name} `))
  return toNumber(line?.slice(name.length)) ?? 0
}

/** "max" stands for no limit. */
function toNumber(text = ''): number | null {
  const number = Number(text.trim() || Number.NaN)
  return Number.isFinite(number) ? number : null
}

const toMegabytes = (bytes: number) => Math.floor(bytes / BYTES_PER_MB)

function attempt<Value>(read: () => Value): Value | null {
  try {
    return read()
  } catch {
    return null
  }
}
