/*
 * Submits files and folders through the test deliveries and checks the receipts, the store and the
 * sealed contents. A fresh `it` is made before each test and ended after it. Some tests set limits
 * in the environment's variables, which take effect on the next submission. Others swap `putBlob`
 * or `putManyFiles` for a wrapper, so that the folder or the store changes in the middle of a
 * capture.
 */
import { symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createTestDeliveries, manifest, type TestDeliveries } from '../testDeliveries.ts'

let it: TestDeliveries
beforeEach(() => {
  it = createTestDeliveries()
})
afterEach(() => it.end())

test('eight submissions with one key are one request and one revision', async () => {
  it.write({ 'out/a.txt': 'A' })
  // No call waits for the one before it, so the key has to hold among calls that overlap.
  const submissions = Array.from({ length: 8 }, () => it.submit('out/a.txt', { idempotencyKey: 'k' }))
  const receipts = await Promise.all(submissions)
  expect(new Set(receipts.map(({ requestId }) => requestId)).size).toBe(1)
  expect(receipts[7]).toMatchObject({ status: 'published', revision: 1, fileCount: 1, totalBytes: 1 })
  expect(it.store.listRunOccurrences('r-1')).toHaveLength(1)
  expect(it.sent).toMatchObject([{ type: 'delivery-updated', eventType: 'published', sessionIds: ['s-1'] }])
  // Nobody reads it by the key of somebody else.
  const foreign = { code: 'DELIVERY_SCOPE_DENIED' }
  // This rejects instead of giving a failed receipt: a receipt would tell of a request that
  // belongs to r-1 and s-1.
  await expect(it.submit('out/a.txt', { idempotencyKey: 'k', runId: 'r-2' })).rejects.toMatchObject(foreign)
  await expect(it.submit('out/a.txt', { idempotencyKey: 'k', sessionId: 's-2' })).rejects.toMatchObject(
    foreign,
  )
})

test('the last content is the current one, however often it was there before', async () => {
  const revisions: unknown[] = []
  for (const text of ['A', 'B', 'A', 'A']) {
    it.write({ 'out/a.txt': text })
    revisions.push((await it.submit('out/a.txt')).revision)
  }
  // Going back to A after B is a new revision, 3, although revision 1 had the same contents. The
  // fourth submission equals the current one and stays at 3.
  expect(revisions).toEqual([1, 2, 3, 3])
  const [delivery] = it.store.listDeliveries()
  expect(await it.readSealed(delivery!.id, delivery!.currentRevision, 'a.txt')).toBe('A')
  expect(await it.readSealed(delivery!.id, 2, 'a.txt')).toBe('B')
  // Another run that brings the same adds nothing but its own mark.
  expect(await it.submit('out/a.txt', { runId: 'r-2' })).toMatchObject({ status: 'published', revision: 3 })
  expect(it.store.listRunOccurrences('r-2')).toHaveLength(1)
})

test('contents that failed once can be delivered again', async () => {
  it.write({ 'out/a.txt': 'A', 'out/b.txt': 'B' })
  // No disk has that much room, so the check of the free bytes fails.
  it.env.variables.KAVRO_DELIVERY_MIN_FREE_BYTES = String(Number.MAX_SAFE_INTEGER)
  const full = await it.submit('out/a.txt')
  expect(full).toMatchObject({ status: 'failed', error: { code: 'DELIVERY_STORAGE_UNAVAILABLE' } })
  delete it.env.variables.KAVRO_DELIVERY_MIN_FREE_BYTES
  expect(await it.submit('out/a.txt')).toMatchObject({ status: 'published', revision: 1 })

  // One that was sealed, and failed only then, doesn't stand for the contents any more.
  const { requestId } = await it.submit('out/b.txt')
  // The phase is set by hand, because the contents have to be sealed before the failure comes.
  it.store.updateRequest(requestId, { phase: 'failed' })
  expect(await it.submit('out/b.txt')).toMatchObject({ status: 'published' })
})

