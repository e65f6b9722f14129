/*
 * Holds the life of an experience as rows of experience_versions. What was extracted goes in as a
 * candidate, gets its text repaired if its source is unknown, is listed for the check in the order
 * of writing, and is then decided once against the head it was compared with. Publishing numbers
 * the row, supersedes the readable ones and closes open reviews; the other outcomes only mark the
 * row. Recording and deciding run in transactions and let failures through, while most lists and
 * repairs fall back on an empty answer. Runs get only an entry's latest decision, provided that it
 * is readable.
 */
import { createHash } from 'node:crypto'
import type { ExperienceReason } from '../../../../contracts/memory/experienceLabels.ts'
import { insertRow } from '../../../base/data/preparedStatements.ts'
import type { Log } from '../../../base/log.ts'
import type { GovernanceDatabase } from '../governance/governanceDatabase.ts'
import { createOrElse } from '../governance/orElse.ts'
import {
  type Binding,
  COLUMNS_WITHOUT_TEXT,
  type EntryKey,
  type EntrySteps,
  EXPERIENCE_COLUMNS,
  type ExperienceRow,
  IS_DECIDED,
  isReadable,
  LATEST_DECISION,
  OF_BINDING,
  WRITTEN_AT,
  withClosed,
} from './experienceRows.ts'

/** What the memory service has extracted from a run, before anybody has looked at it. */
export interface NewCandidate extends EntryKey {
  op: ExperienceRow['op']
  /** The workspace's key. */
  workspaceId: string | null
  routineId: string | null
  sourceRunId: string | null
  archiveUri: string
  traceComplete: boolean
  content: string | null
  contentSource: 'archive' | 'unavailable'
  /**
   * Null puts the row in order by the time at which it was created here instead.
   */
  extractedAt: number | null
  sourceExecution: string | null
}

export interface Scope {
  /** The workspace's key: two folders can have one name. */
  workspaceId: string
  routineId: string
}

/** Whose creation of a file came first, and whether another routine has written into it. */
export interface Lineage {
  /**
   * The earliest version written before the candidate that no person wrote; null if there is none,
   * so that nobody has seen the file being created.
   */
  origin: Pick<ExperienceRow, 'id' | 'op' | 'state' | 'workspaceId' | 'routineId' | 'rejectReason'> | null
  tainted: boolean
}

/**
 * `version` isn't part of it: the number is given out inside the transaction, where no other
 * decision can take the same one.
 */
export interface Decision {
  state: 'published' | 'rejected' | 'pending_review' | 'suppressed'
  reason?: ExperienceReason | null
  /** What the checks have found. */
  note?: object
  handle: string
  title?: string | null
  summary?: string | null
  /** The head with which the candidate was compared. */
  expectedHead: Pick<ExperienceRow, 'id' | 'state'> | null
}

/**
 * `changed: false` without `headChanged` means that the row is missing or was decided before.
 * `version` is a number only after publishing.
 */
export interface Decided {
  changed: boolean
  version: number | null
  /** A person has changed the entry meanwhile. */
  headChanged?: true
}

type LegacyCandidate = Pick<ExperienceRow, 'id' | 'entryUri' | 'op' | 'archiveUri' | 'sourceRunId'>

/** What routines have learnt, version by version. Runs read only the copies here, which nobody outside can change. */
export interface ExperienceVersions {
  /** Answers how many are new: the same change comes again after a kill. Fails when they can't be written. */
  recordExperienceCandidates(candidates: readonly NewCandidate[]): number
  /** Earlier releases registered whatever the file held at that moment. */
  listExperienceCandidatesWithoutContentSource(binding: Binding): LegacyCandidate[]
  repairExperienceCandidateContent(
    id: number,
    text: Pick<NewCandidate, 'content' | 'contentSource' | 'extractedAt'>,
  ): boolean

  /** In the order in which they were written; `after` goes on behind one that still waits. */
  listExperienceCandidatesForCheck(options: { limit: number; after: ExperienceRow | null }): ExperienceRow[]
  /**
   * Gives candidates back to the check that were set aside because the safety review gave no
   * answer. Answers how many.
   */
  requeueUnreviewedExperienceCandidates(options: { decidedBefore: number; limit: number }): number
  getExperienceEntryHead(entry: EntryKey): ExperienceRow | null
  getExperienceEntryLineage(candidate: ExperienceRow): Lineage
  decideExperienceCandidate(id: number, decision: Decision): Decided

