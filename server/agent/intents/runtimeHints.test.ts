import { expect, test } from 'vitest'
import { buildRuntimeHint, formatRuntimeHintsForLog } from './runtimeHints.ts'

test('a stored hint carries its time, a passing one does not', () => {
  const at = '2026-01-01T00:00:00.000Z'
  expect(JSON.stringify(buildRuntimeHint('git', { matchedBy: 'message_keyword', reason: 'r', at }))).toBe(
    `{"availableNextRun":true,"matchedBy":"message_keyword","reason":"r","updatedAt":"${at}"}`,
  )
  expect(buildRuntimeHint('git', { matchedBy: 'x', evidence: {}, at: null })).toEqual({
    availableNextRun: true,
    matchedBy: 'x',
    reason: null,
  })
  const before = Date.now()
  const stamp = Date.parse(buildRuntimeHint('git', { matchedBy: 'x' }).updatedAt ?? '')
  expect(before <= stamp && stamp <= Date.now()).toBe(true)
  expect(() => buildRuntimeHint(' ', { matchedBy: 'x' })).toThrow(
    '[runtimeHints] buildRuntimeHint 需要意图 key',
  )
  expect(() => buildRuntimeHint('git', { matchedBy: '' })).toThrow('[runtimeHints] git 的 hint 缺 matchedBy')
})

test('file lists are copied for older readers, other evidence is not', () => {
  const files = { matchedFiles: ['a.xlsx'], matchedExtensions: ['.xlsx'] }
  const hint = buildRuntimeHint('spreadsheet', { matchedBy: 'x', evidence: files })
  expect(hint).toMatchObject({ evidence: files, ...files })
  expect(hint.matchedFiles).not.toBe(files.matchedFiles)
  const policy = buildRuntimeHint('git', { matchedBy: 'runtime_policy', evidence: { ruleId: 'git_x' } })
  expect(policy).not.toHaveProperty('ruleId')
})

test('the log tells the shape of hints and neither file names nor times', () => {
  const evidence = { matchedFiles: ['data/客户报价单.xlsx'], matchedExtensions: ['.xlsx'] }
  const spreadsheet = buildRuntimeHint('spreadsheet', { matchedBy: 'input_file', evidence, at: '2026-01-01' })
  const line = formatRuntimeHintsForLog({ spreadsheet, git: true })
  expect(JSON.parse(line)).toMatchObject({
    spreadsheet: { matchedBy: 'input_file', matchedFileCount: 1, matchedExtensions: ['.xlsx'] },
    git: { legacyValueType: 'boolean' },
  })
  expect(line).not.toMatch(/客户|2026/)
  expect(formatRuntimeHintsForLog(null)).toBe('{}')
})
