/*
 * Pins down which moves between phases and between report states are allowed, and how a work's
 * state reads to the user. The expectations are derived by running the predicates over the full
 * lists of values, so a new phase or transition is covered without being named here and may fail a
 * test until it is considered.
 */
import { expect, test } from 'vitest'
import { DISPLAY_STATUS_LABELS, deriveDisplayStatus } from './displayStatus.ts'
import { canTransitionReportState, REPORT_STATES } from './reportStates.ts'
import {
  canReopenWorkPhase,
  canTransitionWorkPhase,
  isTerminalWorkPhase,
  TERMINAL_WORK_PHASES,
  WORK_PHASES,
} from './workPhases.ts'

/**
 * The result keeps the order of WORK_PHASES, and the comparisons below depend on that order.
 */
const sourcesOf = (to: string) => WORK_PHASES.filter((from) => canTransitionWorkPhase(from, to))

test('a work ends only where its end was checked or recorded', () => {
  expect(sourcesOf('succeeded')).toEqual(['finalizing'])
  expect(sourcesOf('canceled')).toEqual(['cancel_requested'])
  for (const ended of TERMINAL_WORK_PHASES) {
    expect(isTerminalWorkPhase(ended)).toBe(true)
    expect(
      WORK_PHASES.filter((to) => canTransitionWorkPhase(ended, to)),
      ended,
    ).toEqual([])
  }
  // These two have no transitions, as the loop has just shown; reopening is a separate permission.
  expect(WORK_PHASES.filter(canReopenWorkPhase)).toEqual(['succeeded', 'incomplete'])
})

test('every work that goes on can be stopped, and can come to an end', () => {
  // A stop already requested is left out, for cancel_requested does not lead to itself.
  const open = WORK_PHASES.filter((phase) => !isTerminalWorkPhase(phase) && phase !== 'cancel_requested')
  expect(sourcesOf('cancel_requested')).toEqual(open)
})

// Waiting work has to pass through resume_queued before it runs. "constructor" is inherited by
// every plain object: without the own-key check the lookup would find a function and fail on
// includes.
test.each([
  ['queued', 'handover_pending', true],
  ['handover_pending', 'queued', true],
  ['waiting_input', 'running', false],
  ['running', 'attempt_stopping', true],
  ['constructor', 'name', false],
])('%s to %s: %s', (from, to, allowed) => {
  expect(canTransitionWorkPhase(from, to)).toBe(allowed)
})

test('a published report stays, and a held one waits its turn again', () => {
  expect(REPORT_STATES.filter((to) => canTransitionReportState('published', to))).toEqual([])
  expect(REPORT_STATES.filter((to) => canTransitionReportState('held_origin_unavailable', to))).toEqual([
    'pending',
  ])
  // The conversation may be found busy any number of times.
  expect(canTransitionReportState('waiting_origin_idle', 'waiting_origin_idle')).toBe(true)
})

// The stop reason and the blocker kind tell apart works in the same phase. A success without a
// report state reads as still reporting, and an unknown phase reads as failed instead of throwing.
test.each([
  [{ phase: 'queued' }, '等待开始'],
  [{ phase: 'attempt_stopping', stopReason: 'pause' }, '正在暂停'],
  [{ phase: 'attempt_stopping', stopReason: 'revision' }, '正在停下，按新要求处理'],
  [{ phase: 'waiting_input', blockerKind: 'paused' }, '已暂停'],
  [{ phase: 'waiting_input', blockerKind: 'missing_input' }, '等你补充'],
  [{ phase: 'handover_pending' }, '等这一轮结束后接手'],
  [{ phase: 'succeeded' }, DISPLAY_STATUS_LABELS.reporting],
  [{ phase: 'succeeded', reportState: 'published' }, DISPLAY_STATUS_LABELS.delivered],
  [{ phase: 'succeeded', reportState: 'held_origin_unavailable' }, DISPLAY_STATUS_LABELS.held],
  [{ phase: 'unheard-of' }, DISPLAY_STATUS_LABELS.failed],
])('%o reads %s', (work, label) => {
  expect(DISPLAY_STATUS_LABELS[deriveDisplayStatus(work)]).toBe(label)
})
