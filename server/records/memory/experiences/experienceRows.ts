import type { ExperienceReason } from '../../../../contracts/memory/experienceLabels.ts'
import { insertRow } from '../../../base/data/preparedStatements.ts'
import type { GovernanceDatabase } from '../governance/governanceDatabase.ts'

export type ExperienceState =
  'candidate' | 'pending_review' | 'published' | 'confirmed' | 'rejected' | 'suppressed' | 'superseded'

/** Whose memories: the account and the user of the memory service. */
export interface Binding {
  accountId: string | null
  ovUserId: string | null
}

/** A key of the environment names no user: it can't be told whose experiences they would be. */
export const isComplete = ({ accountId, ovUserId }: Binding) => Boolean(accountId && ovUserId)

/** One thing that routines have learnt, with all its versions. Others may have a memory at the same address. */
export interface EntryKey extends Binding {
  entryUri: string
}

/** A version of an experience, or what wants to become one. */
export interface ExperienceRow extends EntryKey {
  id: number
  op: 'add' | 'update' | 'delete'
  state: ExperienceState
  /** The workspace's key. */
  workspaceId: string | null
  routineId: string | null
  /** Missing for what a person has done. */
  sourceRunId: string | null
  archiveUri: string
  traceComplete: number
  /** Only what was once readable has one. */
  version: number | null
  content: string | null
  contentHash: string | null
  contentSource: 'archive' | 'unavailable' | 'manual' | null
  /** When the memory service wrote it: answers arrive in any order. */
  extractedAt: number | null
  handle: string | null
  title: string | null
  summary: string | null
  checkNote: string | null
  rejectReason: ExperienceReason | null
  decidedBy: string | null
  decidedAt: number | null
  createdAt: number
  basedOnId: number | null
  sourceExecution: string | null
}

type Column = keyof ExperienceRow

