import { mkdirSync } from 'node:fs'
import { join } from 'node:path'

/**
 * Names that mark what is not the user's own work inside a workspace. Change cards, snapshots, rollbacks
 * and the detection of deliverables all ask these lists.
 */

export const WORKSPACE_PLATFORM_STATE_DIR = '.kavro'

export const SYSTEM_STATE_DIRS: readonly string[] = Object.freeze([
  '.task',
  '.mivo',
  '.kavro',
  '.system',
  '.claude',
  '.sorvane',
  '.cache',
])

export const SYSTEM_STATE_FILES: readonly string[] = Object.freeze(['.claude.json'])

/** Folders of the assistant's control plane, inside the assistant's folder. */
export const MIVO_SYSTEM_STATE_DIRS: readonly string[] = Object.freeze([
  'audit',
  'snapshots',
  'cloud-repo',
  'employees',
  'academy',
  'playbooks/state',
  'playbooks-cloud',
  'profiles',
])

export const MIVO_SYSTEM_STATE_FILES: readonly string[] = Object.freeze(['registry.json'])

export const OS_JUNK_FILES: readonly string[] = Object.freeze(['.DS_Store', 'Thumbs.db'])

/** Makes the platform's folder in a workspace, which a self-check looks for in the very first session. */
export function ensureWorkspaceStateStructure(workspacePath: string): void {
  mkdirSync(join(workspacePath, WORKSPACE_PLATFORM_STATE_DIR), { recursive: true })
}
