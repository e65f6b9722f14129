/*
 * Checks that files keep, gain or lose their identity as they should, with real files in workspace
 * folders. A test changes the disk, tells the versions object what happened (or lets a protection
 * point reveal it), and then looks at the records or asks the routes. Each test gets a fresh
 * `given`, so ids, versions and bindings don't carry over. The order of changing and telling
 * matters in many tests, since the disk is read at the moment of the call.
 */
import { existsSync, renameSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, test } from 'vitest'
import { createTestVersions } from '../testVersions.ts'

/**
 * Replaced before each test, so the helpers below read it when called and not when defined.
 */
let given: ReturnType<typeof createTestVersions>
beforeEach(() => {
  given = createTestVersions()
})
afterEach(() => given.end())

/**
 * Renames on disk first, then reports it. The target's folder has to exist already, as
 * `renameSync` creates none. The counts come back without a promise, because moves are followed
 * synchronously.
 */
const move = (from: string, to: string, isDirectory = false) => {
  renameSync(join(given.folderOf('sales'), from), join(given.folderOf('sales'), to))
  return given.versions.followMovedItems({ workspaceId: 'sales', moves: [{ from, to, isDirectory }] })
}
/**
 * Saves as user 9 and resolves to null when the path isn't known.
 */
const edit = async (path: string, contents: string) => {
  given.write(path, contents)
  const absolutePath = join(given.folderOf('sales'), path)
  return given.versions.registerEditedFileIfTracked({ ...given.workspace, absolutePath, userId: 9 })
}
/**
 * Goes through the route, so the tests see versions as a client does, newest first.
 */
const versionsOf = async (id: string) => (await given.ask('GET', `/${id}`)).body.versions

// Contents are compared with the current version, not with the whole history: one, one, two, one
// gives versions 1, 1, 2, 3. The second upload also spells the path differently and still finds
// the same file, since paths are normalised.
test('a file has a version for each change of its contents, also for a change back', async () => {
  const first = await given.upload('reports/季度.docx', 'one')
  const { id } = first.file
  expect(first.registration).toMatchObject({ cite: `[季度.docx](file:${id}@1)`, created: true })
  expect((await given.upload('./reports//季度.docx', 'one')).registration).toMatchObject({
    fileId: id,
    version: 1,
    versioned: false,
    unchanged: true,
  })
  await edit('reports/季度.docx', 'two')
  await edit('reports/季度.docx', 'one')
  // Version 3 has the fingerprint of version 1, the first 12 characters of its hash. The numeric
  // user id 9 comes back as text.
  expect(await versionsOf(id)).toMatchObject([
    { version: 3, origin: 'edit', fingerprint: first.registration.contentHash.slice(0, 12) },
    { version: 2, actor: { type: 'user', id: '9' } },
    { version: 1, origin: 'user_upload' },
  ])
  // The file is on disk by now, but saving alone makes nothing known.
  expect(await edit('unknown.txt', 'x')).toBeNull()
})

// Three registrations of the same contents leave one version. The run comes second, yet its origin
// stays: it replaces the artifact's and isn't replaced by the later request on demand. So neither
// the first nor the last caller wins by position.
test('whoever knows most about the same contents is told as their source', async () => {
  given.write('a.docx', 'one')
  const { versions, workspace } = given
  const file = { ...workspace, relPath: 'a.docx' }
  await versions.registerArtifactFile({ ...file, origin: 'artifact', userId: 9, conversationId: 'c1' })
  const run = { summary: { files: [], deliverables: [{ path: 'a.docx' }] }, ...RUN, ...workspace }
  await versions.registerRunChangeSummaryFiles({ ...run, diffFiles: [{ path: 'a.docx', status: 'A' }] })
  await versions.registerOnDemand({ ...file, ctx: { actorType: 'platform', actorId: null } })
  const { id } = given.fileAt('a.docx')!
  // An array here has to match in length too, so this also proves that no second version was made.
  expect(await versionsOf(id)).toMatchObject([
    { origin: 'run_output', actor: { type: 'employee', id: 'emp-1', name: '小林' }, skillRef: 'weekly' },
  ])
})

