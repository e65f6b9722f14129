/*
 * Runs lists of Chinese phrases through the intent rules and the quote check, and holds for each
 * rule both what it must take and what it must leave. The whole-message brake is judged by the
 * action it returns, the clause-wise rules by a yes and a no list. Nothing is shared between the
 * tests, so a new phrase only has to join the right list.
 */
import { expect, test } from 'vitest'
import {
  hasExplicitContinueIntent,
  hasExplicitNarrowingIntent,
  hasExplicitStopIntent,
  quoteAnchored,
  roomBrakeIntent,
} from './userIntent.ts'

test('a short command to a work is one, and talk is not', () => {
  // Keyed by the expected action; "none" stands for the null that roomBrakeIntent returns for
  // talk.
  const brakes = {
    stop: [
      ...['停下', '@Mivo 停下吧', '取消', '停！', '@Oza 停止这件工作', '算了，不用做了'],
      ...['不做了', '把它停了', '把这个任务取消掉'],
    ],
    pause: ['先暂停一下', '暂停', '先停一下', '先停下吧', '停一下'],
    continue: ['继续', '那就继续吧！', '接着做', '好的，继续处理', '@ mivo 继续'],
    none: [
      ...['这个不用了解', '算了，换个问法', '别停', '先别继续', '不要取消', '为什么停下了', '', '@Mivo'],
      ...['停了？', '取消了?', '不做了？', '停下？', '继续？', '停了', '停下来了', '停了吗'],
      ...['继续上次那个话题我们聊聊报表口径', '停车场在哪', '没停吧', '不继续了', '停下来等我补材料再说'],
    ],
  }
  for (const [action, texts] of Object.entries(brakes)) {
    // Each result is paired with its text, so a failure shows which phrase was misread.
    expect(texts.map((text) => [text, roomBrakeIntent(text) ?? 'none'])).toEqual(
      texts.map((text) => [text, action]),
    )
  }
})

/** Each rule with what it has to take and what it has to leave. */
const INTENTS: [name: string, rule: (text: string) => boolean, yes: string[], no: string[]][] = [
  [
    'stop',
    hasExplicitStopIntent,
    [
      ...['先停下这个汇总吧', '算了，不用做了', '这个先停下', '把周报取消掉', '能停一下吗？', '别做了'],
      ...['周汇总不要了', '停止', '帮我终止这件工作'],
    ],
    [
      ...['不要停，继续', '看看进度', '进度怎么样', '为什么停了？', '是不是取消了', '停下的话会怎样？'],
      ...['停了？', '取消了?', '不做了么', '停下来了，是吗？', '这个不做了，对吧'],
      ...['把停车费也算进去', '汇总停止合作的客户', '已取消的订单不算', '别取消'],
    ],
  ],
  [
    'continue',
    hasExplicitContinueIntent,
    ['好的，继续吧', '接着做', '额度恢复了，你继续', '可以继续了'],
    ['先别继续', '还不能继续', '继续了吗？', '材料补上了', '不用继续做了'],
  ],
  [
    'narrow',
    hasExplicitNarrowingIntent,
    [
      ...['不等了，这次只要已有的三个部门', '去掉市场部', '先按现有的出', '销售部这次不算', '只做财务部'],
      '市场部不用统计了',
    ],
    ['销售部的补上了', '不要只做财务部', '别漏掉销售部', '每个部门都要', '能只做一个部门吗？为什么不行'],
  ],
]

test.each(INTENTS)(
  'an explicit wish to %s is found, and nothing else is taken for one',
  (_, rule, yes, no) => {
    // Comparing the misjudged phrases with an empty list makes a failure name them.
    expect(yes.filter((text) => !rule(text))).toEqual([])
    expect(no.filter((text) => rule(text))).toEqual([])
  },
)

test('a quote is one only in the words that were said', () => {
  const said = ['@Mivo 这件事改成按部门分表，再出一版', '可以']
  // Blanks and punctuation don't count, so the first quote passes. "再出" does stand in the first
  // message, but quotes below four characters must equal a whole message, as "可以" does.
  const quotes = ['改成 按部门分表！', '改成按部门分表', '按部门拆开', '改', '再出', '可以', '']
  expect(quotes.filter((quote) => quoteAnchored(quote, said))).toEqual([
    ...['改成 按部门分表！', '改成按部门分表', '可以'],
  ])
  expect(quoteAnchored('改成按部门分表', [])).toBe(false)
})