test('a folder is delivered as a whole, and its files stand for it', async () => {
  it.write({ 'out/w/mivo.deliverable.json': manifest('report.html', { title: '周报' }) })
  it.write({ 'out/w/report.html': '<p>', 'out/w/data/b.json': '{}', 'out/w/data/a.json': '[]' })
  it.write({ 'out/w/.DS_Store': 'x', 'out/w/node_modules/x/a.txt': 'x' })
  const folder = await it.submit('out/w/')
  // The three files are report.html and the two under data. The manifest, .DS_Store and what is in
  // node_modules are not counted.
  expect(folder).toMatchObject({ status: 'published', title: '周报', entry: 'report.html', fileCount: 3 })
  const { deliveryId } = folder
  const { index } = await it.deliveries.getDeliveryRevisionContent(it.name, deliveryId!, 1)
  // Members come ordered by their path, though b.json was written before a.json.
  expect(index.members.map(({ path, mediaType }) => [path, mediaType])).toEqual([
    ...[
      ['data/a.json', 'application/json'],
      ['data/b.json', 'application/json'],
    ],
    ['report.html', 'text/html'],
  ])

  it.write({ 'out/w/data/a.json': '[1]' })
  // Naming the entry file delivers the whole folder again, so the change in a.json makes revision
  // 2 of the same delivery.
  expect(await it.submit('out/w/report.html')).toMatchObject({ deliveryId, revision: 2, title: '周报' })
  const member = { status: 'member_ref', deliveryId, memberPath: 'data/a.json' }
  // Another file of the folder gets a reference to the delivery that holds it, and no revision of
  // its own.
  expect(await it.submit('out/w/data/a.json')).toMatchObject(member)
  expect(await it.submit('out/w/gone.json')).toMatchObject({ status: 'failed' })
  // Neither a folder around the delivered one nor one inside it may become a second delivery.
  for (const path of ['out/', 'out/w/data/']) {
    expect(
      await it.submit(path, { source: { kind: 'directory', root: path, entry: 'a.json' } }),
    ).toMatchObject({
      status: 'failed',
      error: { code: 'DELIVERY_SCOPE_CONFLICT' },
    })
  }
  // The manifest in out/w names report.html, so a source that names another entry contradicts it.
  const other = { source: { kind: 'directory', root: 'out/w', entry: 'other.html' } }
  expect(await it.submit('', other)).toMatchObject({ error: { code: 'DELIVERY_DECLARATION_INVALID' } })
  expect(it.store.listActiveScopes()).toHaveLength(1)
})

test('what can not be sealed as it is fails, and nothing of it is published', async () => {
  it.write({ 'secret.txt': 's', 'out/a/index.html': 'a', 'out/deep/index.html': 'x', 'real/a.txt': 'a' })
  it.write({ 'out/deep/inner/mivo.deliverable.json': manifest('x') })
  // Only out/outside leads out of the folder. The other two links end inside it, at secret.txt and
  // at real, and are refused all the same.
  symlinkSync('../../secret.txt', join(it.folder, 'out/a/link.txt'))
  symlinkSync('../..', join(it.folder, 'out/outside'))
  symlinkSync('real', join(it.folder, 'linked'))
  const codes: Record<string, string> = {}
  const paths = [
    'out/a/',
    'out/a/link.txt',
    'out/outside/x.txt',
    'linked/a.txt',
    'out/deep/',
    'real/',
    'gone.txt',
  ]
  for (const path of [...paths, '.mivo/x', '../secret.txt', '/etc/passwd', 'a/../b']) {
    codes[path] = (await it.submit(path)).error!.code.replace('DELIVERY_', '')
  }
  // The folder out/deep has a manifest further in, which makes it overlap with another output. In
  // real there is just a.txt, and no entry is named. The path a/../b is refused for its form,
  // though it would come out at b, inside the workspace.
  expect(codes).toEqual({
    'out/a/': 'MEMBER_UNSUPPORTED',
    'out/a/link.txt': 'MEMBER_UNSUPPORTED',
    'out/outside/x.txt': 'MEMBER_UNSUPPORTED',
    'linked/a.txt': 'MEMBER_UNSUPPORTED',
    'out/deep/': 'SCOPE_CONFLICT',
    'real/': 'ENTRY_MISSING',
    'gone.txt': 'SOURCE_UNAVAILABLE',
    '.mivo/x': 'SCOPE_DENIED',
    '../secret.txt': 'DECLARATION_INVALID',
    '/etc/passwd': 'DECLARATION_INVALID',
    'a/../b': 'DECLARATION_INVALID',
  })
  expect(it.store.listDeliveries()).toEqual([])
})

test('a folder of many files is sealed like a small one', async () => {
  it.write(Object.fromEntries(Array.from({ length: 100 }, (_, index) => [`w/${index}.txt`, `${index}`])))
  it.write({ 'w/index.html': 'x', 'w/large.bin': Buffer.alloc(2_000_000, 'x') })
  const { deliveryId, fileCount } = await it.submit('w/')
  // The 102 files are the hundred numbered ones, index.html and large.bin.
  expect([fileCount, await it.readSealed(deliveryId!, 1, '42.txt')]).toEqual([102, '42'])
  const { putManyFiles } = it.needs.versions
  // The file changes after the folder was listed and right before the batch is stored, so what is
  // stored is no longer what was found.
  it.needs.versions.putManyFiles = async (paths) => {
    it.write({ 'w/7.txt': 'changed' })
    return putManyFiles(paths)
  }
  it.write({ 'w/8.txt': 'new' })
  expect(await it.submit('w/')).toMatchObject({ error: { code: 'DELIVERY_SOURCE_UNSTABLE' } })
})