// The reasons also show the order of checks: this test never writes `keys/server.pem` or
// `.git/config`, yet the answer isn't `not_found`, so a forbidden name is refused before the disk
// is asked.
describe('a file gets no identity', () => {
  it.each([
    ['.claude/notes.md', 'system_path'],
    ['notes/run.log', 'system_path'],
    ['.git/config', 'system_path'],
    ['.ssh/config', 'forbidden_segment'],
    ['app/.env.local', 'credential_file'],
    ['keys/server.pem', 'credential_file'],
    ['../escape.docx', 'invalid_path'],
    ['missing.docx', 'not_found'],
    ['folder.docx', 'not_a_file'],
    ['outside.docx', 'outside_workspace'],
  ])('at %s', async (relPath, reason) => {
    // Makes `folder.docx` a folder, despite its name.
    given.write('folder.docx/a.txt', '')
    given.write('secret.txt', 'x', 'shop')
    // The link lies inside the workspace but leads to another one's file, so its path alone looks
    // fine.
    symlinkSync(join(given.folderOf('shop'), 'secret.txt'), join(given.folderOf('sales'), 'outside.docx'))
    expect(await given.versions.registerUploadedFile({ ...given.workspace, relPath })).toEqual({
      ok: false,
      reason,
    })
    // A refusal leaves no trace, not even an empty record.
    expect(given.versions.hasRegisteredFiles()).toBe(false)
  })
})

describe('the end of a run', () => {
  it('makes its results known, follows known files and leaves the rest alone', async () => {
    // `moved` and `twin` have equal contents on purpose: after the move below, only their names
    // can tell which is which.
    const [changed, gone, moved, twin] = await Promise.all([
      given.upload('changed.docx', 'one'),
      given.upload('gone.docx', 'gone'),
      given.upload('old/plan.docx', 'same'),
      given.upload('old/copy.docx', 'same'),
    ])
    given.write('out/报告.pdf', 'result')
    given.write('scratch.py', 'x')
    given.write('changed.docx', 'two')
    given.write('gone.docx', null)
    for (const name of ['copy.docx', 'plan.docx']) {
      given.write(`old/${name}`, null)
      given.write(`new/${name}`, 'same')
    }
    // The summary mentions neither the moves nor the deletion. Those have to be found from the
    // diff.
    const summary = {
      files: [{ path: 'out/报告.pdf', status: 'A' }, { path: 'scratch.py' }, { path: 'changed.docx' }],
      deliverables: [{ path: 'out/报告.pdf' }],
    }
    // A move shows up as a deletion and an addition, such as `old/plan.docx` D and `new/plan.docx`
    // A.
    const diffFiles = [
      ...['new/copy.docx', 'new/plan.docx', 'out/报告.pdf', 'scratch.py'].map((path) => ({
        path,
        status: 'A',
      })),
      { path: 'changed.docx', status: 'M' },
      ...['gone.docx', 'old/copy.docx', 'old/plan.docx'].map((path) => ({ path, status: 'D' })),
    ]
    const run = { ...RUN, ...given.workspace, diffFiles }
    const decorated = await given.versions.registerRunChangeSummaryFiles({ ...run, summary })

    // Known only because it is a deliverable; `scratch.py` was added just the same and stays
    // unknown.
    const result = given.fileAt('out/报告.pdf')!
    const identity = { fileId: result.id, version: 1, cite: `[报告.pdf](file:${result.id}@1)` }
    expect(decorated).toMatchObject({
      files: [identity, { path: 'scratch.py' }, { fileId: changed.file.id, version: 2 }],
      deliverables: [identity],
    })
    // Compared in full, as an entry of an unknown file must come back without a file id or
    // version.
    expect(decorated.files[1]).toEqual({ path: 'scratch.py' })
    expect(given.fileAt('scratch.py')).toBeNull()
    expect(given.fileAt('gone.docx')).toMatchObject({ id: gone.file.id, presence: 'missing' })
    // Still version 1: a move changes the path, not the contents.
    expect(given.fileAt('new/plan.docx')).toMatchObject({ id: moved.file.id, currentVersion: 1 })
    expect(given.fileAt('new/copy.docx')).toMatchObject({ id: twin.file.id, presence: 'present' })
    const { body } = await given.ask('GET', `/${result.id}`)
    expect(body.references).toMatchObject([{ sourceKind: 'run_change_summary', sourceRef: 'run-1' }])
  })

  // Without a known file, the run, the reply and the move all return early. The very same summary
  // object comes back, and the ledger's database file isn't even created.
  it('that concerns no known file creates nothing', async () => {
    const summary = { files: [{ path: 'a.py' }], deliverables: [] }
    const run = { ...RUN, ...given.workspace, diffFiles: [{ path: 'a.py', status: 'A' }] }
    expect(await given.versions.registerRunChangeSummaryFiles({ ...run, summary })).toBe(summary)
    const reply = { ...CITING, text: 'see a.py', fileHrefs: [], workspacePath: '/' }
    expect(await given.versions.persistFileCitations(reply)).toEqual({ recorded: 0, factIds: [] })
    given.write('a.py', 'x')
    move('a.py', 'b.py')
    expect(existsSync(given.ledger.getLedgerDbPath())).toBe(false)
  })
})

