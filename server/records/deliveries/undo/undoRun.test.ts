/*
 * Runs undo from end to end against a workspace that is built anew for each test. A run is
 * delivered and finished, which gives it a card and the points before and after it; the test then
 * rolls back to one of those points, or to the backup that an undo answers with, and compares
 * files, revisions and cards. Failures and overlapping work are staged by replacing a function in
 * `it.needs` or `it.env` for part of a test. The helpers read the shared `it` when they are
 * called, so they follow the current workspace.
 */
import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { AppError } from '../../../base/errors.ts'
import { createTestDeliveries, manifest, type TestDeliveries, USER_ID } from '../testDeliveries.ts'
import type { UndoInput } from './undoRun.ts'

let it: TestDeliveries
beforeEach(() => {
  it = createTestDeliveries()
})
afterEach(() => it.end())

type Run = Awaited<ReturnType<TestDeliveries['run']>>

/**
 * `input` is spread last and can override the target, actor or user. Without a `runId` or
 * `operationId` the request carries no id, so it isn't recognised as a repeat of an earlier one.
 */
const undo = (targetRef: string, input: Partial<UndoInput> = {}, { deliveries } = it) =>
  deliveries.undoRunWithDeliveries({ ...it.workspace, targetRef, actor: 'ada', userId: USER_ID, ...input })

/** As the page does: the card of the run says how often it has been undone. */
const undoRun = async ({ preRef, runId, sessionId }: Run) => {
  // The count becomes part of the operation's id. It grows when the run is brought back, not when
  // it is undone: a second click repeats the same operation, while an undo after a return is a new
  // one. No card counts as 0.
  const { undoHistory = [] } = (await it.cards())[runId] ?? {}
  return undo(preRef, { runId, sessionId, undoGeneration: undoHistory.length })
}

/**
 * Without `finish` the run would have its points but no card, and the tests that read cards would
 * find nothing.
 */
const deliver = async (runId: string, files: Record<string, string | null>) => {
  const run = await it.run(runId, files)
  await run.finish()
  return run
}
/**
 * One row per delivery: outcome, new revision, and the revision it was restored from, with null
 * where there is none.
 */
const outcomes = ({ deliveries }: Record<string, unknown>) =>
  (deliveries as { outcome: string; revision: number; restoredFrom?: number }[]).map((item) => [
    ...[item.outcome, item.revision, item.restoredFrom ?? null],
  ])
/**
 * Asks by session and not by delivery, because two sessions can see the same delivery at different
 * revisions.
 */
const stateIn = ({ sessionId }: Run) => {
  const { items } = it.deliveries.listSessionDeliveries(it.name, sessionId)
  return items.map(({ delivery }) => [delivery.revision, delivery.state])
}

test('an undo withdraws and restores, and the sessions see it', async () => {
  const first = await deliver('r-1', {
    'w/mivo.deliverable.json': manifest('a', { title: '一' }),
    'w/a': '1',
  })
  const second = await deliver('r-2', {
    'w/mivo.deliverable.json': manifest('a', { title: '二' }),
    'w/b': '2',
  })
  const restored = await undoRun(second)
  // r-1 published revision 1 and r-2 revision 2. Undoing r-2 doesn't step back to 1 but writes
  // revision 3 with the contents of 1.
  expect(outcomes(restored)).toEqual([['restored', 3, 1]])
  expect(restored).toMatchObject({ partial: false, deliveryConflicts: 0 })
  expect([stateIn(first), stateIn(second)]).toEqual([[[1, 'active']], [[3, 'active']]])
  const { backupRef } = restored
  expect((await it.cards())['r-2']).toMatchObject({ undone: true, undoPartial: false, backupRef })
  // Again it is the same answer, and what was written since stays.
  it.write({ 'later.txt': 'later' })
  // The card still has no history, so the id is the same and the stored result comes back without
  // a second rollback. A real one would have removed `later.txt`.
  expect((await undoRun(second)).opId).toBe(restored.opId)
  expect(it.read()['later.txt']).toBe('later')

  const withdrawn = await undoRun(first)
  expect(outcomes(withdrawn)).toEqual([['withdrawn', 4, null]])
  const { id } = it.store.listDeliveries()[0]!
  // One list per revision, from 1 to 4: revision 3 undoes 2, and the withdrawal, revision 4,
  // undoes both 1 and the restored 3.
  expect(it.store.listRevisions(id).map(({ undoes }) => undoes)).toEqual([[], [], [2], [1, 3]])
  expect(stateIn(first)).toEqual([[4, 'withdrawn']])
  expect(it.store.listActiveScopes()).toEqual([])
})

