/*
 * Checks the sentences that tell a record's state: responsibility, tooltip, the words an employee
 * repeats, conclusion and source. Most expectations are complete strings, so a changed word or
 * separator in the wording modules fails here. One corrected record, confirmed by a rule and
 * corrected by a person, serves several tests.
 */
import { expect, test } from 'vitest'
import { describeRecordConclusion } from './recordConclusion.ts'
import {
  buildRecordChipTooltip,
  buildRecordResponsibility,
  describeRecordInUserWords,
  describeRecordSourceKind,
  RECORD_STATES,
} from './recordWording.ts'

/** Local time, as whoever shows it has it. */
const at = new Date(2026, 9, 2, 14, 5).toISOString()

// Columns are state, responsible, text and detail. An empty importedFrom still means an import,
// unlike a missing one; an unknown state reads as unconfirmed, and a time that can't be parsed
// stays as written.
test.each([
  ['candidate', { name: '丙', at, reason: '缺发票' }, '待补 · 丙 提出于 2026-10-02 14:05', '原因：缺发票'],
  ['saved', { name: '丙', at }, '尚未有人确认 · 丙 记于 2026-10-02 14:05', null],
  ['saved', { name: null }, '尚未有人确认 · 未署名 记下', null],
  ['saved', { importedFrom: '花名册 v3' }, '尚未有人确认 · 随「花名册 v3」导入', null],
  ['saved', { importedFrom: '', at }, '尚未有人确认 · 随发布导入于 2026-10-02 14:05', null],
  ['confirmed', { kind: 'human', name: '甲', at }, '已确认 · 甲 · 2026-10-02 14:05', null],
  ['confirmed_drifted', { kind: 'rule', name: '核对规则' }, '规则自动确认 · 核对规则', null],
  ['voided', { name: '甲', reason: '录错了' }, '已作废 · 原因：录错了', '不再作为有效结论'],
  ['voided', {}, '已作废', '不再作为有效结论'],
  ['deleted', { name: '甲' }, '已删除 · 甲', null],
  ['unheard-of', { name: '甲', at: '昨天' }, '尚未有人确认 · 甲 记于 昨天', null],
])('%s, %o', (state, responsible, text, detail) => {
  // The tone goes unchecked; current is null because only the corrected state fills it.
  expect(buildRecordResponsibility({ state, responsible })).toMatchObject({ text, detail, current: null })
})

/**
 * Revision 1 was confirmed and 2 is the present one, which puts both numbers into the conclusion.
 */
const corrected = {
  state: 'corrected',
  responsible: {
    kind: 'human',
    name: '乙',
    at,
    original: { kind: 'rule', name: '花名册核对规则', at, revision: 1 },
    current: { factId: 'fact_2', label: 'E-001' },
  },
  confirmedRevision: 1,
  revision: 2,
}

test('whoever corrected a record is never said to have confirmed it', () => {
  const line = buildRecordResponsibility(corrected)
  expect(line.detail).toBe(
    '乙 更正于 2026-10-02 14:05；原确认：规则自动确认（花名册核对规则） · 2026-10-02 14:05 · 第 1 版',
  )
  expect(line.current).toEqual({ factId: 'fact_2', label: 'E-001' })
  // coversCurrent must be given: without it a corrected record has no default, and the conclusion
  // would be undecided. Both times disappear from these words, while the revision stays.
  expect(describeRecordInUserWords({ ...corrected, coversCurrent: false })).toEqual({
    status: '已被更正',
    responsibility: '已被更正 · 当前有效的是 乙 更正；原确认：规则自动确认（花名册核对规则） · 第 1 版',
    conclusion: '当前第 2 版还没有人确认，不能作为结论依据；已有的确认只覆盖第 1 版。',
  })
})

// A missing or null coversCurrent falls back on the state: true for confirmed, false for
// confirmed_drifted, undecided for corrected. Voided and saved ignore even true.
test.each([
  ['confirmed', undefined, true, '当前内容已确认，可以作为结论依据。'],
  ['confirmed', false, false, '当前内容还没有人确认，不能作为结论依据；已有的确认只覆盖改动之前的内容。'],
  [
    'confirmed_drifted',
    undefined,
    false,
    '当前内容还没有人确认，不能作为结论依据；已有的确认只覆盖改动之前的内容。',
  ],
  ['corrected', true, true, '以更正后当前有效的那一笔为准，它覆盖当前内容，可以作为结论依据。'],
  [
    'corrected',
    null,
    null,
    '读不出当前有效的确认是否覆盖现在的内容，先不要下"算数"的结论，请用户打开这条核对。',
  ],
  ['voided', true, false, '已作废，不能作为结论依据。'],
  ['saved', true, false, '还没有人确认，不能作为结论依据。'],
])('%s covering the current content: %s', (state, coversCurrent, usable, sentence) => {
  expect(describeRecordConclusion({ state, coversCurrent })).toEqual({ usable, sentence })
})

test('a record changed after its confirmation says which version counts', () => {
  const drifted = { state: 'confirmed_drifted', responsible: { name: '甲', at }, businessKey: 'E-001' }
  const revisions = { confirmedRevision: 2, revision: 5 }
  expect(buildRecordChipTooltip({ ...drifted, ...revisions, datasetLabel: '花名册' }).split('\n')).toEqual([
    'E-001',
    '已确认 · 甲 · 2026-10-02 14:05',
    '花名册 · 第 5 版',
    '确认的是第 2 版，这条之后又改到第 5 版，确认不覆盖之后的修改。',
  ])
  // The employee's wording adds a closing sentence that the tooltip lacks.
  expect(describeRecordInUserWords({ ...drifted, ...revisions }).drift).toBe(
    '确认的是第 2 版，这条之后又改到第 5 版，确认不覆盖之后的修改。当前这一版还没有人确认。',
  )
  expect(describeRecordInUserWords(drifted).drift).toMatch(/^这条记录在确认之后又改过/)
  expect(buildRecordChipTooltip(null)).toBe('引用无法解析')
})

test('what employees repeat holds no codes and no times', () => {
  for (const state of RECORD_STATES) {
    const words = Object.values(describeRecordInUserWords({ ...corrected, state })).join()
    // Rejects three lowercase letters or underscores in a row, a year with its hyphen, and the
    // ASCII colon of a clock time; the full-width colon of the Chinese text passes.
    expect(words, state).not.toMatch(/[a-z_]{3}|\d{4}-|:/)
  }
})

test('a record’s source is told in words', () => {
  expect(describeRecordSourceKind({ kind: 'package', importedFrom: 'v3' })).toBe('随「v3」导入')
  expect(describeRecordSourceKind({ kind: 'package' })).toBe('随发布导入')
  expect(describeRecordSourceKind(null)).toBe('员工写入')
})
