import { mkdir, rmdir, stat } from 'node:fs/promises'
import { dirname } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { AppError, codeOf } from '../errors.ts'

/** The agent program renews a lock that it holds for longer. */
const ABANDONED_MS = 10_000
const PATIENCE_MS = 30_000
const PAUSE_MS = 10

/** Runs something while this process has a settings file of the agent program for itself, as that program does. */
export async function holdingAgentLock<T>(path: string, work: () => Promise<T>): Promise<T> {
  const lock = `${path}.lock`
  await mkdir(dirname(path), { recursive: true })
  const deadline = Date.now() + PATIENCE_MS
  while (!(await take(lock))) {
    if (Date.now() > deadline) {
      throw new AppError('STATE_FILE_BUSY', `The file ${path} is being changed by somebody else`, {
        statusCode: 503,
      })
    }
    await pause(PAUSE_MS)
  }
  try {
    return await work()
  } finally {
    await release(lock)
  }
}

async function take(lock: string): Promise<boolean> {
  try {
    await mkdir(lock)
    return true
  } catch (error) {
    if (codeOf(error) !== 'EEXIST') throw error
  }
  const since = await stat(lock).then(
    ({ mtimeMs }) => mtimeMs,
    () => null,
  )
  if (since !== null && Date.now() - since > ABANDONED_MS) await release(lock)
  return false
}

async function release(lock: string): Promise<void> {
  await rmdir(lock).catch((error) => {
    // Whoever took it for abandoned has removed it.
    if (codeOf(error) !== 'ENOENT') throw error
  })
}