test('undo, back, undo again: every time the files follow, with deliveries and without', async () => {
  const run = await deliver('r-1', { 'w/mivo.deliverable.json': manifest('a'), 'w/a': '1' })
  const plain = await deliver('r-2', { 'plain.txt': 'p' })
  // The later run comes first: going back to the start of r-1 would take `plain.txt` away as well.
  for (const [undone, path] of [
    [plain, 'plain.txt'],
    [run, 'w/a'],
  ] as const) {
    const isThere = () => existsSync(join(it.folder, path))
    const { backupRef } = await undoRun(undone)
    expect(isThere()).toBe(false)
    // The backup holds the files as they were just before the rollback, so going back to it is how
    // an undo is itself undone.
    await undo(backupRef as string)
    expect(isThere()).toBe(true)
    // This one entry makes the next `undoRun` generation 1. With generation 0 it would get the
    // first undo's stored answer, and the file would stay.
    expect((await it.cards())[undone.runId]).toMatchObject({ undone: false, undoHistory: [{ backupRef }] })
    await undoRun(undone)
    expect(isThere()).toBe(false)
  }
  const [delivery] = it.store.listDeliveries()
  // All four revisions come from r-1's delivery; going to and fro with the plain run adds none.
  expect(it.store.listRevisions(delivery!.id).map(({ kind }) => kind)).toEqual([
    ...['publish', 'withdraw', 'restore', 'withdraw'],
  ])
})

test('every card tells whether the files still have what its run did', async () => {
  const isUndone = async () => Object.values(await it.cards()).map(({ undone }) => undone)
  const first = await deliver('r-1', { 'w/mivo.deliverable.json': manifest('a'), 'w/a': '1' })
  const second = await deliver('r-2', { 'w/a': '2' })
  const third = await deliver('r-3', { 'plain.txt': 'p' })
  // Belongs to no run. Only the backup of the next undo keeps it, which the last step with
  // `backupRef` relies on.
  it.write({ 'notes.txt': 'written since' })

  // The target lies before all three runs, so r-2 and r-3 are marked too, with the same backup as
  // r-1.
  const { backupRef } = await undoRun(first)
  expect(await isUndone()).toEqual([true, true, true])
  expect((await it.cards())['r-2']).toMatchObject({
    backupRef,
    deliveryReconcile: [{ outcome: 'withdrawn' }],
  })
  expect(stateIn(second)).toEqual([[2, 'undone']])
  expect(it.sent).toContainEqual(
    expect.objectContaining({ type: 'run-change-summary', runId: 'r-3', undone: true }),
  )

  // The files now come from the end of r-2 and, before that, of r-1. The end of r-3 is not among
  // the points they have grown from, so its card stays undone.
  await undo(second.postRef)
  expect(await isUndone()).toEqual([false, false, true])
  expect(stateIn(second)).toEqual([[2, 'active']])
  const { backupRef: beforeSecond } = await undoRun(second)
  expect(await isUndone()).toEqual([false, true, true])
  await undo(first.preRef)
  // This backup was taken while r-3 was already gone. It brings back r-1 and r-2, but not what an
  // earlier rollback had removed.
  await undo(beforeSecond as string)
  expect(await isUndone()).toEqual([false, false, true])
  await undo(backupRef as string)
  expect([await isUndone(), it.read()['notes.txt']]).toEqual([[false, false, false], 'written since'])

  // A card that is made only now.
  await undo(third.preRef)
  // The new card says nothing of the rollback that came before it. `bringCardsUpToDate` finds that
  // rollback because it is more recent than the point where r-3 began.
  await third.finish()
  expect(await isUndone()).toEqual([false, false, false])
  await it.deliveries.bringCardsUpToDate(it.workspace, third.preRef)
  expect(await isUndone()).toEqual([false, false, true])

  // An agent that goes back by itself, in a run of its own.
  const agent = await it.run(
    'r-4',
    {},
    { during: () => it.snapshots.rollbackSnapshot(it.name, first.preRef) },
  )
  // The rollback went past the undo operations, so no operation is found for its backup and the
  // cards are judged by the points alone. r-4 is not finished and has no card, hence three values.
  await it.deliveries.bringCardsUpToDate(it.workspace, agent.preRef)
  expect(await isUndone()).toEqual([true, true, true])
})

