import type { PopulatedSession } from './roomPopulation.ts'
import type { DeliveryFigures } from './store/deliveryFigures.ts'
import type { RoomMetricRow } from './store/metricRows.ts'
import { readRecord } from './storedJson.ts'
import { participantKey, type RoomMessageStatus } from './vocabulary.ts'

/** How a user's rooms did over some days; no message's words. */
export interface RoomMetricsSummary {
  /** Questions and answers of each UTC day. */
  dailyUtc: Record<string, Record<'user' | 'mivo' | 'employee', number>>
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
  const answers = rows
    .filter((row) => row.author_kind !== 'user')
    .map((row) => ({ ...row, usage: readRecord(row.usage_json) }))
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
  const usageOf = (name: string) => answers.map(({ usage }) => usage[name])
  const complete = withStatus('complete')
  const degraded = withStatus('degraded')
  const cancelled = withStatus('cancelled')
  const relayed = count((answer) => answer.relayed_at !== null)
  const retrieved = count(({ usage }) => usage.retrieved === true)
  const latencies = answers.map((answer) => answer.latency_ms)
  const firstTokens = usageOf('first_token_latency_ms')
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
  const authors = new Map<string, Set<string>>()
  for (const { conversation_id, author_kind, author_id } of rows) {
    const known = authors.get(conversation_id) ?? new Set()
    authors.set(conversation_id, known.add(participantKey({ kind: author_kind, id: author_id })))
  }
  const withGuests = sessions.filter(
    ({ id, participants }) => authors.has(id) || participants.some(({ role }) => role === 'guest'),
  ).length
  const totalSessions = sessions.length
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
  const count = sum(deliveries.map((figures) => figures.count))
  return {
    deliveries: count,
    averageChars: ratio(sum(deliveries.map((figures) => figures.chars)), count),
    truncatedRate: ratio(sum(deliveries.map((figures) => figures.truncated)), count),
  }
}

/** The nearest rank. */
function percentile(values: readonly unknown[], share: number): number | null {
  const sorted = numbersOf(values).sort((a, b) => a - b)
  return sorted[Math.max(0, Math.ceil(sorted.length * share) - 1)] ?? null
}

const numbersOf = (values: readonly unknown[]) =>
  values.filter((value): value is number => Number.isFinite(value))

const sum = (values: readonly number[]) => values.reduce((total, value) => total + value, 0)

const ratio = (part: number, whole: number) => (whole === 0 ? null : part / whole)

function mapGroups<Item, Value>(
  items: readonly Item[],
  keyOf: (item: Item) => string | number,
  describe: (group: readonly Item[]) => Value,
): Record<string, Value> {
  const groups = Map.groupBy(items, keyOf)
  return Object.fromEntries([...groups].map(([key, group]) => [key, describe(group)]))
}

const countBy = <Item>(items: readonly Item[], keyOf: (item: Item) => string | number) =>
  mapGroups(items, keyOf, (group) => group.length)