describe('what somebody renames outside of the app', () => {
  // Unlike `move`, this tells nobody, as a rename in a terminal would.
  const shell = (from: string, to: string) =>
    renameSync(join(given.folderOf('sales'), from), join(given.folderOf('sales'), to))
  // The tests here never call `followUnseenChanges` themselves; they take a point and expect the
  // changes to have been followed once it resolves.
  const point = (origin = 'run-pre') => given.snapshots.createSnapshot('sales', { origin, allowFirst: true })
  // Asking by the route notices a file that has gone from disk, without a new point.
  const presenceOf = async (id: string) => (await given.ask('GET', `/${id}`)).body.file.presence

  it('goes on under its new name, and a copy doesn’t take its place', async () => {
    const signed = await given.upload('合同.docx', 'same')
    const copied = await given.upload('offer.docx', 'offer')
    await given.ask('POST', `/${signed.file.id}/versions/1/finalize`, {})
    shell('合同.docx', '合同 终稿.docx')
    await point()
    expect(given.fileAt('合同 终稿.docx')).toMatchObject({ id: signed.file.id, presence: 'present' })

    // The copy is older than the end of the original, whoever asks for it.
    given.write('copy.docx', 'offer')
    // This point holds both `offer.docx` and its copy. At the next one the copy is therefore not
    // an added path, and so no candidate for where the original went.
    await point()
    given.write('offer.docx', null)
    expect(await presenceOf(copied.file.id)).toBe('missing')
    // Registered while the original is missing, the moment at which equal contents could be
    // mistaken for a move.
    await given.versions.registerOnDemand({ ...given.workspace, relPath: 'copy.docx', ctx: {} })
    await point()
    expect(given.fileAt('copy.docx')?.id).not.toBe(copied.file.id)
    expect(given.fileAt('offer.docx')).toMatchObject({ id: copied.file.id, presence: 'missing' })

    // The original returns to its own path with the same contents, so it is present again and
    // gains no version.
    given.write('offer.docx', 'offer')
    await point()
    expect(given.fileAt('offer.docx')).toMatchObject({ currentVersion: 1, presence: 'present' })
  })

  // All four files have equal contents. `a/plan.docx` and `b/plan.docx` can be matched by the end
  // of their new paths. Nothing links `x.docx` rather than `y.docx` to `x2.docx`, so no identity
  // is given away and the old record is marked missing.
  it('isn’t mixed up with what has the same contents', async () => {
    const paths = ['a/plan.docx', 'b/plan.docx', 'x.docx', 'y.docx']
    const files = await Promise.all(paths.map((path) => given.upload(path, 'same')))
    await point()
    given.write('c/a/plan.docx', 'same')
    given.write('c/b/plan.docx', 'same')
    for (const path of ['a/plan.docx', 'b/plan.docx']) given.write(path, null)
    shell('x.docx', 'x2.docx')
    shell('y.docx', 'y2.docx')
    await point()
    expect(given.fileAt('c/a/plan.docx')?.id).toBe(files[0]!.file.id)
    expect(given.fileAt('c/b/plan.docx')?.id).toBe(files[1]!.file.id)
    expect([given.fileAt('x2.docx'), given.fileAt('x.docx')?.presence]).toEqual([null, 'missing'])
  })

  it('keeps its identity when a run names it before its end', async () => {
    const { file } = await given.upload('draft.docx', 'text')
    await point()
    shell('draft.docx', 'final.docx')
    const { hash, size } = await given.versions.putBlob(Buffer.from('text'))
    const entry = { workspaceId: 'sales', relPath: 'final.docx', contentHash: hash!, sizeBytes: size }
    await point('run-post')
    // The entry carries only the new path, the hash and the size. That it comes out as version 1
    // of the draft shows that the rename was recognised.
    const delivered = await given.versions.registerDeliveredEntry({
      ...entry,
      runId: 'r',
      conversationId: 'c',
    })
    expect(delivered).toMatchObject({ fileId: file.id, version: 1 })
  })
})