test('what the ignore rules keep out of a delivered folder is neither a change nor a conflict', async () => {
  it.write({ '.gitignore': '*.log\nbuild/\n' })
  const deliverAll = async (runId: string, since: Record<string, string> = {}) => {
    const during = async () => {
      // Two ways of being ignored: `w` contains an ignored file, while `build` is ignored as a
      // whole.
      for (const root of ['w', 'build']) {
        const source = { kind: 'directory', root, entry: 'a' } as const
        await it.submit(root, { runId, sessionId: `session of ${runId}`, source })
      }
      // Written after both submissions, so r-3 ends with a `w` that differs from what was
      // delivered.
      it.write(since)
    }
    const run = await it.run(runId, { 'w/a': runId, 'w/a.log': runId, 'build/a': runId }, { during })
    return { run, changed: (await run.finish()).sourceChanged.map(({ path }) => path) }
  }
  const first = await deliverAll('r-1')
  const second = await deliverAll('r-2')
  const third = await deliverAll('r-3', { 'w/b': 'not delivered' })
  expect([first, second, third].map(({ changed }) => changed)).toEqual([[], [], ['w']])
  // Revisions 1 to 3 are the runs' own. The undos add 4 from 2, 5 from 1, and 6 as the withdrawal;
  // `build` gives no row in any of them.
  expect(outcomes(await undoRun(third.run))).toEqual([['restored', 4, 2]])
  expect(outcomes(await undoRun(second.run))).toEqual([['restored', 5, 1]])
  expect(outcomes(await undoRun(first.run))).toEqual([['withdrawn', 6, null]])
})

test('contents that no revision has are a conflict, and nothing is published', async () => {
  await deliver('r-1', { 'w/mivo.deliverable.json': manifest('a'), 'w/a': '1' })
  // Rolling r-2 back leaves this text without `w/b`. Revision 1 has another `w/a` and revision 2
  // has `w/b`, so neither matches.
  it.write({ 'w/a': 'by hand' })
  const run = await deliver('r-2', { 'w/b': '2' })
  const result = await undoRun(run)
  expect(result.deliveries).toMatchObject([{ outcome: 'conflict', reason: 'no_matching_revision' }])
  expect(it.store.listDeliveries()).toMatchObject([{ currentRevision: 2, status: 'active' }])
})

test('who comes too early is told so, and can come again', async () => {
  const run = await deliver('r-1', { 'a.txt': '1' })
  const { rollbackSnapshot } = it.needs.snapshots
  // The inner calls arrive while the outer undo is in hand. Resuming passes over such an
  // operation, so they are refused instead of finishing it.
  it.needs.snapshots.rollbackSnapshot = async () => {
    await expect(undoRun(run)).rejects.toThrow('already in progress')
    await expect(undo(run.preRef)).rejects.toMatchObject({ code: 'DELIVERY_SOURCE_UNSTABLE' })
    // A failure here abandons the operation, which lets the same run, with the same id, begin
    // again below.
    throw Object.assign(new Error('busy'), { code: 'SNAPSHOT_LOCK_TIMEOUT' })
  }
  await expect(undoRun(run)).rejects.toThrow('busy')
  it.needs.snapshots.rollbackSnapshot = rollbackSnapshot
  expect(await undoRun(run)).toMatchObject({ rolledBack: true })
  await expect(undo(run.preRef, { operationId: 'op' })).resolves.toMatchObject({ opId: 'op' })
  // An id stands for one request: the same id with another target is refused and not answered with
  // the earlier result.
  await expect(undo(run.postRef, { operationId: 'op' })).rejects.toMatchObject({
    code: 'DELIVERY_SCOPE_CONFLICT',
  })
})

