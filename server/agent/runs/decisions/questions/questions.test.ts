/*
 * Checks the path from raw options to automatic answers, the way of a form to a card and back, and
 * the removal of the question tool's blocks from messages. The form tests share the small builder
 * `form` and the samples `login`, `level` and `urgent`. One login case takes its answer from
 * buildAutoAskUserQuestionAnswer, so that both halves are tested together.
 */
import { expect, test } from 'vitest'
import { buildAutoAskUserQuestionAnswer, normalizeAskUserQuestionOptions } from './automaticAnswers.ts'
import { buildElicitationQuestion, buildElicitationResult } from './elicitationForms.ts'
import { stripInteractionBridgeBlocks } from './interactiveTools.ts'

test('options come in many forms', () => {
  const named = (...labels: string[]) => labels.map((label) => ({ value: label, label }))
  expect(normalizeAskUserQuestionOptions('1. 红\n\n- 蓝 \n')).toEqual(named('红', '蓝'))
  // The second option has no value, so its id 7 serves as one, and the extra hint stays. The empty
  // text and the empty record are named by their places, 3 and 4.
  expect(normalizeAskUserQuestionOptions(['红', { id: 7, title: '蓝', hint: 'x' }, '', {}])).toEqual([
    { value: '红', label: '红' },
    { id: 7, title: '蓝', hint: 'x', value: 7, label: '蓝' },
    { value: 'option_3', label: '选项 3' },
    { value: 'option_4', label: '选项 4' },
  ])
  expect(normalizeAskUserQuestionOptions(7)).toEqual([])
})

/**
 * Built so that each rule picks another letter: the first option is a, the marked one b, and the
 * default in some rows c.
 */
const options = ['a', { value: 'b', recommended: true }, 'c']
test.each([
  ['the default before the marked one', { question: '?', options, default: 'c' }, undefined, 'c'],
  [
    'the marked one when the wanted one is missing',
    { question: '?', options, recommended: 'd' },
    undefined,
    'b',
  ],
  ['the first one', { question: '?', options: ['a', 'c'] }, undefined, 'a'],
  ['always the first one', { question: '?', options, default: 'c' }, 'firstOption', 'a'],
  ['nothing', { question: '?', options }, 'assumeAndContinue', '继续执行'],
  ['a list', { question: '?', options, multiSelect: true }, 'assumeAndContinue', ['继续执行']],
  [
    'each field',
    { question: '?', fields: [{ name: 'x', enum: [1, 2] }, { type: 'boolean' }, { id: 'y', default: 3 }] },
    undefined,
    { x: 1, field_2: true, y: 3 },
  ],
] as const)('an unattended run chooses %s', (_name, question, strategy, expected) => {
  // The questions have no header, so the answer is filed under the question's text.
  const answers = { '?': expected }
  const chosen = { answers, answer: expected, selection: expected, choice: expected, autoSelected: true }
  expect(buildAutoAskUserQuestionAnswer({ questions: [question] }, strategy)).toEqual(chosen)
})

test('questions with the same header keep their answers apart', () => {
  // The second 颜色 is already taken and falls back to its index, 1.
  const questions = ['a', 'b'].map((value) => ({ header: '颜色', question: value, options: [value] }))
  expect(buildAutoAskUserQuestionAnswer({ questions }).answers).toEqual({ 颜色: 'a', question_1: 'b' })
})

/**
 * Without a mode the request is read as a form, and by default no field is required.
 */
const form = (properties: object, required: string[] = []) => ({
  serverName: 'forms',
  message: '好吗？',
  requestedSchema: { type: 'object', properties, required },
})
const login = { serverName: 'crm', message: '登录', mode: 'url', url: 'https://a.test' } as const
/**
 * Numbers in the enum make the text '12' depend on coerceSchemaValue.
 */
const level = { type: 'integer', enum: [1, 12] }
const urgent = { type: 'boolean', title: '加急？' }

