import { resolve } from 'node:path'
import { AppError } from '../errors.ts'
import { isPathInside } from './pathInside.ts'

/**
 * The absolute form of a path that lies in a workspace folder, by its text alone. Where a write or a removal
 * follows, `isRealPathInside` must agree too: a link in the workspace may lead out of it.
 */
export function ensurePathWithinProject(projectRoot: string, candidatePath: string): string {
  if (isPathInside(projectRoot, candidatePath)) return resolve(candidatePath)
  throw new AppError('PATH_OUTSIDE_PROJECT', 'Path must stay within project directory', { statusCode: 400 })
}
