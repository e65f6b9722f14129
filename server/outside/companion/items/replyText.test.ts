/*
 * Fixes how a reply becomes the text of an item: which part of a turn counts as the reply, what
 * sums it up, and how the rest is split into blocks.
 */
import { expect, test } from 'vitest'
import { answerTitle, finalReplyText, gistOf, splitBlocks } from './replyText.ts'

test('a reply is summed up by its own first sentence, when that is short', () => {
  // With its full stop this makes 40 characters, which still passes; one more gives null.
  const sentence = '好'.repeat(39)
  const cases: [text: string, gist: string | null][] = [
    [`${sentence}。还有别的。`, `${sentence}。`],
    [`${sentence}好。`, null],
    ['  \n可以报销', '可以报销'],
    ['第一句！第二句。', '第一句！'],
    ['- 一\n- 二', null],
    ['3. 第三条', null],
    ['', null],
  ]
  for (const [text, gist] of cases) expect(gistOf(text), text).toBe(gist)
  expect(answerTitle('问'.repeat(70))).toHaveLength(60)
  expect(answerTitle(' \n ')).toBe('你问的一件事')
})

test('a reply is shown in paragraphs and lists, without repeating its first sentence', () => {
  // The blank line between the second and third item ends the list, hence two of them.
  const text = '结论 B。\r\n\r\n## 理由\n因为\n - 一\n2、 二\n\n* 三\n完'
  expect(splitBlocks(text, { gist: '结论 B。' })).toEqual([
    { type: 'paragraph', text: '理由\n因为' },
    { type: 'bullets', items: ['一', '二'] },
    { type: 'bullets', items: ['三'] },
    { type: 'paragraph', text: '完' },
  ])
  // The first sentence stays when nothing else would be left to show.
  expect(splitBlocks('结论 B。', { gist: '结论 B。' })).toEqual([{ type: 'paragraph', text: '结论 B。' }])
})

test('the reply of a turn is what follows its last tool call', () => {
  const says = (uuid: string, ...content: object[]) => ({ uuid, message: { content } })
  const text = (words: string) => ({ type: 'text', text: words })
  const entries = [
    says('a', text('我先看一下。'), { type: 'tool_use' }),
    says('other', text('不相干')),
    says('b', text('看完了，'), text('结论是 A。')),
  ]
  expect(finalReplyText(entries, new Set(['a', 'b']))).toBe('看完了，\n\n结论是 A。')
  // The only text of this entry comes before its tool call, so there is no reply yet.
  expect(finalReplyText(entries, new Set(['a']))).toBeNull()
})
