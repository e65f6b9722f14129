/*
 * Checks the line that says who answers for a fact, and the wording an employee uses about it, for
 * active, corrected and voided facts.
 */
import { expect, test } from 'vitest'
import { buildFactResponsibility, describeFactInUserWords } from './factWording.ts'

const active = { status: 'active', actorKind: 'human', confirmedByName: '甲' }
const superseded = { ...active, status: 'superseded' }

test('an active fact names its signer', () => {
  // Months count from zero, so 0 is January. The date is built in local time, and the expected
  // text holds the same local hour whatever zone the test runs in.
  const confirmedAt = new Date(2026, 0, 5, 9, 0)
  expect(buildFactResponsibility({ ...active, confirmedAt })?.text).toBe('已确认 · 甲 · 2026-01-05 09:00')
  expect(buildFactResponsibility({ status: 'active', actorKind: 'rule' })?.text).toBe('规则自动确认 · 未署名')
  expect(buildFactResponsibility(null)).toBeNull()
})

test('a corrected fact leads to the valid one, or says why it can’t', () => {
  const current = { factId: 'fact_2' }
  expect(buildFactResponsibility(superseded, { current, correctReason: '金额有误' })).toEqual({
    text: '已被更正 · 当前有效的是',
    detail: '原因：金额有误',
    current,
    tone: 'warning',
  })
  // A reason in place of a factId names no fact, so current comes back as null and the text
  // explains how to go on.
  expect(buildFactResponsibility(superseded, { current: { reason: 'truncated' } })).toMatchObject({
    text: '已被更正 · 当前有效版本在更晚的层级，链已截断，请沿「更正为」逐级打开',
    current: null,
  })
  expect(buildFactResponsibility(superseded)?.text).toBe('已被更正 · 更正后的版本已作废，当前没有有效版本')
})

test('employees say of a fact whether it still counts', () => {
  expect(describeFactInUserWords(active, '甲')).toMatchObject({
    status: '已确认',
    responsibility: '已确认 · 甲',
  })
  expect(describeFactInUserWords(superseded, '甲').conclusion).toBe('这一笔已被更正，不能再作为结论依据。')
  expect(describeFactInUserWords({ status: 'voided' }).conclusion).toBe('已作废，不能作为结论依据。')
})
