import { expect, test } from 'vitest'
import type { FileObject } from '../../versions/index.ts'
import type { RunDeliveryRef } from '../reads/runReads.ts'
import { aggregateProjectDeliverables } from './projectDeliverables.ts'
import {
  applyDeliveryRefsToSummary,
  buildDeliveryOnlySummary,
  latestRefPerDelivery,
  type RunDeliveries,
} from './runDeliveryProjection.ts'
import { applyRunOutcomeFields } from './runFileClassification.ts'

const added = (path: string) => ({ path, status: 'A' })

test('tells what a run made for its user from what it changed and what it worked with', () => {
  const warnings: unknown[] = []
  const log = { warn: (...line: unknown[]) => void warnings.push(line[0]) }
  const card = { stat: { totalFiles: 30 } }
  const diffFiles = [
    ...Array.from({ length: 24 }, (_, index) => added(`work/step-${index}.txt`)),
    ...[added('MEMORY.md'), added('.claude/x.md'), added('run.log'), { path: 'user.xlsx', status: 'M' }],
    ...[added('out/报告.docx'), added('out/chart.png')],
  ]
  // The answer names the report without its folder, and that is enough for a match. MEMORY.md and
  // run.log are named as well, yet must not become deliverables; user.xlsx was there before, so it
  // counts as modified.
  const assistantText = '写好了：报告.docx。另外更新了 user.xlsx 和 MEMORY.md，见 run.log。'
  const run = { diffFiles, assistantText, artifactFileRefs: [{ path: './out/chart.png' }] }
  const outcome = applyRunOutcomeFields(log, card, run) as unknown as {
    stat: object
    files: { path: string }[]
    deliverables: object[]
  }
  expect(outcome.stat).toEqual({ totalFiles: 30, deliverableCount: 2, userModifiedCount: 1 })
  expect(outcome.deliverables).toMatchObject([
    { path: 'out/报告.docx', matchedBy: 'reply' },
    { path: 'out/chart.png', matchedBy: 'artifact' },
  ])
  // Of 30 changed files 20 are listed: the two deliverables, the modified file, and 17 of the 27
  // others. The ones that matter lead although they stand last in the diff.
  expect(outcome.files).toHaveLength(20)
  expect(outcome.files.slice(0, 3).map(({ path }) => path)).toEqual([
    'out/报告.docx',
    'out/chart.png',
    'user.xlsx',
  ])
  // toBe asks for the very same object, not an equal one. Damaged input is caught and logged,
  // while a disabled run returns before any check, hence the single warning below.
  expect(applyRunOutcomeFields(log, card, { diffFiles: 'damaged' as never })).toBe(card)
  expect(applyRunOutcomeFields(log, card, { ...run, enabled: false })).toBe(card)
  expect(warnings).toEqual(['[RunOutcome] deliverable classification skipped'])
})

