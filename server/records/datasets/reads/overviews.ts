/*
 * Reads figures and short lists out of the ledger's database for those who want an overview rather
 * than the records themselves. The methods go through inspect, naming the tables they need and the
 * empty answer to give without them. Tables that may still be absent beyond those are checked on
 * the spot. What is visible to an organisation is decided in SQL by the shared VISIBLE condition,
 * for which the queries bind orgId. The latest confirmations take the longest path: facts are read
 * first, then traced one by one to the record they stand for.
 */
import type { Database } from '../../../base/data/databases.ts'
import { VISIBLE } from '../catalogue/dataset.ts'
import { DATASET_STATUS, MAX_LIST_LIMIT, readStatusFilter } from '../catalogue/datasetCatalogue.ts'
import { isDrawerConfirmationRef } from '../confirmation/confirmationLinks.ts'
import { hasTable, type RecordsDatabase } from '../recordsDatabase.ts'
import { clampLimit } from '../valueText.ts'
import { RECORD_CHANGE_KINDS, type RecordChangeKind } from '../writes/record.ts'
import { SAVED } from '../writes/recordTable.ts'

interface OfOrganisation {
  orgId?: string | null | undefined
}

export interface LatestConfirmation {
  factId: string
  subjectKey: string
  confirmedBy: string
  confirmedAt: string
  actorKind: string
  /**
   * Null as well where the facts table has no such column.
   */
  confirmationRef: string | null
  /** Whether it put an earlier fact right, rather than confirming the record once more. */
  corrected: boolean
  /**
   * Null when no live record hangs on the fact; the confirmation is listed all the same.
   */
  record: { datasetId: string; businessKey: string; datasetLabel: string } | null
}

/** Looks at the records from outside. Where there is no ledger yet, none of these makes one. */
export interface RecordOverviews {
  /**
   * The count is that of the ids returned, so it stops at MAX_LIST_LIMIT along with them.
   */
  getRecordStoreSummary(filter?: { status?: unknown }): { enabled: boolean; count: number; ids: string[] }
  /** Names that say more than the id; null without a catalogue. */
  readDatasetLabels(): Map<string, string> | null
  readRecordLayerOverview(viewer?: OfOrganisation): {
    tables: number
    rows: number
    pendingCandidates: number
  }
  /** What was done from a moment on until before another one. */
  countRecordRevisionsByKind(
    window: { from: string; to: string } & OfOrganisation,
  ): Record<RecordChangeKind, number>
  /** The newest first, without the facts of the host. */
  listLatestConfirmedRecords(request?: { limit?: unknown } & OfOrganisation): LatestConfirmation[]
}

/**
 * A function rather than a constant, so that callers get an object of their own and can't change
 * each other's zeros.
 */
const noChanges = (): Record<RecordChangeKind, number> => ({ create: 0, update: 0, delete: 0, adopt: 0 })

