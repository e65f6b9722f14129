/*
 * Runs the file versions through their HTTP routes and their service calls, against a workspace,
 * snapshots and a ledger that are made anew for each test. The tests follow a file through
 * signing, changes, moves, deletion, rollback, citing and mailing, and check which version is
 * meant and where its bytes come from: the workspace, a protection point or a kept blob. Many
 * steps matter for what they leave behind, so the order of writes, points and registrations within
 * a test is part of what it checks.
 */
import { rmSync } from 'node:fs'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestVersions } from '../testVersions.ts'

/**
 * This is the test setup, not vitest's own `it`, which is deliberately absent from the import
 * above.
 */
let it: ReturnType<typeof createTestVersions>
beforeEach(() => {
  it = createTestVersions()
})
afterEach(() => it.end())

const sign = (id: string, version: number, body: object = {}) =>
  it.ask('POST', `/${id}/versions/${version}/finalize`, body)
const open = async (id: string) => (await it.ask('GET', `/${id}`)).body
/**
 * The run fields that the registrations below share. Each test adds its own refs and changed
 * files.
 */
const run = { runId: 'r', conversationId: null, employeeId: null, skillRef: null, userId: null }
/** Takes a protection point. */
const point = async () => {
  await it.snapshots.createSnapshot('sales', { allowFirst: true })
  return (await it.snapshots.headRef('sales'))!
}
const citing = {
  workspaceId: 'sales',
  sourceRef: 'run-1',
  runId: 'run-1',
  conversationId: 'c1',
  employeeId: null,
  userId: '9',
}

test('a person signs a version, and what comes later is told from it', async () => {
  const { file } = await it.upload('合同.docx', 'one')
  const { id } = file
  expect(await open(id)).toMatchObject({
    file: { state: 'draft' },
    responsible: { kind: 'draft', role: 'uploaded', name: null },
  })
  // Only the note may count. The signer, the hash and the version must come from the session and
  // the records, as the stored fact shows further down.
  const forged = { note: '客户已看过', confirmedBy: 'mallory', contentHash: 'x', payload: { version: 7 } }
  const signed = await sign(id, 1, forged)
  expect(signed).toMatchObject({
    status: 200,
    body: {
      ok: true,
      alreadyFinalized: false,
      corrected: false,
      stored: true,
      version: 1,
      cite: `[合同.docx](file:${id}@1)`,
      fingerprint: file.currentHash!.slice(0, 12),
    },
  })
  expect(it.ledger.getFact(signed.body.fact.id)).toMatchObject({
    actorKind: 'human',
    confirmedBy: '周宁',
    workspaceId: 'sales',
    confirmationRef: expect.stringMatching(/^file-ui:[\da-f-]{36}$/),
    payload: { version: 1, contentHash: file.currentHash, note: '客户已看过' },
  })
  // Version and hash match the standing signature, so the first fact is returned and no second one
  // is written.
  expect((await sign(id, 1)).body).toMatchObject({
    alreadyFinalized: true,
    fact: { id: signed.body.fact.id },
  })

  // Changed where nobody noticed.
  it.write('合同.docx', 'two')
  // Preparing registers 'two' as version 2 before it compares, so version 1 is refused. The new
  // version stays registered, which is why the next view already shows the drift.
  expect(await sign(id, 1)).toMatchObject({ status: 409, body: { code: 'FILE_CHANGED' } })
  expect(await open(id)).toMatchObject({
    file: { state: 'finalized_drifted', currentVersion: 2 },
    finalized: { version: 1, by: '周宁' },
    finalizedDrift: { finalizedVersion: 1, currentVersion: 2 },
  })
  // A signature stands on version 1, so this one corrects it instead of recording a separate fact.
  const again = await sign(id, 2)
  expect(again.body).toMatchObject({ alreadyFinalized: false, corrected: true })
  // Versions come newest first. The second entry is version 1, which opens from the blob that its
  // signing kept.
  expect(await open(id)).toMatchObject({
    file: { state: 'finalized' },
    finalized: { previous: { version: 1 } },
    versions: [
      { isFinalized: true, isCurrent: true },
      { isFinalized: false, availability: 'blob' },
    ],
  })
  // Voiding the correction doesn't bring back the signature on version 1: the file is a draft
  // again.
  it.ledger.voidFact({ factId: again.body.fact.id, voidedBy: '周宁', reason: '签错了' })
  expect(await open(id)).toMatchObject({ file: { state: 'draft' }, finalized: null })
})