const LISTED: readonly Column[] = [
  ...(['id', 'entryUri', 'accountId', 'ovUserId', 'op', 'state', 'workspaceId', 'routineId'] as const),
  ...(['sourceRunId', 'archiveUri', 'traceComplete', 'version', 'contentHash', 'contentSource'] as const),
  ...(['extractedAt', 'handle', 'title', 'summary', 'checkNote', 'rejectReason', 'decidedBy'] as const),
  ...(['decidedAt', 'createdAt'] as const),
]
const columnOf = (name: string) => name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`)
const selectOf = (names: readonly Column[]) => names.map((name) => `${columnOf(name)} AS ${name}`).join(', ')

export const EXPERIENCE_COLUMNS = selectOf([...LISTED, 'content', 'basedOnId', 'sourceExecution'])
export const COLUMNS_WITHOUT_TEXT = selectOf(LISTED)

/** Who has no account or user is nobody else. */
export const OF_BINDING = `COALESCE(account_id, '') = COALESCE(?, '') AND COALESCE(ov_user_id, '') = COALESCE(?, '')`
const OF_ENTRY = `entry_uri = ? AND ${OF_BINDING}`

const READABLE_STATES: readonly ExperienceState[] = Object.freeze(['published', 'confirmed'])
const HUMAN_PENDING_REASONS: readonly ExperienceReason[] = Object.freeze([
  ...(['confirmed-protected', 'delete-needs-confirmation'] as const),
  ...(['tainted-base', 'contradicted-by-success'] as const),
])
const SYSTEM_SUPPRESSION_REASONS: readonly ExperienceReason[] = Object.freeze(['contradicted-by-success'])

const anyOf = (values: readonly string[]) => `(${values.map((value) => `'${value}'`).join(', ')})`
const IS_READABLE = `state IN ${anyOf(READABLE_STATES)}`
export const IS_DECIDED = `state IN ${anyOf([...READABLE_STATES, 'suppressed'])}`
/** Waits for a person; others wait for the model that looks at their safety. */
const IS_REVIEW = `state = 'pending_review' AND reject_reason IN ${anyOf(HUMAN_PENDING_REASONS)}`
/** The latest decision stands. */
export const LATEST_DECISION = 'COALESCE(decided_at, 0) DESC, id DESC'
/** When it was written, as far as anybody knows. */
export const WRITTEN_AT = 'COALESCE(extracted_at, created_at)'

export const isReadable = ({ state }: Pick<ExperienceRow, 'state'>) => READABLE_STATES.includes(state)
export const isReview = ({ state, rejectReason }: Pick<ExperienceRow, 'state' | 'rejectReason'>) =>
  state === 'pending_review' && rejectReason !== null && HUMAN_PENDING_REASONS.includes(rejectReason)
/** What the system has stopped comes back with a better text; what a person has stopped stays stopped. */
export const isStoppedBySystem = (reason: ExperienceReason | null) =>
  reason !== null && SYSTEM_SUPPRESSION_REASONS.includes(reason)

/** The steps from which decisions are made. Each belongs in a transaction. */
export interface EntrySteps {
  rowOf(id: number): ExperienceRow | null
  /** What was decided last: readable, or stopped. Null for what nobody has decided about yet. */
  headOf(entry: EntryKey): ExperienceRow | null
  lastReadableOf(entry: EntryKey): ExperienceRow | null
  /** The newest text that waits for a person; older ones are closed with it. */
  latestReviewOf(entry: EntryKey): ExperienceRow | null
  nextVersionOf(entry: EntryKey): number
  /** When the memory service has written it last. */
  lastExtractionOf(entry: EntryKey): number | null
  /** Later than every decision before it, also when the clock was set back: the latest one stands. */
  decisionTimeOf(entry: EntryKey): number
  supersedeOthers(kept: EntryKey & { id: number }, at: number): void
  /** They were made against a version that isn't used any more. Answers how many there were. */
  closeReviews(entry: EntryKey, reason: ExperienceReason, by: string, at: number): number
  note(action: string, entry: EntryKey, more: { by: string; at: number; reason: string }): void
}

export function createEntrySteps({ owner, prepare }: GovernanceDatabase, now: () => number): EntrySteps {
  const keyOf = ({ entryUri, accountId, ovUserId }: EntryKey) => [entryUri, accountId, ovUserId]
  const firstOf = (condition: string, order: string) => (entry: EntryKey) =>
    prepare<ExperienceRow>(`
      SELECT ${EXPERIENCE_COLUMNS} FROM experience_versions WHERE ${OF_ENTRY} AND ${condition}
      ORDER BY ${order} LIMIT 1
    `).get(...keyOf(entry)) ?? null
  const highest = (column: string, entry: EntryKey) =>
    prepare<{ highest: number | null }>(
      `SELECT MAX(${column}) AS highest FROM experience_versions WHERE ${OF_ENTRY}`,
    ).get(...keyOf(entry))?.highest ?? 0

  return {
    rowOf: (id) =>
      prepare<ExperienceRow>(`SELECT ${EXPERIENCE_COLUMNS} FROM experience_versions WHERE id = ?`).get(id) ??
      null,
    headOf: firstOf(IS_DECIDED, LATEST_DECISION),
    lastReadableOf: firstOf(IS_READABLE, LATEST_DECISION),
    latestReviewOf: firstOf(IS_REVIEW, `${WRITTEN_AT} DESC, id DESC`),
    nextVersionOf: (entry) => highest('version', entry) + 1,
    lastExtractionOf: (entry) => highest('extracted_at', entry) || null,
    decisionTimeOf: (entry) => Math.max(now(), highest('decided_at', entry) + 1),

    supersedeOthers(kept, at) {
      prepare(`
        UPDATE experience_versions SET state = 'superseded', decided_at = COALESCE(decided_at, ?)
        WHERE ${OF_ENTRY} AND ${IS_READABLE} AND id <> ?
      `).run(at, ...keyOf(kept), kept.id)
    },

    closeReviews: (entry, reason, by, at) =>
      prepare(`
        UPDATE experience_versions
        SET state = 'rejected', reject_reason = ?, decided_by = ?, decided_at = ?
        WHERE ${OF_ENTRY} AND ${IS_REVIEW}
      `).run(reason, by, at, ...keyOf(entry)).changes,

    note(action, { entryUri }, { by, at, reason }) {
      insertRow(prepare, 'memory_governance_audit', {
        owner: owner(),
        action: `experience-${action}`,
        uri: entryUri,
        actor: by,
        reason,
        created_at: at,
      })
    },
  }
}

/** Tells with a decision how many reviews it has closed. */
export const withClosed = (reason: string, closed: number) =>
  closed > 0 ? `${reason};closed-reviews:${closed}` : reason