test('an undo that fails before its first file leaves nothing behind, and deliveries go on', async () => {
  const run = await deliver('r-1', { 'a.txt': '1' })
  const waiting = { origin: 'tool', phase: 'retry_wait', runId: 'r-0' } as const
  const { requestId } = it.store.insertRequest(waiting)
  // Taken before the first attempt, to show that beginning and abandoning an undo leaves
  // publication as it was.
  const control = it.store.getPublicationControl()
  const { rollbackSnapshot } = it.needs.snapshots
  it.needs.snapshots.rollbackSnapshot = async () => {
    expect(it.store.getRequest(requestId)).toMatchObject({ phase: 'cancelled' })
    throw new Error('disk full')
  }
  // The second round would say "already in progress" if the first had left its operation behind.
  for (const _ of ['once', 'again']) await expect(undoRun(run)).rejects.toThrow('disk full')
  expect(it.store.getRequest(requestId)).toMatchObject({ phase: 'retry_wait', errorCode: null })
  expect(it.store.getPublicationControl()).toEqual(control)
  it.needs.snapshots.rollbackSnapshot = rollbackSnapshot
  // A caller chooses the id, and may choose that of somebody else.
  const own = await undo(run.postRef, { operationId: 'op', userId: 'other' })
  expect(own).toMatchObject({ rolledBack: true })
  expect((await undo(run.postRef, { operationId: 'op', userId: 'other' })).opId).toBe(own.opId)
  expect(await undoRun(run)).toMatchObject({ rolledBack: true })
})

test('an undo that was killed before its first file is not taken for an earlier one', async () => {
  const run = await deliver('r-1', { 'w/mivo.deliverable.json': manifest('a'), 'w/a': '1' })
  const { backupRef } = await undoRun(run)
  await undo(backupRef as string)
  it.write({ 'note.txt': 'written since' })
  const { runId, sessionId, preRef: targetRef } = run
  const request = { opId: 'dundo_killed', runId, sessionId, targetRef, userId: USER_ID, owner: 'killed' }
  // Only the beginning is recorded, without a `headBefore`. Recovery takes that as proof that no
  // file was touched, though an earlier rollback of the same run to the same target exists.
  it.store.beginUndoOperation(request)
  await it.deliveries.recoverDeliveries()
  expect(it.deliveries.isHeldByUndo(it.name)).toBe(false)
  expect((await it.cards())['r-1']).toMatchObject({ undone: false })
  expect(it.store.listDeliveries()).toMatchObject([{ status: 'active' }])
  expect(Object.keys(it.read()).sort()).toEqual(['note.txt', 'w/a', 'w/mivo.deliverable.json'])
})

test('deliveries and cards follow files that are back, also when the disk had no room for saying so', async () => {
  const run = await deliver('r-1', { 'w/mivo.deliverable.json': manifest('a'), 'w/a': '1' })
  const { processes } = it.env
  const { run: start } = processes
  // The files are gone by then, and no protection point can be taken of that.
  processes.run = async (command, args, options) => {
    // Fails only once `w/a` is gone: the backup before the rollback still succeeds, and what
    // follows it does not, not even at the immediate second try.
    if (!args.includes('write-tree') || 'w/a' in it.read()) return start(command, args, options)
    const stderr = Buffer.from('error: unable to write file: No space left on device')
    return { code: 128, stdout: Buffer.alloc(0), stderr, timedOut: false, truncated: false }
  }
  expect(await undoRun(run)).toMatchObject({ rolledBack: true, isPending: true })
  expect(it.deliveries.isHeldByUndo(it.name)).toBe(true)
  processes.run = start
  await it.deliveries.recoverDeliveries()
  expect(it.store.listDeliveries()).toMatchObject([{ status: 'withdrawn' }])
  expect((await it.cards())['r-1']).toMatchObject({ undone: true })
  expect(it.deliveries.isHeldByUndo(it.name)).toBe(false)
})

