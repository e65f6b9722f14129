/*
 * Stores earlier definitions of a routine as one JSON file per version and finds them again by
 * number. `updateRoutine` calls `keepVersion` on the stored definition before it puts the next one
 * in place, and a rollback reads such a snapshot to make a new version from it. The version in
 * force is therefore not among the snapshots of an ordinary history.
 */
import { join } from 'node:path'
import { type Routine, versionOf } from '../../../../contracts/routines/routine.ts'
import { isJsonObject } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { writeJsonFileAtomic } from '../../../base/files/atomicFile.ts'
import { assertRealPathInside } from '../../../base/files/pathInside.ts'
import { readFolder } from '../../../base/files/readFolder.ts'
import { RoutineServiceError } from '../errors.ts'
import { assertRoutineId } from './routineId.ts'
import { getTaskDir } from './tasksFile.ts'

export interface RoutineVersion {
  version: number
  snapshotAt: string
  task: Routine
}

/** The definitions that a routine had before. They stay, also when the routine is deleted. */
export interface RoutineVersions {
  /** Ascending; none for an unknown routine. */
  listRoutineVersions(workspacePath: string, routineId: string): Promise<number[]>
  /** Null when there is none; the version comes from a request. */
  getRoutineVersion(
    workspacePath: string,
    routineId: string,
    version: string | number,
  ): Promise<RoutineVersion | null>
}

export function getVersionsDir(workspacePath: string, routineId: string): string {
  // Reading and writing both get their path here, so neither can skip the check of the id.
  assertRoutineId(routineId)
  return join(getTaskDir(workspacePath), 'versions', routineId)
}

const fileOf = (workspacePath: string, routineId: string, version: number) =>
  join(getVersionsDir(workspacePath, routineId), `v${version}.json`)

/**
 * Expects the definition that is about to be replaced: on the way from version 3 to 4 it writes
 * v3.json.
 */
export async function keepVersion(workspacePath: string, task: Routine): Promise<void> {
  const version = versionOf(task)
  const snapshot: RoutineVersion = { version, snapshotAt: new Date().toISOString(), task }
  await writeJsonFileAtomic(fileOf(workspacePath, task.id, version), snapshot)
}

export function createRoutineVersions({ stateFiles }: Pick<Environment, 'stateFiles'>): RoutineVersions {
  return {
    async listRoutineVersions(workspacePath, routineId) {
      const names = await readFolder(getVersionsDir(workspacePath, routineId))
      // Names of another form are dropped. The numeric sort matters: as text, 10 would come before
      // 2.
      const numbers = names.flatMap((name) => /^v(\d+)\.json$/.exec(name)?.[1] ?? []).map(Number)
      return numbers.sort((a, b) => a - b)
    },

    async getRoutineVersion(workspacePath, routineId, version) {
      // Nine digits at most stay exact as a number, and signs, dots and slashes never reach the
      // path. "007" passes and reads v7.json.
      if (!/^\d{1,9}$/.test(String(version))) throw new RoutineServiceError('Version must be a number')
      const path = fileOf(workspacePath, routineId, Number(version))
      await assertRealPathInside(workspacePath, path)
      const snapshot = await stateFiles.read(path)
      // Only the outer shape is checked, so callers still have to test `task`, as the rollback
      // does.
      return isJsonObject(snapshot) ? (snapshot as unknown as RoutineVersion) : null
    },
  }
}