test('a signature that is given several times at once is one', async () => {
  const { file } = await it.upload('a.docx', 'one')
  // After its last await, commitFinalize looks for a standing signature and writes its own without
  // a pause. Of the eight requests one therefore finds none, and the other seven find its fact. An
  // await between the two steps would let several through.
  const answers = await Promise.all(Array.from({ length: 8 }, () => sign(file.id, 1)))
  expect(answers.filter(({ body }) => !body.alreadyFinalized)).toHaveLength(1)
  expect(new Set(answers.map(({ body }) => body.fact.id)).size).toBe(1)
})

test('a signed version opens after its file is gone; one that nobody kept is said to be', async () => {
  const { file } = await it.upload('signed.docx', 'one')
  await sign(file.id, 1)
  it.write('signed.docx', 'two')
  // This request is refused with a 409 and is made for its side effect: it registers 'two' as
  // version 2 without keeping its bytes.
  await sign(file.id, 1)
  // Writing null removes the file, so version 2 now has no source left, while version 1 has its
  // blob.
  it.write('signed.docx', null)
  const content = (version: number) => it.ask('GET', `/${file.id}/versions/${version}/content`)
  expect((await content(1)).body).toMatchObject({ source: 'blob', content: 'one', isCurrent: false })
  expect(await content(2)).toMatchObject({
    status: 404,
    body: { code: 'FILE_VERSION_UNAVAILABLE', message: expect.stringContaining('已不可用') },
  })
  // Version 2 is still the current one, so the refusal comes from the unreadable bytes and not
  // from a changed file.
  expect(await sign(file.id, 2)).toMatchObject({ status: 409, body: { code: 'FILE_VERSION_UNAVAILABLE' } })
  const { response } = await it.ask('GET', `/${file.id}/versions/1/download`)
  expect(response.body).toBe('one')
  // Three bytes for 'one'. The encoded part of the name is "第1版", set before the extension.
  expect(response.headers).toMatchObject({
    'content-length': '3',
    'content-disposition': "attachment; filename*=UTF-8''signed-%E7%AC%AC1%E7%89%88.docx",
  })
  // '99' and '0' are numbers without a version, and 'abc' isn't a number. All three get the same
  // answer.
  for (const version of ['99', 'abc', '0']) {
    const answer = await it.ask('GET', `/${file.id}/versions/${version}/content`)
    expect(answer).toMatchObject({ status: 404, body: { code: 'FILE_VERSION_NOT_FOUND' } })
  }
})

test('what lies in an archived workspace isn’t said to open', async () => {
  const { file } = await it.upload('a.txt', 'one')
  expect((await open(file.id)).versions).toMatchObject([{ availability: 'workspace', openable: true }])
  // Off the list; the folder stays.
  it.catalogue.resolveProjectFullPath = async () => null
  // The file's record still says present, but without a folder path its only copy can't be
  // reached, so the version mustn't be offered as openable.
  expect(await open(file.id)).toMatchObject({
    file: { presence: 'present' },
    versions: [{ availability: null, openable: false }],
  })
  expect((await it.ask('GET', `/${file.id}/versions/1/content`)).status).toBe(404)
})

test('a version is read from its protection point until that is archived, and then from what was kept', async () => {
  it.write('a.md', 'one')
  const postRef = await point()
  await it.versions.registerRunChangeSummaryFiles({
    ...run,
    ...it.workspace,
    postRef,
    diffFiles: [{ path: 'a.md', status: 'A' }],
    summary: { files: [], deliverables: [{ path: 'a.md' }] },
  })
  const { id } = it.fileAt('a.md')!
  // From here on the workspace holds other contents, so version 1 can come only from the
  // protection point.
  it.write('a.md', 'two')
  const read = async () => (await it.ask('GET', `/${id}/versions/1/content`)).body
  expect(await read()).toMatchObject({ source: 'snapshot', content: 'one' })
  // Openable though not stored: the protection point has the path with the recorded size.
  expect((await open(id)).versions[0]).toMatchObject({ stored: false, openable: true })

  const { workspaceId } = it.workspace
  const persist = (maxCount: number) =>
    it.versions.persistUnstoredVersionsBeforeRotation({ ...it.workspace, maxCount })
  // A budget of zero looks at nothing and reports the one waiting version as skipped; a budget of
  // nine then stores it.
  expect(await persist(0)).toMatchObject({ considered: 0, skipped: 1, budgetExhausted: true })
  expect(await persist(9)).toMatchObject({ considered: 1, stored: 1 })
  // Removes the project's state and its protection points with it, which leaves the blob as the
  // only source.
  rmSync(it.env.paths.getProjectStateDir(workspaceId), { recursive: true })
  expect(await read()).toMatchObject({ source: 'blob', content: 'one' })
})

