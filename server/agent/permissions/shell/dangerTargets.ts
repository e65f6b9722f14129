import { realpathSync } from 'node:fs'
import { dirname } from 'node:path'
import { isPathInside } from '../../../base/pathInside.ts'
import { resolveFrom } from './shellScope.ts'
import type { ShellWord } from './shellWords.ts'

/** Where a recursive change would strike, seen from the workspace. */
export type DangerTargetScope = 'unresolvable' | 'outside' | 'scratch' | 'inside'

export interface DangerPlace {
  workingDir: string
  /** Where the command runs, which `cd` may have changed; null when that is unknown. */
  directory: string | null
  /** Whether a path lies in the run's own temporary folder, whose contents nobody misses. */
  isInsideRunScratchDir(path: string): boolean
}

export function classifyDangerTarget(target: ShellWord, place: DangerPlace): DangerTargetScope {
  const text = target.text.trim()
  // Whatever an unknown rest turns out to be, this is somebody's home folder.
  if (text.startsWith('~')) return 'outside'
  const path = text === '' || target.isDynamic ? null : resolveFrom(place.directory, text)
  if (path === null) return 'unresolvable'
  // The whole workspace at once counts as out of bounds too.
  if (path === place.workingDir) return 'outside'
  if (!isPathInside(place.workingDir, path)) return place.isInsideRunScratchDir(path) ? 'scratch' : 'outside'

  // `link/*` strikes where the link leads.
  const [folder, workspace] = [realPath(dirname(path)), realPath(place.workingDir)]
  if (folder === null || workspace === null || isPathInside(workspace, folder)) return 'inside'
  return place.isInsideRunScratchDir(folder) ? 'scratch' : 'outside'
}

function realPath(path: string): string | null {
  try {
    return realpathSync(path)
  } catch {
    return null
  }
}
