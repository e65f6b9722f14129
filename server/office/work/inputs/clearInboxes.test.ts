/*
 * Plays through the clearing of work inboxes on real folders, with a store whose clock the test
 * can move. Works in different phases each get a folder, and after every step the count that comes
 * back is held against what still lies on disk. The time steps build on each other, so their order
 * matters.
 */
import { existsSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestStore, scope, type TestStore } from '../store/testStore.ts'
import { createClearInboxes } from './clearInboxes.ts'

let it: TestStore
beforeEach(() => {
  it = createTestStore()
})
afterEach(() => it.env.end())

const DAY_MS = 86_400_000

test('what was brought to a work stays as long as somebody can take the work up again', async () => {
  const { store, clock } = it
  const fullPath = join(it.env.root, 'finance')
  const outside = join(it.env.root, 'outside')
  const inbox = join(fullPath, '.kavro/work-inbox')
  // This folder isn't made here, so its real path can't be had; that costs a warning and a count
  // of 0, and the next project still gets its turn.
  const gone = { name: 'p-gone', fullPath: join(it.env.root, 'gone') }
  const listProjectsMetadata = async () => [gone, { name: 'p-finance', fullPath }] as never
  const clear = createClearInboxes(it.env, { catalogue: { listProjectsMetadata } }, it)
  expect(await clear()).toBe(0)

  const [running, done, stopped, linked] = [1, 2, 3, 4].map(() => it.acceptRunning().workId)
  store.transitionPhase(done!, { to: 'finalizing' })
  store.commitResult(done!, { to: 'succeeded' })
  for (const workId of [stopped!, linked!]) store.commitResult(workId, { to: 'failed' })
  mkdirSync(outside)
  writeFileSync(join(outside, 'a.csv'), 'x')
  for (const name of [running!, done!, stopped!, 'wk_unknown']) {
    mkdirSync(join(inbox, name, '1'), { recursive: true })
    writeFileSync(join(inbox, name, '1/a.csv'), 'x')
  }
  // A link isn't a directory entry, so the clearing passes over it, though its work has failed.
  symlinkSync(outside, join(inbox, linked!))
  const left = () => [running!, done!, stopped!, 'wk_unknown'].map((name) => existsSync(join(inbox, name)))
  const revise = () =>
    store.appendRevision({
      workId: done!,
      scope,
      baseRevision: 1,
      kind: 'amend',
      source: 'mivo_turn',
      contract: store.getWorkForHost(done!)!.contract!,
      contractHash: 'hash-2',
      runId: 'run-2',
    })

  expect([await clear(), left()]).toEqual([1, [true, true, false, true]])
  // Too late for a revision, yet within the extra day that the clearing waits: the folder of the
  // succeeded work stays until the next step, at 31.5 days.
  clock.pass(30.5 * DAY_MS)
  expect(revise).toThrow('结束很久了')
  expect([await clear(), left()]).toEqual([0, [true, true, false, true]])
  clock.pass(DAY_MS)
  expect([await clear(), left()]).toEqual([1, [true, false, false, true]])
  expect(existsSync(join(outside, 'a.csv'))).toBe(true)
})