test('a file that a run has moved is read from where its protection point has it', async () => {
  const { file } = await it.upload('draft.md', 'one')
  it.write('draft.md', null)
  it.write('out/final.md', 'one')
  const postRef = await point()
  // One path is deleted and another added with the same contents. That is taken as a move, so the
  // file keeps its id under the new path.
  await it.versions.registerRunChangeSummaryFiles({
    ...run,
    ...it.workspace,
    postRef,
    diffFiles: [
      { path: 'draft.md', status: 'D' },
      { path: 'out/final.md', status: 'A' },
    ],
    summary: { files: [], deliverables: [] },
  })
  it.write('out/final.md', 'two')
  expect((await open(file.id)).file).toMatchObject({ path: 'out/final.md' })
  // The record now says sent.md, but the protection point has the file as out/final.md. Reading by
  // the present path would find nothing there.
  const moves = [{ from: 'out/final.md', to: 'sent.md', isDirectory: false }]
  it.versions.followMovedItems({ workspaceId: 'sales', moves })
  const { body } = await it.ask('GET', `/${file.id}/versions/1/content`)
  expect(body).toMatchObject({ source: 'snapshot', content: 'one' })
})

test('what was changed or deleted opens as the protection point from before has it', async () => {
  // Each name also serves as the contents of its file, so the last check can compare what was
  // opened with this list.
  const names = ['improved.md', 'removed.md', 'replaced.md', 'deleted.md']
  const files = await Promise.all(names.map((name) => it.upload(name, name)))
  const preRef = await point()
  it.write('improved.md', 'better')
  it.write('removed.md', null)
  // The run's summary names preRef, the point that holds both files as they were before the
  // change.
  await it.versions.registerRunChangeSummaryFiles({
    ...run,
    ...it.workspace,
    postRef: await point(),
    diffFiles: [
      { path: 'improved.md', status: 'M' },
      { path: 'removed.md', status: 'D' },
    ],
    summary: { preRef, files: [], deliverables: [] },
  })
  // Neither this upload nor the deletion below is handed a ref; the point that has the earlier
  // contents must be found without one.
  await it.upload('replaced.md', 'new')
  it.write('deleted.md', null)
  const items = [{ path: 'deleted.md', isDirectory: false }]
  await it.versions.followDeletedItems({ workspaceId: 'sales', items })
  const contents = files.map(async ({ file }) => {
    // The last entry is the oldest version, the one whose bytes have left the workspace.
    expect((await open(file.id)).versions.at(-1)).toMatchObject({ availability: 'snapshot' })
    return (await it.ask('GET', `/${file.id}/versions/1/content`)).body.content
  })
  expect(await Promise.all(contents)).toEqual(names)
})

test('what the next run has changed before the last one was registered opens all the same', async () => {
  const { file } = await it.upload('a.md', 'one')
  const end = (postRef: string) =>
    it.versions.registerRunChangeSummaryFiles({
      ...run,
      ...it.workspace,
      postRef,
      diffFiles: [{ path: 'a.md', status: 'M' }],
      summary: { files: [], deliverables: [] },
    })
  it.write('a.md', 'two')
  const first = await point()
  it.write('a.md', 'three')
  // The first point holds 'two', but the workspace already has 'three' when it is registered.
  // Version 2 is 'three', so it must be read from the second point and not from the first.
  await end(first)
  await end(await point())
  it.write('a.md', 'four')
  const { body } = await it.ask('GET', `/${file.id}/versions/2/content`)
  expect(body).toMatchObject({ source: 'snapshot', content: 'three' })
})

test('what a rollback has replaced still opens', async () => {
  it.write('a.md', 'one')
  const former = await point()
  // The path wasn't registered before, so 'two' is version 1 even though 'one' lay there earlier.
  // After the rollback 'one' becomes version 2.
  const { file } = await it.upload('a.md', 'two')
  await it.snapshots.rollbackSnapshot('sales', former)
  await it.versions.reconcileRegisteredFiles(it.workspace)
  expect((await open(file.id)).file).toMatchObject({ currentVersion: 2 })
  const { body } = await it.ask('GET', `/${file.id}/versions/1/content`)
  // The only point that this test takes itself holds 'one', so 'two' must come from another that
  // was taken along the way.
  expect(body).toMatchObject({ source: 'snapshot', content: 'two' })
})

