import type { LedgerDatabase } from '../ledgerDatabase.ts'

/**
 * Notes on each fact which record version it signed: on the fact to which the record points, and from there along
 * the corrections, which carry the signature on. Looks first, since most starts have nothing to write.
 */
export function fillSignedHashes({ prepare, transaction }: LedgerDatabase): number {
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
