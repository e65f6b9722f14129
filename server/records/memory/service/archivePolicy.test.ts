/*
 * Checks which turns are left out of the archive, and into which text a stated preference is
 * turned.
 */
import { expect, test } from 'vitest'
import { preferenceMessages, shouldSkipArchiveForPureRetrieval } from './archivePolicy.ts'

// The fourth row is kept for its second sentence, the last for its length: 76 + 5 = 81 characters,
// where 80 are allowed.
test.each([
  ['项目什么时候交付？', true],
  ['什么时候交付，谁确认的？ ', true],
  ['交付了吗', true],
  ['什么时候交付？对了，改期到 10 月了', false],
  ['改期到 10 月了', false],
  [`${'很'.repeat(76)}长的问题？`, false],
])('%s: a question alone is not remembered when the memory has answered it', (userMessage, isSkipped) => {
  expect(shouldSkipArchiveForPureRetrieval({ userMessage, memoryInjected: true })).toBe(isSkipped)
  expect(shouldSkipArchiveForPureRetrieval({ userMessage, memoryInjected: false })).toBe(false)
})

test('what people like is told in words that the service can read', () => {
  // The messages follow the table of preferences, not the sentence, so response_style precedes
  // verbosity.
  const told = preferenceMessages('请简洁一点，先给结论再展开').map(({ parts }) => parts[0])
  expect(told).toEqual([
    {
      type: 'text',
      text: '[记忆类型: user_preference] [标签: user-preference, response_style] [置信度: 0.95] 用户偏好 · response_style\n用户偏好：summary_first\nresponse_style=summary_first',
    },
    { type: 'text', text: expect.stringContaining('verbosity=concise') },
  ])
})
