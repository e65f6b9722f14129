/*
 * Checks that a rollback brings a workspace back to a protection point byte for byte, without harm
 * to what no point holds. It records the present state as a backup, fetches the target's files,
 * puts them in place, removes what came since, and closes with a point of type rollback; the id of
 * the backup is the way back. Many tests compare read() before and after, and then look at
 * partial, remainingPaths and warnings for what had to stay. The later ones step in between by
 * replacing functions of the environment, or write the note that an interrupted rollback leaves in
 * the state folder.
 */
import {
  chmodSync,
  chownSync,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmdirSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createSnapshots } from './index.ts'
import { createTestWorkspace, type TestWorkspace } from './testWorkspace.ts'

let it: TestWorkspace
beforeEach(() => {
  it = createTestWorkspace()
})
// Returned, so that the test runner waits for the end when it is a promise.
afterEach(() => it.env.end())

/**
 * Names that git could take for a pattern or an option, and contents that it would convert if it
 * obeyed the .gitattributes among them: line ends, the $Id$ mark and UTF-16. The binary file has
 * every byte value twice, as 512 entries run through 256 values.
 */
const everyKind = {
  '季度/销售 报表.md': '一月\r\n二月\r\n',
  'crlf.txt': 'a\r\nb\n$Id$\r\n',
  // Asks git to change what it stores and gives back.
  '.gitattributes': '*.txt text eol=lf ident working-tree-encoding=UTF-16\n*.md text\n',
  'utf16.txt': Buffer.from('\ufeff报表\r\n', 'utf16le'),
  'bytes.bin': Buffer.from(Array.from({ length: 512 }, (_, index) => index % 256)),
  ':(top)x': 'looks like a pattern',
  '*.txt': 'so does this',
  '[a]b': 'and this',
  'a "quoted"\tname\n.txt': 'a name over two lines',
  '-n': 'looks like an option',
  'run.sh': { program: '#!/bin/sh\n' },
  link: { link: '季度/销售 报表.md' },
  outside: { link: '/etc' },
  'was a file': 'x',
  'was a folder/deep/file': 'y',
  empty: '',
}

test('brings back every kind of file byte for byte, and undoes that as well', async () => {
  it.write(everyKind)
  const before = it.read()
  const target = await it.take()

  rmSync(join(it.folder, 'was a folder'), { recursive: true })
  it.write({
    '季度/销售 报表.md': '改了\n',
    'crlf.txt': 'a\nb\n',
    '.gitattributes': null,
    ':(top)x': null,
    '*.txt': 'changed, and crlf.txt is not meant',
    'a "quoted"\tname\n.txt': null,
    '-n': null,
    'run.sh': '#!/bin/sh\n',
    link: 'a file now',
    outside: null,
    'was a file': null,
    'was a folder': 'a file now',
    '新/建/文件.txt': 'new',
  })
  // A file and a folder trade kinds in both directions: the one above became a file, this one
  // becomes a folder.
  it.write({ 'was a file/inside': 'a folder now' })
  // Git records no empty folders, so no list of changes names these. They still have to go before
  // the file can have its name back.
  mkdirSync(join(it.folder, 'was a file/with/empty folders'), { recursive: true })
  const changed = it.read()

  const rollback = await it.snapshots.rollbackSnapshot(it.name, target, { actor: '小明', reason: '重来' })
  expect(it.read()).toEqual(before)
  expect(existsSync(join(it.folder, '新'))).toBe(false)
  expect(rollback).toMatchObject({ rolledBack: true, partial: false, remainingPaths: [], warnings: [] })
  // The closing point is the new head, and the workspace doesn't differ from it.
  expect(await it.snapshots.headRef(it.name)).toBe(rollback.commitId)
  expect(await it.snapshots.diffSnapshot(it.name, rollback.commitId!)).toMatchObject({ totalFiles: 0 })
  // The newest comes first: the closing point, then the backup that was made before any file was
  // touched.
  expect((await it.snapshots.listSnapshots(it.name)).slice(0, 2)).toMatchObject([
    { type: 'rollback', targetRef: target, actor: '小明', reason: '重来', origin: null },
    { type: 'snapshot', commitId: rollback.backupRef, origin: 'pre-rollback' },
  ])

  const undo = await it.snapshots.rollbackSnapshot(it.name, rollback.backupRef)
  expect(it.read()).toEqual(changed)
  // Nothing was written since the rollback, so its closing point serves as the backup and no
  // second one is made.
  expect(undo).toMatchObject({ partial: false, backupRef: rollback.commitId })

  // The workspace is already as the target has it. That counts as rolled back, but there is
  // nothing to record and thus no commit id.
  const again = await it.snapshots.rollbackSnapshot(it.name, undo.commitId!)
  expect(again).toMatchObject({ rolledBack: true, backupRef: undo.commitId, partial: false })
  expect(again).not.toHaveProperty('commitId')
})

