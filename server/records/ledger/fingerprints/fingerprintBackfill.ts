import { setImmediate as nextTurn } from 'node:timers/promises'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Datasets } from '../../datasets/index.ts'
import type { LedgerAudit } from '../facts/audit.ts'
import { type FactRow, factContentHash } from '../facts/fact.ts'
import type { LedgerDatabase } from '../ledgerDatabase.ts'

export interface FingerprintBackfillNeeds {
  datasets: Pick<Datasets, 'listDatasets' | 'recordContentHash'>
}

/** How many empty hashes were filled. */
interface BackfillCounts {
  recordRevisions: number
  records: number
  facts: number
  boundRecord: number
}

type BackfillResult =
  | { ok: true; counts: BackfillCounts; total: number }
  | { ok: false; counts: BackfillCounts; error: string }
  | { ok: false; counts: BackfillCounts; reason: 'ledger_disabled' }

interface RecordRow {
  dataset_id: string
  business_key: string
  payload_json: string
}

const BATCH_SIZE = 500

export type FingerprintBackfill = ReturnType<typeof createFingerprintBackfill>

/**
 * Gives rows of releases without content hashes theirs, in the background after the start. An empty value is the
 * only sign of work left: what was interrupted goes on at the next start, and a value that is there stays.
 */
export function createFingerprintBackfill(
  { log, closing }: Environment,
  needs: FingerprintBackfillNeeds,
  database: LedgerDatabase,
  audit: LedgerAudit,
) {
  const { prepare, transaction } = database
  let running: Promise<BackfillResult> | undefined

  const recordHash = (row: RecordRow) =>
    needs.datasets.recordContentHash({
      datasetId: row.dataset_id,
      businessKey: row.business_key,
      payload: row.payload_json,
    })

  const hasColumn = (table: string, column: string) =>
    prepare('SELECT 1 FROM pragma_table_info(?) WHERE name = ?').get(table, column) !== undefined

  /** Fills a table batch by batch, and pauses after each. The cursor ends it even when a row stays empty. */
  function* fillTable<Row>(
    table: string,
    hashOf: (row: Row) => string,
    size: number,
    add: (count: number) => void,
  ) {
    if (!hasColumn(table, 'content_hash')) return
    let cursor = 0
    for (;;) {
      const rows = prepare<Row & { position: number }>(
        `SELECT rowid AS position, * FROM ${table} WHERE content_hash IS NULL AND rowid > ? ORDER BY rowid LIMIT ?`,
      ).all(cursor, size)
      const fillAll = () => {
        const fill = prepare(`UPDATE ${table} SET content_hash = ? WHERE rowid = ? AND content_hash IS NULL`)
        for (const row of rows) add(fill.run(hashOf(row), row.position).changes)
      }
      // Most starts find nothing, and then don't wait for the write lock.
      if (rows.length > 0) transaction(fillAll)
      yield
      if (rows.length < size) return
      cursor = rows.at(-1)!.position
    }
  }

  function* fillEverything(size: number, counts: BackfillCounts) {
    const count = (phase: keyof BackfillCounts) => (filled: number) => {
      counts[phase] += filled
    }
    // The revisions first: what facts have signed is read from them.
    yield* fillTable('record_revisions', recordHash, size, count('recordRevisions'))
    yield* fillTable('records', recordHash, size, count('records'))
    yield* fillTable<FactRow>('facts', factContentHash, size, count('facts'))
    if (hasColumn('records', 'fact_id')) counts.boundRecord = fillSignedHashes(database)
  }

  function finish(counts: BackfillCounts): BackfillResult {
    const total = Object.values(counts).reduce((sum, count) => sum + count, 0)
    try {
      if (total > 0) audit.append({ action: 'backfill_fingerprint', actor: 'platform', detail: counts })
    } catch (error) {
      log.warn('[FingerprintBackfill] 审计留痕失败（回填本身已完成）:', messageOf(error))
    }
    return { ok: true, counts, total }
  }

  function interrupted(counts: BackfillCounts, error: unknown): BackfillResult {
    log.warn('[FingerprintBackfill] 回填中断，下次启动续跑:', messageOf(error))
    return { ok: false, counts, error: messageOf(error) }
  }

  async function runInTurns(size: number): Promise<BackfillResult> {
    const counts = noCounts()
    let stopping = false
    const forget = closing.add('the fingerprint backfill', async () => {
      stopping = true
      await running
    })
    try {
      await nextTurn()
      const work = fillEverything(size, counts)
      while (!stopping && !work.next().done) await nextTurn()
      if (stopping) throw new Error('The server is stopping')
      return finish(counts)
    } catch (error) {
      return interrupted(counts, error)
    } finally {
      forget()
      running = undefined
    }
  }

  /** Goes on while the server works; a second call joins the run that is under way. */
  function scheduleFingerprintBackfill({ batchSize = BATCH_SIZE } = {}): Promise<BackfillResult> {
    if (!database.isLedgerEnabled()) {
      return Promise.resolve({ ok: false, reason: 'ledger_disabled', counts: noCounts() })
    }
    running ??= runInTurns(batchSize)
    return running
  }

  return {
    scheduleFingerprintBackfill,

    /** The same in one go. */
    runFingerprintBackfill({ batchSize = BATCH_SIZE } = {}): BackfillResult {
      const counts = noCounts()
      if (!database.isLedgerEnabled()) return { ok: false, reason: 'ledger_disabled', counts }
      try {
        for (const _ of fillEverything(batchSize, counts));
      } catch (error) {
        return interrupted(counts, error)
      }
      return finish(counts)
    },

    /** Runs now and whenever the file is opened anew. False when the ledger is off. */
    startFingerprintBackfill(): boolean {
      if (!database.isLedgerEnabled()) return false
      // Its first use lets the records layer add to an older file the columns that are to be filled.
      needs.datasets.listDatasets({ limit: 1 })
      database.registerLedgerSchema('fingerprint-backfill', {
        afterApply: () =>
          void scheduleFingerprintBackfill().then((result) => {
            if (result.ok && result.total > 0) log.info('✅ 内容指纹回填：', JSON.stringify(result.counts))
          }),
      })
      database.getLedgerDb()
      return true
    },
  }
}

