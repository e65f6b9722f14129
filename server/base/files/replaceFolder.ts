import { randomUUID } from 'node:crypto'
import { mkdir, readdir, rename, rm, rmdir } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { codeOf } from '../errors.ts'
import { entryAt } from './pathExists.ts'

/** Beside the folder, but not among its neighbours: whoever lists those would take half a copy for one of them. */
const WORKSHOP = '.replacing'
/** `new-42-1a2b3c4d-name`: what process 42 prepares. `old-…` it is about to replace, `gone-…` to remove. */
const LEFTOVER = /^(new|old|gone)-(\d+)-[0-9a-f]{8}-(.+)$/

/**
 * Puts a folder into its place as a whole: it is prepared beside the old one, which stays as it is when the work
 * fails. What a kill in between leaves, `finishReplacements` puts in order.
 */
export function replaceFolder<T>(target: string, prepare: (staging: string) => Promise<T>): Promise<T> {
  const old = placeInWorkshop('old', target)
  return withStaging(target, async (staging) => {
    const result = await prepare(staging)
    const isReplaced = await renameIfThere(target, old)
    await rename(staging, target).catch(async (error) => {
      if (isReplaced) await rename(old, target)
      throw error
    })
    // What can't be removed now goes at the next start; the new folder is in its place.
    await rm(old, { recursive: true, force: true }).catch(() => {})
    return result
  })
}

/** Gives the work a folder on the target's disk, and removes what is left in it: at the latest the next start does. */
export async function withStaging<T>(target: string, work: (staging: string) => Promise<T>): Promise<T> {
  const staging = placeInWorkshop('new', target)
  await mkdir(staging, { recursive: true })
  try {
    return await work(staging)
  } finally {
    await rm(staging, { recursive: true, force: true })
    await leaveWorkshop(target)
  }
}

/** Takes a folder out of its place as a whole; false when there is none. */
export async function removeFolder(target: string): Promise<boolean> {
  const gone = placeInWorkshop('gone', target)
  await mkdir(dirname(gone), { recursive: true })
  try {
    return await renameIfThere(target, gone)
  } finally {
    await rm(gone, { recursive: true, force: true }).catch(() => {})
    await leaveWorkshop(target)
  }
}

/** For a start, before anything is replaced here: folders that had only lost their place get it back. */
export async function finishReplacements(parent: string): Promise<void> {
  const workshop = join(parent, WORKSHOP)
  const names = await readdir(workshop).catch((error) => {
    if (['ENOENT', 'ENOTDIR'].includes(codeOf(error) ?? '')) return []
    throw error
  })
  for (const name of names) {
    const [, kind, owner, target] = LEFTOVER.exec(name) ?? []
    if (!target) continue
    const isLost = kind === 'old' && !(await entryAt(join(parent, target)))
    if (isLost) await rename(join(workshop, name), join(parent, target))
    // A program that the last process had started may still be writing there.
    else if (!isAtWork(Number(owner))) {
      await rm(join(workshop, name), { recursive: true, force: true, maxRetries: 3 })
    }
  }
  await leaveWorkshop(join(parent, 'any'))
}

function placeInWorkshop(kind: 'new' | 'old' | 'gone', target: string): string {
  const name = `${kind}-${process.pid}-${randomUUID().slice(0, 8)}-${basename(target)}`
  return join(dirname(target), WORKSHOP, name)
}

/** Others may still be at work there. */
async function leaveWorkshop(target: string): Promise<void> {
  await rmdir(join(dirname(target), WORKSHOP)).catch(() => {})
}

async function renameIfThere(from: string, to: string): Promise<boolean> {
  try {
    await rename(from, to)
    return true
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return false
    throw error
  }
}

/** A second server on the same files. This process has just begun, so that its own id is that of a predecessor. */
function isAtWork(processId: number): boolean {
  if (processId === process.pid) return false
  try {
    process.kill(processId, 0)
    return true
  } catch (error) {
    return codeOf(error) !== 'ESRCH'
  }
}