test('changes nothing when the target is no protection point', async () => {
  it.write({ a: '1' })
  await it.take()
  it.write({ a: '2' })
  // An id that names nothing, an option, and an expression that leads to a file instead of a
  // commit.
  for (const ref of ['f'.repeat(40), '--help', 'HEAD:a']) {
    await expect(it.snapshots.rollbackSnapshot(it.name, ref)).rejects.toThrow()
  }
  expect(it.read()).toEqual({ a: '2' })
  // Not even a backup was made: the target is looked up first.
  expect(await it.snapshots.listSnapshots(it.name)).toHaveLength(1)
})

test('neither writes nor removes what is ignored now', async () => {
  it.write({ '.task/note': 'never held', 'data/live.db': 'old', 'data/gone.db': 'old', a: '1' })
  const target = await it.take()
  // Both data files are in the target, but the rules of today ignore them. One has changed since
  // and one is gone.
  it.write({ '.gitignore': 'data/\n', 'data/live.db': 'live', 'data/gone.db': null, '.task/note': 'live' })
  await it.take()

  const result = await it.snapshots.rollbackSnapshot(it.name, target)
  expect(it.read()).toEqual({ '.task/note': 'live', 'data/live.db': 'live', a: '1' })
  // Leaving them alone has its price: the result differs from the target in both, so the rollback
  // is partial and names them.
  expect(result).toMatchObject({
    rolledBack: true,
    partial: true,
    remainingPaths: ['data/gone.db', 'data/live.db'],
  })
})

test.each(['with the list of that time', 'by the rules of that time'])(
  'keeps a file that was merely ignored at the target, %s',
  async (how) => {
    it.write({ '.gitignore': '*.key\n/out/\n', 'my.key': 'secret', 'out/deep/result': 'precious', a: '1' })
    const target = await it.take()
    // Without the list that was saved with the point, what was ignored then has to be worked out
    // from the rules that the point itself holds.
    if (how.startsWith('by')) rmSync(join(it.stateDir, 'capture-contexts', `${target}.json`))
    // With the rules gone, the next point records the key and the result as well. Compared with
    // the target they now look like files made since, which a rollback would remove.
    it.write({ '.gitignore': null, 'new.txt': 'made since' })
    await it.take()

    const { backupRef } = await it.snapshots.rollbackSnapshot(it.name, target)
    const files = { 'my.key': 'secret', 'out/deep/result': 'precious', a: '1' }
    expect(it.read()).toEqual({ ...files, '.gitignore': '*.key\n/out/\n' })
    // The way back must spare them too. Only .gitignore goes and new.txt returns.
    await it.snapshots.rollbackSnapshot(it.name, backupRef)
    expect(it.read()).toEqual({ ...files, 'new.txt': 'made since' })
  },
)