const noCounts = (): BackfillCounts => ({ recordRevisions: 0, records: 0, facts: 0, boundRecord: 0 })

/**
 * Notes on each fact which record version it signed: on the fact to which the record points, and from there along
 * the corrections, which carry the signature on. Looks first, since most starts have nothing to write.
 */
function fillSignedHashes({ prepare, transaction }: LedgerDatabase): number {
  const isAnyEmpty = prepare(
    `SELECT 1 FROM facts
     WHERE bound_record_hash IS NULL AND (
       id IN (SELECT fact_id FROM records WHERE fact_id IS NOT NULL)
       OR supersedes_id IN (SELECT id FROM facts WHERE bound_record_hash IS NOT NULL))
     LIMIT 1`,
  ).get()
  if (!isAnyEmpty) return 0
  return transaction(() => {
    const signed = prepare(
      `UPDATE facts SET bound_record_hash = signed.hash
       FROM (
         SELECT records.fact_id, MAX(revisions.id), revisions.content_hash AS hash
         FROM records JOIN record_revisions AS revisions
           ON revisions.record_id = records.id AND revisions.revision = records.confirmed_revision
         WHERE records.fact_id IS NOT NULL GROUP BY records.fact_id
       ) AS signed
       WHERE facts.id = signed.fact_id AND facts.bound_record_hash IS NULL AND signed.hash IS NOT NULL`,
    ).run()
    const carriedOn = prepare(
      `WITH RECURSIVE carried (id, hash) AS (
         SELECT id, bound_record_hash FROM facts WHERE bound_record_hash IS NOT NULL
         UNION
         SELECT later.id, carried.hash FROM carried JOIN facts AS later ON later.supersedes_id = carried.id
         WHERE later.bound_record_hash IS NULL
       )
       UPDATE facts SET bound_record_hash = carried.hash FROM carried
       WHERE facts.id = carried.id AND facts.bound_record_hash IS NULL`,
    ).run()
    return signed.changes + carriedOn.changes
  })
}
