/*
 * Turns stored message rows, sessions and delivery figures into one summary, and holds a reader
 * that collects a user's sessions page by page. `summarizeRoomMetrics` keeps no state: it parses
 * the usage of the answers once, groups them by author kind and leaves each group to
 * `describeAnswers`. The reader's sessions have the shape that the summary takes as its second
 * argument, but the caller has to connect the two. The reader does keep state: a map of promises
 * by user, shared by its callers until they expire.
 */
import { countBy } from '../../base/data/countBy.ts'
import type { RoomParticipant } from './participants.ts'
import type { RoomMetricRow } from './store/catchupCursors.ts'
import type { DeliveryFigures } from './store/deliveryFigures.ts'
import { readRecord } from './storedJson.ts'
import { participantKey, type RoomMessageStatus, type UserId } from './vocabulary.ts'

/** How a user's rooms did over some days; no message's words. */
interface RoomMetricsSummary {
  /** Questions and answers of each UTC day. */
  dailyUtc: Record<string, Record<'user' | 'mivo' | 'employee', number>>
  /**
   * A kind without answers in the rows has no key here, and 'user' is never one.
   */
  byKind: Record<string, AnswerFigures>
  models: Record<string, number>
  degradedReasons: Record<string, number>
  population: {
    totalSessions: number
    withGuests: number
    guestSessionRate: number | null
    /** How many sessions have that many participants. */
    participantCounts: Record<number, number>
  }
  catchup: { deliveries: number; averageChars: number | null; truncatedRate: number | null }
}

/**
 * Rates are shares from 0 to 1; a percentile is null when no answer of the group has a usable
 * number.
 */
interface AnswerFigures extends Record<RoomMessageStatus, number> {
  total: number
  relayed: number
  retrieved: number
  inputTokens: number
  outputTokens: number
  p50LatencyMs: number | null
  p95LatencyMs: number | null
  p50FirstTokenMs: number | null
  p95FirstTokenMs: number | null
  retrievedRate: number
  degradedRate: number
  cancelledRate: number
  /** Of the complete ones. */
  relayRate: number | null
}

export function summarizeRoomMetrics(
  rows: readonly RoomMetricRow[],
  sessions: readonly PopulatedSession[] = [],
  deliveries: readonly DeliveryFigures[] = [],
): RoomMetricsSummary {
  // Questions are left out here, but the daily counts and the population below still need all
  // rows.
  const answers = rows
    .filter((row) => row.author_kind !== 'user')
    .map((row) => ({ ...row, usage: readRecord(row.usage_json) }))
  // The reason counts whatever the answer's status is, so a cancelled answer with a reason is
  // included.
  const reasons = answers.flatMap(({ usage }) =>
    usage.degraded_reason ? [String(usage.degraded_reason)] : [],
  )
  return {
    dailyUtc: countDays(rows),
    byKind: mapGroups(answers, (answer) => answer.author_kind, describeAnswers),
    models: countBy(
      answers,
      (answer) => `${answer.model || 'unknown'} / ${answer.persona_version || 'unknown'}`,
    ),
    degradedReasons: countBy(reasons, (reason) => reason),
    population: describePopulation(rows, sessions),
    catchup: describeDeliveries(deliveries),
  }
}

type Answer = RoomMetricRow & { usage: Record<string, unknown> }

function countDays(rows: readonly RoomMetricRow[]): RoomMetricsSummary['dailyUtc'] {
  // The first ten characters of an ISO time in UTC are its day. The zeros come before the counts,
  // so a day with questions alone still has all three kinds.
  return mapGroups(
    rows,
    (row) => row.created_at.slice(0, 10),
    (ofDay) => ({ user: 0, mivo: 0, employee: 0, ...countBy(ofDay, (row) => row.author_kind) }),
  )
}

function describeAnswers(answers: readonly Answer[]): AnswerFigures {
  const total = answers.length
  const count = (matches: (answer: Answer) => boolean) => answers.filter(matches).length
  const withStatus = (status: RoomMessageStatus) => count((answer) => answer.status === status)
  // These values come from parsed JSON and may have any type; `numbersOf` sorts out the numbers
  // before they are added or ranked.
  const usageOf = (name: string) => answers.map(({ usage }) => usage[name])
  const complete = withStatus('complete')
  const degraded = withStatus('degraded')
  const cancelled = withStatus('cancelled')
  const relayed = count((answer) => answer.relayed_at !== null)
  const retrieved = count(({ usage }) => usage.retrieved === true)
  const latencies = answers.map((answer) => answer.latency_ms)
  const firstTokens = usageOf('first_token_latency_ms')
  // `mapGroups` never passes an empty group, so dividing by `total` needs no guard. A group may
  // well have no complete answer, so `relayRate` goes through `ratio`.
  return {
    total,
    complete,
    degraded,
    cancelled,
    streaming: withStatus('streaming'),
    relayed,
    retrieved,
    inputTokens: sum(numbersOf(usageOf('input_tokens'))),
    outputTokens: sum(numbersOf(usageOf('output_tokens'))),
    p50LatencyMs: percentile(latencies, 0.5),
    p95LatencyMs: percentile(latencies, 0.95),
    p50FirstTokenMs: percentile(firstTokens, 0.5),
    p95FirstTokenMs: percentile(firstTokens, 0.95),
    retrievedRate: retrieved / total,
    degradedRate: degraded / total,
    cancelledRate: cancelled / total,
    relayRate: ratio(relayed, complete),
  }
}

