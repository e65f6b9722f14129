import { codeOf } from '../../../base/errors.ts'
import { resolveNonConflictingUploadPath } from '../../../base/files/uploadPaths.ts'
import { moveToFreePlace } from '../moveToFreePlace.ts'

/** So often somebody else may be quicker to take the name that was free a moment ago. */
const ATTEMPTS = 20

/** Moves an upload to the wanted path in the workspace, or to the next one beside it that is free. */
export async function moveToFreeName(
  projectRoot: string,
  wanted: string,
  temporaryPath: string,
): Promise<string> {
  for (let attempt = 1; ; attempt++) {
    const path = await resolveNonConflictingUploadPath(projectRoot, wanted)
    try {
      await moveToFreePlace(temporaryPath, path)
      return path
    } catch (error) {
      if (codeOf(error) !== 'NAME_TAKEN' || attempt === ATTEMPTS) throw error
    }
  }
}
