/*
 * Runs decision requests through the check and expects one of its three outcomes. Most rows start
 * from a request that could be drawn and spoil one thing, so that a failing row points to a single
 * rule.
 */
import { expect, test } from 'vitest'
import { decisionOperability } from './decisionOperability.ts'

const permission = { type: 'permission_request', toolName: 'Write', action: 'write', target: 'a.txt' }
/**
 * Wraps questions in a valid envelope; called without arguments it gives the empty list, which
 * can't be drawn.
 */
const ask = (...questions: object[]) => ({
  schemaVersion: 1,
  protocol: 'ask_user_question',
  input: { questions },
})

// The row with `requestRef` is 'loading' despite its unknown protocol, because the reference is
// looked at first; the protocol matters only for a request that is held inline.
test.each([
  ['ready', 'a permission', { schemaVersion: 1, protocol: 'permission_request', input: permission }],
  ['ready', 'choices', ask({ question: '哪个？', options: ['甲'] })],
  ['ready', 'a form field', ask({ prompt: '日期？', inputs: [{ name: 'day' }] })],
  ['ready', 'a schema', ask({ text: '日期？', schema: { properties: { day: {} } } })],
  ['loading', 'a stored request', { schemaVersion: 1, requestRef: 'r1', protocol: 'other' }],
  [
    'unrenderable',
    'a permission without its target',
    { schemaVersion: 1, protocol: 'permission_request', input: { ...permission, target: undefined } },
  ],
  [
    'unrenderable',
    'a question without a way to answer',
    ask({ question: '哪个？', options: [] }, { question: '好？' }),
  ],
  [
    'unrenderable',
    'one such question among others',
    ask({ question: '哪个？', options: ['甲'] }, { question: '好？' }),
  ],
  ['unrenderable', 'a question without text', ask({ question: ' ', options: ['甲'] })],
  ['unrenderable', 'no questions', ask()],
  [
    'unrenderable',
    'another protocol',
    { ...ask({ question: '哪个？', options: ['甲'] }), protocol: 'other' },
  ],
  ['unrenderable', 'a later version', { ...ask({ question: '哪个？', options: ['甲'] }), schemaVersion: 2 }],
  ['unrenderable', 'nothing', null],
])('%s: %s', (expected, _name, request) => {
  expect(decisionOperability(request)).toBe(expected)
})
