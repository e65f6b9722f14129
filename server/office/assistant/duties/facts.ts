/*
 * Keeps facts as rows of mivo_events and finds them again by subject, which is an epoch, a duty
 * and a catalogId together. Local facts are built and numbered here by recordLocalFact, which
 * first compares them with the subject's latest row; finished events come in through keepFact, and
 * both ways end in the same insert. The whole event is stored as JSON in payload, and the readers
 * parse it from there. What is latest goes by rowid, the order of writing, not by the time in the
 * event.
 */
import { randomUUID } from 'node:crypto'
import type { EnterpriseEvent } from '../../../../contracts/events/enterpriseEvents.ts'
import { type LocalEvent, parseLocalEvent } from '../../../../contracts/events/localEvents.ts'
import { insertRow } from '../../../base/data/preparedStatements.ts'
import type { Identity } from '../../../host/identity/index.ts'
import type { DutyWork } from './duty.ts'
import type { ProactiveDatabase } from './proactiveDatabase.ts'

export type Fact = LocalEvent | EnterpriseEvent

interface FactRow {
  eventId: string
  type: string
  localEpoch: string
  catalogId: string
  /**
   * For local facts it counts up from 1 within a subject; keepFact takes 1 unless it is told
   * otherwise.
   */
  revision: number
  /**
   * For local facts: epoch, duty, subject and dedupeKey, joined by slashes, then # and the
   * revision.
   */
  idempotencyKey: string
  payload: string
  recordedAt: string
  status: 'pending' | 'committed' | 'superseded'
  consumed: 0 | 1
  dutyId: string
}

export interface NewLocalFact {
  dutyId: string
  type: string
  subjectKind: string
  subjectId: string
  data: Record<string, unknown>
  /** What makes it another fact than the subject's latest one. */
  dedupeKey: string
  localEpoch: string
}

type Subject = Pick<DutyWork, 'localEpoch' | 'dutyId' | 'catalogId'>

/** What has happened that a duty may have to look after. Each fact is written once, and stays. */
export interface Facts {
  /** Null when it says what the subject's latest fact says already: sources are looked at again and again. */
  recordLocalFact(fact: NewLocalFact): LocalEvent | null
  /** Does nothing when there is one of this key. */
  keepFact(
    fact: { event: Fact; key: string; revision?: number; status?: 'pending' | 'committed' } & Pick<
      Subject,
      'dutyId' | 'catalogId'
    >,
    localEpoch: string,
  ): void
  latestFact<Kind extends Fact = Fact>(subject: Subject): Kind | null
  /** The latest of these types. */
  latestFactOf<Kind extends Fact>(subject: Subject, types: readonly Kind['type'][]): Kind | null
  /** Of which one is the latest, whatever it is about. */
  latestSubject(about: Omit<Subject, 'catalogId'>): string | null
  /** When the latest fact was written down; the empty text, which is before all times, without any. */
  latestFactAt(subject: Subject): string
  /** In this order; those that aren't there are left out. */
  readFacts<Kind extends Fact = Fact>(eventIds: readonly string[]): Kind[]
}

/**
 * Passes over pending and superseded rows, so a fact that isn't committed is neither the latest
 * nor compared with a new one.
 */
const OF_SUBJECT = `WHERE localEpoch = @localEpoch AND dutyId = @dutyId AND catalogId = @catalogId
  AND status = 'committed' ORDER BY rowid DESC LIMIT 1`

