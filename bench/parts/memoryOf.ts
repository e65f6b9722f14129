import { type ChildProcess, execFile } from 'node:child_process'
import { setTimeout as wait } from 'node:timers/promises'
import { promisify } from 'node:util'

const run = promisify(execFile)

/** The memory that a process holds right now, in megabytes. */
export async function memoryOf({ pid }: ChildProcess): Promise<number> {
  const { stdout } = await run('ps', ['-o', 'rss=', '-p', String(pid)])
  return Number(stdout) / 1024
}

/** By how much a process grows while something runs, at the most, in megabytes. */
export async function growthDuring(process: ChildProcess, work: () => Promise<unknown>): Promise<number> {
  const before = await memoryOf(process)
  let most = before
  let isRunning = true
  const running = work().finally(() => {
    isRunning = false
  })
  while (isRunning) {
    most = Math.max(most, await memoryOf(process))
    await wait(5)
  }
  await running
  return most - before
}
