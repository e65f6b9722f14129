import { lstat, readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { SOCKETS } from '../processes/wall.ts'
import { isScratchDirId, RUN_SCRATCH_PARENT } from './runScratchDir.ts'
import type { ToolLogs } from './toolLogs.ts'

const DAY_MS = 24 * 60 * 60 * 1000
const KEPT_MS = 7 * DAY_MS
/** The agent program's own folder, in which each session has one below that of its workspace. */
const PROGRAM_FOLDER = /^claude-/

export interface ScratchCleanup {
  /**
   * Removes what agents have left in their temporary folders, or noted about their tools, and nobody has touched for a
   * week: now, and every day.
   */
  startScratchCleanup(): Promise<void>
}

export function createScratchCleanup(
  { closing, log }: Pick<Environment, 'closing' | 'log'>,
  { removeToolLogsBefore }: Pick<ToolLogs, 'removeToolLogsBefore'>,
  { tmpRoot = tmpdir, now = Date.now }: { tmpRoot?: () => string; now?: () => number } = {},
): ScratchCleanup {
  async function clear(): Promise<void> {
    const before = now() - KEPT_MS
    await clearScratch(before)
    await removeToolLogsBefore(before).catch((error) =>
      log.warn('[AgentDiag] Old notes about tools could not be removed:', messageOf(error)),
    )
  }

  async function clearScratch(before: number): Promise<void> {
    const parent = join(resolve(tmpRoot()), RUN_SCRATCH_PARENT)
    const userId = process.getuid?.()
    const isOwn = await lstat(parent).then(
      (entry) => entry.isDirectory() && (userId === undefined || entry.uid === userId),
      () => false,
    )
    if (!isOwn) return
    for (const folder of (await namesIn(parent)).filter(isScratchDirId).map((id) => join(parent, id))) {
      const things = (await isUntouched(folder, before)) ? [folder] : await thingsIn(folder)
      for (const path of things) {
        if (await isUntouched(path, before)) await rm(path, { recursive: true, force: true }).catch(() => {})
      }
    }
  }

  return {
    async startScratchCleanup() {
      const timer = setInterval(() => void clear(), DAY_MS).unref()
      closing.add('the cleaning of temporary folders', () => clearInterval(timer))
      await clear()
    },
  }
}

/** What can go as a whole: a script, or an unpacked archive of which only some files are still read. */
async function thingsIn(folder: string): Promise<string[]> {
  const things: string[] = []
  for (const name of await namesIn(folder)) {
    // Behind its wall an agent has another folder in this place, which always looks empty from here.
    if (name === SOCKETS) continue
    if (!PROGRAM_FOLDER.test(name)) things.push(join(folder, name))
    else {
      for (const path of await pathsIn(join(folder, name))) {
        const inner = await pathsIn(path)
        // Each start of the program leaves a folder that it has only tried out.
        things.push(...(inner.length > 0 ? inner : [path]))
      }
    }
  }
  return things
}

const namesIn = (folder: string) => readdir(folder).catch((): string[] => [])
const pathsIn = async (folder: string) => (await namesIn(folder)).map((name) => join(folder, name))

/** Unpacked files may be older than their archive: what counts is when they came here, or were read. */
async function isUntouched(path: string, before: number): Promise<boolean> {
  const entry = await lstat(path).catch(() => null)
  if (!entry || entry.ctimeMs > before || entry.mtimeMs > before) return false
  if (!entry.isDirectory()) return entry.atimeMs <= before
  for (const inner of await pathsIn(path)) if (!(await isUntouched(inner, before))) return false
  return true
}