test('a card shows each output once, and what came of the rest', () => {
  const ref = (deliveryId: string, revision: number, path: string) =>
    ({ deliveryId, revision, path, sourceKind: 'directory' }) as RunDeliveryRef
  const nothing: RunDeliveries = { deliveryRefs: [], receipts: [], missing: [] }
  // The folder out/w covers a.html and data/b.json but not out/w-2/c.txt, which merely begins with
  // the same letters; so two of the four entries remain.
  const card = {
    stat: { totalFiles: 4, deliverableCount: 4 },
    deliverables: ['out/w/a.html', 'out/w/data/b.json', 'out/w-2/c.txt', 'other.docx'].map(added),
  }
  expect(applyDeliveryRefsToSummary(card, nothing)).toBe(card)
  const receipt = {
    requestId: 'r',
    phase: 'failed',
    error: null,
    source: { kind: 'file', path: 'x' },
  } as const
  // Both refs belong to delivery 'd' and count as one. Of the receipts, the superseded and the
  // cancelled one become failures with a code derived from their status, the pending one stays
  // pending, and the published one leaves no entry.
  const delivered = applyDeliveryRefsToSummary(card, {
    deliveryRefs: [ref('d', 1, 'out/w'), ref('d', 2, 'out/w')],
    receipts: [
      { ...receipt, status: 'superseded', skillName: 'weekly' },
      { ...receipt, status: 'cancelled' },
      { ...receipt, status: 'pending' },
      { ...receipt, status: 'published' },
    ],
    missing: [{ requestId: 'm', path: 'p', code: 'DELIVERY_MISSING', skillName: 's', message: '' }],
  })
  expect(delivered).toMatchObject({
    stat: { totalFiles: 4, deliveryCount: 1, deliverableCount: 2 },
    deliverables: [{ path: 'out/w-2/c.txt' }, { path: 'other.docx' }],
    deliveryFailures: [
      { path: 'x', code: 'DELIVERY_SUPERSEDED', skillName: 'weekly' },
      { code: 'DELIVERY_CANCELLED' },
      { code: 'DELIVERY_MISSING', skillName: 's' },
    ],
    deliveryPending: [{ requestId: 'r' }],
  })
  const run = { sessionId: 's', projectName: 'p', runId: 'r', preRef: 'before', postRef: null }
  expect(buildDeliveryOnlySummary(run)).toMatchObject({ stat: { totalFiles: 0 }, postRef: 'before' })
  // Revision 2 of 'a' comes after 3 and must not replace it. 'a' stays ahead of 'b' because a Map
  // keeps a key's first position when its value is set again.
  const refs = [ref('a', 1, ''), ref('a', 3, ''), ref('b', 1, ''), ref('a', 2, '')]
  expect(latestRefPerDelivery(refs).map(({ deliveryId, revision }) => deliveryId + revision)).toEqual([
    'a3',
    'b1',
  ])
})

test('the archive lists each file once, if it is still there, also under another name', async () => {
  const run = (createdAt: string, paths: string[], more = {}) => ({
    runId: createdAt,
    createdAt,
    deliverables: paths.map(added),
    ...more,
  })
  // './a' and 'a' are one file, told by the newer run of session 'two'. 'b' was undone, 'gone'
  // fails the look at the disk, '/outside' fails in resolvePath, and the entries without
  // deliverables add nothing.
  const metadata = {
    one: {
      runChangeSummaries: [run('2026-01-01', ['./a', 'gone']), run('2026-01-03', ['b'], { undone: true })],
    },
    two: { runChangeSummaries: [run('2026-01-02', ['a', '/outside']), { old: true }, null] },
  }
  const versions = { getFileObject: () => ({ path: 'renamed/b' }) as FileObject }
  const look = (limit: unknown, sessions: Record<string, object> = metadata) =>
    aggregateProjectDeliverables({ versions }, sessions, {
      limit,
      resolvePath(path) {
        if (path.startsWith('/')) throw new Error('outside')
        return path
      },
      exists: async (path) => path !== 'gone',
    })
  expect(await look('abc')).toMatchObject({
    deliverables: [{ path: 'a', runId: '2026-01-02', sessionId: 'two' }],
    total: 1,
    truncated: false,
    stats: { missing: 1, outOfRoot: 1, undoneSkipped: 1 },
  })
  // The id leads to 'renamed/b' although the noted path is gone. The newer run notes the same path
  // without an id, so it is a candidate of its own and is found missing.
  const renamed = { ...run('2026-01-04', []), deliverables: [{ path: 'gone', fileId: 'file_b' }] }
  expect(
    (await look(9, { s: { runChangeSummaries: [renamed, run('2026-01-05', ['gone'])] } })).deliverables,
  ).toMatchObject([{ path: 'renamed/b', name: 'b' }])
  const many = {
    s: {
      runChangeSummaries: [
        run(
          '2026-01-01',
          Array.from({ length: 700 }, (_, index) => `f${index}`),
        ),
      ],
    },
  }
  const found = await look('9999', many)
  // 700 files are cut to 600 before the disk is looked at, so total says 600; the limit of 9999 is
  // then lowered to 500.
  expect([found.deliverables.length, found.total, found.truncated]).toEqual([500, 600, true])
})