  /** What a routine may read, in an order that stays the same. */
  listReadableExperiences(scope: Scope & Binding): ExperienceRow[]
  listExperienceVersions(options: {
    sourceRunId: string
  }): Omit<ExperienceRow, 'content' | 'basedOnId' | 'sourceExecution'>[]
}

/**
 * No text has no hash, so a deletion or an unavailable file can't be taken for a file with some
 * content.
 */
export const hashExperienceContent = (content: string | null): string | null =>
  content === null ? null : createHash('sha256').update(content, 'utf8').digest('hex')

/**
 * Stands as the decider in the row and as the actor in the audit, which tells these decisions from
 * those of people.
 */
const SYSTEM = 'system'
const MAX_OF_RUN = 200
/**
 * Repaired rows drop out of the list by getting a content source, so the next call goes on with
 * the following ones.
 */
const MAX_REPAIRED = 50

/**
 * `steps` has to work on the same database, since the transaction opened here must cover what the
 * steps write.
 */
export function createExperienceVersions(
  log: Log,
  database: GovernanceDatabase,
  steps: EntrySteps,
  now: () => number,
): ExperienceVersions {
  const { prepare, transaction } = database

  const orElse = createOrElse(log)

  // Belongs in the transaction of the decision: between superseding the old version and publishing
  // the new one, the entry has nothing readable. A suppressed row isn't superseded, but `at` is
  // later than its decision, so the published row becomes the head all the same.
  function publish(row: ExperienceRow, decision: Decision, at: number): Decided {
    const { handle, title = null, summary = null, note = null } = decision
    // The highest number the entry has ever had, plus one; superseded and suppressed versions
    // count, so no number comes twice. Rows that were never readable have none and leave no gap.
    const version = steps.nextVersionOf(row)
    steps.supersedeOthers(row, at)
    prepare(`
      UPDATE experience_versions
      SET state = 'published', version = ?, handle = ?, title = ?, summary = ?, check_note = ?,
        reject_reason = NULL, decided_by = ?, decided_at = ?
      WHERE id = ?
    `).run(version, handle, title, summary, note && JSON.stringify(note), SYSTEM, at, row.id)
    // Comes before the audit entry, which tells the count: version 4 with two closed reviews is
    // noted as 'v4;closed-reviews:2'.
    const closed = steps.closeReviews(row, 'superseded-by-change', SYSTEM, at)
    steps.note('publish', row, { by: SYSTEM, at, reason: withClosed(`v${version}`, closed) })
    return { changed: true, version }
  }

  // Answers whether the row is new, as a conflicting one is ignored. Version, handle and title
  // stay empty until the decision. The flag is taken out first because it is stored as 1 or 0.
  const insertCandidate = ({ traceComplete, ...candidate }: NewCandidate): boolean =>
    insertRow(
      prepare,
      'experience_versions',
      {
        entry_uri: candidate.entryUri,
        account_id: candidate.accountId,
        ov_user_id: candidate.ovUserId,
        op: candidate.op,
        state: 'candidate',
        workspace_id: candidate.workspaceId,
        routine_id: candidate.routineId,
        source_run_id: candidate.sourceRunId,
        archive_uri: candidate.archiveUri,
        trace_complete: traceComplete ? 1 : 0,
        content: candidate.content,
        content_hash: hashExperienceContent(candidate.content),
        content_source: candidate.contentSource,
        extracted_at: candidate.extractedAt,
        source_execution: candidate.sourceExecution,
        created_at: now(),
      },
      'INSERT OR IGNORE',
    )

  return {
    recordExperienceCandidates(candidates) {
      if (candidates.length === 0) return 0
      // The filter does the inserting, and what remains is what was new. If one insert throws,
      // none of them stays, and the caller can send the whole batch again.
      return transaction(() => candidates.filter(insertCandidate).length)
    },

    listExperienceCandidatesWithoutContentSource: ({ accountId, ovUserId }) =>
      orElse([], '经验候选读取失败', () =>
        database.exists()
          ? prepare<LegacyCandidate>(`
              SELECT id, entry_uri AS entryUri, op, archive_uri AS archiveUri, source_run_id AS sourceRunId
              FROM experience_versions
              WHERE state = 'candidate' AND content_source IS NULL AND ${OF_BINDING} ORDER BY id LIMIT ${MAX_REPAIRED}
            `).all(accountId, ovUserId)
          : [],
      ),

    repairExperienceCandidateContent: (id, { content, contentSource, extractedAt }) =>
      orElse(false, '经验候选正文修正失败', () => {
        // The conditions are repeated in the WHERE because the row may have been decided or
        // repaired since it was listed; it then stays as it is, and the answer is false. The hash
        // is written together with the text, so the two can't drift apart.
        const { changes } = prepare(`
          UPDATE experience_versions
          SET content = ?, content_hash = ?, content_source = ?, extracted_at = ?
          WHERE id = ? AND state = 'candidate' AND content_source IS NULL
        `).run(content, hashExperienceContent(content), contentSource, extractedAt, id)
        return changes > 0
      }),

    // Pages by the pair of time and id instead of an offset, which would slip as rows are decided
    // and leave the list. Behind a row with time 1 and id 60 come (1, 61) and then (2000, 5). The
    // fallback from extractedAt to createdAt must match WRITTEN_AT, or rows would be skipped or
    // repeated. Candidates without a content source are left out until they are repaired.
    listExperienceCandidatesForCheck: ({ limit, after }) =>
      orElse([], '待检查经验候选读取失败', () =>
        prepare<ExperienceRow>(`
          SELECT ${EXPERIENCE_COLUMNS} FROM experience_versions
          WHERE state = 'candidate' AND content_source IS NOT NULL AND (${WRITTEN_AT}, id) > (?, ?)
          ORDER BY ${WRITTEN_AT}, id LIMIT ?
        `).all(
          after ? (after.extractedAt ?? after.createdAt) : Number.MIN_SAFE_INTEGER,
          after?.id ?? 0,
          limit,
        ),
      ),

    // The inner SELECT carries the limit, which a plain UPDATE in SQLite doesn't take by default.
    // Reviews that wait for a person have other reasons and aren't touched. A row decided exactly
    // at `decidedBefore` stays where it is.
    requeueUnreviewedExperienceCandidates: ({ decidedBefore, limit }) =>
      orElse(
        0,
        '待重审经验候选退回失败',
        () =>
          prepare(`
            UPDATE experience_versions
            SET state = 'candidate', reject_reason = NULL, decided_by = NULL, decided_at = NULL
            WHERE id IN (
              SELECT id FROM experience_versions
              WHERE state = 'pending_review' AND reject_reason = 'safety-review-unavailable'
                AND COALESCE(decided_at, 0) < ?
              ORDER BY id LIMIT ?
            )
          `).run(decidedBefore, limit).changes,
      ),

    getExperienceEntryHead: steps.headOf,

    getExperienceEntryLineage({ id, entryUri, accountId, ovUserId, extractedAt, createdAt }) {
      const writtenAt = extractedAt || createdAt
      const others = `entry_uri = ? AND ${OF_BINDING} AND id <> ?`
      // In the order of the placeholders in `others`; both queries add their own values behind it.
      const key = [entryUri, accountId, ovUserId, id]
      // With versions at 1000 and 1500 and the candidate at 2000, the one from 1000 is the origin,
      // whatever became of it. COALESCE keeps rows whose content source is null: compared directly
      // with 'manual' they would give null and drop out.
      const origin = prepare<NonNullable<Lineage['origin']>>(`
        SELECT id, op, state, workspace_id AS workspaceId, routine_id AS routineId, reject_reason AS rejectReason
        FROM experience_versions
        WHERE ${others} AND COALESCE(content_source, '') <> 'manual' AND (${WRITTEN_AT}, id) < (?, ?)
        ORDER BY ${WRITTEN_AT}, id LIMIT 1
      `).get(...key, writtenAt, id)
      // One rejected text of another routine is enough, also if it was written at the same moment
      // as the candidate. The row must already be rejected to count, so candidates have to be
      // decided in the order in which they were written.
      const foreign = prepare(`
        SELECT 1 FROM experience_versions
        WHERE ${others} AND state = 'rejected' AND reject_reason = 'scope-mismatch' AND ${WRITTEN_AT} <= ?
      `).get(...key, writtenAt)
      return { origin: origin ?? null, tainted: foreign !== undefined }
    },

    // Reading the row, comparing the head and writing happen in one transaction; otherwise a
    // person's decision could slip in between and be overruled.
    decideExperienceCandidate: (id, decision) =>
      transaction(() => {
        const row = steps.rowOf(id)
        // Also covers a missing row, whose state is undefined. A second decision about the same
        // row changes nothing.
        if (row?.state !== 'candidate') return { changed: false, version: null }
        const { state, reason = null, note = null, handle, expectedHead } = decision
        const head = steps.headOf(row)
        // The state is compared as well, since a row can be superseded or stopped and keep its id.
        // For a first version both sides are null and both comparisons see undefined, so it
        // passes.
        if (head?.id !== expectedHead?.id || head?.state !== expectedHead?.state) {
          // Nothing is written, so the row remains a candidate and the next check compares it with
          // the new head.
          return { changed: false, version: null, headChanged: true }
        }
        // Not simply now(): if the clock says 500 and the entry was last decided at 900, this
        // gives 901, and the latest decision still sorts first.
        const at = steps.decisionTimeOf(row)
        if (state === 'published') return publish(row, decision, at)
        // After 'rejected' or 'pending_review' the entry keeps its head, so routines go on reading
        // the old text. 'suppressed' counts as a decision: this row becomes the head itself,
        // without a version number.
        prepare(`
          UPDATE experience_versions
          SET state = ?, reject_reason = ?, check_note = ?, handle = ?, decided_by = ?, decided_at = ?
          WHERE id = ?
        `).run(state, reason, note && JSON.stringify(note), handle, SYSTEM, at, id)
        // Waiting for a review is no decision yet and leaves no entry in the audit.
        const action = { rejected: 'reject', suppressed: 'inherit-suppression', pending_review: null }[state]
        if (action) steps.note(action, row, { by: SYSTEM, at, reason: String(reason) })
        return { changed: true, version: null }
      }),

    listReadableExperiences: ({ workspaceId, routineId, accountId, ovUserId }) =>
      orElse([], '可读经验读取失败', () => {
        if (!database.exists()) return []
        const rows = prepare<ExperienceRow>(`
          SELECT ${EXPERIENCE_COLUMNS} FROM experience_versions
          WHERE workspace_id = ? AND routine_id = ? AND ${OF_BINDING} AND ${IS_DECIDED}
          ORDER BY ${LATEST_DECISION}
        `).all(workspaceId, routineId, accountId, ovUserId)
        const heads = new Map<string, ExperienceRow>()
        // Rows come with the latest decision first, so the first one of each address is its head.
        // Suppressed rows are fetched on purpose: if an entry was published at 10 and another of
        // its rows suppressed at 20, the head is the suppressed one and the entry disappears
        // below. Fetching only readable rows would bring back the text from 10.
        for (const row of rows) if (!heads.has(row.entryUri)) heads.set(row.entryUri, row)
        return [...heads.values()]
          .filter((head) => isReadable(head) && head.handle !== null && head.content !== null)
          .sort(byHandle)
      }),

    // Lists what became of a run's extractions, in whatever state they are. The texts aren't
    // selected, so no caller can count on `content` here.
    listExperienceVersions: ({ sourceRunId }) =>
      orElse([], '经验清单读取失败', () => {
        if (!database.exists()) return []
        return prepare<ExperienceRow>(`
          SELECT ${COLUMNS_WITHOUT_TEXT} FROM experience_versions WHERE source_run_id = ?
          ORDER BY id DESC LIMIT ${MAX_OF_RUN}
        `).all(sourceRunId)
      }),
  }
}

/** By code units: the same in every locale. */
export const byHandle = (one: { handle: string | null }, other: { handle: string | null }): number =>
  (one.handle ?? '') < (other.handle ?? '') ? -1 : 1
