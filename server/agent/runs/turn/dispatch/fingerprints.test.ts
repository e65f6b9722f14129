/*
 * Checks the rules for processes started ahead of a conversation: which requests may take one,
 * which settings a claim passes on, and whether a refused claim can have run the message.
 */
import { expect, it } from 'vitest'
import type { Settings } from '../../../live/agentSdk.ts'
import { START_SETTINGS } from '../../../live/sessions/reconcile.ts'
import type { RunPayload } from '../../request/runRequest.ts'
import { createTestTurn } from '../testTurn.ts'
import {
  buildSpareClaimOptions,
  classifySpareClaimRejection,
  resolveSpareEligibility,
} from './fingerprints.ts'

const rights = { getProactiveRun: () => null, getTakeoverRun: () => null }
/**
 * A null session id makes the turn a new conversation unless the payload overrides it, as s1 does
 * to get "resume".
 */
const reasonOf = (payload: RunPayload) => {
  const { request } = createTestTurn({ sessionId: null, ...payload }).turn
  return resolveSpareEligibility(request, { liveSessionEnabled: true }, rights).reason
}

it('keeps waiting processes for people who begin to talk', () => {
  expect([
    reasonOf({}),
    reasonOf({ sessionId: 's1' }),
    reasonOf({ triggerType: 'routine' }),
    reasonOf({ externalChannel: 'email' }),
    reasonOf({ structuredTask: { id: 'x' } }),
    reasonOf({ thinking: { type: 'disabled' } }),
  ]).toEqual([null, 'resume', 'non_interactive', 'untrusted_channel', 'structured_task', 'thinking_config'])
})

it('tells a waiting process nothing that it refuses to hear', () => {
  const permissions = { ask: ['mcp__mail__send'] }
  // Settings equal to those of the start are dropped; if none remain, the key is left out
  // altogether.
  const settingsOf = (settings: Settings) => buildSpareClaimOptions({ settings }, '/w').settings
  expect(settingsOf({ ...START_SETTINGS, permissions })).toEqual({ permissions })
  expect(settingsOf(START_SETTINGS)).toBeUndefined()
})

// Only the part before the colon counts. A timeout is not among the known refusals, so it stays
// "unknown".
it.each([
  ['option_not_applied: model', 'option_not_applied'],
  ['spare_exited', 'not_executed'],
  ['settings_not_applied: x', 'not_executed'],
  ['claim_timeout', 'unknown'],
])('tells after "%s" whether the message has run', (message, kind) => {
  expect(classifySpareClaimRejection(new Error(message)).kind).toBe(kind)
})