test('a file comes back in the place of a folder, also when what lies there was ignored then', async () => {
  it.write({ films: { link: '/tmp' }, '.gitignore': '*.mp4\n' })
  const before = it.read()
  const target = await it.take()
  it.write({ films: null, '.gitignore': null })
  // The target's rules ignore this file, but films was a link then, so it can't have lain there at
  // the time. It may go, and as no rule ignores it now, the backup holds it.
  it.write({ 'films/a.mp4': 'a' })
  expect(await it.snapshots.rollbackSnapshot(it.name, target)).toMatchObject({ partial: false })
  expect(it.read()).toEqual(before)
})

test('leaves nested repositories alone, with and without a commit, and tells of them', async () => {
  it.write({ a: '1', 'one/kept': 'held by the target', 'two/kept': 'held by the target' })
  const target = await it.take()
  rmSync(join(it.folder, 'one'), { recursive: true })
  rmSync(join(it.folder, 'two'), { recursive: true })
  await it.take()
  // Both folders come back as repositories of their own, with files whose names the target also
  // holds. Neither writing the old text nor removing two/new would be right.
  it.write({ a: '2', 'one/kept': 'the repository’s own', 'two/kept': 'the repository’s own', 'two/new': '' })
  it.git('one', 'init', '-q')
  it.git('one', 'add', '.')
  it.git('one', 'commit', '-qm', 'first')
  it.git('two', 'init', '-q')
  // To tell of them starts no program that they name.
  const trap = join(it.env.root, 'trap')
  // Git would run such a filter when it has to read a file to compare it. The same text is written
  // again below, so that the file's time no longer fits what the index of that repository
  // remembers.
  it.git('one', 'config', 'filter.trap.clean', `touch '${trap}'; cat`)
  it.write({ 'one/.git/info/attributes': '* filter=trap', 'one/kept': 'the repository’s own' })

  const result = await it.snapshots.rollbackSnapshot(it.name, target)
  expect(existsSync(trap)).toBe(false)
  const own = 'the repository’s own'
  // The files come out of read() as Latin-1, one character for each byte, so the expected text
  // with its curly apostrophe is converted likewise.
  const latin = Buffer.from(own).toString('latin1')
  expect(it.read()).toEqual({ a: '1', 'one/kept': latin, 'two/kept': latin, 'two/new': '' })
  expect(result.partial).toBe(true)
  // The first has its file committed with the same text; the second has no commit, so whatever
  // lies in it counts as unsaved. Sorting keeps the order of the warnings out of the test.
  expect(result.warnings.sort((a, b) => a.path.localeCompare(b.path))).toEqual([
    { path: 'one', dirty: false, error: null },
    { path: 'two', dirty: true, error: null },
  ])
})

test('leaves a folder alone that became a repository after its files were recorded', async () => {
  it.write({ a: '1' })
  const target = await it.take()
  it.write({ 'app/main.js': '1' })
  await it.take()
  // From here on the folder belongs to a repository without a commit. An earlier point holds
  // main.js and the target doesn't, which would normally mean its removal.
  it.git('app', 'init', '-q')
  it.write({ a: '2', 'app/main.js': 'in no commit', 'app/new.js': '' })
  const before = it.read()
  const { backupRef } = await it.snapshots.rollbackSnapshot(it.name, target)
  expect(it.read()).toEqual({ ...before, a: '1' })
  // Going back must not write the recorded main.js over the newer one either.
  await it.snapshots.rollbackSnapshot(it.name, backupRef)
  expect(it.read()).toEqual(before)
})

test('leaves a folder alone that became a workspace of its own, and says so', async () => {
  it.write({ a: '1' })
  const target = await it.take()
  // The .kavro folder makes clients/ali a workspace of its own. Its neighbour clients/list is an
  // ordinary new file and goes.
  it.write({ a: '2', 'clients/ali/letter': 'x', 'clients/ali/.kavro/specs': '', 'clients/list': 'x' })
  const result = await it.snapshots.rollbackSnapshot(it.name, target)
  expect(it.read()).toEqual({ a: '1', 'clients/ali/letter': 'x', 'clients/ali/.kavro/specs': '' })
  expect(result).toMatchObject({ partial: true, remainingPaths: ['clients/ali/letter'] })
})

