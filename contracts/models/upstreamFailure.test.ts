/*
 * Checks how the traces of a failed run become a kind of failure and a retry decision, and how a
 * kind becomes a phrase for people. The rows follow the order of precedence: the agent's category,
 * then the status, then the text.
 */
import { expect, test } from 'vitest'
import { classifyUpstreamFailure, describeUpstreamFailure } from './upstreamFailure.ts'

// A refusal turns into quota only with status 402 or 403 and text about a used-up allowance. That
// is why 401 with the text "quota" stays auth, while 403 with 额度 in its text becomes quota and may
// be retried.
test.each([
  // The agent program's category decides first.
  ['rate_limit', true, { sdkError: 'rate_limit', status: 500 }],
  ['overloaded', true, { sdkError: 'overloaded' }],
  ['quota', true, { sdkError: 'billing_error' }],
  ['invalid_request', false, { sdkError: 'invalid_request' }],
  // Relaying gateways answer a used-up allowance with a refusal.
  [
    'quota',
    true,
    { sdkError: 'authentication_failed', text: 'API Error: 403 {"message":"insufficient user quota"}' },
  ],
  ['quota', true, { status: 403, text: '今日额度已用完' }],
  ['auth', false, { sdkError: 'authentication_failed', status: 403, text: 'forbidden' }],
  ['auth', false, { status: 401, text: 'quota' }],
  // Then the status, wherever it stands.
  ['server_error', true, { sdkError: 'unknown', status: 503 }],
  ['network', true, { status: 408 }],
  ['server_error', true, { text: 'API Error: 502 Bad Gateway' }],
  ['rate_limit', true, { text: 'The agent failed: API Error: 429 {"type":"error"}' }],
  ['rate_limit', true, { text: 'The agent failed: API Error: Request rejected (429) · slow down' }],
  ['invalid_request', false, { text: 'API Error: 400 {"message":"prompt is too long"}' }],
  // Then the text of a connection that failed.
  ['network', true, { text: 'API Error: Connection error.' }],
  ['network', true, { text: 'fetch failed: ECONNRESET' }],
  ['network', true, { text: 'TypeError: fetch failed' }],
  ['network', true, { text: 'connect ECONNREFUSED 127.0.0.1:443' }],
])('%s (retryable: %s): %j', (kind, retryable, evidence) => {
  expect(classifyUpstreamFailure(evidence)).toMatchObject({ kind, retryable })
})

// The word constructor finds nothing because categories are looked up in a Map. The Chinese
// sentence mentions "fetch failed" midway, but without the API Error marker a connection failure
// counts only at the start of the text.
test.each([
  {},
  { sdkError: 'unknown' },
  { sdkError: 'constructor' },
  { text: 'Reached maximum number of turns (40)' },
  { text: '这个月的额度还剩一半，fetch failed 出现在日志里' },
  { status: 200, text: 'done' },
])('no failed call: %j', (evidence) => {
  expect(classifyUpstreamFailure(evidence)).toBeNull()
})

test('users read a phrase without brands or codes', () => {
  expect(describeUpstreamFailure({ kind: 'quota' })).toBe('AI 服务额度暂时不足')
  expect(describeUpstreamFailure({ kind: 'network' })).toBe('连接 AI 服务失败')
  // An inherited name such as toString must not pass for a kind, so it gets the general phrase.
  for (const unknown of [null, {}, { kind: 'toString' }]) {
    expect(describeUpstreamFailure(unknown)).toBe('AI 服务暂时不可用')
  }
})
