import { readFile } from 'node:fs/promises'
import { join, relative, resolve, sep } from 'node:path'
import type { Environment } from '../../base/environment.ts'
import { messageOf, nullIfMissing } from '../../base/errors.ts'
import { writeFileAtomic } from '../../base/files/atomicFile.ts'
import { isPathInside } from '../../base/files/pathInside.ts'
import {
  HANDED_IN_DIRS,
  MIVO_SYSTEM_STATE_DIRS,
  MIVO_SYSTEM_STATE_FILES,
  SYSTEM_STATE_DIRS,
  SYSTEM_STATE_FILES,
} from '../../base/files/systemPaths.ts'
import { temporaryUploadPattern } from '../files/temporaryFile.ts'

const asFolder = (name: string) => `${name}/`

const BASE_DEFAULT_IGNORE = [
  ...[...SYSTEM_STATE_DIRS, ...HANDED_IN_DIRS].map(asFolder),
  ...SYSTEM_STATE_FILES,
  'logs/',
  // What can be installed again would only fill the repository.
  ...['node_modules/', '.venv/', '__pycache__/'],
  temporaryUploadPattern(),
]

export function getSnapshotIgnorePath(stateDir: string): string {
  return join(stateDir, 'snapshot-ignore')
}

/** What no protection point of the workspace holds, as git's exclude patterns. */
export function getDefaultIgnoreEntries({ paths }: Pick<Environment, 'paths'>, workspacePath: string) {
  const entries = [...BASE_DEFAULT_IGNORE]
  if (resolve(workspacePath) === resolve(paths.getMivoDir())) {
    entries.push(...MIVO_SYSTEM_STATE_DIRS.map(asFolder), ...MIVO_SYSTEM_STATE_FILES)
  }
  const auditLog = paths.getMivoAuditLogPath()
  if (isPathInside(workspacePath, auditLog)) {
    entries.push(relative(workspacePath, auditLog).replaceAll(sep, '/'))
  }
  return [...new Set(entries)]
}

/** Brings the workspace's ignore file up to the current defaults; what the user added to it stays. */
export async function ensureSnapshotIgnoreFile(
  env: Environment,
  workspacePath: string,
  stateDir: string,
): Promise<string> {
  const path = getSnapshotIgnorePath(stateDir)
  const defaults = getDefaultIgnoreEntries(env, workspacePath)
  const current = await readFile(path, 'utf8').catch(nullIfMissing)
  const before = current ?? '# workspace snapshot ignore patterns\n'
  const known = new Set(linesOf(before))
  const missing = defaults.filter((entry) => !known.has(entry))
  const lineEnd = before === '' || before.endsWith('\n') ? '' : '\n'
  const text = before + lineEnd + missing.map((entry) => `${entry}\n`).join('')
  if (missing.length > 0) {
    // The rules hold for this protection point in any case.
    await writeFileAtomic(path, text).catch((error) =>
      env.log.warn('[Snapshots] the ignore file could not be updated:', messageOf(error)),
    )
  }
  return text
}

/** The patterns in the text of an ignore file. */
export function loadIgnoreEntries(text: string): string[] {
  return linesOf(text).filter((line) => !line.startsWith('#'))
}

function linesOf(text: string): string[] {
  return text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)
}
