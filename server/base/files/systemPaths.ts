import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { normalizeFilePath } from './normalizeFilePath.ts'
import { isPathInside } from './pathInside.ts'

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

/**
 * What others have handed in to a workspace, and by which codes they may: uploads of other programs, mails, services.
 * The agent reads it, but it is nobody's work here, and a rollback leaves it alone.
 */
export const HANDED_IN_DIRS = Object.freeze(['.client-files', '.email-inbox', '.workspace'] as const)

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

/**
 * The files and folders of that control plane: who is employed, by which rules they work, and who has changed what. No
 * protection point holds them, so only the server writes there, after whoever has to agree was asked.
 */
export const controlPlaneIn = (mivoDir: string): string[] =>
  [...MIVO_SYSTEM_STATE_DIRS, ...MIVO_SYSTEM_STATE_FILES].map((place) => join(mivoDir, place))

/** Some disks take capital letters for small ones. */
export const isControlPlane = (mivoDir: string, path: string): boolean =>
  controlPlaneIn(mivoDir).some((place) => isPathInside(place.toLowerCase(), path.toLowerCase()))

export const OS_JUNK_FILES: readonly string[] = Object.freeze(['.DS_Store', 'Thumbs.db'])

/** Written by the organisation's cloud into every skill that it provides. */
export const CLOUD_MANIFEST_FILE = '.kavro-cloud.json'

/** Folders in which programs keep what they need, beside the platform's own. */
const PROGRAM_DIRS: readonly string[] = ['.git', '.venv', '__pycache__', 'node_modules']
const NO_RESULTS = new Set([...SYSTEM_STATE_DIRS, ...HANDED_IN_DIRS, ...PROGRAM_DIRS])
const RUNTIME_SUFFIX = /\.(?:lock|log|pid|pyc|swp|temp|tmp)$/i

/** Whether a file of a workspace can't be anybody's result, so that it is never shown as one nor registered. */
export function isExcludedPath(path: unknown): boolean {
  const segments = normalizeFilePath(path).split('/')
  const name = segments.at(-1)!
  return (
    name === '' ||
    segments.some((segment) => NO_RESULTS.has(segment)) ||
    SYSTEM_STATE_FILES.includes(name) ||
    OS_JUNK_FILES.includes(name) ||
    RUNTIME_SUFFIX.test(name)
  )
}

/** What the system keeps for itself in a workspace, about the runs and works of everybody there. */
const OWN_STATE: readonly string[] = ['.task', '.mivo', WORKSPACE_PLATFORM_STATE_DIR, ...SYSTEM_STATE_FILES]
/** What people open of it like files of their own. Whatever comes new is closed until it is named here. */
const OPEN_STATE: readonly string[] = [
  ...['.task/tasks.json', '.task/archive'],
  `${WORKSPACE_PLATFORM_STATE_DIR}/artifact-specs`,
]

/** Whether people may see and change what lies at a path of a workspace. "parted" folders hold closed and open files. */
export function opennessOf(path: string): 'open' | 'parted' | 'closed' {
  // Some disks take capital letters for small ones.
  const names = path.toLowerCase().split('/')
  const start = names.findIndex((name) => OWN_STATE.includes(name))
  if (start === -1) return 'open'
  const own = names.slice(start).join('/')
  if (OPEN_STATE.some((open) => own === open || own.startsWith(`${open}/`))) return 'open'
  return OPEN_STATE.some((open) => open.startsWith(`${own}/`)) ? 'parted' : 'closed'
}

/**
 * Makes the platform's folder in a workspace, which a self-check looks for in the very first session. It is there
 * already, or nobody may write there: work goes on without it.
 */
export async function ensureWorkspaceStateStructure(workspacePath: string): Promise<void> {
  // Only this folder: a workspace that has just gone must not come back.
  await mkdir(join(workspacePath, WORKSPACE_PLATFORM_STATE_DIR)).catch(() => {})
}
