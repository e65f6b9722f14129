/*
 * Pins the Chinese wording for a file's state, its tooltip and its version rows. Parts that aren't
 * known are left out together with their separators, so the shorter inputs matter as much as the
 * full ones.
 */
import { expect, test } from 'vitest'
import { buildFileChipTooltip, buildFileResponsibility, describeFileVersionRow } from './fileWording.ts'

/**
 * Month 9 is October, since months count from zero.
 */
const at = new Date(2026, 9, 2, 14, 5)

test.each([
  ['finalized', { name: '甲', at, version: 2 }, '定稿 · 甲 · 2026-10-02 14:05 · 第 2 版'],
  [
    'draft',
    { role: 'produced', name: '审核员', at, version: 1 },
    '草稿 · 第 1 版 · 审核员 在 2026-10-02 14:05 产出',
  ],
  ['draft', { role: 'produced', name: '审核员' }, '草稿 · 审核员 产出'],
  ['draft', { role: 'uploaded', at }, '草稿 · 你上传于 2026-10-02 14:05'],
  ['draft', { role: 'received' }, '草稿 · 随邮件附件登记'],
  // Nobody vouches for who made it, so nobody is named.
  ['draft', { name: '甲' }, '草稿 · 已登记'],
])('%s, %o', (state, responsible, text) => {
  expect(buildFileResponsibility({ state, responsible }).text).toBe(text)
})

test('a file’s reference tells what to know about the file before relying on it', () => {
  // Three versions differ here on purpose: the reference is pinned to 2, the final one is 1 and
  // the file now stands at 3, so a mix-up of any two would change the text.
  const file = {
    name: '周报.xlsx',
    kindLabel: '表格文件',
    state: 'finalized_drifted',
    presence: 'missing',
    version: 2,
    pinnedVersion: 2,
    finalizedVersion: 1,
    currentVersion: 3,
    sentCount: 2,
  }
  expect(buildFileChipTooltip(file).split('\n')).toEqual([
    '周报.xlsx',
    '表格文件 · 第 2 版',
    '文件已不在工作空间，已留存的版本仍能打开',
    '定稿的是第 1 版，这份文件之后又改到第 3 版，定稿不覆盖之后的修改。',
    '这是第 2 版，文件现在是第 3 版',
    '已发出 2 次',
  ])
  // A sent count of zero adds no line.
  const plain = {
    name: 'a.txt',
    state: 'draft',
    responsible: { role: 'uploaded' },
    currentVersion: 1,
    sentCount: 0,
  }
  expect(buildFileChipTooltip(plain)).toBe('a.txt\n草稿 · 你上传')
})

test('a version’s line leaves out what isn’t known', () => {
  const row = { version: 3, origin: 'run_output', actor: { type: 'employee', name: '审核员' }, at }
  // The fingerprint's 64 characters are cut to the first 12.
  expect(describeFileVersionRow({ ...row, fingerprint: 'a'.repeat(64) })).toBe(
    '第 3 版 · 员工产出 · 审核员 · 2026-10-02 14:05 · 指纹 aaaaaaaaaaaa',
  )
  // An origin of restored is expected to appear as it is.
  expect(describeFileVersionRow({ version: 1, origin: 'restored' })).toBe('第 1 版 · restored')
})
