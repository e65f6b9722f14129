import type { GovernanceDatabase } from '../governance/governanceDatabase.ts'
import {
  type Binding,
  COLUMNS_WITHOUT_TEXT,
  type EntryKey,
  EXPERIENCE_COLUMNS,
  type ExperienceRow,
  isReadable,
  isReview,
  LATEST_DECISION,
  OF_BINDING,
} from './experienceRows.ts'

/** One experience as a whole: what stands, and what has led there. */
export interface ExperienceEntry {
  key: EntryKey
  head: ExperienceRow
  /** What explains the present state: the stop itself, and not what has arrived since. */
  current: ExperienceRow
  /** The version in use, or the one before the stop. */
  lastReadable: ExperienceRow | null
  /** The newest text that waits for a person. */
  pending: ExperienceRow | null
  /** What has arrived during the stop, newest first. */
  suppressedNews: ExperienceRow[]
  /** Newest first. */
  history: ExperienceRow[]
}

export interface ExperienceEntries {
  /** In the order of their latest decisions; without texts, and without what is over. */
  listExperienceEntries(binding: Binding): ExperienceEntry[]
  /** By the only name that people and routines know; null for another's. */
  findExperienceEntry(handle: string, binding: Binding): ExperienceEntry | null
}

const MAX_HISTORY = 50
/** What is over and done with grows with every run. */
const STANDS = "state NOT IN ('candidate', 'rejected', 'superseded')"

export function createExperienceEntries({ exists, prepare }: GovernanceDatabase): ExperienceEntries {
  const rowsOf = (columns: string, binding: Binding, condition: string, ...values: unknown[]) =>
    exists()
      ? prepare<ExperienceRow>(`
          SELECT ${columns} FROM experience_versions WHERE ${OF_BINDING} AND ${condition}
          ORDER BY ${LATEST_DECISION}
        `).all(binding.accountId, binding.ovUserId, ...values)
      : []

  return {
    listExperienceEntries(binding) {
      const columns = `${COLUMNS_WITHOUT_TEXT}, NULL AS content, NULL AS basedOnId, NULL AS sourceExecution`
      const byEntry = Map.groupBy(rowsOf(columns, binding, STANDS), ({ entryUri }) => entryUri)
      return [...byEntry.values()].flatMap((rows) => entryOf(rows) ?? [])
    },

    findExperienceEntry(handle, binding) {
      const named = 'entry_uri IN (SELECT entry_uri FROM experience_versions WHERE handle = ?)'
      const recent = `id IN (SELECT id FROM experience_versions WHERE ${named} ORDER BY id DESC LIMIT ${MAX_HISTORY})`
      const condition = `${named} AND (${STANDS} OR ${recent})`
      return entryOf(rowsOf(EXPERIENCE_COLUMNS, binding, condition, handle, handle))
    },
  }
}

/** From its rows, latest decision first; null for one about which nothing has been decided yet. */
function entryOf(rows: ExperienceRow[]): ExperienceEntry | null {
  const head = rows.find((row) => isReadable(row) || row.state === 'suppressed')
  if (!head) return null
  const stop = rows.find((row) => row.state === 'suppressed' && row.rejectReason !== 'inherited-suppression')
  const current = head.state === 'suppressed' ? (stop ?? head) : head
  const isNews = (row: ExperienceRow) =>
    row.rejectReason === 'inherited-suppression' &&
    row.id !== current.id &&
    (row.decidedAt ?? 0) >= (current.decidedAt ?? 0)
  const newestFirst = rows.toSorted((one, other) => other.id - one.id)
  const { entryUri, accountId, ovUserId } = head
  return {
    key: { entryUri, accountId, ovUserId },
    head,
    current,
    lastReadable: rows.find(isReadable) ?? null,
    pending: rows.filter(isReview).sort(byTimeOfWriting).at(-1) ?? null,
    suppressedNews: head.state === 'suppressed' ? newestFirst.filter(isNews) : [],
    history: newestFirst.slice(0, MAX_HISTORY),
  }
}

const byTimeOfWriting = (one: ExperienceRow, other: ExperienceRow) =>
  (one.extractedAt ?? one.createdAt) - (other.extractedAt ?? other.createdAt) || one.id - other.id
