/*
 * Checks the three exported functions on plain data: which declarations are turned down and where
 * the error points, which conditions the evidence meets, and which scripts a condition names.
 */
import { expect, test } from 'vitest'
import type { Evidence } from '../state/progressState.ts'
import {
  type ProgressCondition,
  progressConditionsPass,
  scriptsIn,
  validateProgressContract,
} from './progressContract.ts'

test('a skill is told what is wrong with its stages', () => {
  const stage = { id: 'a', title: '读取', done: [{ script: { path: 'check.py' } }] }
  expect(validateProgressContract(undefined)).toEqual({ contract: null, errors: [] })
  expect(validateProgressContract({ stages: [stage] })).toEqual({ contract: { stages: [stage] }, errors: [] })
  // Each declaration breaks one rule: no stages, a title that is empty once trimmed, a script
  // given as a string, and a repeated id.
  for (const [declaration, place] of [
    [{ stages: [] }, 'metadata.progress.stages: '],
    [{ stages: [{ ...stage, title: ' ' }] }, 'metadata.progress.stages.0.title: '],
    [{ stages: [{ ...stage, done: { script: 'check.py' } }] }, 'metadata.progress.stages.0.done: '],
    [{ stages: [stage, stage] }, 'metadata.progress.stages: 阶段的 id 不能重复'],
  ] as const) {
    const { contract, errors } = validateProgressContract(declaration)
    expect(contract).toBeNull()
    // The stages that appear twice also share their title, so only the first error is compared.
    expect(errors[0]).toContain(place)
  }
})

const seen = (kind: Evidence['kind'], ref: string, artifactType?: string): Evidence => ({
  kind,
  ref,
  activity: true,
  eventSeq: 1,
  stale: false,
  ...(artifactType && { artifactType }),
})
const EVIDENCE = [seen('file', 'out/a.xlsx'), seen('script', 'check.py'), seen('artifact', 'x', 'report')]
const script = { script: { path: 'check.py' } }
const missing = { script: { path: 'send.py' } }

// The last two fail although something similar was seen: check.py was seen as a script, not a
// tool, and * doesn't cross the slash in out/a.xlsx.
test.each<[boolean, ProgressCondition]>([
  [true, [script, { file: { path: 'out/*.xlsx' } }, { artifact: { type: 'report' } }]],
  [false, [script, missing]],
  [true, { any: [missing, { all: [script] }] }],
  [false, { all: [{ any: [missing] }, script] }],
  [false, { tool: { name: 'check.py' } }],
  [false, { file: { path: '*.xlsx' } }],
])('%s for %j', (expected, condition) => {
  expect(progressConditionsPass(condition, EVIDENCE)).toBe(expected)
})

test('the scripts of nested conditions are known', () => {
  // Scripts come in the order of the nesting, and the tool adds nothing.
  expect(scriptsIn([{ any: [missing, { all: [script] }] }, { tool: { name: 'x' } }])).toEqual([
    'send.py',
    'check.py',
  ])
})