function describePopulation(
  rows: readonly RoomMetricRow[],
  sessions: readonly PopulatedSession[],
): RoomMetricsSummary['population'] {
  // Author keys by conversation; having an entry at all means that the conversation has at least
  // one row.
  const authors = new Map<string, Set<string>>()
  for (const { conversation_id, author_kind, author_id } of rows) {
    const known = authors.get(conversation_id) ?? new Set()
    authors.set(conversation_id, known.add(participantKey({ kind: author_kind, id: author_id })))
  }
  // Either a stored row or a listed guest is enough for a session to count; one with neither, such
  // as a lone user without rows, does not.
  const withGuests = sessions.filter(
    ({ id, participants }) => authors.has(id) || participants.some(({ role }) => role === 'guest'),
  ).length
  const totalSessions = sessions.length
  // Listed participants and authors are joined by key, so someone who is both counts once, and an
  // author missing from the list still counts.
  return {
    totalSessions,
    withGuests,
    guestSessionRate: ratio(withGuests, totalSessions),
    participantCounts: countBy(
      sessions,
      ({ id, participants }) =>
        new Set([...participants.map(participantKey), ...(authors.get(id) ?? [])]).size,
    ),
  }
}

function describeDeliveries(deliveries: readonly DeliveryFigures[]): RoomMetricsSummary['catchup'] {
  // Totals are divided, not averages averaged: 1 delivery of 100 characters and 3 with 100
  // together give 200 / 4 = 50.
  const count = sum(deliveries.map((figures) => figures.count))
  return {
    deliveries: count,
    averageChars: ratio(sum(deliveries.map((figures) => figures.chars)), count),
    truncatedRate: ratio(sum(deliveries.map((figures) => figures.truncated)), count),
  }
}

/** The nearest rank. */
function percentile(values: readonly unknown[], share: number): number | null {
  // Without the comparator `sort` would compare as text and put 1000 before 200. The filter made a
  // new array, so the caller's order stays as it was.
  const sorted = numbersOf(values).sort((a, b) => a - b)
  // For 5 values and 0.95 the rank is ceil(4.75) = 5, so index 4. An empty list is held at index
  // 0, finds nothing there and gives null.
  return sorted[Math.max(0, Math.ceil(sorted.length * share) - 1)] ?? null
}

/**
 * `Number.isFinite` converts nothing, so null and numeric strings drop out instead of counting as
 * numbers.
 */
const numbersOf = (values: readonly unknown[]) =>
  values.filter((value): value is number => Number.isFinite(value))

const sum = (values: readonly number[]) => values.reduce((total, value) => total + value, 0)

/**
 * Null tells "nothing to measure" apart from a true rate of 0.
 */
const ratio = (part: number, whole: number) => (whole === 0 ? null : part / whole)

function mapGroups<Item, Value>(
  items: readonly Item[],
  keyOf: (item: Item) => string | number,
  describe: (group: readonly Item[]) => Value,
): Record<string, Value> {
  const groups = Map.groupBy(items, keyOf)
  return Object.fromEntries([...groups].map(([key, group]) => [key, describe(group)]))
}

const PAGE = 100
const MAX_USERS = 100
const TTL_MS = 15_000

interface PopulatedSession {
  id: string
  participants: readonly Pick<RoomParticipant, 'kind' | 'id' | 'role'>[]
}

interface RoomPopulation {
  sessions: PopulatedSession[]
  asOf: string
}

export type ReadRoomPopulation = (userId: UserId) => Promise<RoomPopulation>

interface SessionPage {
  sessions: readonly { id: string; participants?: PopulatedSession['participants'] | undefined }[]
  hasMore: boolean
}

interface Sources {
  loadProjects(userId: UserId): Promise<readonly { name: string }[]>
  loadSessions(projectName: string, limit: number, offset: number, userId: UserId): Promise<SessionPage>
  now?: () => number
  ttlMs?: number
}

/** Who takes part in all of a user's conversations; walking them is dear, so an answer is kept for a while. */
export function createRoomPopulationReader({
  loadProjects,
  loadSessions,
  now = Date.now,
  ttlMs = TTL_MS,
}: Sources): ReadRoomPopulation {
  /** Without an end while it is being read. */
  const known = new Map<string, { population: Promise<RoomPopulation>; until?: number }>()

  async function read(userId: UserId): Promise<RoomPopulation> {
    const sessions: PopulatedSession[] = []
    for (const { name } of await loadProjects(userId)) {
      for (let offset = 0, hasMore = true; hasMore; offset += PAGE) {
        const page = await loadSessions(name, PAGE, offset, userId)
        sessions.push(...page.sessions.map(({ id, participants = [] }) => ({ id, participants })))
        // An empty page ends the walk even if it claims that more follow; otherwise the loop could
        // go on for ever.
        hasMore = page.hasMore && page.sessions.length > 0
      }
    }
    return { sessions, asOf: new Date(now()).toISOString() }
  }

  return (userId) => {
    const key = String(userId)
    const last = known.get(key)
    // An entry without `until` is still being read, so callers at the same time share one walk. At
    // exactly `until` it has expired.
    if (last && (last.until === undefined || now() < last.until)) return last.population
    const entry: { population: Promise<RoomPopulation>; until?: number } = { population: read(userId) }
    // Setting an existing key would keep its old place in the map. Deleting it first moves it to
    // the end and keeps a renewal from pushing out another user.
    known.delete(key)
    if (known.size >= MAX_USERS) known.delete(known.keys().next().value!)
    known.set(key, entry)
    entry.population.then(
      () => {
        entry.until = now() + ttlMs
      },
      () => {
        // The entry may have been pushed out and replaced during the read; a late failure must not
        // remove its successor.
        if (known.get(key) === entry) known.delete(key)
      },
    )
    return entry.population
  }
}
