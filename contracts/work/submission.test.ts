/*
 * Checks what the submission and notice schemas accept, and the two helpers that read a
 * declaration's missing units and gaps. The tests vary one shared valid declaration, so each
 * rejection comes from the changed field.
 */
import { expect, test } from 'vitest'
import { completedButMissingUnits, isResolvableGap, parseSubmission } from './submission.ts'
import { workNoticeSchema } from './workNotice.ts'

const declaration = { outcome: 'partial', summary: '三个部门已汇总', coverage: { missingUnits: ['研发部'] } }
const gap = { key: 'rd', need: '研发部的周报', impact: '缺一个部门' }

test('a declaration needs its verdict and its summary; lists may be left out', () => {
  // The omitted lists come back as empty arrays, filled in by the schema's defaults.
  expect(parseSubmission(declaration)).toMatchObject({
    coverage: { includedUnits: [], missingUnits: ['研发部'] },
    outputs: [],
    openIssues: [],
  })
  expect(() => parseSubmission({ ...declaration, outcome: 'done' })).toThrow()
})

test('“completed” contradicts missing units', () => {
  expect(completedButMissingUnits({ ...declaration, outcome: 'completed' })).toEqual(['研发部'])
  expect(completedButMissingUnits(declaration)).toEqual([])
})

test('a gap is resolvable by what a user can supply, never by an approval', () => {
  // Parsing first matters: an undefined resolvableBy becomes an empty list.
  const gapsOf = (resolvableBy?: object[]) =>
    parseSubmission({ ...declaration, gaps: [{ ...gap, resolvableBy }] }).gaps!
  expect(gapsOf([{ kind: 'file' }]).map(isResolvableGap)).toEqual([true])
  expect(gapsOf([]).map(isResolvableGap)).toEqual([false])
  expect(gapsOf().map(isResolvableGap)).toEqual([false])
  // One approval entry rejects the whole declaration, even beside a valid file entry.
  expect(() => gapsOf([{ kind: 'file' }, { kind: 'approval' }])).toThrow()
})

test('a notice of an unknown type is none', () => {
  const notice = { version: 1, type: 'pause', workId: 'cw_1', title: '周报', lines: ['已暂停'] }
  expect(workNoticeSchema.safeParse(notice).success).toBe(true)
  // Only the type differs from the accepted notice above.
  expect(workNoticeSchema.safeParse({ ...notice, type: 'unknown' }).success).toBe(false)
})
