/*
 * Tests both ends of a takeover's turn: how the last reply is split into a question or a result,
 * and how the prompt is built so that only a short title counts as the user's words.
 */
import { expect, test } from 'vitest'
import { userWordsOf } from '../../../../contracts/conversation/injectedPromptContext.ts'
import { buildTakeoverPrompt, splitTakeoverReply, type TakeoverTurn } from './takeoverPrompt.ts'

test.each([
  ['[[追问]]\n要哪几个部门？', true, '要哪几个部门？'],
  ['[Oza]\n[[追问]] 要哪几个部门？', true, '要哪几个部门？'],
  ['[[追问]]\r\n【欧扎】：要哪几个部门？', true, '要哪几个部门？'],
  ['[Oza] 好了', false, '好了'],
  ['没有用 [[追问]]，直接办好了', false, '没有用 [[追问]]，直接办好了'],
])('the last word of a takeover: %j', (reply, question, text) => {
  // The marker counts only at the beginning, after a label at most; in the middle of a sentence it
  // stays in the text.
  expect(splitTakeoverReply(reply)).toEqual({ question, text })
})

test('whoever looks into the session sees what it is about, and the agent everything', () => {
  const turn: TakeoverTurn = {
    takeover: { kind: 'follow', trigger: 'mouth' },
    room: { displayName: '费用空间', workspaceId: 'finance', employeeName: '小王' },
    inbound: { text: '跟一下这件事' },
    resume: false,
    guide: '【指南】',
    workFacts: '【工作事实】',
  }
  const first = buildTakeoverPrompt(turn).prompt
  expect(userWordsOf(first)).toBe('跟进：费用空间')
  // With the `s` flag the dots cross line ends, so this fixes the order of the parts as well.
  expect(first).toMatch(/【指南】.*「费用空间」（员工：小王）.*“跟一下这件事”.*【工作事实】/s)
  const menu = { ...turn, takeover: { kind: 'follow', trigger: 'menu' }, inbound: { text: null } } as const
  expect(buildTakeoverPrompt(menu).prompt).toContain('没有附带原话')
  const answer = buildTakeoverPrompt({ ...turn, resume: true, inbound: { text: '财务部' } }).prompt
  expect([userWordsOf(answer), answer.includes('【指南】')]).toEqual(['回答：财务部', false])
})
