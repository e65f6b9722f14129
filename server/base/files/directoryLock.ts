import { randomUUID } from 'node:crypto'
import { closeSync, mkdirSync, openSync, readdirSync, rmdirSync, statSync, unlinkSync } from 'node:fs'
import { uptime } from 'node:os'
import { join } from 'node:path'
import { AppError, codeOf } from '../errors.ts'

/** How long an empty lock folder may belong to somebody who is about to write the marker. */
const TAKING_MS = 60_000

const ownerMarker = /^(\d+)-[0-9a-f-]{36}\.owner$/

/**
 * Takes a lock that processes share: a folder that holds exactly one owner marker. It never waits; when
 * somebody else holds it, it fails with `PLAN_STALE` and the caller's words. The answer releases it.
 */
export function acquireProcessDirectoryLock(
  lockFolder: string,
  busyMessage = '资源正在变更，请稍后重试',
): () => void {
  const busy = () => new AppError('PLAN_STALE', busyMessage, { statusCode: 409 })
  if (!createFolder(lockFolder) && !(reclaim(lockFolder) && createFolder(lockFolder))) throw busy()

  const marker = `${process.pid}-${randomUUID()}.owner`
  const markerPath = join(lockFolder, marker)
  try {
    closeSync(openSync(markerPath, 'wx'))
    const entries = readdirSync(lockFolder)
    if (entries.length !== 1 || entries[0] !== marker) throw busy()
  } catch (error) {
    ignoring(() => unlinkSync(markerPath))
    ignoring(() => rmdirSync(lockFolder))
    // Somebody who took our folder for an abandoned one has removed it: the lock is theirs.
    throw codeOf(error) === 'ENOENT' ? busy() : error
  }

  let held = true
  return () => {
    if (!held) return
    held = false
    unlinkSync(markerPath)
    removeFolder(lockFolder)
  }
}

function createFolder(folder: string): boolean {
  try {
    mkdirSync(folder)
    return true
  } catch (error) {
    if (codeOf(error) === 'EEXIST') return false
    throw error
  }
}

/** Removes what a vanished owner left; true when the folder is free to be taken again. */
function reclaim(folder: string): boolean {
  try {
    const entries = readdirSync(folder)
    if (entries.length === 0) {
      if (Date.now() - statSync(folder).mtimeMs < TAKING_MS) return false
    } else {
      const owner = entries.length === 1 ? ownerMarker.exec(entries[0]!) : null
      if (!owner || ownerLives(Number(owner[1]), join(folder, entries[0]!))) return false
      // Exactly this marker: when another contender was faster, a new owner's lock stays untouched.
      unlinkSync(join(folder, entries[0]!))
    }
    rmdirSync(folder)
    return true
  } catch (error) {
    if (isGone(error)) return false
    throw error
  }
}

function ownerLives(processId: number, markerPath: string): boolean {
  if (processId === process.pid) {
    // In a container a restarted server often gets its predecessor's id.
    const startedAt = Date.now() - process.uptime() * 1000
    return statSync(markerPath).mtimeMs >= startedAt - 1000
  }
  // Since then, its owner's id may have gone to any other program.
  if (statSync(markerPath).mtimeMs < Date.now() - uptime() * 1000 - 1000) return false
  return processLives(processId)
}

/** Also true for a stranger that got the id of a process that has ended. */
export function processLives(processId: number): boolean {
  try {
    process.kill(processId, 0)
    return true
  } catch (error) {
    return codeOf(error) !== 'ESRCH'
  }
}

function removeFolder(folder: string): void {
  try {
    rmdirSync(folder)
  } catch (error) {
    if (!isGone(error)) throw error
  }
}

function isGone(error: unknown): boolean {
  return ['ENOENT', 'ENOTEMPTY', 'EEXIST'].includes(codeOf(error) ?? '')
}

function ignoring(step: () => void): void {
  try {
    step()
  } catch {}
}
