/*
 * Runs endOfRun over a table of ways in which a run can end, then over the different sources of a
 * stop. Each row lays a few fields over a fresh test turn and names only the parts of the end that
 * matter to it, as toMatchObject ignores the rest.
 */
import { expect, it } from 'vitest'
import { AppError } from '../../../../base/errors.ts'
import { createLiveSessionBusyError } from '../errors.ts'
import type { Turn } from '../openRun.ts'
import { createTestTurn, resultOf } from '../testTurn.ts'
import { endOfRun } from './outcome.ts'

/**
 * Reaching a limit is no failed call, so it is told by its error kind and carries no error to
 * throw on.
 */
const limit = resultOf({ subtype: 'error_max_turns', is_error: true })
/**
 * Its error text names a path, which must not reach the user; the row expects the general words
 * instead.
 */
const failure = resultOf({ subtype: 'error_during_execution', is_error: true, errors: ['ENOENT /x'] })
const stopped = new Error('Operation aborted')
const GAVE_UP = expect.stringContaining('意外中断')

it.each<[how: string, turn: Partial<Turn>, thrown: unknown, expected: object]>([
  ['a reply', { finalResult: resultOf({}) }, null, { status: 'completed', error: null, text: null }],
  [
    'a limit',
    { finalResult: limit },
    null,
    { status: 'failed', error: null, errorKind: 'max_turns_exceeded' },
  ],
  ['a failure in the midst of it', { finalResult: failure }, null, { status: 'failed', text: GAVE_UP }],
  [
    'a refusal by the house',
    {},
    createLiveSessionBusyError(),
    { status: 'failed', text: expect.stringContaining('上一条消息'), error: { code: 'LIVE_SESSION_BUSY' } },
  ],
  // What was not written for a reader may speak of files and tables.
  ['a fault', {}, new TypeError('rows is undefined'), { status: 'failed', text: GAVE_UP, isShown: false }],
  ['a broken pipe', {}, new AppError('AGENT_EXITED', 'exit 1'), { errorKind: 'engine_error', text: GAVE_UP }],
])('%s is one end and no other', (_how, given, thrown, expected) => {
  expect(endOfRun(Object.assign(createTestTurn().turn, given), thrown)).toMatchObject(expected)
})

// All rows throw the same abort error, so only the flags on the turn can tell them apart.
it.each<[who: string, turn: Partial<Turn>, expected: object]>([
  ['the user', {}, { status: 'aborted', error: null, text: null }],
  [
    'the watchdog',
    { livenessTimedOut: true },
    { status: 'timed_out', isShown: true, error: { code: 'RUN_TIMED_OUT' } },
  ],
  ['the server', { endedByShutdown: true }, { status: 'failed', error: { code: 'SERVER_STOPPED' } }],
])('a stop by %s is told as such, though the agent fails the same way each time', (_who, given, expected) => {
  const { turn } = createTestTurn()
  // Marked in each row, which also pins the order of the checks: the watchdog and the shutdown
  // must be asked about before the abort, or both would end as "aborted".
  turn.handle.markAborted()
  expect(endOfRun(Object.assign(turn, given), stopped)).toMatchObject(expected)
})
