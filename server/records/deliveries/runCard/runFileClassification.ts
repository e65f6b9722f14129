import { isJsonObject } from '../../../base/data/jsonValues.ts'
import { messageOf } from '../../../base/errors.ts'
import { normalizeFilePath } from '../../../base/files/normalizeFilePath.ts'
import { isExcludedPath } from '../../../base/files/systemPaths.ts'
import type { Log } from '../../../base/log.ts'
import { findRegisteredPathMentions } from '../../versions/citations/pathMentions.ts'
import { lastSegment } from '../declaration/declaration.ts'

/** The agent's own notes: the user may read and change them, but didn't ask for them. */
export const AGENT_CONTEXT_FILES = ['MEMORY.md', 'CLAUDE.md', 'AGENTS.md']

export interface ChangedFile {
  path: string
  status: string
}

type FileKind =
  /** Made by the run for its user. */
  | 'deliverable'
  /** The user had it before. */
  | 'user-modified'
  | 'process'

export interface Deliverable extends ChangedFile {
  kind: 'deliverable'
  matchedBy: 'artifact' | 'reply'
}

interface RunFiles<File extends ChangedFile> {
  diffFiles: readonly File[]
  artifactFileRefs?: readonly (string | { path?: string })[]
  /** The final answer, which tells the user what was made. */
  assistantText?: string
}

/** Tells what a run has made for its user from what it changed of theirs, and from what it only worked with. */
export function classifyRunFiles<File extends ChangedFile>({
  diffFiles,
  artifactFileRefs = [],
  assistantText = '',
}: RunFiles<File>) {
  const artifacts = new Set(
    artifactFileRefs.map((ref) => normalizeFilePath(typeof ref === 'string' ? ref : ref.path)),
  )
  const deliverables: Deliverable[] = []

  const kindOf = ({ path: given, status }: File): FileKind => {
    const path = normalizeFilePath(given)
    if (isExcludedPath(path)) return 'process'
    if (/^[MDR]/i.test(status)) return 'user-modified'
    if (!/^A/i.test(status) || AGENT_CONTEXT_FILES.includes(lastSegment(path))) return 'process'
    const matchedBy = artifacts.has(path) ? 'artifact' : isMentioned(path, assistantText) ? 'reply' : null
    if (!matchedBy) return 'process'
    deliverables.push({ path: given, status, kind: 'deliverable', matchedBy })
    return 'deliverable'
  }

  const files = diffFiles.map((file) => ({ ...file, kind: kindOf(file) }))
  return { files, deliverables }
}

/** By its path or by its name alone: an answer seldom names the folder. */
function isMentioned(path: string, text: string): boolean {
  return findRegisteredPathMentions(text, [{ path }, { path: lastSegment(path) }]).length > 0
}

const USUALLY_LISTED = 20
const ORDER: FileKind[] = ['deliverable', 'user-modified', 'process']

/** Adds to the card of a run what its files are. A card without it is one, too. */
export function applyRunOutcomeFields<Summary extends { stat: object }, File extends ChangedFile>(
  log: Pick<Log, 'warn'>,
  summary: Summary,
  run: RunFiles<File> & { maxListedFiles?: number; runId?: string | null; enabled?: boolean },
): Summary {
  const { maxListedFiles = USUALLY_LISTED, runId = null, enabled = true } = run
  if (!enabled) return summary
  try {
    if (!Array.isArray(run.diffFiles) || !run.diffFiles.every(isJsonObject)) {
      throw new TypeError('the changed files are no list of files')
    }
    const { files, deliverables } = classifyRunFiles(run)
    const userModifiedCount = files.filter(({ kind }) => kind === 'user-modified').length
    return {
      ...summary,
      stat: { ...summary.stat, deliverableCount: deliverables.length, userModifiedCount },
      // Where not all are listed, those that matter most to the user are.
      files: files.toSorted((a, b) => ORDER.indexOf(a.kind) - ORDER.indexOf(b.kind)).slice(0, maxListedFiles),
      deliverables,
    }
  } catch (error) {
    log.warn('[RunOutcome] deliverable classification skipped', { runId, error: messageOf(error) })
    return summary
  }
}
