import type { JsonRecord } from '../../../../base/data/jsonValues.ts'
import type { LedgerSink, SinkValues } from './ledgerSink.ts'
import type { ResolutionOption } from './payload.ts'
import type { VerdictRow } from './verdicts.ts'

/** One decision as it is kept. A later one on the same finding never overwrites it. */
export interface VerdictEntry extends VerdictRow {
  /** Of this finding, from 1; the greatest counts. */
  revision: number
  decidedAt: string
  round: number
  supersedes?: number
}

export interface BoardFinding {
  id: string
  label: string
  code: string
  /** The batch's newer data no longer has it. */
  stale: boolean
  sinkValues?: SinkValues
}

/** A batch of findings with everything that people have decided about it. */
export interface ReviewBoard {
  artifactId: string
  artifactType: string
  dedupeKey: string | null
  /** How often the batch was begun under its key. */
  generation: number
  title: string
  mode: 'gate' | 'async'
  resolutionPrompt: 'after' | 'inline'
  archived: boolean
  findings: BoardFinding[]
  resolutionOptions: ResolutionOption[]
  ledgerSink: LedgerSink | null
  verdicts: Record<string, VerdictEntry>
  history: VerdictEntry[]
  rounds: number
  /** The card, unless it is too large to be kept here. */
  envelope: JsonRecord | null
  createdAt: string
  updatedAt: string
}

const MOST_HISTORY = 5000

/** A round of decisions. The given board stays as it is. */
export function applyVerdictRows(
  board: ReviewBoard,
  rows: readonly VerdictRow[],
  { now }: { now: string },
): { board: ReviewBoard; round: number; rows: VerdictEntry[] } {
  const round = board.rounds + 1
  const verdicts = { ...board.verdicts }
  const entries = rows.map((row) => {
    const before = Object.hasOwn(verdicts, row.findingId) ? verdicts[row.findingId] : undefined
    const entry: VerdictEntry = {
      ...row,
      revision: (before?.revision ?? 0) + 1,
      decidedAt: now,
      round,
      ...(before && { supersedes: before.revision }),
    }
    verdicts[row.findingId] = entry
    return entry
  })
  const history = [...board.history, ...entries].slice(-MOST_HISTORY)
  return { board: { ...board, verdicts, history, rounds: round, updatedAt: now }, round, rows: entries }
}

/** The new findings, then those that have vanished. A finding that stays keeps its verdict and takes its new words. */
export function mergeFindingsOnRefresh(previous: readonly BoardFinding[], next: readonly BoardFinding[]) {
  const before = new Set(previous.map(({ id }) => id))
  const now = new Set(next.map(({ id }) => id))
  const vanished = previous.filter(({ id }) => !now.has(id))
  return {
    findings: [
      ...next.map((finding) => ({ ...finding, stale: false })),
      ...vanished.map((finding) => ({ ...finding, stale: true })),
    ],
    kept: next.filter(({ id }) => before.has(id)).map(({ id }) => id),
    added: next.filter(({ id }) => !before.has(id)).map(({ id }) => id),
    stale: vanished.map(({ id }) => id),
  }
}

export type ReviewProgress = ReturnType<typeof summarizeReviewProgress>

export function summarizeReviewProgress(board: ReviewBoard) {
  const active = board.findings.filter(({ stale }) => !stale)
  const verdictOf = (id: string) => (Object.hasOwn(board.verdicts, id) ? board.verdicts[id] : undefined)
  const verdicts = active.flatMap(({ id, label, code }) => {
    const decided = verdictOf(id)
    if (!decided) return []
    const { verdict, revision, decidedAt, supersedes, resolutionId, note } = decided
    return [
      {
        findingId: id,
        label,
        ...(code && { code }),
        verdict,
        revision,
        decidedAt,
        ...(supersedes && { supersedes }),
        ...(resolutionId && { resolutionId }),
        ...(note && { note }),
      },
    ]
  })
  return {
    artifactId: board.artifactId,
    artifactType: board.artifactType,
    dedupeKey: board.dedupeKey,
    title: board.title,
    mode: board.mode,
    archived: board.archived,
    total: active.length,
    decided: verdicts.length,
    allDecided: active.length > 0 && verdicts.length === active.length,
    staleCount: board.findings.length - active.length,
    rounds: board.rounds,
    verdicts,
    pending: active.filter(({ id }) => !verdictOf(id)).map(({ id, label }) => ({ findingId: id, label })),
    createdAt: board.createdAt,
    updatedAt: board.updatedAt,
  }
}

export function describeProgress(progress: ReviewProgress): string {
  const { decided, total, pending, staleCount, rounds } = progress
  const parts = [
    pending.length > 0 && `${pending.length} 条待判`,
    staleCount > 0 && `${staleCount} 条已失效（不计入分母）`,
    rounds > 0 && `已提交 ${rounds} 轮`,
  ].filter(Boolean)
  return `已判 ${decided} / 共 ${total}${parts.length > 0 ? `（${parts.join(' · ')}）` : ''}`
}
