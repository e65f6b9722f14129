/*
 * Checks which prohibitions in prose count as contradicting arguments that have worked. Both
 * tables run their texts against one shared map of paths, and the last test covers how a tool is
 * recognised by name.
 */
import { expect, test } from 'vitest'
import { findSuccessContradictions, mentionsTool } from './successContradictions.ts'

const LIST = 'mcp__oa__workflow_list'
const paths = new Map([
  [LIST, new Set(['condition.resultDataParam.keyword', 'condition.unOperatorParam.needUnOperators'])],
  ['mcp__oa__workflow_detail', new Set(['bill_no'])],
])
const fields = (text: string) => findSuccessContradictions(text, paths).map(({ field }) => field)

test.each([
  ['NEVER pass resultDataParam or unOperatorParam to workflow_list.', ['resultDataParam', 'unOperatorParam']],
  ['调用 workflow_list 时不要传 resultDataParam', ['resultDataParam']],
  ['workflow_list 不支持 unOperatorParam', ['unOperatorParam']],
  ['unOperatorParam is not supported', ['unOperatorParam']],
  ['Pass unOperatorParam, and never pass resultDataParam.', ['resultDataParam']],
])('%s: forbids what has worked', (text, expected) => {
  expect(fields(text)).toEqual(expected)
})

// Various hurdles stop these: `unOperatorParam.keyword` is no run of parts in a known path, "if"
// and "at" make a sentence conditional, and "omit" or 漏 demands the argument instead.
test.each([
  'Never pass unOperatorParam.keyword.',
  'Never pass unOperatorParam to workflow_detail.',
  'Do not pass resultDataParam at the top level.',
  'Do not pass resultDataParam if the list is larger than 100.',
  'Do not omit resultDataParam.',
  '不要漏掉 resultDataParam',
  '不要修改 resultDataParam',
  'Never pass keyword alone; pass resultDataParam.',
  'Never use the name or type.',
])('%s: forbids nothing for certain', (text) => {
  expect(fields(text)).toEqual([])
})

test('a tool is mentioned by a name that is no everyday word', () => {
  expect(mentionsTool('first call workflow_list.', LIST)).toBe(true)
  expect(mentionsTool('make a list', 'mcp__x__list')).toBe(false)
  // Underscores are word characters, so the split keeps `mcp__other__workflow_list` as one word,
  // which differs from `workflow_list`.
  expect(mentionsTool('use mcp__other__workflow_list', LIST)).toBe(false)
})