export function createRecordOverviews({ isOn, inspect }: RecordsDatabase): RecordOverviews {
  return {
    getRecordStoreSummary({ status = 'active' } = {}) {
      // The statuses travel as one JSON parameter, so the SQL stays the same however many the
      // filter names.
      const ids = inspect(['datasets'], [], (database) =>
        database
          .prepare<[string, number], string>(
            `SELECT id FROM datasets d WHERE ${DATASET_STATUS} IN (SELECT value FROM json_each(?)) ORDER BY id LIMIT ?`,
          )
          .pluck()
          .all(JSON.stringify(readStatusFilter(status)), MAX_LIST_LIMIT),
      )
      return { enabled: isOn(), count: ids.length, ids }
    },

    readDatasetLabels: () =>
      inspect(['datasets'], null, (database) => {
        // Not filtered by status or organisation, so the labels of datasets that are no longer
        // active can be looked up too.
        const rows = database
          .prepare<[number], { id: string; label: string | null }>(
            'SELECT id, label FROM datasets ORDER BY id LIMIT ?',
          )
          .all(MAX_LIST_LIMIT)
        // A label that is empty or equals the id says nothing new and is left out; whoever looks
        // up an id must be ready to find none.
        return new Map(rows.flatMap(({ id, label }) => (label && label !== id ? [[id, label]] : [])))
      }),

    readRecordLayerOverview: ({ orgId = null } = {}) =>
      inspect(['datasets'], { tables: 0, rows: 0, pendingCandidates: 0 }, (database) => {
        // The alias d belongs to the shared conditions: the queries here that use DATASET_STATUS
        // or VISIBLE all call the table d.
        const datasets = `datasets d WHERE ${DATASET_STATUS} = 'active' AND ${VISIBLE}`
        const count = (sql: string) => database.prepare<object, number>(sql).pluck().get({ orgId }) ?? 0
        // inspect was asked for datasets only, so the records table may still be absent and then
        // counts as 0. The condition is put before an AND without brackets, so one with an OR in
        // it would need its own.
        const countRecords = (condition: string) =>
          hasTable(database, 'records')
            ? count(
                `SELECT COUNT(*) FROM records WHERE ${condition} AND dataset_id IN (SELECT id FROM ${datasets})`,
              )
            : 0
        return {
          tables: count(`SELECT COUNT(*) FROM ${datasets}`),
          rows: countRecords(SAVED),
          pendingCandidates: countRecords("status = 'candidate'"),
        }
      }),

    countRecordRevisionsByKind: ({ from, to, orgId = null }) =>
      inspect(['datasets', 'record_revisions'], noChanges(), (database) => {
        const counts = database
          .prepare<object, [RecordChangeKind, number]>(
            `SELECT change_kind, COUNT(*) FROM record_revisions JOIN datasets d ON d.id = dataset_id
             WHERE record_revisions.created_at >= @from AND record_revisions.created_at < @to AND ${VISIBLE}
             GROUP BY change_kind`,
          )
          .raw()
          .all({ from, to, orgId })
        // Kinds outside the known list are dropped, and known ones without a revision keep their
        // zero: [['create', 3]] becomes create 3 and update, delete and adopt 0.
        const known = counts.filter(([kind]) => RECORD_CHANGE_KINDS.includes(kind))
        return { ...noChanges(), ...Object.fromEntries(known) }
      }),

    listLatestConfirmedRecords: ({ limit: asked, orgId = null } = {}) =>
      inspect(['facts'], [], (database) => {
        const limit = clampLimit(asked, { usual: 5, most: 20 })
        const findRecord = boundRecordFinder(database, orgId)
        const latest: LatestConfirmation[] = []
        // Twice as many facts are read as asked for, since some may belong to records this
        // organisation can't see. With a limit of 5, ten are read; if seven of them are hidden,
        // three come back.
        for (const { supersedesId, ...fact } of readLatestFacts(database, 2 * limit)) {
          const bound = findRecord(fact.factId)
          // Only a fact bound to a record that isn't visible is skipped. One bound to no record at
          // all passes.
          if (bound && !bound.visible) continue
          // A drawer confirmation also takes the place of an earlier fact, yet counts as
          // confirming once more, so supersedesId alone doesn't decide.
          const corrected = supersedesId !== null && !isDrawerConfirmationRef(fact.confirmationRef)
          latest.push({ ...fact, corrected, record: bound?.record ?? null })
          if (latest.length === limit) break
        }
        return latest
      }),
  }
}

function readLatestFacts(database: Database, limit: number) {
  // Facts of the first release had no credential.
  const hasReference = database
    .prepare("SELECT 1 FROM pragma_table_info('facts') WHERE name = 'confirmation_ref'")
    .get()
  // NULL stands in for an absent column, so the rows have the same shape either way. Facts
  // confirmed at the same moment are ordered by rowid, the later insert first.
  return database
    .prepare<[number], Omit<LatestConfirmation, 'corrected' | 'record'> & { supersedesId: string | null }>(
      `SELECT id AS factId, subject_key AS subjectKey, confirmed_by AS confirmedBy, confirmed_at AS confirmedAt,
         actor_kind AS actorKind, ${hasReference ? 'confirmation_ref' : 'NULL'} AS confirmationRef,
         supersedes_id AS supersedesId
       FROM facts WHERE status = 'active' AND fact_type NOT LIKE 'ledger.%'
       ORDER BY confirmed_at DESC, rowid DESC LIMIT ?`,
    )
    .all(limit)
}

/** Finds the live record that a fact confirms, or one of the facts that it took the place of, however many. */
function boundRecordFinder(database: Database, orgId: string | null) {
  // Without either table no fact can be bound, so all of them are listed with record null.
  if (!hasTable(database, 'records') || !hasTable(database, 'datasets')) return () => null
  // A record may still point at an older fact: if C supersedes B and B supersedes A, the chain
  // from C is C, B, A, and a record with fact_id A is found. UNION drops ids already seen, so even
  // a circle of facts comes to an end. The LEFT JOIN keeps a record without a dataset row,
  // labelled by its dataset id.
  const find = database.prepare<
    object,
    { datasetId: string; businessKey: string; datasetLabel: string; visible: number }
  >(
    `WITH RECURSIVE chain (id) AS (
       SELECT @factId
       UNION
       SELECT f.supersedes_id FROM facts f JOIN chain ON f.id = chain.id WHERE f.supersedes_id IS NOT NULL
     )
     SELECT r.dataset_id AS datasetId, r.business_key AS businessKey,
       COALESCE(NULLIF(d.label, ''), r.dataset_id) AS datasetLabel, ${VISIBLE} AS visible
     FROM chain JOIN records r ON r.fact_id = chain.id AND r.status <> 'deleted'
     LEFT JOIN datasets d ON d.id = r.dataset_id
     LIMIT 1`,
  )
  // The statement is prepared once above and run again for the facts in turn. SQLite answers the
  // condition as a number, so 0 and NULL both mean not visible.
  return (factId: string) => {
    const found = find.get({ factId, orgId })
    if (!found) return null
    const { visible, ...record } = found
    return { visible: visible === 1, record }
  }
}