describe('in the file tree', () => {
  it('files keep their identity when they or their folder move, and when they are deleted', async () => {
    const a = await given.upload('tree/a.docx', 'a')
    await given.upload('tree/deep/b.docx', 'b')
    await given.upload('tree-2/c.docx', 'c')
    // The new path is the new folder plus the rest of the old path: `archive` and `/deep/b.docx`.
    // `tree-2` isn't inside `tree`, so two files move and not three.
    expect(move('tree', 'archive', true)).toEqual({ moved: 2, missing: 0 })
    // The kind follows the new extension, while the id stays.
    expect(move('archive/a.docx', 'archive/z.csv')).toEqual({ moved: 1, missing: 0 })
    expect(given.fileAt('archive/z.csv')).toMatchObject({
      id: a.file.id,
      name: 'z.csv',
      kind: 'spreadsheet',
    })
    // Only reports the deletion; the file itself stays on disk, which shows that the report is
    // taken at its word.
    const remove = (path: string, isDirectory: boolean) =>
      given.versions.followDeletedItems({ workspaceId: 'sales', items: [{ path, isDirectory }] })
    expect(await remove('archive/z.csv', false)).toEqual({ missing: 1 })
    // `z.csv` is missing already and isn't counted again, which leaves `deep/b.docx`.
    expect(await remove('archive', true)).toEqual({ missing: 1 })
    expect(await remove('tree', true)).toEqual({ missing: 0 })
    expect(given.fileAt('tree-2/c.docx')?.presence).toBe('present')
  })

  it('a file that takes the name of a deleted one continues its history', async () => {
    const deleted = await given.upload('final.docx', 'old')
    const draft = await given.upload('draft.docx', 'new')
    given.write('final.docx', null)
    const items = [{ path: 'final.docx', isDirectory: false }]
    // Not awaited yet: the file is marked missing before the first `await` inside, so the move on
    // the next line already finds the name free to continue.
    const followed = given.versions.followDeletedItems({ workspaceId: 'sales', items })
    // Zero moved, because the name still belongs to the deleted file's record. That record takes
    // the draft's contents as version 2, and the draft's own record becomes the missing one.
    expect(move('draft.docx', 'final.docx')).toEqual({ moved: 0, missing: 1 })
    await followed
    expect(given.fileAt('final.docx')).toMatchObject({
      id: deleted.file.id,
      presence: 'present',
      currentVersion: 2,
      currentHash: draft.file.currentHash,
    })
    expect(given.fileAt('draft.docx')?.presence).toBe('missing')
  })
})