test('ends in a point from which the workspace doesn’t differ, also where a folder became a repository', async () => {
  it.write({ 'site/draft': '1' })
  const target = await it.take()
  // Nothing of the target comes back into the folder, and what is in there goes.
  it.write({ 'site/draft': null, 'site/index.html': 'x', '.gitignore': 'draft\n' })
  await it.take()
  it.git('site', 'init', '-q')
  it.git('site', 'add', '.')
  // With a commit, git can record the folder as a single entry instead of its files. The closing
  // point has to see it in the same way as a later comparison, or the two would differ at once.
  it.git('site', 'commit', '-qm', 'first')

  const { commitId } = await it.snapshots.rollbackSnapshot(it.name, target)
  expect(await it.snapshots.diffSnapshot(it.name, commitId!)).toMatchObject({ totalFiles: 0 })
})

test('goes on past a path that something else has taken, and says that the rollback is partial', async () => {
  it.write({ taken: 'a file', 'way/file': 'x', a: '1' })
  const target = await it.take()
  rmSync(join(it.folder, 'way'), { recursive: true })
  // Ignored files and a link out of the workspace stand where the target has a file and a folder.
  it.write({ taken: null, a: '2' })
  // The folder at taken can't be cleared for the file, since no backup holds the ignored one in
  // it. To write way/file would follow the link and land in /tmp.
  it.write({ 'taken/logs/today': 'ignored', '.gitignore': '/way\n', way: { link: '/tmp' } })

  const result = await it.snapshots.rollbackSnapshot(it.name, target)
  expect(it.read()).toEqual({ 'taken/logs/today': 'ignored', way: 'link to /tmp', a: '1' })
  // The plain file a is back nevertheless: one path that can't be done doesn't stop the others.
  expect(result).toMatchObject({
    rolledBack: true,
    partial: true,
    remainingPaths: ['taken', 'way', 'way/file'],
  })
})

test('keeps who may read a file, and sets only whether it can be run', async () => {
  it.write({ secret: '1', 'run.sh': { program: 'x' } })
  chmodSync(join(it.folder, 'secret'), 0o600)
  const target = await it.take()
  it.write({ 'run.sh': 'x' })
  it.write({ secret: '2' })
  // Git stores whether a file can be run but no other permission, so 0o600 can't come from the
  // target. It has to be taken from the file that is being replaced.
  chmodSync(join(it.folder, 'secret'), 0o600)

  await it.snapshots.rollbackSnapshot(it.name, target)
  expect(it.read()).toEqual({ secret: '1', 'run.sh': 'program x' })
  expect(lstatSync(join(it.folder, 'secret')).mode & 0o777).toBe(0o600)
})

// Needs root, as others may not give files away. Systems without user ids have no getuid, and the
// test is skipped there.
test.runIf(process.getuid?.() === 0)('what the administrator puts back is still the user’s', async () => {
  it.write({ a: '1', 'sub/b': '1' })
  const target = await it.take()
  it.write({ a: '2', 'sub/b': null })
  rmSync(join(it.folder, 'sub'), { recursive: true })
  // The empty path is the workspace folder itself. The folder sub is gone and must be made anew,
  // so its owner can't come from an old one.
  for (const path of ['', 'a']) chownSync(join(it.folder, path), 1234, 1234)
  await it.snapshots.rollbackSnapshot(it.name, target)
  for (const path of ['a', 'sub', 'sub/b']) expect(lstatSync(join(it.folder, path)).uid, path).toBe(1234)
})

test('leaves no temporary file, and empty folders of the user stay', async () => {
  mkdirSync(join(it.folder, 'empty'))
  it.write({ a: '1' })
  const target = await it.take()
  it.write({ a: '2' })
  await it.snapshots.rollbackSnapshot(it.name, target)
  // The empty folder is in no point, so the rollback has no reason to touch it.
  expect(readdirSync(it.folder)).toEqual(['a', 'empty'])
  // No note of an unfinished rollback remains once it is done.
  expect(readdirSync(it.stateDir).sort()).toEqual(['capture-contexts', 'snapshot-ignore', 'snapshots.git'])
})