export function createFacts(
  { prepare, inTransaction }: ProactiveDatabase,
  identity: Pick<Identity, 'assertCurrentEpoch'>,
): Facts {
  // Callers may hand over a whole DutyWork; only the three named parameters of the query are taken
  // from it.
  const subjectOf = ({ localEpoch, dutyId, catalogId }: Subject) => ({ localEpoch, dutyId, catalogId })
  const latestRow = (subject: Subject) =>
    prepare<FactRow>(`SELECT * FROM mivo_events ${OF_SUBJECT}`).get(subjectOf(subject))

  // The key makes a repeated call harmless, as the insert ignores a conflict. recordedAt is the
  // time of writing, which can be later than when the event occurred.
  const keepFact: Facts['keepFact'] = (fact, localEpoch) => {
    const { event, key, revision = 1, status = 'committed', dutyId, catalogId } = fact
    insertRow<FactRow>(
      prepare,
      'mivo_events',
      {
        eventId: event.eventId,
        type: event.type,
        localEpoch,
        catalogId,
        revision,
        idempotencyKey: key,
        payload: JSON.stringify(event),
        recordedAt: new Date().toISOString(),
        status,
        dutyId,
      },
      'INSERT OR IGNORE',
    )
  }

  return {
    keepFact,

    recordLocalFact({ dutyId, type, subjectKind, subjectId, data, dedupeKey, localEpoch }) {
      identity.assertCurrentEpoch(localEpoch)
      // Reading the latest row and writing the next one belong together, since the revision and
      // the key are derived from what was read.
      return inTransaction(() => {
        const latest = latestRow({ localEpoch, dutyId, catalogId: subjectId })
        const key = `${localEpoch}/${dutyId}/${subjectId}/${dedupeKey}`
        // Compares without the number at the end, and only with the latest fact. With the
        // dedupeKeys open, open, closed, open, the first is written as open#1, the second gives
        // null, then come closed#2 and open#3.
        if (latest?.idempotencyKey.replace(/#\d+$/, '') === key) return null
        const revision = (latest?.revision ?? 0) + 1
        const event = parseLocalEvent({
          eventId: randomUUID(),
          type,
          schemaVersion: 1,
          source: 'tembry',
          occurredAt: new Date().toISOString(),
          localEpoch,
          subject: { kind: subjectKind, id: subjectId },
          data,
        })
        // The revision in the key lets a subject return to an earlier state: without it, the
        // second open would have the key of the first and be ignored.
        keepFact({ event, key: `${key}#${revision}`, revision, dutyId, catalogId: subjectId }, localEpoch)
        return event
      })
    },

    latestFact<Kind extends Fact>(subject: Subject) {
      const row = latestRow(subject)
      return row ? (JSON.parse(row.payload) as Kind) : null
    },
    // The types go in as one JSON text, so the same statement serves a list of any length. An
    // empty list matches nothing and gives null.
    latestFactOf<Kind extends Fact>(subject: Subject, types: readonly string[]) {
      const row = prepare<FactRow>(
        `SELECT * FROM mivo_events WHERE localEpoch = @localEpoch AND dutyId = @dutyId AND catalogId = @catalogId
         AND status = 'committed' AND type IN (SELECT value FROM json_each(@types)) ORDER BY rowid DESC LIMIT 1`,
      ).get({ ...subjectOf(subject), types: JSON.stringify(types) })
      return row ? (JSON.parse(row.payload) as Kind) : null
    },
    latestFactAt: (subject) => latestRow(subject)?.recordedAt ?? '',
    latestSubject: (about) =>
      prepare<FactRow>(
        `SELECT catalogId FROM mivo_events WHERE localEpoch = @localEpoch AND dutyId = @dutyId
         ORDER BY rowid DESC LIMIT 1`,
      ).get(about)?.catalogId ?? null,

    // One query for each id keeps the order asked for, whatever the status of the row. If x is
    // unknown, a, x, b gives the facts a and b, so the result can be shorter than the list and
    // positions needn't match.
    readFacts: <Kind extends Fact>(eventIds: readonly string[]) =>
      eventIds.flatMap((eventId) => {
        const row = prepare<FactRow>('SELECT payload FROM mivo_events WHERE eventId = ?').get(eventId)
        return row ? [JSON.parse(row.payload) as Kind] : []
      }),
  }
}
