/*
 * Checks that citations of facts, files and records can be built, read back and found in a text.
 * Building gives a Markdown link and its bare target, or nothing when the id is unusable; parsing
 * gives null for whatever isn't an address of its kind. The extractors are tried on texts that mix
 * kinds, repeat targets and contain broken addresses.
 */
import { expect, test } from 'vitest'
import {
  buildFactCite,
  buildFileCite,
  buildFileCiteHref,
  buildRecordCite,
  buildRecordCiteHref,
  extractFileCitations,
  extractLedgerCitations,
  extractRecordCitations,
  parseFileCite,
  parseRecordCite,
} from './cites.ts'

test('a link names its subject, and no label breaks it', () => {
  expect(buildFactCite({ id: 'fact_1', subjectKey: 'CITE-1' })).toEqual({
    cite: '[CITE-1](ledger:fact_1)',
    citeHref: 'ledger:fact_1',
  })
  expect(buildFactCite('fact_1', '季度[报告]').cite).toBe('[季度\\[报告\\]](ledger:fact_1)')
  expect(buildFactCite({ id: ' ' })).toEqual({ cite: null, citeHref: null })
  expect(buildFileCite({ fileId: 'file_a', version: 2, label: 'a.docx' }).cite).toBe(
    '[a.docx](file:file_a@2)',
  )
  // An id must begin with `file_`.
  expect(buildFileCiteHref({ fileId: 'made-up' })).toBe('')
})

test('a record’s key survives its way through a text', () => {
  // The key holds what could break the address or the link: a space, a slash, brackets and a
  // comma. The slash must be encoded because the first plain one separates dataset from key.
  const target = { datasetId: 'sample_roster', businessKey: 'A B/(1),x' }
  const { cite, citeHref } = buildRecordCite(target)
  expect(citeHref).toBe('record:sample_roster/A%20B%2F%281%29%2Cx')
  expect(parseRecordCite(citeHref)).toEqual(target)
  // Four citations, two results: E-001 appears both as a link and in running text, and `%%%` can't
  // be decoded.
  const text = `${cite} [E-001](record:sample_roster/E-001)，见 record:sample_roster/E-001 和 record:%%%/x`
  const second = { datasetId: 'sample_roster', businessKey: 'E-001' }
  expect(extractRecordCitations(text)).toEqual([target, second])
  expect(extractRecordCitations(text, { limit: 1 })).toEqual([target])
  expect(buildRecordCiteHref({ datasetId: 'BAD ID', businessKey: 'x' })).toBe('')
})

// Refused in turn for another scheme, a space in the dataset id, a broken escape, no slash, an
// empty dataset, an empty key and no address at all.
test.each([
  'ledger:fact_x',
  'record:BAD ID/x',
  'record:%%%/x',
  'record:roster',
  'record:/x',
  'record:roster/',
  null,
])('%s names no record', (href) => expect(parseRecordCite(href)).toBeNull())

// The scheme may be in any case and spaces around the address don't matter, but a version must be
// a whole number from 1 up.
test.each([
  ['FILE:file_ab-12@3', { fileId: 'file_ab-12', version: 3 }],
  [' file:file_ab-12 ', { fileId: 'file_ab-12', version: null }],
  ['file://file_ab-12', null],
  ['file:file_ab-12@0', null],
  ['file:file_ab-12@x', null],
  ['file:reports/q3.docx', null],
])('%s as a file', (href, file) => expect(parseFileCite(href)).toEqual(file))

test('citations of each kind are found beside the others', () => {
  const text = '[A](LEDGER:fact_a) file:file_b@2 record:ds/1 file:file_b ledger:fact_a file:file_b@0'
  expect(extractLedgerCitations(text)).toEqual(['fact_a'])
  expect(extractFileCitations(text)).toEqual([
    { fileId: 'file_b', version: 2 },
    { fileId: 'file_b', version: null },
  ])
})
