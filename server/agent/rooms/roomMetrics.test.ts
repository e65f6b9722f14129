/*
 * Checks the summary of room metrics and the filtering of an answer's last event by calling the
 * functions directly with hand-made input. The `row` helper fills in a complete stored answer, so
 * a test states just the columns it is about. The inputs are small and round, so the expected
 * figures can be worked out by hand.
 */
import { expect, test } from 'vitest'
import { roomTerminalFields, roomUsage } from './roomEventFields.ts'
import { summarizeRoomMetrics } from './roomMetrics.ts'
import type { RoomMetricRow } from './store/catchupCursors.ts'

/**
 * `fields` is spread last, so a row can put unreadable text in `usage_json` in place of the
 * serialised `usage`.
 */
const row = (fields: Partial<RoomMetricRow>, usage: object = {}): RoomMetricRow => ({
  conversation_id: 'talk',
  author_kind: 'mivo',
  author_id: null,
  status: 'complete',
  created_at: '2026-01-02T10:00:00.000Z',
  model: null,
  persona_version: null,
  latency_ms: null,
  relayed_at: null,
  usage_json: JSON.stringify(usage),
  ...fields,
})

test('the figures of answers, sessions and deliveries', () => {
  const user = { kind: 'user', id: 'u', role: 'founder' } as const
  const employee = { kind: 'employee', id: 'e', role: 'founder' } as const
  const answers = [1, 2, 3, 4, 5].map((n) =>
    row({ latency_ms: n * 100, model: 'm' }, { first_token_latency_ms: n * 10, input_tokens: 10 }),
  )
  const rows = [
    row({ author_kind: 'user', author_id: 'u' }),
    ...answers,
    row({ author_kind: 'employee', author_id: 'e', status: 'cancelled', usage_json: 'damaged' }),
    row({ author_kind: 'employee', author_id: 'e', status: 'cancelled' }, { degraded_reason: 'timeout' }),
  ]
  const sessions = [
    { id: 'talk', participants: [user, employee] },
    { id: 'quiet', participants: [user] },
  ]
  // Five latencies give rank ceil(5 × 0.5) = 3, so 300, and ceil(5 × 0.95) = 5, so 500. Both
  // employee answers are cancelled, which leaves no complete one to divide by, hence the null
  // `relayRate`. In `talk` the author `mivo` joins the two listed participants to make 3.
  const summary = summarizeRoomMetrics(rows, sessions, [{ count: 2, chars: 100, truncated: 1 }])
  expect(summary).toMatchObject({
    dailyUtc: { '2026-01-02': { user: 1, mivo: 5, employee: 2 } },
    byKind: {
      mivo: { p50LatencyMs: 300, p95LatencyMs: 500, p95FirstTokenMs: 50, inputTokens: 50, relayRate: 0 },
      employee: { total: 2, cancelledRate: 1, relayRate: null, p50LatencyMs: null },
    },
    models: { 'm / unknown': 5, 'unknown / unknown': 2 },
    degradedReasons: { timeout: 1 },
    population: { withGuests: 1, guestSessionRate: 0.5, participantCounts: { 1: 1, 3: 1 } },
    catchup: { deliveries: 2, averageChars: 50, truncatedRate: 0.5 },
  })
  // Without rows there are no groups, and a rate with nothing to divide by is null, not NaN.
  expect(summarizeRoomMetrics([])).toEqual({
    dailyUtc: {},
    byKind: {},
    models: {},
    degradedReasons: {},
    population: { totalSessions: 0, withGuests: 0, guestSessionRate: null, participantCounts: {} },
    catchup: { deliveries: 0, averageChars: null, truncatedRate: null },
  })
})

test('only known fields with sound values leave an answer', () => {
  const web = Array.from({ length: 23 }, (_, index) => ({
    url: `HTTPS://a.example/${index}`,
    title: 't',
    x: 1,
  }))
  const sources = [
    { url: 'javascript:alert(1)' },
    { url: 'file:///etc' },
    { url: 'http://b.example' },
    ...web,
  ]
  const event = {
    type: 'room-message-complete',
    text: 5,
    latencyMs: -1,
    reason: 'r'.repeat(200),
    sources,
  } as const
  const fields = roomTerminalFields({ ...event, engineState: 'x' })
  expect(Object.keys(fields)).not.toContain('latencyMs')
  expect(Object.keys(fields)).not.toContain('engineState')
  expect(fields).toMatchObject({ text: '', reason: 'r'.repeat(100), usage: {} })
  // Two of the 26 sources have other schemes; the cap falls on the 24 left, so dropped ones take
  // up no place.
  expect(fields.sources).toHaveLength(20)
  expect(fields.sources.slice(0, 2)).toEqual([
    { url: 'http://b.example', title: 'http://b.example' },
    { url: 'HTTPS://a.example/0', title: 't' },
  ])

  const memory = { outcome: 'hit', items: 2, ms: 33.6, uri: 'x' }
  const standing = { instructions_chars: 10, told_chars: 4 }
  // Truthy values such as 'yes' and 1 don't pass for booleans.
  const usage = { input_tokens: 1, output_tokens: -1, retrieved: 'yes', org_facts: 1, reroute: 'answer' }
  expect(roomUsage({ ...usage, memory, standing, other: 1 })).toEqual({
    input_tokens: 1,
    standing,
    memory: { outcome: 'hit', items: 2, ms: 34 },
  })
  // An unknown outcome drops the whole `memory`, not just that field.
  expect(roomUsage({ memory: { outcome: 'new' }, standing: 3, reroute: 'task' })).toEqual({ reroute: 'task' })
})