test('a damaged list of cards costs the cards, and doesn’t hold the workspace', async () => {
  const run = await deliver('r-1', { 'a.txt': '1' })
  const damaged = new AppError('METADATA_DAMAGED', 'damaged')
  // An `AppError` counts as lasting, so the cards are passed over and the undo ends. Any other
  // error would leave it pending and the workspace held.
  it.needs.sessions.listRunChangeSummaries = () => Promise.reject(damaged)
  expect(await undo(run.preRef)).toMatchObject({ rolledBack: true, partial: false })
  expect(it.deliveries.isHeldByUndo(it.name)).toBe(false)
})

test('a run that ends during an undo gets its point afterwards, and delivers', async () => {
  const before = await deliver('r-1', { 'a.txt': '1' })
  const { rollbackSnapshot } = it.needs.snapshots
  let late: Promise<Run> | undefined
  it.needs.snapshots.rollbackSnapshot = (...rollback) => {
    // Kept and not awaited: the run needs protection points, which wait for the undo, so awaiting
    // it here would block both.
    late = it.run('r-2', {}, { during: async () => it.write(declared) })
    return rollbackSnapshot(...rollback)
  }
  const declared = { 'w/mivo.deliverable.json': manifest('a'), 'w/a': 'late' }
  expect(await undoRun(before)).not.toHaveProperty('conflict')
  expect((await (await late!).finish()).deliveryRefs).toMatchObject([{ path: 'w', kind: 'publish' }])
})

test('whoever deletes the workspace waits for an undo, and nothing of it comes back', async () => {
  const run = await deliver('r-1', { 'a.txt': '1' })
  const { diffWorkspaceSnapshot } = it.needs.snapshots
  let deletion: Promise<void> | undefined
  const removeFolder = async () => rmSync(it.folder, { recursive: true })
  it.needs.snapshots.diffWorkspaceSnapshot = (...since) => {
    // Begun once, when the files are already back but the undo still has to write. Awaiting it
    // here would block both, since the deletion waits for the undo's end.
    deletion ??= it.snapshots.forgetProtectionPoints(it.name, it.folder, removeFolder)
    return diffWorkspaceSnapshot(...since)
  }
  const undone = await undoRun(run)
  expect(undone).toMatchObject({ rolledBack: true })
  expect(undone).not.toHaveProperty('isPending')
  await deletion
  const late = it.needs.snapshots.getWorkspaceSnapshotHead(it.folder, { snapshotStateDir: it.stateDir })
  await expect(late).rejects.toMatchObject({ statusCode: 404 })
  expect(existsSync(join(it.stateDir, 'snapshots.git'))).toBe(false)
})

test('work that was done after the rollback stays, and the undo says so', async () => {
  const run = await deliver('r-1', { 'w/mivo.deliverable.json': manifest('a'), 'w/a': '1' })
  const { rollbackSnapshot } = it.needs.snapshots
  it.needs.snapshots.rollbackSnapshot = async (...rollback) => {
    const result = await rollbackSnapshot(...rollback)
    it.write({ 'w/a': 'somebody wrote it anew' })
    return result
  }
  // The head is still the rollback's own point, but the comparison with it finds a changed file,
  // so the deliveries are not reconciled.
  expect(await undoRun(run)).toMatchObject({ conflict: true, reason: '工作空间在撤销后存在新修改' })
  expect(it.read()['w/a']).toBe('somebody wrote it anew')
  // The card is marked all the same, because the files did go back; partial, because the
  // deliveries did not follow.
  expect((await it.cards())['r-1']).toMatchObject({ undone: true, undoPartial: true })
  expect(it.store.listDeliveries()).toMatchObject([{ status: 'active' }])
  // A conflict ends the operation too, so protection points can be taken again.
  await it.point()
})
