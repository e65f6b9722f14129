/*
 * Checks the words that an executor is told about a work: the first prompt, the handover of a
 * claimed job, and the continuation after a changed contract or new supplements. The builders only
 * turn records into text, so plain objects cast to the record types are enough and no store is
 * needed.
 */
import { expect, test } from 'vitest'
import { userWordsOf } from '../../../../contracts/conversation/injectedPromptContext.ts'
import type { SupplementBody, Work, WorkInput } from '../store/records.ts'
import { contract } from '../store/testStore.ts'
import {
  buildClaimHandoverPrompt,
  buildContinuationPrompt,
  buildDelegatedWorkPrompt,
  continuationTurnOf,
  type RevisionContext,
  wrapContinuationTurn,
} from './workPrompt.ts'

/**
 * Both instants are midnight in Shanghai, one written in UTC and one with its offset: 16:00Z on
 * the 18th is 00:00 on the 19th. The prompt therefore has to show bare dates.
 */
const work = {
  title: '周汇总',
  contract: {
    ...contract,
    period: {
      from: '2026-10-18T16:00:00.000Z',
      toExclusive: '2026-10-26T00:00:00+08:00',
      timezone: 'Asia/Shanghai',
      dateField: '入账日',
      cutoffRule: 'fixed_at_acceptance',
    },
  },
  contractRevision: 2,
  originKind: 'claimed',
  target: { executor: { kind: 'workspace' } },
  priorDeliveries: Array.from({ length: 25 }, (_, n) => ({
    deliveryId: `dlv_${n}`,
    revision: 1,
    title: `表${n}`,
  })),
} as unknown as Work

/**
 * Only the first 12 digits are told, without the `sha256:` in front.
 */
const file = { kind: 'workspace_file', path: 'review.csv', acceptedFingerprint: `sha256:${'a'.repeat(64)}` }
const inputs = [file as WorkInput]
/**
 * `items` has to be there, since describing a supplement walks through it.
 */
const supplement = (body: Partial<SupplementBody>) => ({ body: { items: [], ...body } as SupplementBody })

test('an employee hears the same of the same work, and everything that it rests on', () => {
  const prompt = buildDelegatedWorkPrompt(work, inputs)
  expect(buildDelegatedWorkPrompt(work, inputs)).toBe(prompt)
  expect(prompt).toContain('2026-10-19 起，到 2026-10-26 之前')
  expect(prompt).toContain('review.csv（内容指纹 aaaaaaaaaaaa）')
  expect(prompt).toMatch(/- report（必需，正式交付）.*submit_work_outcome/s)
  expect(buildDelegatedWorkPrompt(work, [])).toContain('没有指定输入')
  const handover = buildClaimHandoverPrompt(work, inputs)
  // Of the 25 earlier deliveries the first 20 are told, 表0 to 表19.
  expect([handover.includes('表19，第 1 版'), handover.includes('表20')]).toEqual([true, false])
})

test.each<[RevisionContext['mode'], RegExp]>([
  ['reopened', /已经交付给用户.*表，第 1 版：在这份成果上发新版本/s],
  ['superseded', /按用户的要求停下了.*只供参考）：表，第 1 版/s],
  ['waiting', /已经有的成果：表，第 1 版/],
])('a changed agreement is told in the words of the business: %s', (mode, told) => {
  // The id is given so that the last check would notice if it got into the text.
  const deliveries = [{ deliveryId: 'dlv_1', revision: 1, title: '表' }]
  const diff = { addedRequirements: ['按部门分表'] }
  const revision = { mode, diff, userQuote: '按部门分开', deliveries }
  const text = buildContinuationPrompt({ work, revision, inputs })
  expect(text).toMatch(told)
  expect(text).toMatch(/第 2 版.*新加要求：按部门分表.*用户原话：「按部门分开」/s)
  expect(text).not.toMatch(/requirements|contract|revision|attempt|superseded|dlv_/)
})

test('what the user has said last is the message, and is not repeated', () => {
  const supplements = [
    supplement({ source: 'execution_session', text: '先做财务部' }),
    supplement({ source: 'execution_session', text: '明细放好了' }),
  ]
  // The last supplement becomes the turn because it has text from the execution session. It is
  // left out of the list by the identity of its body, so the earlier one is still quoted.
  const turn = continuationTurnOf(supplements)
  const host = buildContinuationPrompt({ work, supplements, turn })
  expect(host).toMatch(/「先做财务部」.*本轮消息正文/s)
  expect(host).not.toContain('明细放好了')
  expect(userWordsOf(wrapContinuationTurn(host, turn))).toBe('明细放好了')
  expect(userWordsOf(wrapContinuationTurn(host, null))).toBe('')
})
