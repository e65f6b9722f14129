/*
 * Binds the two ways of reading a workspace, the live folder and a protection point, to the same
 * store and the same rule for system paths. Both readers get their extra prefixes from
 * `systemPrefixesFor`, so a path left out of one is left out of the other. `pointsOf` supplies the
 * state directory that the snapshot reader passes on with its reads.
 */
import { resolve } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { MIVO_SYSTEM_STATE_DIRS, MIVO_SYSTEM_STATE_FILES } from '../../../base/files/systemPaths.ts'
import type { Place } from './capture.ts'
import { type SnapshotPlace, type SnapshotPlaceNeeds, snapshotPlace } from './snapshotPlace.ts'
import { workspacePlace } from './workspacePlace.ts'

export type PlacesNeeds = SnapshotPlaceNeeds

export interface Workspace {
  projectName: string
  workspacePath: string
}

/** From where the contents of a workspace can be read. */
export interface Places {
  /** What else belongs to the platform in this workspace. */
  systemPrefixesFor(workspacePath: string): readonly string[]
  workspace(of: Workspace): Place
  snapshot(of: Workspace, ref: string): SnapshotPlace
  /** Where the workspace's protection points lie, for every reading of them. */
  pointsOf(projectName: string): { snapshotStateDir: string }
}

export function createPlaces({ paths }: Pick<Environment, 'paths'>, needs: PlacesNeeds): Places {
  // Both sides go through `resolve`, so a trailing slash or a `..` in the path makes no
  // difference.
  const systemPrefixesFor = (workspacePath: string): readonly string[] =>
    resolve(workspacePath) === resolve(paths.getMivoDir())
      ? [...MIVO_SYSTEM_STATE_DIRS, ...MIVO_SYSTEM_STATE_FILES]
      : []
  const pointsOf = (projectName: string) => ({ snapshotStateDir: paths.getProjectStateDir(projectName) })
  return {
    systemPrefixesFor,
    pointsOf,
    workspace: ({ workspacePath }) => workspacePlace(needs, workspacePath, systemPrefixesFor(workspacePath)),
    snapshot: ({ projectName, workspacePath }, ref) =>
      snapshotPlace(
        needs,
        { workspacePath, ref, ...pointsOf(projectName) },
        systemPrefixesFor(workspacePath),
      ),
  }
}