test('a folder that changes while it is read is refused', async () => {
  const files = { 'out/w/index.html': 'x', 'out/w/a.txt': 'a', 'out/w/z.txt': 'z' }
  const { putBlob } = it.needs.versions
  // One change adds a file, the other alters one that is there already; a capture has to notice
  // both.
  const changes: Record<string, string>[] = [{ 'out/w/new.txt': 'n' }, { 'out/w/z.txt': 'changed' }]
  for (const change of changes) {
    it.write(files)
    it.needs.versions.putBlob = (...blob) => {
      // The real function is put back first, so the change happens once, at the first blob.
      it.needs.versions.putBlob = putBlob
      for (const [path, text] of Object.entries(change)) writeFileSync(join(it.folder, path), text)
      return putBlob(...blob)
    }
    const receipt = await it.submit('out/w/')
    expect(receipt, JSON.stringify(change)).toMatchObject({ error: { code: 'DELIVERY_SOURCE_UNSTABLE' } })
  }
})

test('the budget counts what is kept once', async () => {
  it.env.variables.KAVRO_DELIVERY_WORKSPACE_BUDGET_BYTES = '1000'
  it.write({ 'out/a.txt': 'a'.repeat(600), 'out/b.txt': 'b'.repeat(600) })
  const refused = { status: 'failed', error: { code: 'DELIVERY_LIMIT_EXCEEDED' } }
  expect(await it.submit('out/a.txt')).toMatchObject({ status: 'published' })
  // 600 kept and 600 new make 1200, over the budget of 1000. The next submission has the contents
  // that are kept already, so it adds nothing and passes.
  expect(await it.submit('out/b.txt')).toMatchObject(refused)
  expect(await it.submit('out/a.txt', { runId: 'r-2' })).toMatchObject({ status: 'published', revision: 1 })

  it.env.variables.KAVRO_DELIVERY_MAX_MEMBERS = '1'
  it.write({ 'many/index.html': '', 'many/b': '' })
  expect(await it.submit('many/')).toMatchObject(refused)
  // With both limits at 1 the folder breaks either, and the code shows that the scan's limit is
  // met first.
  it.env.variables.KAVRO_DELIVERY_MAX_SCAN_ENTRIES = '1'
  expect(await it.submit('many/')).toMatchObject({ error: { code: 'DELIVERY_SCAN_LIMIT' } })
})

test('a handle keeps its folder for its run, and ends with it', async () => {
  const prepare = (root: string, runId: string, idempotencyKey?: string) =>
    it.deliveries.prepareDeliveryOutput({
      ...it.workspace,
      runId,
      sessionId: 's-1',
      idempotencyKey,
      source: { kind: 'directory', root },
    })
  const handle = prepare('out/w', 'r-1', 'k')
  expect(handle.status).toBe('open')
  // The handle of r-1 is still open and has nothing written yet, but its folder is already closed
  // to other runs.
  expect(() => prepare('out/w/inner', 'r-2')).toThrow('重叠')
  it.write({ 'out/w/index.html': 'x' })
  const { requestId } = handle
  await expect(it.submit('', { requestId, source: null, runId: 'r-2' })).rejects.toThrow('另一个运行')
  expect(await it.submit('', { requestId, source: null })).toMatchObject({ requestId, status: 'published' })
  // The key was stored with the handle, so it leads to the same request without the handle's id.
  expect(await it.submit('out/w/', { idempotencyKey: 'k' })).toMatchObject({ requestId, status: 'published' })

  const left = prepare('other', 'r-1')
  const { finish } = await it.run('r-1', {})
  expect((await finish()).receipts).toMatchObject([{ requestId: left.requestId, status: 'cancelled' }])
  // Cancelling the handle has freed its folder. This new one stays open, so that the next server
  // has something to end.
  expect(prepare('other/inner', 'r-2').status).toBe('open')
  // The next server ends what is left, also when the disk is full at first.
  const next = it.start()
  const file = next.env.databases.open(join(it.stateDir, 'deliveries.sqlite'))
  file.pragma('query_only = ON')
  next.deliveries.startDeliveryRecoveryLoop(100)
  const warn = vi.spyOn(next.env.log, 'warn')
  await expect.poll(() => warn.mock.calls.length).toBeGreaterThan(0)
  file.pragma('query_only = OFF')
  await expect.poll(() => it.store.listRequestsByPhase(['open']).length).toBe(0)
})

test('an undo that begins during a capture ends the request', async () => {
  it.write({ 'out/a.txt': 'A' })
  const { putBlob } = it.needs.versions
  // The undo starts while the request is open and its contents are being read. The receipt says
  // cancelled and not failed, because a request that was ended keeps the phase it was given.
  it.needs.versions.putBlob = (...blob) => {
    it.store.beginUndoOperation({
      opId: 'u',
      sessionId: null,
      runId: null,
      userId: '7',
      owner: null,
      targetRef: 'x',
    })
    return putBlob(...blob)
  }
  expect(await it.submit('out/a.txt')).toMatchObject({ status: 'cancelled' })
  expect(it.store.listDeliveries()).toEqual([])
  it.needs.versions.putBlob = putBlob
  // Nothing has finished the undo, so a new submission is refused as well, even with the real
  // `putBlob`.
  expect(await it.submit('out/a.txt')).toMatchObject({ error: { code: 'DELIVERY_SOURCE_UNSTABLE' } })
})