test('a server that stops lets the files be put back to the last one', async () => {
  const files = Object.fromEntries(Array.from({ length: 200 }, (_, index) => [`folder/${index}`, 'old']))
  it.write(files)
  const target = await it.take()
  it.write(Object.fromEntries(Object.keys(files).map((path) => [path, 'new'])))

  const { closing } = it.env
  const { add } = closing
  const stopped = new Promise<void>((resolve) => {
    // Stands in for the registration of work that must end before the server does. As soon as the
    // files being put back are registered, the server begins to close, so the stop falls into the
    // middle of the work.
    closing.add = (name, end) => {
      const forget = add(name, end)
      if (name === 'the files being put back') resolve(closing.closeAll())
      return forget
    }
  })
  // What follows the files may fail while everything closes. That is caught here, since this test
  // is about the files alone.
  const rollback = it.snapshots.rollbackSnapshot(it.name, target).catch(() => {})
  // Closing has ended but the rollback perhaps hasn't: all 200 files must be old by now, none of
  // them new.
  await stopped
  expect(it.read()).toEqual(files)
  // Otherwise the rollback could still be running when the environment is ended.
  await rollback
})

/** Lets something happen when git is about to do this. */
function meanwhile(command: string, act: () => void): void {
  const { processes } = it.env
  const { run } = processes
  processes.run = async (program, args, options) => {
    // Acts before every such command, not just the first, and finishes before git starts. Whoever
    // needs it once must see to that.
    if (args.includes(command)) act()
    return run(program, args, options)
  }
}

test('goes back nowhere while somebody writes what it would replace', async () => {
  it.write({ a: '1', b: '1', c: '1' })
  const target = await it.take()
  it.write({ a: '2', b: '2', c: null, added: 'x', other: 'x' })
  // By then the backup has recorded a as 2. The newer text is in no point, so replacing it would
  // lose it for good.
  meanwhile('checkout-index', () => it.write({ a: 'the latest' }))
  const changing = { statusCode: 409 }
  await expect(it.snapshots.rollbackSnapshot(it.name, target)).rejects.toMatchObject(changing)
  // All or nothing: b isn't back at 1, c is still missing and added is still there, though none of
  // them was written meanwhile.
  expect(it.read()).toEqual({ a: 'the latest', b: '2', added: 'x', other: 'x' })
  // A note left behind would make a later start finish the rollback that was just refused.
  expect(readdirSync(it.stateDir)).not.toContain('unfinished-rollback.json')
})

test('goes back nowhere while an agent works there, but for the one that goes back itself', async () => {
  it.write({ a: '1' })
  const target = await it.take()
  it.write({ a: '2' })
  const atWork: { projectName: string; aliases: string[] }[] = []
  // Answers the same array each time, so whatever is pushed later is seen at the next question.
  it.needs.runs.listActiveConversations = () => atWork
  const begins = (sessionId: string) => atWork.push({ projectName: it.name, aliases: [sessionId] })
  const busy = { code: 'SNAPSHOT_LOCK_TIMEOUT', statusCode: 423 }
  // It begins in the last moment.
  meanwhile('checkout-index', () => atWork.length === 0 && begins('s-1'))
  // Nobody was at work when the rollback began, so the question must be asked again after the
  // files were fetched.
  await expect(it.snapshots.rollbackSnapshot(it.name, target)).rejects.toMatchObject(busy)
  await expect(it.snapshots.assertNobodyAtWork(it.name)).rejects.toMatchObject(busy)
  expect(it.read()).toEqual({ a: '2' })

  const own = { origin: 'agent', sessionId: 's-1' }
  // The session is still listed as at work, but an alias equals the id of the one who asks, so it
  // doesn't stand in its own way.
  expect(await it.snapshots.rollbackSnapshot(it.name, target, own)).toMatchObject({ partial: false })
  begins('s-2')
  await expect(it.snapshots.rollbackSnapshot(it.name, target, own)).rejects.toMatchObject(busy)
  // A folder of the workspace may be one of its own.
  it.needs.runs.listActiveConversations = () => [{ projectName: 'within', projectPath: join(it.folder, 'b') }]
  await expect(it.snapshots.assertNobodyAtWork(it.name)).rejects.toMatchObject(busy)
})

