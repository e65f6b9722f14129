/*
 * Pins down how two versions of an agreement are judged: the verdict and the need for the user's
 * consent in a table, the detailed diff in a test of its own. The cases vary one base contract, so
 * what differs in a row is what the row is about.
 */
import { expect, test } from 'vitest'
import type { WorkContract } from '../../../../contracts/work/workContract.ts'
import { classifyContractDiff } from './contractDiff.ts'

const base: WorkContract = {
  goal: '周汇总',
  coverage: { expectedUnits: ['财务部', '销售部', '市场部'] },
  inputRefs: [{ kind: 'workspace_file', path: 'a.csv', fingerprint: 'sha256:1' }],
  outputs: [{ key: 'report', required: true, purpose: 'deliverable' }],
  requirements: ['按部门'],
  constraints: ['不对外发'],
}
/**
 * A contract without coverage is one that covers everything, the widest case.
 */
const { coverage: _, ...everything } = base
const units = (...expectedUnits: string[]) => ({ coverage: { expectedUnits } })
/**
 * Carries no fingerprint, unlike the reference in base, so rows that use it also show that a pin
 * alone is no change.
 */
const file = (path: string) => ({ kind: 'workspace_file' as const, path })
const period = {
  from: '2026-07-01T00:00:00Z',
  toExclusive: '2026-07-08T00:00:00Z',
  timezone: 'Asia/Shanghai',
  dateField: 'date',
  cutoffRule: 'fixed',
}

// Some rows change two things to fix which rule comes first: a dropped limit is rejected even
// though units go too, and another period is a new work even though a limit goes. In the last row
// 08:00 at +08:00 is 00:00Z, the same moment.
test.each<[string, WorkContract, WorkContract, string, boolean]>([
  ['nothing, with or without pins', base, { ...base, inputRefs: [file('./a.csv')] }, 'unchanged', false],
  ['fewer units', base, { ...base, ...units('财务部') }, 'narrow', true],
  ['a list for everything', everything, base, 'narrow', true],
  ['everything for a list', base, everything, 'expand', false],
  ['one unit for another', base, { ...base, ...units('财务部', '法务部') }, 'expand', true],
  ['fewer units and a requirement', base, { ...base, ...units('财务部'), requirements: [] }, 'amend', true],
  ['a new file', base, { ...base, inputRefs: [file('a.csv'), file('b.csv')] }, 'expand', false],
  ['a file less', base, { ...base, inputRefs: [] }, 'amend', false],
  ['a new limit', base, { ...base, constraints: ['不对外发', '不付款'] }, 'amend', false],
  ['a limit less', base, { ...base, constraints: [], ...units('财务部') }, 'rejected', true],
  ['another week', base, { ...base, period, constraints: [] }, 'new_work', false],
  [
    'the same week, written elsewhere',
    { ...base, period },
    { ...base, period: { ...period, from: '2026-07-01T08:00:00+08:00' } },
    'unchanged',
    false,
  ],
])('%s', (_name, before, after, verdict, needsNarrowIntent) => {
  // Compares just these two fields; the diff is left to the test below.
  expect(classifyContractDiff(before, after)).toMatchObject({ verdict, needsNarrowIntent })
})

test('what has changed is told in the user’s units', () => {
  const { diff, addedInputRefs } = classifyContractDiff(base, {
    ...base,
    ...units('财务部', '法务部'),
    inputRefs: [file('b.csv')],
  })
  // Of three units one stays, so two are removed and one is added. The order follows the lists
  // they come from.
  expect(diff).toEqual({
    changed: ['coverage', 'inputRefs'],
    coverage: { removed: ['销售部', '市场部'], added: ['法务部'] },
    inputs: { added: ['file:b.csv'], removed: ['file:a.csv'] },
    addedRequirements: [],
    addedConstraints: [],
  })
  // The references themselves come back here, where the diff holds their keys.
  expect(addedInputRefs).toEqual([file('b.csv')])
})