// The last row has no fields to match: extractAnswerValue takes the first entry of `answers`,
// whatever its key, and finds the yes there.
test.each<[string, object, object, object]>([
  [
    'values of the right type',
    form({ level, urgent }),
    { answers: { level: '12', urgent: 'false' } },
    { level: 12, urgent: false },
  ],
  ['a label', form({ urgent }), { answers: { urgent: '是' } }, { urgent: true }],
  ['the only choice of a short form', form({ level }), { selection: 1 }, { level: 1 }],
  ['a confirmation', form({}), { answers: { forms: 'accept' } }, {}],
])('a form accepts %s', (_name, request, answer, content) => {
  // The casts let partial requests and answers past the parameter types.
  expect(buildElicitationResult(request as never, answer as never)).toEqual({ action: 'accept', content })
})

// In the first row `level` isn't required, yet a form with nothing chosen is declined. In the
// second the text can't be read as an integer, stays as it is and matches neither 1 nor 12. The
// timeout row has no `answers` record, so its bare cancel is passed on instead of becoming a
// decline.
test.each<[string, object, object, string]>([
  ['a form without a choice', form({ level }), { answers: {} }, 'decline'],
  ['a value that the form does not have', form({ level }), { answers: { level: '继续执行' } }, 'decline'],
  ['a missing field', form({ level, urgent }, ['level']), { answers: { urgent: true } }, 'decline'],
  ['no word at all', form({}), {}, 'decline'],
  ['the end of its time', form({ level }), { selection: 'cancel', reason: 'timeout' }, 'cancel'],
  ['a login that was given up', login, { answer: 'cancel' }, 'cancel'],
  ['a login that nobody has answered', login, {}, 'cancel'],
  ['a login', login, buildAutoAskUserQuestionAnswer({ questions: [{ options: ['accept'] }] }), 'accept'],
])('%s is answered as it is', (_name, request, answer, action) => {
  // The exact comparison also shows that a refusal, or a finished login, carries no content.
  expect(buildElicitationResult(request as never, answer as never)).toEqual({ action })
})

test('a form is shown as choices, or not at all', () => {
  // Only the listed parts are compared, so fields such as allowOther may differ here. `level` has
  // neither title nor description and is asked by its name.
  expect(buildElicitationQuestion(form({ level, urgent }))).toMatchObject({
    supported: true,
    input: {
      questions: [
        { header: 'level', question: 'level', options: [{ value: 1, label: '1' }, { value: 12 }] },
        { header: 'urgent', question: '加急？', options: [{ value: true }, { value: false }] },
      ],
    },
  })
  // `level` alone could be shown, but the free text `name` turns the whole form down.
  expect(buildElicitationQuestion(form({ level, name: { type: 'string' } }))).toEqual({
    supported: false,
    reason: 'Unsupported elicitation field: name',
  })
})

test('the page gets no block of the question tool, whose card it shows', () => {
  // Shared by the steps below, whose order matters: the first call notes t1, and only then is the
  // result for t1 recognized.
  const ids = new Set<string>()
  const text = { type: 'text', text: '好' }
  const call = { type: 'tool_use', id: 't1', name: 'mcp__interaction__ask_user_question' }
  const strip = (content: unknown, more = {}) =>
    stripInteractionBridgeBlocks({ type: 'assistant', message: { role: 'assistant', content }, ...more }, ids)

  // The key k1 goes with the block at its place, so keys and blocks stay aligned.
  expect(strip([call, text], { blockKeys: ['k1', 'k2'] })).toEqual({
    type: 'assistant',
    message: { role: 'assistant', content: [text] },
    blockKeys: ['k2'],
  })
  expect(strip([{ type: 'tool_result', tool_use_id: 't1' }])).toBeNull()
  const other = { message: { content: [{ type: 'tool_result', tool_use_id: 't2' }] } }
  // A result for an unknown id leaves the message alone, and the very same object comes back, not
  // a copy.
  expect(stripInteractionBridgeBlocks(other, ids)).toBe(other)
})
