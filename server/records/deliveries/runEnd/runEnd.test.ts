/*
 * Runs the end of a run against a workspace folder and a delivery store that are made afresh for
 * each test. `it.run` writes files as a run would and hands back its points with a separate
 * `finish`, so a test can change the workspace, or finish other runs, between a run's end and its
 * finalizing. What came of it is then read from the receipts, the store and the sealed files.
 * Several tests also undo runs, to show that each step left something to go back to.
 */
import { existsSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { DeliveryContract } from '../../../office/skills/declarations/deliveryShape.ts'
import type { FileObject } from '../../versions/index.ts'
import { createTestDeliveries, manifest, type TestDeliveries } from '../testDeliveries.ts'

/**
 * The test kit and not vitest's function of that name; the cases use `test`.
 */
let it: TestDeliveries
beforeEach(() => {
  it = createTestDeliveries()
})
afterEach(() => it.end())

const deliveryAt = (path: string) => it.store.listDeliveries().find(({ sourceKey }) => sourceKey === path)!
/**
 * Reads the sealed copy of the current revision, which may differ from the file that lies in the
 * workspace now.
 */
const currentText = async (path: string, member: string) => {
  const { id, currentRevision } = deliveryAt(path)
  return it.readSealed(id, currentRevision, member)
}

test('a run delivers what it has declared, as it was at its end', async () => {
  // Holds one good declaration (out/w), one faulty manifest (bad), and two declared folders that
  // lie inside each other, so that both are refused. The folder plain has no manifest and no skill
  // has promised it, so it appears nowhere in the result.
  const { finish } = await it.run('r-1', {
    'out/w/mivo.deliverable.json': manifest('a.html'),
    'out/w/a.html': 'as it was',
    'plain/index.html': 'nobody declared it',
    'out/w/inner/mivo.deliverable.json': null,
    'bad/mivo.deliverable.json': manifest('x', { more: 1 }),
    'outer/mivo.deliverable.json': manifest('x'),
    'outer/x': 'x',
    'outer/inner/mivo.deliverable.json': manifest('y'),
    'outer/inner/y': 'y',
  })
  // This comes after the run's last point. The delivery therefore still has one file, the manifest
  // not being counted, and its text is the earlier one.
  it.write({ 'out/w/a.html': 'changed since', 'out/w/later.txt': 'new' })
  const { deliveryRefs, receipts, missing, sourceChanged } = await finish()
  expect(deliveryRefs).toMatchObject([{ path: 'out/w', revision: 1, entry: 'a.html', fileCount: 1 }])
  expect([missing, sourceChanged]).toEqual([[], []])
  expect(receipts.map(({ status, error }) => [status, error?.code])).toEqual([
    ['failed', 'DELIVERY_DECLARATION_INVALID'],
    ['published', undefined],
    ['failed', 'DELIVERY_SCOPE_CONFLICT'],
    ['failed', 'DELIVERY_SCOPE_CONFLICT'],
  ])
  // So that people can find the faulty manifest.
  expect(receipts[0]).toMatchObject({ source: { root: 'bad' } })
  expect(await currentText('out/w', 'a.html')).toBe('as it was')
  expect(it.deliveries.listSessionDeliveries(it.name, 'session of r-1')).toMatchObject({
    total: 1,
    items: [{ type: 'html', delivery: { state: 'active' }, bundle: { root: 'out/w' } }],
  })

  // Finished again, it finds what it did.
  expect((await finish()).deliveryRefs).toHaveLength(1)
  // The second finish builds the same idempotency keys from run, point and scope, and so gets the
  // first requests back instead of making a new revision.
  expect(it.store.listRevisions(deliveryAt('out/w').id)).toHaveLength(1)
})

test('a delivered folder that was renamed goes on under its new name', async () => {
  const files = { 'w/mivo.deliverable.json': manifest('a'), 'w/a': '1', 'w/b': 'b' }
  const first = await it.run('r-1', files)
  await first.finish()
  const rename = (from: string, to: string) => renameSync(join(it.folder, from), join(it.folder, to))
  const states = () =>
    it.store
      .listDeliveries()
      .map(({ sourceKey, status, currentRevision }) => [sourceKey, status, currentRevision])
  // By the user, after which a run changes something in it.
  rename('w', '周报')
  // The rename is older than the run, so the folder is compared as it was at `preRef`: there a is
  // still '1' and b is 'b', and both match. At the run's end the entry a is already '2', and the
  // folder would not be recognised. It is published first from `preRef` and then from the end,
  // which makes the two refs below.
  const second = await it.run('r-2', { '周报/a': '2' })
  expect((await second.finish()).deliveryRefs).toMatchObject([
    { path: '周报' },
    { path: '周报', revision: 2 },
  ])
  // The withdrawal of w is a revision of its own, hence 2 though its contents were delivered once.
  expect(states()).toEqual([
    ['w', 'withdrawn', 2],
    ['周报', 'active', 2],
  ])
  const seen = it.deliveries.listSessionDeliveries(it.name, first.sessionId).items
  expect(seen.map(({ delivery, source }) => [source.root, delivery.state])).toEqual([
    ['w', 'withdrawn'],
    ['周报', 'active'],
  ])
  const undo = ({ preRef: targetRef, runId, sessionId }: typeof first) =>
    it.deliveries.undoRunWithDeliveries({
      ...it.workspace,
      targetRef,
      runId,
      sessionId,
      actor: 'ada',
      userId: '7',
    })
  // Revision 1 is the one published from the point before the run. Without it the undo would find
  // no earlier contents under the new name.
  expect(await undo(second)).toMatchObject({ deliveries: [{ outcome: 'restored', restoredFrom: 1 }] })

  // By a run itself.
  const third = await it.run('r-3', {}, { during: async () => rename('周报', 'w') })
  // Here the new name didn't exist at `preRef`, so the folder is compared as it is at the run's
  // end. That w was delivered before is no hindrance, because its last revision from before this
  // run is a withdrawal.
  await third.finish()
  // 周报 stood at 3 after the undo above, so its withdrawal is 4, and w goes on from 2 to 3.
  expect(states()).toEqual([
    ['w', 'active', 3],
    ['周报', 'withdrawn', 4],
  ])
  await undo(third)
  expect(states()).toMatchObject([
    ['w', 'withdrawn', 4],
    ['周报', 'active', 5],
  ])

  // A new folder that was made from a deleted one is another.
  rmSync(join(it.folder, '周报'), { recursive: true })
  // The file b matches the deleted folder, which would be enough by number, but the entry a has
  // other contents. The entry has to match as well, so new is no successor and 周报 stays active
  // although its folder is gone.
  const made = { 'new/mivo.deliverable.json': manifest('a'), 'new/a': 'new', 'new/b': 'b' }
  await (await it.run('r-4', made)).finish()
  expect(deliveryAt('周报').status).toBe('active')
})

test('a delivered file that was renamed goes on under its new name, also when it was changed since', async () => {
  const { versions } = it.needs
  versions.registerDeliveredEntry = async () => ({ fileId: 'file_1', version: 1, cite: '' })
  versions.findFileByNewName = async () => ({ id: 'file_1' }) as FileObject
  const deliver = async (runId: string, path: string, contents: string) => {
    // A single file has no manifest by which the end of the run could find it, so the run has to
    // hand it in itself.
    const during = () => it.submit(path, { runId, sessionId: `session of ${runId}` })
    const run = await it.run(runId, { [path]: contents }, { during })
    await run.finish()
    return run
  }
  const undo = (targetRef: string, runId: string | null = null) =>
    it.deliveries.undoRunWithDeliveries({ ...it.workspace, targetRef, runId, actor: 'ada', userId: '7' })
  const states = () => it.store.listDeliveries().map(({ sourceKey, status }) => `${sourceKey} ${status}`)

  const first = await deliver('r-1', 'draft.txt', 'old')
  renameSync(join(it.folder, 'draft.txt'), join(it.folder, 'final.txt'))
  const second = await deliver('r-2', 'final.txt', 'new')
  expect(states()).toEqual(['draft.txt withdrawn', 'final.txt active'])
  expect(await currentText('final.txt', 'final.txt')).toBe('new')

  expect(await undo(second.preRef, 'r-2')).toMatchObject({
    deliveries: [{ outcome: 'restored', restoredFrom: 1 }],
  })
  // The rename came before r-2 began, so undoing that run brings back the old text but keeps the
  // new name.
  expect(await currentText('final.txt', 'final.txt')).toBe('old')
  const seen = it.deliveries.listSessionDeliveries(it.name, first.sessionId).items
  expect(seen.map(({ delivery }) => delivery.state)).toEqual(['withdrawn', 'active'])

  // This point is older than the rename. Going back to it restores the old name too, and withdraws
  // the new one.
  await undo(first.postRef)
  expect(states()).toEqual(['draft.txt active', 'final.txt withdrawn'])
})

test('a deleted output keeps nobody from its place, and comes back with its files', async () => {
  const declared = (root: string) => ({
    [`${root}/mivo.deliverable.json`]: manifest('a'),
    [`${root}/a`]: root,
  })
  const replace = async (runId: string, from: string, to: string) => {
    // The first call finds nothing at out, and `force` lets it pass. In the later calls the old
    // output is gone before the next run starts.
    rmSync(join(it.folder, from), { recursive: true, force: true })
    const run = await it.run(runId, declared(to))
    return { ...run, ...(await run.finish()) }
  }
  const states = () => it.store.listDeliveries().map(({ sourceKey, status }) => `${sourceKey} ${status}`)
  await replace('r-1', 'out', 'out/w')
  const targetRef = await it.point()
  // out encloses the place of out/w. Two active deliveries that overlap like this would be a
  // conflict, so the deleted one has to give way first.
  expect((await replace('r-2', 'out/w', 'out')).deliveryRefs).toMatchObject([{ path: 'out' }])
  expect(states()).toEqual(['out active', 'out/w withdrawn'])
  expect((await replace('r-3', 'out', 'out/x')).deliveryRefs).toMatchObject([{ path: 'out/x' }])
  expect(states()).toEqual(['out withdrawn', 'out/w withdrawn', 'out/x active'])
  // At this point only out/w existed. It becomes active again, while out/x, which came later, is
  // withdrawn.
  await it.deliveries.undoRunWithDeliveries({ ...it.workspace, targetRef, actor: 'ada', userId: '7' })
  expect(states()).toEqual(['out withdrawn', 'out/w active', 'out/x withdrawn'])
})

test('many single files cost hardly more starts of git than a few', async () => {
  let starts = 0
  const { processes } = it.env
  for (const name of ['run', 'start'] as const) {
    // Both functions are replaced on the shared environment object, so the starts made deep inside
    // the finalizing are counted as well.
    const begin = processes[name] as (...input: unknown[]) => never
    processes[name] = (...input: unknown[]) => {
      starts++
      return begin(...input)
    }
  }
  const contracts: DeliveryContract[] = [{ kind: 'file', path: 'found/*', title: '', required: false }]
  async function countFor(runId: string, count: number): Promise<number> {
    const names = Array.from({ length: count }, (_, index) => `${runId}-${index}`)
    const files = Object.fromEntries(
      names.flatMap((name) => [`told/${name}`, `found/${name}`]).map((path) => [path, path]),
    )
    // Half of the files are handed in by the run itself and the other half are found through the
    // contract's pattern, which gives two deliveries for each name.
    const during = async () => {
      for (const name of names) await it.submit(`told/${name}`, { runId, sessionId: `session of ${runId}` })
    }
    const run = await it.run(runId, files, { contracts, during })
    // Set back after the run, so that only the starts made by `finish` count.
    starts = 0
    expect((await run.finish()).deliveryRefs).toHaveLength(2 * count)
    return starts
  }
  const few = await countFor('r-1', 20)
  // The second run has 120 deliveries against 40. One start for each would add 80, but only 2 more
  // are allowed, which holds as long as files are read ahead together and not one by one.
  expect(await countFor('r-2', 60)).toBeLessThanOrEqual(few + 2)
})

test('an entry is found by its name, whichever way its letters are written', async () => {
  // The manifest writes ü as a single character, while the file's name has u followed by a
  // combining mark. The two look alike but are different strings, so a plain comparison would miss
  // the entry.
  const written = manifest('résumé/über.html'.normalize('NFC'))
  const entry = 'résumé/über.html'.normalize('NFD')
  const during = async () => {
    expect(await it.submit('script/')).toMatchObject({ status: 'published', entry })
  }
  // The folder script is handed in during the run and found is discovered at its end, so both ways
  // are covered. The entry that is reported has the file's spelling, not the manifest's.
  const files = Object.fromEntries(
    ['script', 'found'].flatMap((root) => [
      [`${root}/mivo.deliverable.json`, written],
      [`${root}/${entry}`, 'x'],
    ]),
  )
  const { finish } = await it.run('r-1', files, { during })
  expect((await finish()).deliveryRefs).toMatchObject([{ path: 'script' }, { path: 'found', entry }])
})

test('of quick runs the last one counts, in whatever order they are finished', async () => {
  const declared = { 'w/mivo.deliverable.json': manifest('a') }
  const first = await it.run('r-1', { ...declared, 'w/a': 'first' })
  const second = await it.run('r-2', { 'w/a': 'second' })
  const third = await it.run('r-3', { 'w/a': 'third' })
  // Both are handed in at the same time, but the finalizing takes them in turn: 'first' becomes
  // revision 1 and 'second' revision 2.
  await Promise.all([first.finish(), second.finish()])
  expect(await currentText('w', 'a')).toBe('second')
  expect(it.store.listRevisions(deliveryAt('w').id)).toHaveLength(2)

  const fourth = await it.run('r-4', { 'w/a': 'fourth' })
  await fourth.finish()
  // The third run is finished after the fourth, though its point is older. Its receipt says so,
  // and the newer text stays.
  expect((await third.finish()).receipts).toMatchObject([{ status: 'superseded' }])
  expect(await currentText('w', 'a')).toBe('fourth')

  // What was delivered expressly after a run's last point is newer than the run.
  const fifth = await it.run('r-5', { 'w/a': 'fifth' })
  it.write({ 'w/a': 'expressly' })
  await it.submit('w/')
  expect((await fifth.finish()).receipts).toMatchObject([{ status: 'superseded' }])
  expect(await currentText('w', 'a')).toBe('expressly')
})

test('an unchanged workspace goes by how far its deliveries are now', async () => {
  it.write({ 'w/mivo.deliverable.json': manifest('a') })
  const { preRef, runId, sessionId } = await it.run('r-1', { 'w/a': 'text' })
  await it.submit('w/', { runId, sessionId })
  // Nothing has changed since, so this is the point from before the delivery.
  const postRef = await it.point()
  // Put together by hand because the end point has to be the one taken after the delivery, which
  // `finish` would not use.
  const run = { ...it.workspace, preRef, postRef, runId, sessionId, actor: null, skillContracts: [] }
  const { receipts, deliveryRefs } = await it.deliveries.finalizeRunDeliveries(run)
  // The state that goes with a point is renewed when the point is taken again without changes.
  // Were it still the one from before the delivery, the run would look outdated against its own
  // delivery, and the receipt would be superseded.
  expect(receipts).toMatchObject([{ status: 'published', revision: 1 }])
  expect(deliveryRefs).toHaveLength(1)
})

test('what skills have promised is delivered by its shape, and what is missing is said once', async () => {
  // In the title {name} becomes the last part of the matched path: weekly/1 gives 契约 1, and
  // out/a.xlsx gives 契约 a.xlsx.
  const contract = (path: string, more: Partial<DeliveryContract> = {}): DeliveryContract => ({
    kind: 'file',
    path,
    title: '契约 {name}',
    required: true,
    ...more,
  })
  const weekly = contract('weekly/*', { kind: 'directory', entry: 'r.html' })
  // One promise each for a file that is there, for folders with a fixed entry, for a file that
  // never comes, and for one that may be absent without being reported.
  const contracts = [
    contract('out/*.xlsx'),
    weekly,
    contract('out/*.pdf'),
    contract('out/*.md', { required: false }),
  ]
  it.write({ 'out/a.xlsx': 'old' })
  const files = { 'weekly/1/r.html': 'r', 'out/a.xlsx': 'x', 'weekly/2/other': '' }
  // The same contents, expressly delivered by the run itself: its title stands.
  const during = () => it.submit('out/a.xlsx', { title: '自己的标题', sessionId: 'session of r-1' })
  const { finish } = await it.run('r-1', files, { contracts, during })
  const { receipts, missing } = await finish()
  expect(receipts).toMatchObject([
    {
      status: 'published',
      revision: 1,
      title: '自己的标题',
      skillName: 'weekly',
      contractPath: 'out/*.xlsx',
    },
    { status: 'published', title: '契约 1', source: { root: 'weekly/1', entry: 'r.html' } },
    { status: 'failed', error: { code: 'DELIVERY_ENTRY_MISSING' } },
  ])
  expect(missing).toMatchObject([{ path: 'out/*.pdf', code: 'DELIVERY_MISSING' }])
  // Compares the request ids as well: the second finish gets the stored request back under the
  // same key.
  expect((await finish()).missing).toEqual(missing)

  // Now the contents are new, so there is a second revision, and the contract's title applies
  // because the run has given none of its own.
  const later = await it.run('r-2', { 'out/a.xlsx': 'changed' }, { contracts })
  expect((await later.finish()).receipts).toMatchObject([{ revision: 2, title: '契约 a.xlsx' }])
})

test('what a run declares where the ignore rules keep it out is refused, and not passed over', async () => {
  const declared = (root: string) => ({
    [`${root}/mivo.deliverable.json`]: manifest('a'),
    [`${root}/a`]: 'a',
  })
  // Both declared folders are older than `startedAt` below, and so must not be blamed on the run.
  it.write({ '.gitignore': 'build/\n*.tmp\n', ...declared('build/earlier'), ...declared('node_modules/x') })
  // File times are coarser than the clock.
  await setTimeout(20)
  const startedAt = Date.now()
  const files = {
    ...declared('build/deep/报告'),
    ...declared('build/own'),
    ...declared('out/w'),
    'out/w/b.tmp': '',
  }
  const during = async () => void (await it.submit('build/own/', { sessionId: 'session of r-1' }))
  const run = await it.run('r-1', files, { during })
  const asked = { ...it.workspace, runId: 'r-1', startedAt }
  // build/own is absent because the run has delivered it expressly. For the folder under build the
  // ignored path is build itself; for out/w it is the one member that the rules leave out.
  expect(await it.deliveries.findKeptOutDeclarations(asked)).toEqual([
    { root: 'build/deep/报告', ignored: 'build' },
    { root: 'out/w', ignored: 'out/w/b.tmp' },
  ])
  const { receipts, deliveryRefs } = await run.finish(undefined, startedAt)
  expect(deliveryRefs).toMatchObject([{ path: 'build/own' }])
  // out/w has a manifest in the protection point, so it is tried and refused by the normal way,
  // and isn't refused a second time as kept out. The folder under build is in no point and gets
  // its receipt only from the search for such declarations.
  expect(receipts).toMatchObject([
    { source: { root: 'out/w' }, error: { detail: { message: 'out/w/b.tmp 被保护点的忽略规则排除' } } },
    {
      status: 'failed',
      source: { root: 'build/deep/报告' },
      error: {
        code: 'DELIVERY_MEMBER_UNSUPPORTED',
        detail: { message: 'build 被保护点的忽略规则排除' },
      },
    },
  ])
})

test('tells what was changed again after its delivery', async () => {
  const { finish } = await it.run('r-1', { 'a.txt': 'end', 'b.txt': 'end' })
  await it.submit('b.txt')
  // The run's end point still holds 'end' for both files. What is delivered for a.txt is now 'in
  // between' and differs from it, while b.txt was delivered with the same text and isn't listed.
  it.write({ 'a.txt': 'in between' })
  const { deliveryId } = await it.submit('a.txt')
  expect((await finish()).sourceChanged).toEqual([{ deliveryId, path: 'a.txt' }])
})

test('a quiet run in a workspace without deliveries makes no database', async () => {
  const { finish } = await it.run('r-1', { 'index.html': 'x' })
  await finish()
  const { deliveries, name } = it
  // Listing and recovery have to make do without a store, just as the finish above did.
  deliveries.listProjectDeliveries(name)
  deliveries.listSessionDeliveries(name, 's')
  await deliveries.recoverDeliveries()
  const database = join(it.stateDir, 'deliveries.sqlite')
  expect(existsSync(database)).toBe(false)

  // Nor does one come back that goes with its workspace while the recovery is looking.
  await it.submit('index.html')
  // The original is kept so that the replacement can first announce that the workspace is gone and
  // then answer as usual. The recovery thus goes on with a project whose database has just been
  // removed, and must not make it anew.
  const { resolveProjectFullPath } = it.needs.catalogue
  it.needs.catalogue.resolveProjectFullPath = async (key) => {
    await it.env.departures.workspace.tell({ projectName: name, folder: '', users: ['1'] })
    return resolveProjectFullPath(key)
  }
  await deliveries.recoverDeliveries()
  expect(existsSync(database)).toBe(false)
})

test('no protection point is put away while something has to be read from it', async () => {
  const { postRef } = await it.run('r-1', { 'a.txt': 'old' })
  // Written straight into the store as accepted but not processed: its contents exist only in the
  // protection point, and nothing has been sealed yet.
  const request = it.store.insertRequest({
    origin: 'discovery',
    phase: 'accepted',
    input: { mode: 'snapshot', ref: postRef },
    epoch: 0,
    sourceKind: 'file',
    sourceKey: 'a.txt',
    expectedStateSeq: 0,
    declarationDigest: 'd',
    declaration: {
      schema: 1,
      source: { kind: 'file', path: 'a.txt' },
      title: 'a',
      summary: '',
      contractBinding: null,
    },
  })
  // While another owner holds the claim, this server can't complete the request, so the rotation
  // has to refuse rather than drop the point.
  it.store.claimRequest(request.requestId, `${process.ppid}:another server`)
  const rotate = () => it.snapshots.rotateIfNeeded(it.name, { maxCommits: 0 })
  await expect(rotate()).rejects.toMatchObject({ code: 'SNAPSHOT_INPUT_PINNED' })
  // With the claim given up, the rotation can process the request itself. It is published from the
  // point before that is put away, as revision 1.
  it.store.updateRequest(request.requestId, { leaseUntil: null, leaseOwner: null })
  expect(await rotate()).toMatchObject({ rotated: true })
  expect(it.store.getRequest(request.requestId)).toMatchObject({ phase: 'published', revision: 1 })
})
