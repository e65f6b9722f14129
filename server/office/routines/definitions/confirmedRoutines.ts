import { join } from 'node:path'
import type { Routine } from '../../../../contracts/routines/routine.ts'
import { contentHash } from '../../../base/data/canonicalJson.ts'
import { isJsonObject, parseJson, recordOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'

/**
 * Which definitions somebody has said yes to on this installation. They stand in the workspace, where whoever has made
 * the folder, and every agent, can write them, and they run with all rights while nobody looks.
 */
export interface ConfirmedRoutines {
  /** To be called before anything is due. `listDefined` is asked once in the life of an installation. */
  loadConfirmed(listDefined: () => Promise<Routine[]>): Promise<void>
  isConfirmed(task: Routine): boolean
  fingerprintOf(task: Routine): string
  /** This definition, wherever it stands; a changed one needs another yes. */
  confirmRoutine(task: Routine): Promise<void>
  /** In a folder that people have renamed, definitions name the new path; the yes to them holds. */
  followFolder(tasks: readonly Routine[], folder: { before: string; now: string }): Promise<void>
}

/** The same for two definitions that do the same. Switching one on or off, or moving the whole installation, changes nothing. */
export function routineFingerprint({ enabled: _, ...definition }: Routine, dataFolder: string): string {
  const root = JSON.stringify(dataFolder).slice(1, -1)
  return contentHash(parseJson(JSON.stringify(definition).replaceAll(root, '{root}')))
}

/** Beyond this the oldest are forgotten, and would only have to be confirmed again. */
const MOST_KEPT = 10_000

export function createConfirmedRoutines({
  paths,
  stateFiles,
  log,
}: Pick<Environment, 'log' | 'paths' | 'stateFiles'>): ConfirmedRoutines {
  const path = () => join(paths.getSorvaneDir(), 'routines-confirmed.json')
  let known: ReadonlySet<string> = new Set()

  const fingerprintOf = (task: Routine) => routineFingerprint(task, paths.getAppHomeDir())

  /** Without the file, the yes holds until the server ends. */
  async function update(
    change: (stored: string[] | null) => Promise<string[]> | string[],
    damaged: 'refuse' | 'setAside',
  ): Promise<void> {
    try {
      const changeFile = async (stored: unknown) => {
        const fingerprints = (await change(fingerprintsIn(stored))).slice(-MOST_KEPT)
        known = new Set(fingerprints)
        return { ...recordOf(stored), fingerprints }
      }
      await stateFiles.update(path(), changeFile, { damaged })
    } catch (error) {
      log.error('[Routines] Which routines are confirmed could not be kept:', messageOf(error))
    }
  }

  /** The definition as it was when its workspace lay elsewhere. */
  function asBefore(task: Routine, { before, now }: { before: string; now: string }): Routine {
    const [former, present] = [before, now].map((folder) => JSON.stringify(folder).slice(1, -1))
    return JSON.parse(JSON.stringify(task).replaceAll(present!, () => former!))
  }

  return {
    async followFolder(tasks, folder) {
      const named = tasks.filter((task) => JSON.stringify(task).includes(folder.now))
      if (named.length === 0) return
      const isConfirmedBefore = (stored: string[]) => (task: Routine) =>
        stored.includes(fingerprintOf(asBefore(task, folder)))
      const stored = fingerprintsIn(await stateFiles.read(path())) ?? []
      const followed = named.filter(isConfirmedBefore(stored)).map(fingerprintOf)
      if (followed.length > 0) await update((present) => [...(present ?? []), ...followed], 'setAside')
    },

    loadConfirmed: (listDefined) =>
      // What ran before anybody was asked goes on; but a damaged file is none of that time.
      update(async (stored) => stored ?? (await listDefined()).map(fingerprintOf), 'refuse'),
    isConfirmed: (task) => known.has(fingerprintOf(task)),
    fingerprintOf,
    async confirmRoutine(task) {
      const fingerprint = fingerprintOf(task)
      if (known.has(fingerprint)) return
      known = new Set([...known, fingerprint])
      await update((stored) => [...(stored ?? []), fingerprint], 'setAside')
    },
  }
}

const fingerprintsIn = (stored: unknown): string[] | null =>
  isJsonObject(stored) && Array.isArray(stored.fingerprints) ? stored.fingerprints.map(String) : null
