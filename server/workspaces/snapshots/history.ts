import { parseSnapshotMessage } from './commitSubject.ts'
import type { SnapshotRepository } from './repository.ts'
import { toGitPath } from './workspacePaths.ts'

const FILE_HISTORY = { fallback: 20, max: 100 }

export interface HistoryRecord {
  commitId: string
  author: string
  /** As 2025-03-01 16:09:10 +0800. */
  date: string
  subject: string
}

/** The newest protection points, at most so many; of one path only those that changed it. */
export async function readHistory(
  repository: SnapshotRepository,
  limit: number,
  path?: string,
): Promise<HistoryRecord[]> {
  const form = '--pretty=format:%H%x1f%an%x1f%ad%x1f%s%x1e'
  const args = ['log', '-n', String(limit), '--no-renames', '--date=iso', form]
  const output = await repository.read(path === undefined ? args : [...args, '--', path])
  return output
    .split('\x1e')
    .map((record) => record.trim())
    .filter(Boolean)
    .map((record) => {
      const [commitId = '', author = '', date = '', subject = ''] = record.split('\x1f')
      return { commitId, author, date, subject }
    })
}

/** The protection points that changed a file, the newest first; none when the repository can't tell. */
export async function getFileHistory(
  repository: SnapshotRepository,
  filePath: unknown,
  { limit }: { limit?: unknown } = {},
): Promise<HistoryRecord[]> {
  const path = toGitPath(repository.workspacePath, filePath)
  const wanted = Number.parseInt(String(limit), 10) || FILE_HISTORY.fallback
  const held = Math.min(Math.max(wanted, 1), FILE_HISTORY.max)
  return readHistory(repository, held, path).catch(() => [])
}

/** A protection point as people see it in a list. */
export function describeRecord({ commitId, author, date, subject }: HistoryRecord) {
  const said = parseSnapshotMessage(subject)
  return {
    commitId,
    author,
    date,
    type: said.type,
    actor: said.actor ?? author,
    reason: said.reason ?? '',
    sessionId: said.sessionId ?? null,
    runId: said.runId ?? null,
    origin: said.origin ?? null,
  }
}
