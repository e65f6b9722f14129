/*
 * Runs replies through the extractor and compares the targets found, in their order, covering the
 * three schemes, the places where a target may stand, and the repeats and limit.
 */
import { expect, test } from 'vitest'
import { extractCiteTokens } from './extractCiteTokens.ts'

const record = (href: string) => ({ kind: 'record', href: `record:${href}` })

test.each([
  ['links', '[A](ledger:fact_a-1) 和 [季度\\[报告\\].docx](file:file_b@3)', ['fact_a-1', 'file_b@3']],
  [
    'any case of the scheme',
    'LEDGER:fact_a，FILE:file_b，Record:ds/E-1',
    ['fact_a', 'file_b', 'record:ds/E-1'],
  ],
  [
    'code and running text',
    '`ledger:fact_a`见record:ds/E-001，已确认。record:ds/E-002.',
    ['fact_a', 'record:ds/E-001', 'record:ds/E-002'],
  ],
  ['emphasis', '**record:ds/E-001**', ['record:ds/E-001']],
  [
    'encoded and decoded keys',
    '[A B](record:ds/A%20B%2F%281%29%2Cx) [张三](record:花名册/张三)',
    ['record:ds/A%20B%2F%281%29%2Cx', 'record:花名册/张三'],
  ],
  ['versions', 'file:file_a file:file_a@2 file:file_a@0 file:file_a@x', ['file_a', 'file_a@2']],
  [
    'no targets',
    'file://file_a file:reports/q3.docx ledger:FACT_a ledger:x profile:file_a record:ds http://h/file:file_a',
    [],
  ],
])('finds %s', (_name, text, expected) => {
  const found = extractCiteTokens(text).map((token) => {
    if (token.kind === 'record') return token.href
    return token.kind === 'ledger' || token.version === null ? token.id : `${token.id}@${token.version}`
  })
  expect(found).toEqual(expected)
})

test('each target counts once, up to the limit', () => {
  // ds/1 stands here bare and linked but gives one token, so the limit of 2 is reached only with
  // ds/2, and ds/3 is left out.
  const text = 'record:ds/1 [E](record:ds/1) record:ds/2 record:ds/3'
  expect(extractCiteTokens(text, { limit: 2 })).toEqual([record('ds/1'), record('ds/2')])
  expect(extractCiteTokens(null)).toEqual([])
})
