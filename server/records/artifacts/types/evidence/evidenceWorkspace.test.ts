/*
 * Checks the evidence workbench from the raw payload to the finished data, its preview, and the
 * decisions read back from it. Most tests go through buildFromData with the real suspect checks;
 * one puts in a check that throws. The helper payload makes a valid request that each test spoils
 * or extends in one place, and itemOf builds it and returns its first item with the codes of the
 * rules that applied.
 */
import { expect, test } from 'vitest'
import { createLog } from '../../../../base/log.ts'
import { createEvidenceWorkspace } from './evidenceWorkspace.ts'
import { runSuspectChecks } from './suspectChecks.ts'

/**
 * Log lines land in this array, so the check that fails on purpose prints nothing.
 */
const logged: string[] = []
const log = createLog((_level, line) => void logged.push(line))
const { buildFromData, normalizeDecisions, trigger } = createEvidenceWorkspace(log)

/**
 * Odd on purpose: a later test expects the width 100, page 1 for the text that is no number, and
 * the kind pdf despite the capitals.
 */
const source = { id: 's', path: '发票/1.PDF', width: 100.4, height: 50, page: '不是数' }
/**
 * The first argument overrides fields of the only item, the second whole keys of the payload,
 * items included.
 */
const payload = (item: object = {}, more: object = {}) => ({
  evidenceSources: [source],
  items: [{ id: 'i', evidenceId: 's', label: '金额', value: '1', ...item }],
  ...more,
})
/**
 * The codes are joined to one text: empty when no rule applied, separated by commas when several
 * did.
 */
const itemOf = (item: object, more = {}) => {
  const { items, checks } = buildFromData(payload(item, more), {}).data as {
    items: { severity: string; reason: string | null }[]
    checks: { applied: { code: string }[] }
  }
  return { ...items[0]!, codes: checks.applied.map(({ code }) => code).join() }
}

// Signs, currency marks, separators and closing zeros of an amount are form; a changed digit is
// not. "162.0" beside "1620" would pass if points were simply dropped, and "1.2.0" is no number
// whose last zero could go.
test.each([
  ['299.90', '-299.90', true],
  ['300.00', '¥300.00', true],
  ['1234.00', '1,234.00', true],
  ['88.00', '88.00元', true],
  ['1620', '￥1,620.0', true],
  ['0.50', '0.5', true],
  ['2026-07-19 14:46:17', '2026年7月19日 14:46:17', true],
  ['1620.01', '1620.10', false],
  ['162.0', '1620', false],
  ['1.2.0', '1.2', false],
  ['2026-07-18', '2026年7月19日', false],
  ['2026-07-19 14:46:17', '2026年7月19日 14:46:18', false],
  ['云服务-10000677209', '云服务-100006772093', false],
  ['299.80', '-299.90', false],
])('%s beside %s differs in its form only: %s', (value, sourceText, isForm) => {
  // No confidence or pattern is given, so the severity shows the comparison alone.
  expect(itemOf({ value, sourceText }).severity).toBe(isForm ? 'normal' : 'warning')
})

test('rules add what the agent has missed, and never take back what it says', () => {
  // 70 is read as percent, becomes 0.7 and falls below the 85% that hold when the payload names no
  // threshold.
  expect(itemOf({ confidence: 70 })).toMatchObject({ reason: 'OCR 置信度 70.0% 低于 85%，请核对' })
  // 0.9 would pass the usual 85%; only the payload's own threshold of 0.95 makes it suspect.
  expect(itemOf({ confidence: 0.9 }, { confidenceThreshold: 0.95 }).codes).toBe('low_confidence')
  // "INV-x" has 5 characters instead of 9 and misses the pattern too, yet only the pattern is
  // reported.
  expect(itemOf({ value: 'INV-x', pattern: '^INV-\\d+$', expectedLength: 9 })).toMatchObject({
    severity: 'error',
    codes: 'pattern_mismatch',
  })
  expect(itemOf({ value: '1'.repeat(27), expectedLength: 28 }).reason).toContain('27 位')
  const own = { severity: 'warning', reason: '看不清' }
  // An item that the agent already marked keeps its own words, and low confidence adds no code to
  // it.
  expect(itemOf({ ...own, confidence: 0.1 })).toMatchObject({ ...own, codes: '' })
  // A missed pattern still raises the warning to an error, but the agent's reason stays.
  expect(itemOf({ ...own, value: 'x', pattern: '^\\d' })).toMatchObject({
    severity: 'error',
    reason: '看不清',
  })

  // With a check that throws, the bench is still built, and the agent's own warning still counts
  // as a suspect.
  const failing = createEvidenceWorkspace(log, () => {
    throw new Error('broken')
  })
  const { data } = failing.buildFromData(payload(own), {})
  expect(data).toMatchObject({ checks: { applied: [], degraded: true }, summary: { suspectItems: 1 } })
})

