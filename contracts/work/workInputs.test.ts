/*
 * Feeds raw objects to the input parsers and checks what comes out, or which field a refusal
 * names. Most cases start from the valid delegation below and spread one change over it, so a
 * refusal can be put down to that change. The parsers throw; issuesOf catches that and turns it
 * into lines that begin with the path of the field. Nothing is shared between tests but these
 * constants, which the spreads copy and do not alter.
 */
import { expect, test } from 'vitest'
import { z } from 'zod'
import { validationIssues } from './validationIssues.ts'
import { WorkError } from './workError.ts'
import {
  delegateWorkInputSchema,
  parseClaimSessionWorkInput,
  parseDelegateWorkInput,
  parseReviseWorkInput,
  parseSupplyWorkInput,
} from './workInputs.ts'

/**
 * The contract as a model writes it: period and coverage are nullable but not optional, so null
 * has to be written out.
 */
const contract = {
  goal: '汇总各部门的周报',
  period: null,
  coverage: null,
  inputRefs: [{ kind: 'dataset_revision', datasetId: 'weekly' }],
  outputs: [{ key: 'report', required: true, purpose: 'deliverable' }],
  requirements: ['按部门分表'],
  constraints: [],
}
const week = {
  from: '2026-10-19T00:00:00+08:00',
  toExclusive: '2026-10-26T00:00:00+08:00',
  timezone: 'Asia/Shanghai',
  dateField: '提交日期',
  cutoffRule: 'fixed_at_acceptance',
}
const delegation = {
  target: { workspaceId: 'ws-1', executor: { kind: 'workspace' } },
  contract,
  routingId: 'wroute_1',
  evidenceRefs: ['dataset:weekly'],
}

/** What a refused input is told, or nothing. */
function issuesOf(parse: () => unknown): string[] {
  try {
    parse()
    return []
  } catch (error) {
    // Only a failed schema yields lines with paths. A WorkError gives null there and falls back to
    // its text, so an empty array still means that the input was accepted.
    return validationIssues(error) ?? [String(error)]
  }
}

test('what doesn’t apply is absent from an accepted contract', () => {
  const { period, coverage, ...kept } = contract
  // toEqual overlooks a key that holds undefined but not one that holds null, so a null that
  // slipped through would fail here.
  expect(parseDelegateWorkInput(delegation)).toEqual({ ...delegation, contract: kept })
  const whole = { ...contract, period: week, coverage: { expectedUnits: ['研发部'] } }
  expect(parseDelegateWorkInput({ ...delegation, contract: whole }).contract).toEqual(whole)
})

// Setting undefined overrides the null of the fixture and counts as missing. An unknown field is
// reported at the object that holds it, hence plain "contract" for the deadline. An end equal to
// the start is refused as well, because the end is exclusive and the period would be empty.
test.each([
  ['contract.period', { period: undefined }],
  ['contract.coverage', { coverage: undefined }],
  ['contract.coverage.expectedUnits', { coverage: { expectedUnits: [] } }],
  ['contract.period.timezone', { period: { ...week, timezone: 'Asia/Nowhere' } }],
  ['contract.period.from', { period: { ...week, from: '2026-10-19' } }],
  ['contract.period.toExclusive', { period: { ...week, toExclusive: week.from } }],
  ['contract.outputs', { outputs: [{ ...contract.outputs[0], required: false }] }],
  ['contract.requirements', { requirements: Array(31).fill('按部门分表') }],
  ['contract.inputRefs.0.kind', { inputRefs: [{ kind: 'url', url: 'http://x' }] }],
  // A wish in a field of its own must not get lost.
  ['contract', { deadline: '周五' }],
])('%s is refused in %o', (path, change) => {
  const issues = issuesOf(() =>
    parseDelegateWorkInput({ ...delegation, contract: { ...contract, ...change } }),
  )
  // Exactly one issue shows that the rest of the fixture is valid and that the change trips a
  // single rule.
  expect(issues).toHaveLength(1)
  expect(issues[0]).toMatch(new RegExp(`^${path}: .`))
})

