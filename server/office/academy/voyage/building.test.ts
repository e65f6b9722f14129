/*
 * Checks isBuilding for the playbook "finance": each row alters a fresh voyage that is under way,
 * and the clock stands the given minutes after its choice.
 */
import { expect, test } from 'vitest'
import type { Triage } from '../academyState.ts'
import { isBuilding } from './building.ts'

const at = '2026-01-01T08:00:00.000Z'
const MINUTE = 60_000
/**
 * With no script played yet, the voyage may still turn to any playbook, so it holds back all of
 * them.
 */
const begun: Triage = { status: 'done', choice: 'fresh', at, scriptPlayed: false, focus: 'active' }
const played = { scriptPlayed: true, scriptPlaybookId: 'finance' }

// The limit of two hours is exclusive: 119 minutes still hold, 120 don't.
test.each<[why: string, triage: Partial<Triage>, minutes: number, isHeld: boolean]>([
  ['the assistant is about to begin', {}, 1, true],
  ['it builds this one', played, 119, true],
  ['it builds another one', { ...played, scriptPlaybookId: 'sales' }, 1, false],
  ['the playbook was still on its way', { scriptPlayed: true, scriptPlaybookId: null }, 1, false],
  ['the user has left it', { focus: 'exited' }, 1, false],
  ['the user looks around alone', { choice: 'direct', focus: null }, 1, false],
  ['nothing has come of it', played, 120, false],
  ['nobody knows since when', { at: null }, 1, false],
])('whether a voyage keeps others from speaking of a playbook: %s', (_why, triage, minutes, isHeld) => {
  expect(isBuilding({ ...begun, ...triage }, 'finance', Date.parse(at) + minutes * MINUTE)).toBe(isHeld)
})
