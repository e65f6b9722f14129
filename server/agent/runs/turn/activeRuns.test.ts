/*
 * Checks that runs which share files mark each other as concurrent, be it by the same project name
 * or by nested folders, and that unrelated runs stay unmarked.
 */
import { expect, it } from 'vitest'
import { createActiveRuns } from './activeRuns.ts'
import type { OpenRun } from './openRun.ts'
import { createTestTurn } from './testTurn.ts'

it('remembers that another conversation could write into the workspace, also when that has ended first', () => {
  const runs = createActiveRuns({ variables: {} }, { getProviderConversationRef: () => null })
  const [long, short, elsewhere] = ['sales', 'sales', 'mails'].map(
    (projectName) => createTestTurn({ projectName }).turn,
  ) as [OpenRun, OpenRun, OpenRun]
  runs.trackSnapshotRun(long)
  runs.trackSnapshotRun(elsewhere)
  expect(runs.hasConcurrentSnapshotRun(long)).toBe(false)
  runs.trackSnapshotRun(short)
  // Both runs were marked when the second one was tracked; untracking takes it out of later
  // comparisons but leaves the marks.
  runs.untrackSnapshotRun(short)
  expect([long, short, elsewhere].map(runs.hasConcurrentSnapshotRun)).toEqual([true, true, false])
  // The names differ here, so that just the nesting of '/mails/old' in '/mails' can link the two.
  const [around, within] = ['/mails', '/mails/old'].map(
    (projectPath) => createTestTurn({ projectName: projectPath, projectPath }).turn,
  ) as [OpenRun, OpenRun]
  for (const run of [around, within]) runs.trackSnapshotRun(run)
  expect([around, within, elsewhere].map(runs.hasConcurrentSnapshotRun)).toEqual([true, true, false])
})