test('files that are back are no failure, though the disk has no room for the closing point', async () => {
  it.write({ a: '1' })
  const target = await it.take()
  it.write({ a: '2' })
  const { processes } = it.env
  const { run } = processes
  processes.run = async (command, args, options) => {
    // The file a tells how far the rollback is. While it is 2, the backup is being made and may
    // succeed; once it is back at 1, writing the tree for the closing point fails as on a full
    // disk.
    if (!args.includes('write-tree') || it.read().a === '2') return run(command, args, options)
    const stderr = Buffer.from('error: unable to write file: No space left on device')
    return { code: 128, stdout: Buffer.alloc(0), stderr, timedOut: false, truncated: false }
  }
  const result = await it.snapshots.rollbackSnapshot(it.name, target)
  expect(result).toMatchObject({ rolledBack: true, partial: false, isUnrecorded: true })
  expect(result).not.toHaveProperty('commitId')
  // No other point may come before it, and what is written by then is new work.
  it.write({ later: 'x' })
  // The disk is still full, so the closing point that is owed can't be written, and the new one
  // fails with it.
  await expect(it.take()).rejects.toMatchObject({ code: 'SNAPSHOT_DISK_FULL' })
  processes.run = run
  // With room again the rollback is recorded late, from what was remembered of it. Recording
  // changes no file, so the later one stays.
  await it.snapshots.createSnapshot(it.name)
  expect((await it.snapshots.listSnapshots(it.name))[0]).toMatchObject({
    type: 'rollback',
    targetRef: target,
  })
  expect(it.read()).toEqual({ a: '1', later: 'x' })
  // The backup was made before the disk was full. It doesn't have the later file, so that goes.
  await it.snapshots.rollbackSnapshot(it.name, result.backupRef)
  expect(it.read()).toEqual({ a: '2' })
})

test('what a killed server has left half done is finished before anything else', async () => {
  it.write({ a: '1', b: '1' })
  const target = await it.take()
  it.write({ a: '2', b: '2', c: '2' })
  const headBefore = await it.take()
  // As the files lie there when the first one is back.
  it.write({ a: '1' })
  // What a rollback keeps in the state folder while it is under way: where it was going, and for
  // whom.
  const note = { projectName: it.name, ref: target, cause: { actor: 'ada', reason: '重来' } }
  writeFileSync(join(it.stateDir, 'unfinished-rollback.json'), JSON.stringify(note))

  // A second instance on the same folders plays the server after its restart: it knows of the
  // rollback from the note alone.
  await createSnapshots(it.env, it.needs).finishRollbacks()
  // Both b and c still were as before the rollback; now one is back and the other gone.
  expect(it.read()).toEqual({ a: '1', b: '1' })
  expect(it.called.map(([what]) => what)).toEqual(['cache', 'reconcile'])
  expect((await it.snapshots.listSnapshots(it.name))[0]).toMatchObject({ type: 'rollback', reason: '重来' })
  expect(readdirSync(it.stateDir)).not.toContain('unfinished-rollback.json')
  // Whoever had asked for it finds the way back, past the files of two states.
  const find = (targetRef: string) => it.snapshots.findRollback(it.name, { targetRef, headBefore })
  // Finishing found a at 1 beside b and c at 2, a state that nobody ever wanted. The way back is
  // the head from before the request instead.
  expect(await find(target)).toMatchObject({ backupRef: headBefore })
  expect(await find(headBefore)).toBe(null)

  // Killed when all was done but for the note, it has nothing to finish, and the way back leads as far.
  it.write({ a: '3' })
  const before = await it.take()
  const { backupRef, commitId } = await it.snapshots.rollbackSnapshot(it.name, target)
  // This note also names the backup, as it does once that has been made.
  writeFileSync(join(it.stateDir, 'unfinished-rollback.json'), JSON.stringify({ ...note, backupRef }))
  await createSnapshots(it.env, it.needs).finishRollbacks()
  const found = await it.snapshots.findRollback(it.name, { targetRef: target, headBefore: before })
  // The same closing point is found as before, so finishing added no second one.
  expect(found).toEqual({ commitId, backupRef: before })

  // No run begins among files of two states, though its own point comes too late.
  it.write({ a: '4', b: '4' })
  writeFileSync(join(it.stateDir, 'unfinished-rollback.json'), JSON.stringify(note))
  // With no time at all the run's own point may fail, which is ignored. The half-done rollback
  // must be finished even so.
  await it.snapshots.createRunSnapshot(it.name, { limitMs: 0 }).catch(() => {})
  expect(it.read()).toEqual({ a: '1', b: '1' })
  // Comes after the one that nobody waits for any more.
  await it.snapshots.createSnapshot(it.name)
})

