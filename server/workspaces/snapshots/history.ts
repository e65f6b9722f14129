import { HALFWAY, parseSnapshotMessage, RUN_REASONS } from './commitSubject.ts'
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

/** What the present user has asked the agent for, by the id of the run. */
export type RunWords = ReadonlyMap<string, string>

/**
 * A protection point as people see it in a list. The words with which somebody began a run are theirs: older points
 * still carry them, and the next owner of the workspace reads the list, too.
 */
export function describeRecord({ commitId, author, date, subject }: HistoryRecord, words?: RunWords) {
  const said = parseSnapshotMessage(subject)
  const ofRun = RUN_REASONS[said.origin ?? '']
  const reason = (ofRun && words?.get(said.runId ?? '')) || ofRun || said.reason || ''
  return {
    commitId,
    author,
    date,
    type: said.type,
    actor: said.actor ?? author,
    reason,
    sessionId: said.sessionId ?? null,
    runId: said.runId ?? null,
    origin: said.origin ?? null,
  }
}

export function describeListed(record: HistoryRecord, words?: RunWords) {
  const { reason, targetRef = null } = parseSnapshotMessage(record.subject)
  const described = describeRecord(record, words)
  const summary = record.subject.replace(` | reason:${reason}`, () => ` | reason:${described.reason}`)
  return { ...described, targetRef, summary }
}

/** One state after the other in which the workspace has been. */
export interface SnapshotStep {
  commitId: string
  /** For one that brought all files back: to which point. */
  rolledBackTo: string | null
  /** It holds files of two states. */
  isHalfway: boolean
}

/** Every protection point of the present repository, the newest first. */
export async function listSnapshotSteps(repository: SnapshotRepository): Promise<SnapshotStep[]> {
  const records = await readHistory(repository, -1)
  return records.map(({ commitId, subject }) => {
    const { type, targetRef = null, origin, reason } = parseSnapshotMessage(subject)
    const isHalfway = origin === 'pre-rollback' && reason === HALFWAY
    return { commitId, rolledBackTo: type === 'rollback' ? targetRef : null, isHalfway }
  })
}
