/*
 * Exercises the routes that save, delete, create and rename, through requests against a real
 * folder on disk. Each test gets a fresh set of test files whose `called` list records snapshots
 * and what the version tracking was told, in order. Tests replace single functions in `it.needs`
 * to make a snapshot fail, or to let something happen while it is being made. Tracking may finish
 * after the answer has come, so those records are polled for.
 */
import {
  appendFileSync,
  chmodSync,
  linkSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { SnapshotResult } from '../snapshots/takeSnapshot.ts'
import { createTestFiles, type TestFiles } from './testFiles.ts'

/**
 * Replaced before each test, so functions overridden in `it.needs` don't reach the next one.
 */
let it: TestFiles
beforeEach(async () => {
  it = await createTestFiles()
})
afterEach(() => it.end())

/**
 * The reasons of the snapshots so far, in order. A test that replaces createSnapshot adds nothing
 * here unless its replacement records the call.
 */
const snapshots = () => it.called.filter(([what]) => what === 'snapshot').map(([, reason]) => reason)

test('a saved file is replaced as a whole and stays what it was otherwise', async () => {
  it.write({ 'run.sh': 'old', 'sub/a.txt': '' })
  chmodSync(join(it.folder, 'run.sh'), 0o750)
  // A byte order mark, a Windows line end and characters of several bytes: each would show if the
  // text were normalised on its way to the disk or back.
  const content = '\uFEFF第一行\r\n第二行'
  const saved = await it.ask('PUT', '/file', { filePath: 'run.sh', content })
  expect(saved.body).toEqual({
    success: true,
    path: join(it.folder, 'run.sh'),
    message: 'File saved successfully',
  })
  // The mask drops the bits for the file type and leaves the permissions. A new file put in place
  // of the old one would lose 0o750 if the mode weren't carried over.
  expect(statSync(join(it.folder, 'run.sh')).mode & 0o777).toBe(0o750)
  expect((await it.ask('GET', '/file?filePath=run.sh')).body.content).toBe(content)
  // No entry has this name with a backslash, so it is read as a separator and the file lands in
  // sub. An empty string is valid content.
  expect((await it.ask('PUT', '/file', { filePath: 'sub\\new.txt', content: '' })).status).toBe(200)
  expect(it.list()).toEqual(['run.sh', 'sub', 'sub/a.txt', 'sub/new.txt'])
  // One record for each of the two saves; reading the file adds none.
  await expect.poll(() => it.called).toHaveLength(2)
  expect(it.called[0]).toEqual([
    'edited',
    {
      workspaceId: it.name,
      workspacePath: it.folder,
      userId: '7',
      absolutePath: join(it.folder, 'run.sh'),
    },
  ])
})

test('a picture comes as base64, and what it replaces is kept in a protection point', async () => {
  // The first picture comes as a data URL, the second as bare base64; both forms have to be
  // accepted.
  const base64 = `data:image/png;base64,${Buffer.from('图').toString('base64')}`
  const first = await it.ask('PUT', '/file-binary', { filePath: 'a.png', base64 })
  // Nothing was there to be replaced, so no protection point is made and the answer has no such
  // field.
  expect(first.body).not.toHaveProperty('snapshot')
  const second = await it.ask('PUT', '/file-binary', { filePath: 'a.png', base64: 'aGk=' })
  expect(second.body).toMatchObject({ success: true, snapshot: { committed: true, commitId: 'point' } })
  // 'aGk=' decodes to 'hi'. The single reason shows that only the second save made a point.
  expect([it.read('a.png'), snapshots()]).toEqual(['hi', ['auto pre-binary-save']])
})

test('files and folders are deleted, and the versions learn of it', async () => {
  it.write({ 'a.txt': 'a', 'sub/b.txt': 'b', 'sub/deep/c.txt': 'c', 'empty/x': '' })
  expect((await it.ask('DELETE', '/file', { filePath: 'a.txt' })).body.snapshot).toEqual({
    committed: true,
    commitId: 'point',
  })
  // Without `recursive` the folder is removed by rmdir, which fails on a folder that holds
  // something.
  expect(await it.ask('DELETE', '/directory', { dirPath: 'sub' })).toMatchObject({
    status: 400,
    body: { error: 'Directory not empty. Use recursive delete if needed.' },
  })
  // From here on each snapshot fails. The deletion must go through all the same and carry the
  // reason in its answer.
  it.needs.snapshots.createSnapshot = async () => {
    throw new Error('git is missing')
  }
  const removed = await it.ask('DELETE', '/directory', { dirPath: join(it.folder, 'sub'), recursive: true })
  expect(removed.body).toMatchObject({ success: true, snapshot: { error: 'git is missing' } })
  expect(it.list()).toEqual(['empty', 'empty/x'])
  // The directory entry comes from the refused request: its point is made before rmdir fails. The
  // recursive one used the replacement, which records nothing.
  expect(snapshots()).toEqual(['auto pre-delete file', 'auto pre-delete directory'])
  // Two and not three, because the refused deletion must not be reported to the versions.
  await expect.poll(() => it.called.filter(([what]) => what === 'deleted')).toHaveLength(2)
  expect(it.called.at(-1)).toEqual([
    'deleted',
    { workspaceId: it.name, items: [{ path: 'sub', isDirectory: true }] },
  ])
})

// Each of these routes destroys the old content of sub/a.txt, by deleting it or by writing over
// it, so each must notice a save that slips in after its point.
test.each([
  ['DELETE', '/file', { filePath: 'sub/a.txt' }],
  ['DELETE', '/directory', { dirPath: 'sub', recursive: true }],
  ['DELETE', '/files/batch', { files: ['sub/a.txt'] }],
  ['PUT', '/file-binary', { filePath: 'sub/a.txt', base64: 'aGk=' }],
] as const)(
  'what is saved between the protection point and its %s %s is in a point, too',
  async (method, route, body) => {
    it.write({ 'sub/a.txt': 'old' })
    const saves = ['new', 'newer']
    const held: string[] = []
    // Somebody saves during the first two snapshots. The first holds 'old' and is followed by
    // 'new', the second holds 'new' and is followed by 'newer', and the third holds 'newer' with
    // nothing saved after it. Only then may the change go ahead, so the answer names commit 3.
    it.needs.snapshots.createSnapshot = async () => {
      held.push(it.read('sub/a.txt'))
      const content = saves.shift()
      if (content) await it.ask('PUT', '/file', { filePath: 'sub/a.txt', content })
      return { committed: true, commitId: `${held.length}` } as SnapshotResult
    }
    const { body: answer } = await it.ask(method, route, body)
    expect(answer).toMatchObject({ success: true, snapshot: { commitId: '3' } })
    expect(held).toEqual(['old', 'new', 'newer'])
    // The binary save leaves a file at this path, so only the deletions can be checked this way.
    if (method === 'DELETE') expect(it.list()).not.toContain('sub/a.txt')
  },
)

test('a file that is saved again and again stays, one that is only written on in goes', async () => {
  it.write({ 'a.txt': '', 'b.txt': '', log: '' })
  // Each snapshot sees two kinds of writing: log grows directly on the disk, as from a running
  // program, while a.txt is saved through the route. Only the second kind may hold up a deletion,
  // or a log in constant use could never be deleted.
  it.needs.snapshots.createSnapshot = async () => {
    appendFileSync(join(it.folder, 'log'), 'line')
    await it.ask('PUT', '/file', { filePath: 'a.txt', content: 'saved' })
    return {} as SnapshotResult
  }
  const error = 'Somebody is saving files there right now. Please try again.'
  // There is a save during each snapshot, so no point ever holds the latest content, and the
  // request has to give up instead of trying for ever.
  expect(await it.ask('DELETE', '/file', { filePath: 'a.txt' })).toMatchObject({
    status: 409,
    body: { error },
  })
  // One contested file must not keep the others in the batch from going.
  const { body } = await it.ask('DELETE', '/files/batch', { files: ['a.txt', 'b.txt', 'log'] })
  expect(body.results).toEqual([
    { path: 'a.txt', success: false, error },
    { path: 'b.txt', success: true },
    { path: 'log', success: true },
  ])
  // The content that was saved last is still there.
  expect([it.list(), it.read('a.txt')]).toEqual([['a.txt'], 'saved'])
})

test('a folder in which there is another workspace stays', async () => {
  it.write({ 'clients/ali/letter.txt': '' })
  // Only the folder above is named as holding a workspace, so the refusal has to come from asking
  // about the folder that is to be deleted.
  it.needs.catalogue.holdsWorkspace = async (folder) => folder === join(it.folder, 'clients')
  const removed = await it.ask('DELETE', '/directory', { dirPath: 'clients', recursive: true })
  const batch = await it.ask('DELETE', '/files/batch', { files: ['clients'] })
  // The single route answers with 409, whereas the batch answers normally and counts the refusal
  // as a failure.
  expect([removed.status, batch.body.summary.failures]).toEqual([409, 1])
  expect(it.list()).toContain('clients/ali/letter.txt')
})

test('a batch goes on after a failure and tells what became of each item', async () => {
  it.write({ 'a.txt': '', 'sub/b.txt': '', keep: '' })
  // The second 'a.txt' finds the file already gone. Then come the workspace itself, a path that
  // leads out, a folder that isn't empty and a value that is no string.
  const files = ['a.txt', 'a.txt', it.folder, '../x', 'sub', 5]
  const { body } = await it.ask('DELETE', '/files/batch', { files })
  // The results keep the order of the request and repeat each path as it was sent, even the
  // number. `success` is true although four of the six failed.
  expect(body).toEqual({
    success: true,
    results: [
      { path: 'a.txt', success: true },
      { path: 'a.txt', success: false, error: 'File not found' },
      { path: it.folder, success: false, error: 'Cannot delete the project root directory' },
      { path: '../x', success: false, error: 'Invalid path' },
      { path: 'sub', success: true },
      { path: 5, success: false, error: 'Path is required' },
    ],
    summary: { total: 6, success: 2, failures: 4 },
    message: 'Batch delete completed: 2 succeeded, 4 failed',
    snapshot: { committed: true, commitId: 'point' },
  })
  expect(it.list()).toEqual(['keep'])
  // With nothing on the disk to protect, no point is made.
  expect((await it.ask('DELETE', '/files/batch', { files: ['gone'] })).body).not.toHaveProperty('snapshot')
})

test('folders are made and items renamed, but never over something else', async () => {
  expect((await it.ask('POST', '/directory', { dirPath: ' 一/二/三 ' })).body).toMatchObject({
    success: true,
    relativePath: '一/二/三',
    path: join(it.folder, '一/二/三'),
  })
  // The absolute parent puts this folder into 一. The relative one in the next request is ignored,
  // so that folder lands in the root; the list further down shows both.
  await it.ask('POST', '/directory', { dirPath: '四', parentPath: join(it.folder, '一') })
  await it.ask('POST', '/directory', { dirPath: '四', parentPath: '一' })
  it.write({ '一/Notes.txt': 'n', '一/other.txt': 'o' })
  // Two names for one and the same file. This needs a file system that tells upper from lower
  // case, as the link could not be made otherwise.
  linkSync(join(it.folder, '一/other.txt'), join(it.folder, '一/OTHER.txt'))

  const rename = (itemPath: string, nextName: string) => it.ask('PUT', '/item/rename', { itemPath, nextName })
  // Only the case changes, which must not count as a taken name. The blanks around the new name
  // are dropped.
  expect((await rename('一/Notes.txt', ' notes.txt ')).body).toEqual({
    success: true,
    path: join(it.folder, '一/notes.txt'),
    relativePath: '一/notes.txt',
    message: 'Item renamed successfully',
    snapshot: { committed: true, commitId: 'point' },
  })
  // Both names lead to the same file and differ only in case, yet each is an entry of its own, so
  // this is no mere change of case and the name is taken.
  expect((await rename('一/other.txt', 'OTHER.txt')).status).toBe(409)
  expect((await rename('一', '壹')).status).toBe(200)
  expect(it.list()).toEqual(
    ['四', '壹', '壹/OTHER.txt', '壹/notes.txt', '壹/other.txt', '壹/二', '壹/二/三', '壹/四'].sort(),
  )
  // A renamed folder is reported as one move; its contents are not listed one by one.
  expect(it.called.at(-1)).toEqual([
    'moved',
    { workspaceId: it.name, moves: [{ from: '一', to: '壹', isDirectory: true }] },
  ])
})

// A plain rename would replace an existing file, and on POSIX systems an empty folder too when a
// folder is moved onto it. Both cases have to be caught after the snapshot, since the name was
// still free when the route first looked.
test.each([
  ['a.txt', 'b.txt'],
  ['folder', 'b'],
])('a name that is taken while the protection point of %s is made stays with its owner', async (from, to) => {
  it.write({ 'a.txt': 'mine', 'folder/x': 'mine' })
  it.needs.snapshots.createSnapshot = async () => {
    // The folder is left empty on purpose: a full one would make the rename fail by itself.
    if (from === 'folder') mkdirSync(join(it.folder, to))
    else it.write({ [to]: 'theirs' })
    return {} as SnapshotResult
  }
  expect(await it.ask('PUT', '/item/rename', { itemPath: from, nextName: to })).toMatchObject({
    status: 409,
    body: { error: 'Target name already exists' },
  })
  expect(it.list()).toEqual(['a.txt', to, 'folder', 'folder/x'].sort())
  if (from === 'a.txt') expect(it.read(to)).toBe('theirs')
})

test('refusals come in the words that the page knows, and change nothing', async () => {
  it.write({ 'a.txt': 'a', 'sub/b.txt': 'b' })
  const before = it.list()
  // The name of 86 characters is short by count but takes 86 × 3 = 258 bytes in UTF-8, over the
  // usual limit of 255 for one name.
  const cases: [
    method: 'PUT' | 'POST' | 'DELETE',
    path: string,
    body: object,
    status: number,
    error: string,
  ][] = [
    ['PUT', '/file', {}, 400, 'Path is required'],
    ['PUT', '/file', { filePath: 'a.txt' }, 400, 'Content is required'],
    ['PUT', '/file', { filePath: 'no/a.txt', content: '' }, 404, 'File or directory not found'],
    ['PUT', '/file', { filePath: 'a.txt/b', content: '' }, 404, 'File or directory not found'],
    ['PUT', '/file', { filePath: 'sub', content: '' }, 400, 'Path is not a file'],
    ['PUT', '/file-binary', { filePath: 'a.txt', base64: '' }, 400, 'Base64 content is required'],
    ['DELETE', '/file', { filePath: 'no' }, 404, 'File not found'],
    [
      'DELETE',
      '/file',
      { filePath: 'sub' },
      400,
      'Cannot delete directory using file delete endpoint. Use directory delete instead.',
    ],
    [
      'DELETE',
      '/directory',
      { dirPath: './', recursive: true },
      400,
      'Cannot delete the project root directory',
    ],
    ['DELETE', '/directory', { dirPath: 'no' }, 404, 'Directory not found'],
    ['DELETE', '/directory', { dirPath: 'a.txt' }, 400, 'Path is not a directory'],
    ['DELETE', '/files/batch', { files: [] }, 400, 'Files array is required'],
    ['POST', '/directory', { dirPath: ' ' }, 400, 'Directory name is required'],
    ['POST', '/directory', { dirPath: '.' }, 400, 'Directory already exists'],
    ['POST', '/directory', { dirPath: '../x' }, 400, 'Directory path must be within project directory'],
    ['POST', '/directory', { dirPath: 'a.txt/x' }, 400, 'Parent path is not a directory'],
    ['PUT', '/item/rename', {}, 400, 'Item path is required'],
    ['PUT', '/item/rename', { itemPath: 'a.txt', nextName: ' ' }, 400, 'New name is required'],
    ['PUT', '/item/rename', { itemPath: 'a.txt', nextName: 'x/y' }, 400, 'Invalid new name'],
    ['PUT', '/item/rename', { itemPath: 'a.txt', nextName: '字'.repeat(86) }, 400, 'Name is too long'],
    ['PUT', '/item/rename', { itemPath: 'a.txt', nextName: ' a.txt ' }, 400, 'Name is unchanged'],
    ['PUT', '/item/rename', { itemPath: 'a.txt', nextName: 'sub' }, 409, 'Target name already exists'],
    ['PUT', '/item/rename', { itemPath: it.folder, nextName: 'x' }, 400, 'Path is required'],
    ...['./', 'sub/../'].map((itemPath): (typeof cases)[number] => [
      'PUT',
      '/item/rename',
      { itemPath, nextName: 'x' },
      400,
      'Path must stay within project directory',
    ]),
    ['PUT', '/item/rename', { itemPath: 'no', nextName: 'x' }, 404, 'Item not found'],
  ]
  for (const [method, path, body, status, error] of cases) {
    // The second argument puts path and body into the failure message, so that a failing case can
    // be told from the others.
    expect(await it.ask(method, path, body), JSON.stringify([path, body])).toMatchObject({
      status,
      body: { error },
    })
  }
  // An empty record means that the refusals came before any protection point was made or any
  // change was reported.
  expect([it.list(), it.called]).toEqual([before, []])

  // Sent straight to the app, because the URL names another project than that of the test files.
  const foreign = await it.app.inject({
    method: 'DELETE',
    url: '/api/projects/other/file',
    payload: { filePath: 'a' },
  })
  expect([foreign.statusCode, foreign.json()]).toEqual([404, { error: 'Project not found' }])
})

test('a link is removed and renamed as a link, and nothing behind it that lies outside is changed', async () => {
  writeFileSync(join(it.outside, 'diary.txt'), 'private')
  // The links cover a target inside, a file and a folder outside, a file outside that doesn't
  // exist yet, and a target that is missing inside.
  it.write({
    'real.txt': 'r',
    inner: { link: 'real.txt' },
    file: { link: join(it.outside, 'diary.txt') },
    dir: { link: it.outside },
    nowhere: { link: join(it.outside, 'new.txt') },
    broken: { link: 'gone' },
  })
  await it.ask('PUT', '/file', { filePath: 'inner', content: 'through the link' })
  // The content went to the target, and the link itself was not replaced by a file.
  expect([it.read('real.txt'), lstatSync(join(it.folder, 'inner')).isSymbolicLink()]).toEqual([
    'through the link',
    true,
  ])

  const outside = { status: 400, body: { error: 'Path must stay within project directory' } }
  // For 'nowhere' there is no target to look at, yet writing through it would create new.txt
  // outside, so this must be refused like the others.
  for (const filePath of ['file', 'dir/diary.txt', 'dir/new.txt', 'nowhere']) {
    expect(await it.ask('PUT', '/file', { filePath, content: 'x' })).toMatchObject(outside)
    expect(await it.ask('PUT', '/file-binary', { filePath, base64: 'eA==' })).toMatchObject(outside)
  }
  expect(await it.ask('DELETE', '/file', { filePath: 'dir/diary.txt' })).toMatchObject(outside)
  expect(await it.ask('POST', '/directory', { dirPath: 'dir/new' })).toMatchObject(outside)
  expect(await it.ask('PUT', '/item/rename', { itemPath: 'dir/diary.txt', nextName: 'x' })).toMatchObject(
    outside,
  )
  // The first path goes through a link to something outside and fails. The other three name links
  // themselves, which may go wherever they lead.
  const batch = await it.ask('DELETE', '/files/batch', { files: ['dir/diary.txt', 'dir', 'broken', 'file'] })
  expect(batch.body.summary).toEqual({ total: 4, success: 3, failures: 1 })
  expect(readdirSync(it.outside)).toEqual(['diary.txt'])
  // 'nowhere' is left because nobody asked for its deletion.
  expect(it.list()).toEqual(['inner', 'nowhere', 'real.txt'])
})

test('a name with a blank at its end is not taken for its neighbour', async () => {
  // Two pairs that would fall together if a path were trimmed or its backslashes turned into
  // slashes. An entry that really bears the name sent has to win.
  it.write({ 'a.txt': 'keep', 'a.txt ': 'delete', 'b\\c.txt': 'delete', 'b/c.txt': 'keep' })
  await it.ask('DELETE', '/file', { filePath: 'a.txt ' })
  await it.ask('DELETE', '/files/batch', { files: ['b\\c.txt'] })
  expect(it.list()).toEqual(['a.txt', 'b', 'b/c.txt'])
})

test('after a restore the versions are brought up to date, where there are any', async () => {
  // Once for a single restored file, once for the whole workspace, which arrives as a relPath of
  // null.
  it.files.reconcileFilesAfterRestore(it.name, '7', 'a/b.txt')
  it.files.reconcileFilesAfterRestore(it.name, '7')
  await expect.poll(() => it.called).toHaveLength(2)
  const input = { workspaceId: it.name, workspacePath: it.folder, userId: '7' }
  expect(it.called).toEqual([
    ['reconciled', { ...input, relPath: 'a/b.txt' }],
    ['reconciled', { ...input, relPath: null }],
  ])
  // Without registered files the catalogue must not even be asked. The value goes back to true
  // straight after the call, so the test counts on its being read before the call returns.
  it.needs.versions.hasRegisteredFiles = () => false
  it.needs.catalogue.getProjectByName = async () => {
    throw new Error('must not be asked')
  }
  it.files.reconcileFilesAfterRestore(it.name, '7')
  it.needs.versions.hasRegisteredFiles = () => true
  it.files.trackEditedFile(it.name, '7', 'x')
  // The failed lookup surfaces as one warning and not as an exception, since nobody waits for the
  // tracking.
  await expect.poll(() => it.env.logged).toEqual(['warn Could not follow files: must not be asked'])
})
