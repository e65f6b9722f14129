/*
 * Feeds the reader control group files that exist only in a table, plus a fixed figure for the
 * machine's free memory. Each row names the files by their path below the mount and the megabytes
 * expected from them. A last test takes away both sources, then tries the real ones.
 */
import { expect, it } from 'vitest'
import { readAvailableMemoryMb } from './availableMemory.ts'

const MIB = 2 ** 20
/**
 * Throws for a name that the table lacks, as reading a missing file does. The line break at the
 * end makes the reader trim, and an empty value becomes a blank file instead of a missing one.
 */
const cgroup = (files: Record<string, string | number>) => (path: string) => {
  const value = files[path.replace('/sys/fs/cgroup/', '')]
  if (value === undefined) throw new Error('ENOENT')
  return `${value}\n`
}

// In the first row 1900 - 1000 = 900 are really in use, and 2048 - 900 leaves 1148. In the second,
// 400 - 100 = 300 leaves 700; there the line "inactive_file 1" must not be mistaken for the total.
it.each<[string, Record<string, string | number>, number]>([
  [
    'what a container has left, with the pages that the system gives back',
    {
      'memory.max': 2048 * MIB,
      'memory.current': 1900 * MIB,
      'memory.stat': `anon 5\ninactive_file ${1000 * MIB}\nactive_file 7`,
    },
    1148,
  ],
  [
    'the same in the first version of control groups',
    {
      'memory/memory.limit_in_bytes': 1000 * MIB,
      'memory/memory.usage_in_bytes': 400 * MIB,
      'memory/memory.stat': `inactive_file 1\ntotal_inactive_file ${100 * MIB}`,
    },
    700,
  ],
  ['nothing when the limit is passed', { 'memory.max': 100 * MIB, 'memory.current': 200 * MIB }, 0],
  ["the machine's without a limit", { 'memory.max': 'max', 'memory.current': 5 }, 3000],
  [
    "the machine's with the number that stands for no limit",
    { 'memory/memory.limit_in_bytes': '9223372036854771712', 'memory/memory.usage_in_bytes': 5 },
    3000,
  ],
  ["the machine's outside of a container", {}, 3000],
  ["the machine's when the usage is unknown", { 'memory.max': 100 * MIB, 'memory.current': '' }, 3000],
])('is %s', (_, files, megabytes) => {
  // 3000.9 is rounded down, so a 3000 shows that the answer came from the machine.
  expect(readAvailableMemoryMb({ readFile: cgroup(files), freemem: () => 3000.9 * MIB })).toBe(megabytes)
})

it('says so when nobody can tell', () => {
  const freemem = () => {
    throw new Error('refused')
  }
  expect(readAvailableMemoryMb({ readFile: cgroup({}), freemem })).toBeNull()
  expect(readAvailableMemoryMb()).toBeGreaterThan(0)
})