test('after a rollback files are as they are on disk', async () => {
  await given.upload('made.docx', 'made')
  const back = await given.upload('back.docx', 'back')
  await given.upload('older.docx', 'new')
  await given.versions.followDeletedItems({
    workspaceId: 'sales',
    items: [{ path: 'back.docx', isDirectory: false }],
  })
  given.write('made.docx', null)
  given.write('older.docx', 'old')
  const reconcile = (relPath: string | null) =>
    given.versions.reconcileRegisteredFiles({ ...given.workspace, relPath, userId: 9 })
  // With a path, only that file is checked. Its contents differ from version 1, so it gets version
  // 2.
  expect(await reconcile('older.docx')).toEqual({ checked: 1, missing: 0, registered: 1 })
  // `registered` counts files found on disk, changed or not: `back.docx` and `older.docx`.
  // `made.docx` is gone and has no former path to return to.
  expect(await reconcile(null)).toEqual({ checked: 3, missing: 1, registered: 2 })
  // Marked missing before, it is present again with nothing else changed but the time.
  expect(given.fileAt('back.docx')).toEqual({ ...back.file, updatedAt: expect.any(String) })
  expect(given.fileAt('older.docx')?.currentVersion).toBe(2)
  expect(given.fileAt('made.docx')?.presence).toBe('missing')
})

test('a rollback takes a move back', async () => {
  const { file } = await given.upload('old/a.docx', 'a')
  const other = await given.upload('old/b.docx', 'b')
  // Creates the folder `new`, which the renames need.
  given.write('new/x', '')
  for (const name of ['a.docx', 'b.docx']) move(`old/${name}`, `new/${name}`)
  // From here the disk is set as a rollback would leave it: the new places empty, the old ones
  // filled, `b.docx` with contents its history doesn't have.
  given.write('new/a.docx', null)
  given.write('new/b.docx', null)
  given.write('old/a.docx', 'a')
  given.write('old/b.docx', 'something else')
  await given.versions.reconcileRegisteredFiles({ ...given.workspace, relPath: null })
  // The former path is accepted because the hash there is one of the file's own versions. For
  // `b.docx` it isn't, so that record stays at its new path as missing, and the stranger at
  // `old/b.docx` gets no identity.
  expect(given.fileAt('old/a.docx')).toMatchObject({ id: file.id, presence: 'present', currentVersion: 1 })
  expect(given.fileAt('new/b.docx')).toMatchObject({ id: other.file.id, presence: 'missing' })
  expect(given.fileAt('old/b.docx')).toBeNull()
})

test('a new workspace in the place of a deleted one begins without files', async () => {
  const { file } = await given.upload('a.docx', 'a')
  given.write('a.docx', 'a', 'shop')
  const place = { workspaceId: 'shop', workspacePath: given.folderOf('shop'), relPath: 'a.docx' }
  await given.versions.registerUploadedFile(place)
  const sales = { projectName: 'sales', folder: given.folderOf('sales'), users: ['1'] }
  // Only the departure is announced; the folder stays. So the records go because of the listener,
  // not because the disk is empty.
  await given.env.departures.workspace.tell(sales)
  expect(given.versions.getFileObject(file.id)).toBeNull()
  expect((await given.upload('a.docx', 'a')).file).toMatchObject({ currentVersion: 1 })
  // The other workspace has a file with the same path and contents, and must keep it.
  expect(given.versions.findFileByPath({ workspaceId: 'shop', path: 'a.docx' })).not.toBeNull()
})

test('two organisations don’t write one history', async () => {
  given.known.binding = { org_id: 'org-a', username: null }
  const { file } = await given.upload('a.docx', 'one')
  given.known.binding = { org_id: 'org-b', username: null }
  // The path is known to the first organisation, so the second one's contents are refused and
  // don't become version 2.
  await expect(given.upload('a.docx', 'two')).rejects.toThrow('register_failed')
  expect(given.fileAt('a.docx')).toEqual(file)
})

/**
 * Tests read this and `CITING` when they run, after the whole module has been evaluated. Reading
 * them at the top level further up would throw.
 */
const RUN = {
  postRef: 'f'.repeat(40),
  runId: 'run-1',
  conversationId: 'c1',
  employeeId: 'emp-1',
  skillRef: 'weekly',
  userId: '9',
}

const CITING = {
  workspaceId: 'sales',
  sourceRef: 'run-1',
  runId: 'run-1',
  conversationId: 'c1',
  employeeId: null,
  userId: '9',
}