test('a pattern that never ends costs a moment, and the others are still tested', () => {
  const item = (id: string, pattern: string, value: string) => ({
    ...payload().items[0]!,
    id,
    pattern,
    value,
  })
  // The first pattern backtracks exponentially over 40 letters before the "!", the second is no
  // valid expression. Neither may raise a finding, nor keep the third from being tested.
  const items = [item('a', '^(a+)+$', `${'a'.repeat(40)}!`), item('b', '(', 'x'), item('c', '^\\d$', 'x')]
  const startedAt = performance.now()
  const { data } = buildFromData({ ...payload(), items }, {})
  expect(performance.now() - startedAt).toBeLessThan(10_000)
  expect(data.checks).toMatchObject({ applied: [{ itemId: 'c', code: 'pattern_mismatch' }] })
})

// Each row replaces one key of a valid payload. The 530,000 characters of the large picture decode
// to about 397,500 bytes, so that row holds only while the limit counts the encoded text.
test.each([
  [{ evidenceSources: [] }, 'evidenceSources must contain at least one source'],
  [{ evidenceSources: [{ ...source, path: '' }] }, 'evidenceSources[0] needs either path'],
  [{ evidenceSources: [{ id: 's', dataUrl: 'data:text/html,x' }] }, 'must be a data:image/*;base64 URL'],
  [
    { evidenceSources: [{ id: 's', dataUrl: `data:image/png;base64,${'A'.repeat(530_000)}` }] },
    'exceeds 512KB',
  ],
  [{ evidenceSources: [{ ...source, width: 0 }] }, 'requires positive width/height'],
  [{ evidenceSources: [source, source] }, 'evidenceSources[].id must be unique'],
  [{ regions: [{ id: 'r', evidenceId: 'x' }] }, 'regions[0].evidenceId "x" does not match'],
  [
    { regions: [{ id: 'r', evidenceId: 's', bbox: { x: 0, y: 0, w: 'a' } }] },
    'regions[0].bbox.w must be a number',
  ],
  [
    { items: [{ id: 'i', evidenceId: 's', label: 'l', regionId: 'x' }] },
    'items[0].regionId "x" does not match',
  ],
  [{ items: ['x'] }, 'items[0] must be an object'],
])('%j is refused', (more, words) => {
  const refusal = { code: 'EVIDENCE_WORKSPACE_INVALID_PAYLOAD', message: expect.stringContaining(words) }
  expect(() => buildFromData(payload({}, more), {})).toThrow(expect.objectContaining(refusal))
})

test('a workbench shows its originals, and takes the decisions that can be used', () => {
  // The box is cut to the page: from x 0.9 only 0.1 of width is left, y -1 becomes 0, and the
  // height is rounded to five decimals.
  const region = { id: 'r', evidenceId: 's', bbox: { x: 0.9, y: -1, w: 5, h: 0.1234567 } }
  const built = buildFromData(payload({ value: 299.9 }, { mode: 'gate', regions: [region] }), {})
  expect(built).toMatchObject({
    requiresUserAction: true,
    title: '核验工作台 · 1 份原件 1 项',
    data: {
      evidenceSources: [{ kind: 'pdf', page: 1, width: 100 }],
      regions: [{ bbox: { x: 0.9, y: 0, w: 0.1, h: 0.12346 } }],
      items: [{ value: '299.9' }],
    },
  })
  // Of 25 errors 20 are listed, which leaves 5 for the closing line. Without a mode the heading is
  // that of the later check.
  const items = Array.from({ length: 25 }, (_, id) => ({ ...payload().items[0], id, severity: 'error' }))
  const { preview } = buildFromData({ ...payload(), items }, {})
  expect(preview!.fallbackMarkdown).toMatch(/可稍后核验.*- …另有 5 个疑点$/s)

  // The last three are dropped: a correction without its value, an unknown decision, and one
  // without an item.
  const decisions = [
    { itemId: 'a', decision: 'accepted', originalValue: 1 },
    { itemId: 'b', decision: 'corrected', correctedValue: '2' },
    { itemId: 'c', decision: 'corrected' },
    { itemId: 'd', decision: 'perhaps' },
    { itemId: '', decision: 'skipped' },
  ]
  expect(normalizeDecisions!({ decisions })).toEqual([
    { itemId: 'a', decision: 'accepted', originalValue: '1' },
    { itemId: 'b', decision: 'corrected', originalValue: '', correctedValue: '2' },
  ])
  expect(runSuspectChecks([])).toEqual({ items: [], applied: [] })
})

test('originals are found by name in a message, in time however long its text without blanks is', () => {
  const { textPattern } = trigger!.intent!.material!
  // Quotes end a name, so the path is found without them.
  expect('对照 "原件/发票.PDF" 核对'.match(textPattern)?.[0]).toBe('原件/发票.PDF')
  const startedAt = performance.now()
  // 200,000 characters without a blank and without a file name: a search started anew at each of
  // them would take quadratic time.
  expect('核对金额'.repeat(50_000).match(textPattern)).toBeNull()
  expect(performance.now() - startedAt).toBeLessThan(10_000)
})