test('a reply keeps what it rests on, and only what was signed vouches for it', async () => {
  const [signed, mentioned] = [await it.upload('signed.docx', 'a'), await it.upload('reports/q3.docx', 'b')]
  // A file with the same base name at the top. The text has "q3.docx" only inside longer paths, so
  // this file mustn't count as mentioned.
  await it.upload('q3.docx', 'c')
  const fact = (await sign(signed.file.id, 1)).body.fact
  const reply = {
    ...citing,
    workspacePath: it.folderOf('sales'),
    fileHrefs: [`file:${signed.file.id}@1`, `file:${mentioned.file.id}`, 'file:file_made-up', 'file://x/y'],
    text: '我更新了 reports/q3.docx。 archive/q3.docx.bak 没动。',
  }
  // Two files are recorded, and the invented id and the ordinary file URL are ignored. Only the
  // signed file has a fact to vouch for it.
  expect(await it.versions.persistFileCitations(reply)).toEqual({ recorded: 2, factIds: [fact.id] })
  // Repeating the same reply records nothing more but still names the vouching fact.
  expect(await it.versions.persistFileCitations(reply)).toEqual({ recorded: 0, factIds: [fact.id] })
  const kept = [signed.file.currentHash, mentioned.file.currentHash]
  expect(it.listBlobs().sort()).toEqual([...kept].sort())

  const uploaded = await it.upload('draft.docx', 'd')
  // The reply comes from another workspace and passes that one's folder, yet the bytes of the
  // cited file must still be found and kept.
  const elsewhere = { workspaceId: 'shop', workspacePath: it.folderOf('shop'), sourceRef: 'run-2', text: '' }
  await it.versions.persistFileCitations({ ...reply, ...elsewhere, fileHrefs: [`file:${uploaded.file.id}`] })
  expect(it.listBlobs()).toContain(uploaded.file.currentHash)
})

test('links and paths in a text are told from what is no file, or somebody else’s', async () => {
  const { file } = await it.upload('old/name.docx', 'a')
  const { id } = file
  await sign(id, 1)
  // Switching the organisation for one upload gives that file another owner; switching back makes
  // it foreign to the requests that follow.
  it.known.binding = { org_id: 'theirs', username: null }
  const theirs = await it.upload('theirs.docx', 'x')
  it.known.binding = { org_id: 'ours', username: null }

  const hrefs = [`file:${id}`, `file:${id}@1`, `file:${id}@9`, `file:${theirs.file.id}`, 'file://x/y.docx']
  const { body } = await it.ask('GET', `/refs/summary?refs=${encodeURIComponent(hrefs.join(','))}`)
  // The first two links resolve. A version that doesn't exist, a foreign file and an ordinary file
  // URL are all reported as missing.
  expect(body).toMatchObject({ missing: hrefs.slice(2) })
  expect(body.summaries).toMatchObject({
    [hrefs[0]!]: { state: 'finalized', kindLabel: '文档', pinnedVersion: null, sentCount: 0 },
    [hrefs[1]!]: { pinnedVersion: 1, responsible: { kind: 'finalized', name: '周宁' } },
  })
  expect((await it.ask('GET', `/${theirs.file.id}`)).status).toBe(404)

  const moves = [{ from: 'old/name.docx', to: 'new/name.docx', isDirectory: false }]
  it.write('old/name.docx', null)
  it.versions.followMovedItems({ workspaceId: 'sales', moves })
  // Both ways of giving several paths are mixed here, and the leading "./" is gone from the key in
  // the answer.
  const resolve = async () =>
    (await it.ask('GET', '/resolve?project=sales&paths=./old/name.docx,theirs.docx&paths=new/name.docx')).body
  const present = { id, href: `file:${id}`, state: 'finalized' }
  // Nothing lies under the old name any more, so it leads to the moved file and is marked as
  // historical.
  expect(await resolve()).toMatchObject({
    resolved: {
      'new/name.docx': present,
      'old/name.docx': { ...present, historical: true, path: 'new/name.docx' },
    },
  })
  // Other contents under the old name are another file.
  it.write('old/name.docx', 'something else')
  // With a file on disk under the old name, the link to the moved one is dropped. The foreign file
  // is left out as well.
  expect(Object.keys((await resolve()).resolved)).toEqual(['new/name.docx'])
})