test('the number of requirements is limited, and a missing deliverable is named', () => {
  const asked = (change: object) =>
    issuesOf(() => parseDelegateWorkInput({ ...delegation, contract: { ...contract, ...change } }))
  // Thirty is the last number that passes; the table above refuses 31.
  expect(asked({ requirements: Array(30).fill('按部门分表') })).toEqual([])
  expect(asked({ outputs: [] })[0]).toContain('required=true')
})

// An employeeId beside kind "workspace" is an unknown key of that variant, so the path stops at
// the executor. A stray field at the top has an empty path, which is printed as (root).
test.each([
  ['target.executor', { target: { workspaceId: 'ws-1', executor: { kind: 'workspace', employeeId: 'e1' } } }],
  ['target.executor.employeeId', { target: { workspaceId: 'ws-1', executor: { kind: 'employee' } } }],
  ['evidenceRefs.0', { evidenceRefs: ['summary:ws-1'] }],
  ['(root)', { ownerUserId: '7' }],
])('%s is refused in %o', (path, change) => {
  expect(issuesOf(() => parseDelegateWorkInput({ ...delegation, ...change }))[0]).toContain(`${path}: `)
})

test('a contract that is too large is refused in words', () => {
  // Each text and their number stay within the schema's limits. The total is 60,000 characters,
  // which at three bytes each in UTF-8 makes 180,000 bytes against 65,536; a count of characters
  // would let it pass.
  const requirements = Array(30).fill('报'.repeat(2000))
  expect(() => parseDelegateWorkInput({ ...delegation, contract: { ...contract, requirements } })).toThrow(
    expect.objectContaining({
      name: 'WorkError',
      code: 'WORK_SCOPE_UNCLEAR',
      message: '工作约定超过 64 KiB 上限',
      executed: false,
    }),
  )
})

test('a revision hands back the contract as it was kept, with the pinned inputs', () => {
  const inputRefs = [
    { kind: 'dataset_revision', datasetId: 'weekly', revision: 4 },
    { kind: 'workspace_file', path: 'review.csv', fingerprint: `sha256:${'a'.repeat(64)}` },
  ]
  const revision = {
    workId: 'cw_1',
    baseRevision: 1,
    contract: { ...contract, inputRefs },
    userQuote: '加上评审表',
  }
  expect(parseReviseWorkInput(revision).contract.inputRefs).toEqual(inputRefs)
})

test('a supplement says what it adds', () => {
  // All three pass the schema, so the refusal has to come from the check after it, as a WorkError.
  const nothing = [{}, { continue: false }, { attachments: [], placed: [] }]
  for (const supplement of nothing) {
    expect(() => parseSupplyWorkInput({ workId: 'cw_1', ...supplement })).toThrow(WorkError)
  }
  for (const supplement of [
    { continue: true },
    { attachments: [{ path: 'a.csv' }] },
    { placed: [{ kind: 'workspace_file', path: 'a.csv' }] },
    { narrowScope: { expectedUnits: ['研发部'] } },
  ]) {
    expect(parseSupplyWorkInput({ workId: 'cw_1', ...supplement })).toEqual({ workId: 'cw_1', ...supplement })
  }
})

test('a claim rests on the user’s words', () => {
  expect(issuesOf(() => parseClaimSessionWorkInput({ contract, basisQuotes: [] }))[0]).toMatch(
    /^basisQuotes: /,
  )
  const basisQuotes = [{ field: 'goal', quote: '把周报汇总一下' }]
  expect(parseClaimSessionWorkInput({ contract, basisQuotes }).basisQuotes).toEqual(basisQuotes)
})

test('the model can be given the shapes as a tool’s input', () => {
  // The expected text depends on the order in which the schema declares its keys; the optional
  // userChoice and relatedWorkId are not in it.
  const schema = JSON.stringify(z.toJSONSchema(delegateWorkInputSchema, { io: 'input' }))
  expect(schema).toContain('"required":["target","contract","routingId","evidenceRefs"]')
})
