import { realpath, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { whyNotAttachable } from '../../../base/files/forbiddenAttachments.ts'
import { normalizeFilePath } from '../../../base/files/normalizeFilePath.ts'
import { isPathInside } from '../../../base/files/pathInside.ts'
import { isExcludedPath } from '../../../base/files/systemPaths.ts'
import type { Refusal } from './registerFile.ts'

/** Null for a path that may get an identity. What may not be mailed gets none either. */
export function whyNotRegistrable(path: unknown): Refusal | null {
  const relPath = normalizeFilePath(path)
  if (!relPath) return 'invalid_path'
  return isExcludedPath(relPath) ? 'system_path' : whyNotAttachable(relPath)
}

export type WorkspaceFile =
  /** `abs` is where the bytes really lie, `rel` how the workspace calls them. */
  { ok: true; abs: string; rel: string; size: number } | { ok: false; reason: Refusal }

/** Finds a file that lies in the workspace, also behind a link; one that leads out of it is refused. */
export async function resolveWorkspaceFile(
  workspacePath: string | null | undefined,
  path: unknown,
): Promise<WorkspaceFile> {
  const refuse = (reason: Refusal) => ({ ok: false, reason }) as const
  const rel = normalizeFilePath(path)
  if (!rel) return refuse('invalid_path')
  const root = workspacePath ? await realpath(workspacePath).catch(() => null) : null
  if (!root) return refuse('no_workspace')
  const abs = await realpath(join(root, rel)).catch(() => null)
  if (!abs) return refuse('not_found')
  if (!isPathInside(root, abs)) return refuse('outside_workspace')
  const found = await stat(abs).catch(() => null)
  if (!found) return refuse('not_found')
  return found.isFile() ? { ok: true, abs, rel, size: found.size } : refuse('not_a_file')
}
