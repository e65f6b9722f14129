/*
 * Checks the decisions of checkExperienceCandidate as a table: a row names the expected decision
 * and reason, then the changes to a candidate that would pass and to the inputs it is compared
 * with. The fixtures agree with each other by default, so what a row changes is what causes its
 * result. As the first check that concludes wins, a new row must get past the earlier checks to
 * reach the one it is about.
 */
import { expect, test } from 'vitest'
import { type CheckInputs, checkExperienceCandidate, ORIGIN_WAIT_MS } from './candidateChecks.ts'
import type { ExperienceRow } from './experienceRows.ts'

/**
 * Shared by the candidate, the head and the origin, so the scopes match unless a row changes one.
 */
const here = { workspaceId: 'home-a', routineId: 'r1' }
const candidate = {
  accountId: 'acc',
  ovUserId: 'me',
  op: 'add',
  archiveUri: 'archive/1',
  traceComplete: 1,
  content: 'first check the total',
  contentHash: 'new',
  contentSource: 'archive',
  extractedAt: 2000,
  sourceExecution: 'success',
  createdAt: 2000,
  ...here,
} as ExperienceRow
/**
 * Older than the candidate (1000 against 2000) and with another hash, so it triggers neither
 * stale-version nor unchanged by itself.
 */
const head = {
  state: 'published',
  contentHash: 'old',
  extractedAt: 1000,
  rejectReason: null,
  ...here,
} as ExperienceRow
/**
 * A suppressed head passes its state on or not depending on this reason: a person's decision does,
 * one of the system doesn't.
 */
const stoppedBy = (rejectReason: ExperienceRow['rejectReason']) =>
  ({ ...head, state: 'suppressed', rejectReason }) as const
const createdBy = (op: string, scope: object = here) => ({
  lineage: { origin: { op, ...scope }, tainted: false },
})
const tainted = { lineage: { origin: null, tainted: true } }
/**
 * Works together with successPaths: the text forbids an argument with which the tool is recorded
 * to have succeeded.
 */
const forbids = { content: 'Never pass unOperatorParam.' }
const successPaths = new Map([['mcp__oa__list', new Set(['condition.unOperatorParam'])]])

/**
 * The merge is shallow, so a row that gives `lineage` or `head` replaces it whole. `now` equals
 * createdAt, which means that no time has passed.
 */
const check = (changes: object, inputs: object) =>
  checkExperienceCandidate({ ...candidate, ...changes }, {
    identity: { accountId: 'acc', ovUserId: 'me' },
    head: null,
    lineage: { origin: null, tainted: false },
    successPaths: new Map(),
    now: 2000,
    ...inputs,
  } as CheckInputs)

// The wait must be exceeded: 2001 + ORIGIN_WAIT_MS less createdAt 2000 is one millisecond over it
// and rejects, while the row before it, with no time passed, defers. Several cases come in pairs,
// with and without a head, because a text already in use goes to a person where a new one is
// rejected.
test.each<[string, string | null, object, object]>([
  ['review', null, {}, {}],
  ['reject', 'identity-mismatch', { ovUserId: 'you' }, {}],
  ['reject', 'source-missing', { archiveUri: '' }, {}],
  ['reject', 'stale-version', { extractedAt: 500 }, { head }],
  ['review', null, { extractedAt: null }, { head }],
  ['reject', 'content-unavailable', { content: null, contentSource: 'unavailable' }, {}],
  ['reject', 'scope-missing', { routineId: null }, {}],
  ['reject', 'scope-mismatch', { routineId: 'r2' }, { head }],
  [
    'reject',
    'scope-mismatch',
    { op: 'update' },
    createdBy('add', { workspaceId: 'home-b', routineId: 'r1' }),
  ],
  ['review', null, { op: 'update' }, createdBy('add')],
  ['defer', 'origin-unknown', { op: 'update' }, createdBy('update')],
  ['reject', 'origin-unknown', { op: 'update' }, { now: 2001 + ORIGIN_WAIT_MS }],
  ['suppress', 'inherited-suppression', {}, { head: stoppedBy('employee-suppressed') }],
  ['review', null, {}, { head: stoppedBy('contradicted-by-success') }],
  ['pending_review', 'confirmed-protected', {}, { head: { ...head, state: 'confirmed' } }],
  ['reject', 'trace-incomplete-new', { traceComplete: 0 }, {}],
  ['review', null, { traceComplete: 0, sourceExecution: 'failed' }, { head }],
  ['reject', 'failed-run-new', { sourceExecution: 'timeout' }, {}],
  ['reject', 'unchanged', { contentHash: 'old' }, { head }],
  ['reject', 'delete-without-published', { op: 'delete', content: null }, {}],
  ['pending_review', 'delete-needs-confirmation', { op: 'delete', content: null }, { head }],
  // An empty rewrite would be nothing to decide about.
  [
    'pending_review',
    'delete-needs-confirmation',
    { op: 'delete' },
    { head: { ...head, state: 'confirmed' } },
  ],
  ['pending_review', 'tainted-base', {}, { head, ...tainted }],
  ['reject', 'tainted-base', {}, tainted],
  ['pending_review', 'contradicted-by-success', forbids, { head, successPaths }],
  ['reject', 'contradicted-by-success', forbids, { successPaths }],
])('%s, %s: %j with %j', (decision, reason, changes, inputs) => {
  // toMatchObject compares the decision and the reason and leaves `checks` out of the comparison.
  expect(check(changes, inputs)).toMatchObject({ decision, reason })
})