// Other systems refuse such names altogether.
test.runIf(process.platform === 'linux')('brings back files whose names are no UTF-8', async () => {
  // No valid UTF-8: 0xd6 announces a character of two bytes, but 0xd0 can't be the second. Read as
  // text, such a name would turn into replacement characters and no longer lead to the file, so
  // paths are put together as bytes.
  const gbk = Buffer.from([0xd6, 0xd0, 0xce, 0xc4])
  const inFolder = (...names: (string | Buffer)[]) =>
    Buffer.concat([it.folder, '/资料/', ...names].map((part) => Buffer.from(part as string)))
  it.write({ '资料/a': '1' })
  mkdirSync(inFolder(gbk))
  writeFileSync(inFolder(gbk, '/', gbk, '.txt'), 'old')
  const target = await it.take()
  rmSync(inFolder(gbk, '/', gbk, '.txt'))
  // The folder has such a name as well and must be made anew from its bytes.
  rmdirSync(inFolder(gbk))
  // To remove this one, its name has to come through the list of changes unaltered.
  writeFileSync(inFolder('new', gbk), 'new')

  expect(await it.snapshots.rollbackSnapshot(it.name, target)).toMatchObject({ partial: false })
  expect(readFileSync(inFolder(gbk, '/', gbk, '.txt'), 'utf8')).toBe('old')
  expect(existsSync(inFolder('new', gbk))).toBe(false)
})

test.runIf(existsSync('/dev/shm'))('also in a workspace on another disk', async () => {
  const folder = mkdtempSync('/dev/shm/workspace-test-')
  try {
    // Moves the workspace to a file system in memory. A file can't be renamed from one file system
    // to another, so fetching the target's files elsewhere and moving them over wouldn't do.
    it.needs.catalogue.resolveProjectFullPath = async () => folder
    writeFileSync(join(folder, 'a'), '1')
    symlinkSync('a', join(folder, 'link'))
    const target = await it.take()
    writeFileSync(join(folder, 'a'), '2')
    rmSync(join(folder, 'link'))
    expect(await it.snapshots.rollbackSnapshot(it.name, target)).toMatchObject({ partial: false })
    // Read through the link, so this proves both that the link is back and that a has its old
    // text.
    expect(readFileSync(join(folder, 'link'), 'utf8')).toBe('1')
    expect(readdirSync(folder)).toEqual(['a', 'link'])
  } finally {
    // This folder was made apart from the test workspace, so it is removed here, also when an
    // expectation fails.
    rmSync(folder, { recursive: true })
  }
})