test('a sent mail tells which versions it took along', async () => {
  const { file } = await it.upload('offer.pdf', 'one')
  it.write('offer.pdf', 'two')
  // Makes 'two' version 2, so the attachment below carries the bytes of an older version.
  await it.versions.registerOnDemand({ ...it.workspace, relPath: 'offer.pdf', ctx: {} })
  const attachments = [
    { path: 'offer.pdf', sha256: file.currentHash, size: 3, content: Buffer.from('one') },
    { path: 'delivery:d1@2', sha256: file.currentHash },
  ]
  // The version is found by the hash of what was attached, not by what the path holds now.
  expect(it.versions.lookupAttachmentIdentities({ workspaceId: 'sales', attachments })).toMatchObject([
    ...[{ fileId: file.id, version: 1 }, { path: 'delivery:d1@2' }],
  ])
  const registered = await it.versions.registerMailAttachments({ ...it.workspace, attachments, ctx: {} })
  expect(registered).toEqual([
    { path: 'offer.pdf', fileId: file.id, version: 1, cite: `[offer.pdf](file:${file.id}@1)` },
  ])
  // Registering the older bytes neither adds a version nor turns the current one back.
  expect(it.fileAt('offer.pdf')?.currentVersion).toBe(2)
  const mail = { outboxId: 'out-1', to: ['a@b.test'], subject: '报价' }
  // Throws as soon as its id is read. It stands first in the list, so the test shows that the
  // attachments after it are still recorded.
  const unreadable = {
    get fileId(): string {
      throw new Error('unreadable')
    },
    version: 1,
  }
  const send = () =>
    it.versions.recordFileSent({
      ...mail,
      attachments: [unreadable, ...registered, { fileId: 'file_x', version: 1 }],
    })
  const { factIds } = send()
  // Of three attachments one throws and one is unknown, which leaves one fact. The second send has
  // the same file, version and outbox, so it adds none.
  expect([factIds.length, send()]).toEqual([1, { recorded: 0, factIds: [] }])
  expect((await open(file.id)).sent).toMatchObject([{ version: 1, to: ['a@b.test'], subject: '报价' }])
  it.ledger.voidFact({ factId: factIds[0], voidedBy: '周宁', reason: '退回' })
  expect((await open(file.id)).sent).toEqual([])
})

test('a delivered entry is known by the bytes that were sealed', async () => {
  const { hash, size } = await it.versions.putBlob(Buffer.from('<p>'))
  const entry = { workspaceId: 'sales', relPath: 'out/index.html', contentHash: hash!, sizeBytes: size }
  const register = (more: object) =>
    it.versions.registerDeliveredEntry({ ...entry, runId: 'r', conversationId: 's', ...more })
  // The sealed blob has three bytes, so an entry that claims four is turned down.
  expect(await register({ sizeBytes: 4 })).toBeNull()
  // Nothing is written at this path in the workspace: the blob alone is enough for version 1.
  const first = await register({})
  expect(first).toMatchObject({ version: 1, cite: expect.stringContaining('[index.html]') })
  expect((await open(first!.fileId)).versions).toMatchObject([{ stored: true, origin: 'artifact' }])
})

test('requests that can’t be met say why', async () => {
  const { file } = await it.upload('a.docx', 'a')
  // One more than the 50 that both list routes accept.
  const many = Array.from({ length: 51 }, (_, index) => `p${index}`).join(',')
  const answers = [
    await it.ask('GET', `/refs/summary?refs=${many}`),
    await it.ask('GET', '/resolve?paths=a'),
    await it.ask('GET', `/resolve?project=sales&paths=${many}`),
    await sign(file.id, 1, { note: '长'.repeat(201) }),
    await sign(file.id, 1, { note: 7 }),
    await it.ask('GET', '/file_x'),
  ]
  expect(answers.map(({ status, body }) => `${status} ${body.code}`)).toEqual([
    ...['400 FILES_TOO_MANY_REFS', '400 FILES_PROJECT_REQUIRED', '400 FILES_TOO_MANY_PATHS'],
    ...['400 FILE_NOTE_INVALID', '400 FILE_NOTE_INVALID', '404 FILE_NOT_FOUND'],
  ])
  // Makes the next read fail with an unexpected error. The reply must carry the general message
  // and not the table's name or the SQL.
  it.ledger.getLedgerDb().exec('DROP TABLE file_versions')
  const broken = await it.ask('GET', `/${file.id}`)
  expect(broken).toMatchObject({ status: 500, body: { code: 'FILES_INTERNAL_ERROR' } })
  expect(broken.body.message).not.toMatch(/file_versions|SQL/i)
  // The switch takes effect on the next request. The table is still gone, so a 503 instead of a
  // 500 shows that the hook answers before anything is read.
  it.env.variables.LEDGER_ENABLED = 'false'
  expect(await it.ask('GET', `/${file.id}`)).toMatchObject({ status: 503, body: { code: 'FILES_DISABLED' } })
})
