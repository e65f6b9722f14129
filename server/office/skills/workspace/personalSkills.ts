import { lstatSync, readFileSync, readlinkSync, symlinkSync } from 'node:fs'
import { join, relative, resolve } from 'node:path'
import type { AppPaths } from '../../../base/appPaths.ts'
import { messageOf } from '../../../base/errors.ts'
import { copySkill } from './copySkill.ts'

/** Marks a copy that the platform made where it could make no link. */
const MANAGED_COPY_MARKER = '.kavro-skill-managed.json'

export type PersonalSkill =
  { method: 'symlink' | 'copy' | 'conflict'; existed: boolean } | { method: 'error'; error: string }

/**
 * Puts a skill where the agent finds what belongs to a user, as a link, or as a copy where links aren't allowed. What
 * stands there already is never overwritten.
 */
export type EnsureClaudePersonalSkill = (
  skillName: string,
  sourceDir: string,
  userId?: string,
) => PersonalSkill

export function createEnsurePersonalSkill(paths: AppPaths): EnsureClaudePersonalSkill {
  return (skillName, sourceDir, userId = 'default') => {
    paths.ensureUserClaudeHomeStructure(userId)
    const folder = paths.getUserClaudeSkillsDir(userId)
    const target = join(folder, skillName)
    try {
      const present = lstatSync(target, { throwIfNoEntry: false })
      if (present?.isSymbolicLink()) {
        const isSame = resolve(folder, readlinkSync(target)) === resolve(sourceDir)
        return { method: isSame ? 'symlink' : 'conflict', existed: true }
      }
      if (present) return { method: hasMarker(target) ? 'copy' : 'conflict', existed: true }
    } catch (error) {
      return { method: 'error', error: messageOf(error) }
    }
    try {
      // Relative, so that the workspace root can be moved.
      symlinkSync(relative(folder, sourceDir), target, 'dir')
      return { method: 'symlink', existed: false }
    } catch {
      const createdAt = new Date().toISOString()
      copySkill(sourceDir, target, MANAGED_COPY_MARKER, { source: sourceDir, createdAt })
      return { method: 'copy', existed: false }
    }
  }
}

function hasMarker(folder: string): boolean {
  try {
    return readFileSync(join(folder, MANAGED_COPY_MARKER)).length > 0
  } catch {
    return false
  }
}
