import { statSync } from 'node:fs'
import { resolve } from 'node:path'
import { isPathInside } from '../../../base/pathInside.ts'
import type { ProgressSession } from '../sessions/progressSession.ts'
import { activePlan } from '../state/plans.ts'

/** Tells one state of a file from another without reading it; null when there is no such file. */
export function fileVersion(workingDir: string, file: string): string | null {
  const path = resolve(workingDir, file)
  if (!isPathInside(workingDir, path)) return null
  try {
    const stats = statSync(path)
    return stats.isFile() ? `${stats.size}:${stats.mtimeMs}` : null
  } catch {
    return null
  }
}

/** A file that has changed since it was written no longer proves its step. */
export function auditFileEvidence(session: ProgressSession, workingDir: string): void {
  const evidence = activePlan(session.state)?.steps.flatMap((step) => step.completion.evidence) ?? []
  const changed = evidence.filter(
    (item) =>
      item.kind === 'file' &&
      !item.stale &&
      item.fileVersion &&
      item.fileVersion !== fileVersion(workingDir, item.ref),
  )
  for (const ref of new Set(changed.map((item) => item.ref))) {
    session.dispatch('fact.invalidate', { kind: 'file', ref })
  }
}
