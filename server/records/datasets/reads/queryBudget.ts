import { isRecord } from '../../../../contracts/isRecord.ts'

/** For what a caller adds to an envelope after the records: where the page ends, and notices about it. */
export const ENVELOPE_RESERVE_BYTES = 2 * 1024
/**
 * The most that an answer may weigh which a model reads, as text and as structured content. The agent program shows
 * only the beginning of one that has more than 50,000 characters.
 */
export const QUERY_INLINE_HARD_CAP_BYTES = 48 * 1024
/** The page size of a query that is written to a file. */
export const QUERY_FILE_DEFAULT_LIMIT = 200

/** An answer that holds almost nothing of a record would help nobody. */
const MIN_RECORD_BYTES = 256

/** How many bytes the value takes as JSON. */
export function jsonBytes(value: unknown): number {
  return Buffer.byteLength(JSON.stringify(value) ?? 'null', 'utf8')
}

/** What is sized is a record as a caller shows it; only the payload is looked into. */
export interface SizedRecord {
  payload?: unknown
  businessKey?: unknown
  cite?: unknown
  citeHref?: unknown
}

export interface OmittedField {
  field: string
  /** Its size before it was taken out. */
  bytes: number
}

interface Oversized extends Omit<SizedRecord, 'payload'> {
  omittedFields: OmittedField[]
  oversize: true
}

export type ShrunkRecord<Shown> = (Shown & { omittedFields?: OmittedField[] }) | Oversized

/**
 * Takes whole fields out of a record's payload, the largest first, until it fits, and names them. When nothing
 * else helps, only its key and its citation are left.
 */
export function shrinkRecordToFit<Shown extends SizedRecord>(
  record: Shown,
  limitBytes: number,
): ShrunkRecord<Shown> {
  if (jsonBytes(record) <= limitBytes) return record
  const payload: Record<string, unknown> = isRecord(record.payload) ? record.payload : {}
  const omittedFields: OmittedField[] = []
  const left = new Map(Object.entries(payload))
  const largestFirst = [...left]
    .map(([field, value]) => ({ field, bytes: jsonBytes(value ?? null) }))
    .sort((a, b) => b.bytes - a.bytes)

  // Counted along, since a record of many small fields would take for ever to write out after each of them.
  let size = jsonBytes({ ...record, payload, omittedFields })
  for (const omitted of largestFirst) {
    left.delete(omitted.field)
    omittedFields.push(omitted)
    size -= jsonBytes(omitted.field) + ':'.length + omitted.bytes + (left.size > 0 ? ','.length : 0)
    size += jsonBytes(omitted) + (omittedFields.length > 1 ? ','.length : 0)
    if (size <= limitBytes) return { ...record, payload: Object.fromEntries(left), omittedFields }
  }

  const { businessKey, cite, citeHref } = record
  const reduced = { businessKey, ...(cite ? { cite, citeHref } : {}), oversize: true } as const
  let room = limitBytes - jsonBytes({ ...reduced, omittedFields: [] })
  const named = omittedFields.filter((omitted) => {
    room -= jsonBytes(omitted) + ','.length
    return room >= 0
  })
  return { ...reduced, omittedFields: named }
}

/**
 * Takes as many records of a page as the budget allows. The first is always taken, if need be shrunk, so that
 * whoever reads on from the next record gets to the end.
 */
export function fitRecordsToBudget<Raw, Shown extends SizedRecord>({
  envelope,
  rawRecords,
  mapRecord,
  budgetBytes,
  hardCapBytes,
  shrinkOversize = true,
}: {
  envelope: object
  rawRecords: Iterable<Raw>
  /** How a record is shown. Called only for records that are looked at. */
  mapRecord: (record: Raw) => Shown
  budgetBytes: number
  hardCapBytes: number
  shrinkOversize?: boolean
}): { records: ShrunkRecord<Shown>[]; stoppedByBudget: boolean; shrunk: number } {
  const base = jsonBytes({ ...envelope, records: [] }) + ENVELOPE_RESERVE_BYTES
  const sizeOf = (record: unknown) => jsonBytes(record) + ','.length
  const records: ShrunkRecord<Shown>[] = []
  let total = base
  let shrunk = 0
  for (const raw of rawRecords) {
    const shown = mapRecord(raw)
    let record: ShrunkRecord<Shown> = shown
    let size = sizeOf(record)
    if (records.length > 0 && total + size > Math.min(budgetBytes, hardCapBytes)) {
      return { records, stoppedByBudget: true, shrunk }
    }
    if (records.length === 0 && shrinkOversize && base + size > hardCapBytes) {
      record = shrinkRecordToFit(shown, Math.max(hardCapBytes - base - 1, MIN_RECORD_BYTES))
      size = sizeOf(record)
      shrunk = 1
    }
    total += size
    records.push(record)
  }
  return { records, stoppedByBudget: false, shrunk }
}
