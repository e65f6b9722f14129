/*
 * Exercises the snapshot service with real git on a workspace that is built anew for each test.
 * Files are written through `it.write`, a point is taken through `it.take`, which throws when
 * nothing has changed, and the commit's tree is then compared with the expected paths. Trouble is
 * staged from outside: a shell script in front of git on the PATH, locks and torn files in
 * `snapshots.git`, or a replaced process runner. A second `createSnapshots` on the same
 * environment plays the restarted server, which has the disk but not the memory of the first.
 */
import { execFileSync } from 'node:child_process'
import {
  appendFileSync,
  chmodSync,
  existsSync,
  mkdirSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createSnapshots } from './index.ts'
import { createTestWorkspace, type TestWorkspace } from './testWorkspace.ts'

let it: TestWorkspace
beforeEach(() => {
  it = createTestWorkspace()
})
afterEach(() => it.env.end())

/**
 * Keeps the order of the listing, so the arrays that tests compare with must be written in that
 * order: `.gitignore` before `a`.
 */
const pathsAt = async (ref: string) =>
  (await it.snapshots.listSnapshotTree(it.folder, ref, null, it.options)).map(({ path }) => path)

test('makes a point only when something has changed, or when asked to', async () => {
  const { snapshots, name } = it
  const nothing = { committed: false, reason: 'no_changes' }
  expect(await snapshots.createSnapshot(name)).toEqual({ ...nothing, headCommit: null })
  // `allowEmpty` skips the look for changes and commits although there is no file. From then on an
  // unchanged workspace answers with this commit instead of null.
  const first = await snapshots.createSnapshot(name, { allowEmpty: true })
  expect(first).toMatchObject({ committed: true, commitId: await snapshots.headRef(name) })
  expect(await snapshots.createSnapshot(name)).toEqual({
    ...nothing,
    headCommit: await snapshots.headRef(name),
  })
  // A file without a byte is still a change, and its name must come back as it was written, not in
  // git's quoted form.
  it.write({ 报告: '' })
  expect(await pathsAt(await it.take())).toEqual(['报告'])
})

test('after a quiet time every kind of change is seen', async () => {
  it.write({ a: 'one', b: 'one', 'c/d': 'one', e: 'one' })
  await it.take()
  // Each entry hides the change in another way: `a` keeps its length, `b` disappears, `c` gains a
  // neighbour, `e` keeps its bytes and differs in the executable bit, and finally a file becomes a
  // link.
  const changes: Parameters<typeof it.write>[0][] = [
    { a: 'two' },
    { b: null },
    { 'c/new': 'one' },
    { e: { program: 'one' } },
    { a: { link: 'e' } },
  ]
  // Every change is preceded by three rounds without one, so it meets the service when it has
  // settled on the quick look and not right after a point.
  for (const change of changes) {
    // The last of these only takes a quick look, which git allows once its files are a moment old.
    for (const _ of 'abc') {
      await wait(20)
      expect(await it.snapshots.createSnapshot(it.name)).toMatchObject({ committed: false })
    }
    it.write(change)
    const ref = await it.take()
    expect(await it.snapshots.headRef(it.name)).toBe(ref)
  }
})

test('in a large workspace every kind of change is in the point, whatever it is called', async () => {
  const others = Array.from({ length: 5000 }, (_, index) => [`many/${index % 10}/${index}`, ''])
  // `*` and `:(top)x` are patterns when git reads them as pathspecs. Taken so, they would match
  // other files or none, instead of the files that bear these names.
  it.write({ ...Object.fromEntries(others), a: '1', b: '1', c: '1', '*': '1', ':(top)x': '1' })
  // What was written just now can't be told from a small workspace.
  await wait(150)
  await it.take()
  // The order of the keys counts: `c` has to be deleted before `c/e` is written, because no folder
  // can be made where a file lies. The last entry changes `c/e` and at the same time ignores it,
  // so a file that earlier points hold must drop out.
  const changes: Parameters<typeof it.write>[0][] = [
    { a: '2', b: null, 'new/d': '1' },
    { c: null, 'c/e': '1' },
    { '*': '2', ':(top)x': null, 'my film.mov': Buffer.alloc(5_000_000) },
    { 'c/e': '2', f: '1', '.gitignore': 'c/\nf\n' },
  ]
  for (const change of changes) {
    it.write(change)
    // In the last round `c/e` and `f` lie on disk but are ignored, so they are taken off the
    // expectation; in the other rounds everything on disk must be in the point.
    const present = Object.keys(it.read()).filter((path) => !('.gitignore' in change && /^[cf]/.test(path)))
    expect(await pathsAt(await it.take())).toEqual(present.sort())
  }

  // A new file that goes again before git can take it.
  whenAdding(`rm -f '${join(it.folder, 'passing')}'`)
  // The script deletes `passing` at the moment git is called with `add`, after the service may
  // have seen it. The change to `a` must not be lost with it.
  it.write({ passing: '1', a: '3' })
  const ref = await it.take()
  expect(await pathsAt(ref)).not.toContain('passing')
  expect(await it.snapshots.fileAtRef(it.name, ref, 'a')).toMatchObject({ content: '3' })
  expect(await it.snapshots.createSnapshot(it.name)).toMatchObject({ committed: false })
})

test('keeps the system’s state and whatever is ignored out, also what an older point still holds', async () => {
  it.write({ a: '1', 'cache/old': 'x', 'sub/.task/tasks.db': 'x', 'node_modules/m/index.js': 'x' })
  const first = await it.take()
  // `cache/old` is already in the first point. Once the rule exists the next tree drops it, while
  // the first point still lists it and the file stays on disk.
  it.write({ 'cache/new': 'y', '.gitignore': 'cache/\n' })
  const second = await it.take()
  expect(await pathsAt(first)).toEqual(['a', 'cache/old'])
  expect(await pathsAt(second)).toEqual(['.gitignore', 'a'])
  expect(it.read()).toMatchObject({ 'cache/old': 'x', 'cache/new': 'y' })

  // Rules that ignore themselves, as some tools write them into the folders that they fill.
  it.write({ 'env/bin': 'x' })
  expect(await pathsAt(await it.take())).toContain('env/bin')
  // `*` matches the rule file too, so neither `env/bin` nor `env/.gitignore` is in the tree,
  // although the point before still held `env/bin`.
  it.write({ 'env/.gitignore': '*\n', a: '2' })
  expect(await pathsAt(await it.take())).toEqual(['.gitignore', 'a'])

  // The list of what was kept out belongs to its moment, and to nobody else's eyes.
  it.write({ 'logs/today': 'z' })
  // `logs/today` was written after `second`, so the stored list must not name `logs/`; the
  // question about the present state further down does.
  const context = await it.snapshots.readSnapshotCaptureContext(it.folder, second, it.options)
  expect(context).toEqual({
    schema: 1,
    ref: second,
    ignoredPaths: ['cache/', 'node_modules/', 'sub/.task/'],
    delivery: { epoch: 3, states: { 'file:a.md': 1 } },
  })
  expect(statSync(join(it.stateDir, 'capture-contexts', `${second}.json`)).mode & 0o777).toBe(0o600)
  expect(await it.snapshots.listSnapshotIgnoredUnder(it.folder, 'logs', it.options)).toEqual(['logs/'])

  const unavailable = { code: 'SNAPSHOT_REF_UNAVAILABLE' }
  // One ref is a digit short, the other has the full length but names no commit. Both must end in
  // the same error code.
  for (const ref of [first.slice(1), 'a'.repeat(40)]) {
    await expect(it.snapshots.readSnapshotCaptureContext(it.folder, ref, it.options)).rejects.toMatchObject(
      unavailable,
    )
  }
})

test('takes the user’s own ignore entries, and brings back a default that was deleted', async () => {
  it.write({ a: '1' })
  await it.take()
  const path = join(it.stateDir, 'snapshot-ignore')
  const defaults = readFileSync(path, 'utf8')
  // Takes out the default `logs/` and also the final newline, so that the file ends in the middle
  // of a line once the user's entry is appended.
  writeFileSync(path, defaults.replace('logs/\n', '').trimEnd())
  appendFileSync(path, '\n# drafts\n*.draft')
  it.write({ 'b.draft': 'x', 'logs/x': 'x', c: '1' })
  expect(await pathsAt(await it.take())).toEqual(['a', 'c'])
  // The restored default has to start on a line of its own. Appended directly, it would give
  // `*.draftlogs/` and spoil both rules.
  expect(readFileSync(path, 'utf8')).toMatch(/\n# drafts\n\*\.draft\nlogs\/\n$/)
})

test('only the assistant’s own workspace hides its control plane', async () => {
  const files = { 'employees/ada.md': 'x', 'registry.json': '{}', 'notes.md': 'x' }
  it.write(files)
  expect(await pathsAt(await it.take())).toEqual(Object.keys(files).sort())

  // The same files under another workspace name: the two control plane paths vanish and `notes.md`
  // stays. This environment is ended here, since `afterEach` knows only the one in `it`.
  const own = createTestWorkspace('mivo')
  try {
    own.write(files)
    const ref = await own.take()
    const tree = await own.snapshots.listSnapshotTree(own.folder, ref, null, own.options)
    expect(tree.map(({ path }) => path)).toEqual(['notes.md'])
  } finally {
    await own.env.end()
  }
})

test('records a nested repository by its commit, leaves out one without, and takes its files once it is none', async () => {
  it.write({ 'with/a': '1', 'with’out/a': '1', b: '1' })
  it.git('with', 'init', '-q')
  it.git('with', 'add', '.')
  it.git('with', 'commit', '-qm', 'first')
  // Initialised but without a commit, so there is no id by which git could record the folder.
  it.git('with’out', 'init', '-q')
  const ref = await it.take()
  // Mode 160000 is git's entry for a commit of another repository. It has no size, and `with/a` is
  // not listed beneath it.
  expect(await it.snapshots.listSnapshotTree(it.folder, ref, null, it.options)).toMatchObject([
    { path: 'b', mode: '100644', type: 'blob', size: 1 },
    { path: 'with', mode: '160000', type: 'commit', size: null },
  ])
  // Without `.git` both are plain folders. The entry `with` must give way to the file `with/a`.
  for (const folder of ['with', 'with’out']) rmSync(join(it.folder, folder, '.git'), { recursive: true })
  expect(await pathsAt(await it.take())).toEqual(['b', 'with/a', 'with’out/a'])
})

test('what git can’t take keeps nothing else out', async () => {
  it.write({ 'damaged/a': '1', b: '1' })
  it.git('damaged', 'init', '-q')
  it.git('damaged', 'add', '.')
  it.git('damaged', 'commit', '-qm', 'first')
  await it.take()
  writeFileSync(join(it.folder, 'damaged/.git/index'), 'torn')
  // Git refuses a path with `.git` in it, in whatever case the letters are. Neither this nor the
  // torn index of `damaged` may keep the new `b` out, and `damaged` keeps its entry.
  it.write({ b: '2', '.GIT/x': '' })
  const before = await it.take()
  expect(await pathsAt(before)).toEqual(['b', 'damaged'])

  // The administrator reads every file.
  if (process.getuid?.() !== 0) {
    it.write({ c: '1' })
    chmodSync(join(it.folder, 'c'), 0)
    it.write({ b: '3' })
    const without = await it.take()
    chmodSync(join(it.folder, 'c'), 0o600)
    await it.take()
    // `c` couldn't be read when `without` was taken. Going back must not mistake it for a file
    // that was made later and delete it.
    expect(await it.snapshots.rollbackSnapshot(it.name, without)).toMatchObject({ rolledBack: true })
    expect(it.read()).toMatchObject({ b: '3', c: '1' })
  }
})

/** Runs a script whenever git is to record files; the real git is `$git` there. */
function whenAdding(script: string): void {
  // Made without `recursive`, so a second call within one test throws: there is one script per
  // test.
  const programs = join(it.env.root, '..', 'programs')
  mkdirSync(programs)
  // Looked up before the PATH changes, and written into the script as an absolute path, so that
  // the script starts the real git and not itself.
  const git = execFileSync('which', ['git'], { encoding: 'utf8' }).trim()
  // The spaces around `$*` let `add` match as a whole word, even as the first or last argument.
  // Unless the inserted script exits, the real git runs afterwards with unchanged arguments.
  const program = `#!/bin/sh
git='${git}'
case " $* " in *" add "*)
  ${script}
esac
exec "$git" "$@"
`
  writeFileSync(join(programs, 'git'), program, { mode: 0o755 })
  it.env.variables.PATH = `${programs}:${it.env.variables.PATH}`
}

/** Lets git fail so many times when it is to record files; answers how often it was asked to. */
function failToAdd(times: number, message: string): () => number {
  // Each attempt appends one newline. The shell counts lines and the returned function counts
  // characters, which gives the same number. With `times` 3, attempts one to three exit with 128
  // and the fourth reaches git.
  const tries = join(it.env.root, '..', 'tries')
  whenAdding(`echo >> '${tries}'
  if [ "$(wc -l < '${tries}')" -le ${times} ]; then echo "fatal: ${message}" >&2; exit 128; fi`)
  // Throws when git was never asked to add, because the file doesn't exist then.
  return () => readFileSync(tries, 'utf8').length
}

test('files that come and go meanwhile are looked at again until they rest', async () => {
  failToAdd(3, "unable to stat 'b'")
  it.write({ a: '1' })
  expect(await pathsAt(await it.take())).toEqual(['a'])
})

test('a disk that is full is not filled a second time', async () => {
  // Nine failures leave room for repeated attempts, so a count of one proves that this message,
  // unlike the one about `stat`, ends the work at once.
  const tries = failToAdd(9, 'write error: No space left on device')
  it.write({ a: '1' })
  await expect(it.take()).rejects.toThrow('not enough room')
  expect(tries()).toBe(1)
})

test('at the time limit git is ended, and stands in nobody’s way', async () => {
  const lock = join(it.stateDir, 'snapshots.git/index.lock')
  // Does nothing until the file `slow` exists, so the first point succeeds. Then it leaves a lock
  // as a busy git would and sleeps far beyond the limit of one second.
  whenAdding(`if [ -f '${it.folder}/slow' ]; then touch '${lock}'; sleep 60; fi`)
  it.write({ a: '1' })
  await it.take()
  it.write({ slow: '' })
  const late = it.snapshots.createRunSnapshot(it.name, { phase: 'pre', limitMs: 1000 })
  await expect(late).rejects.toMatchObject({ code: 'SNAPSHOT_TIMEOUT' })
  // Otherwise the next one would wait for it.
  await expect.poll(() => existsSync(lock)).toBe(false)
  it.write({ slow: null, b: '1' })
  expect(await pathsAt(await it.take())).toEqual(['a', 'b'])
})

test('a full disk that has cost the repository a part ends nothing for good', async () => {
  it.write({ 'sub/a.txt': '1', b: '1' })
  await it.take()
  it.write({ 'sub/a.txt': '2' })
  const repository = join(it.stateDir, 'snapshots.git')
  const git = (...args: string[]) =>
    it.git('', `--git-dir=${repository}`, `--work-tree=${it.folder}`, ...args).trim()
  git('add', '--all')
  // `write-tree` prints the id of the root tree, and `<id>:sub` names the tree of the folder in
  // it. That object is deleted below, under its first two digits as folder and the rest as file
  // name, while the index still has the new content staged.
  const tree = git('rev-parse', `${git('write-tree')}:sub`)
  rmSync(join(repository, 'objects', tree.slice(0, 2), tree.slice(2)))

  const anew = createSnapshots(it.env, it.needs)
  const taken = await anew.createSnapshot(it.name)
  expect(taken).toMatchObject({ committed: true })
  expect(await pathsAt((taken as { commitId: string }).commitId)).toEqual(['b', 'sub/a.txt'])
})

test('recovers from what a crash or a power failure leaves in the repository', async () => {
  const inRepository = (path: string) => join(it.stateDir, 'snapshots.git', path)
  const longAgo = new Date(Date.now() - 86_400_000)
  // Dates the locks a day back, which sets them apart from the fresh lock further down. The folder
  // is made here because the first call comes before any point has been taken.
  const leaveBehind = (...locks: string[]) => {
    for (const lock of locks) {
      mkdirSync(inRepository(''), { recursive: true })
      writeFileSync(inRepository(lock), '')
      utimesSync(inRepository(lock), longAgo, longAgo)
    }
  }
  it.write({ a: '1' })
  leaveBehind('config.lock', 'HEAD.lock')
  await it.take()
  leaveBehind('index.lock', 'HEAD.lock')
  it.write({ a: '2' })
  await it.take()

  // A new server clears away what the one before was about to write, into the repository or the workspace.
  mkdirSync(inRepository('../restoring/files'), { recursive: true })
  const left = ['objects/pack/tmp_pack_1', '../restoring/files/film'].map(inRepository)
  for (const path of left) writeFileSync(path, 'gigabytes')
  await createSnapshots(it.env, it.needs).createSnapshot(it.name)
  expect(left.filter((path) => existsSync(path))).toEqual([])

  // An index cut to nothing must cost no file: the next point is again a full one.
  writeFileSync(inRepository('index'), '')
  it.write({ a: '3' })
  expect(await pathsAt(await it.take())).toEqual(['a'])

  // This one belongs to a git that still runs.
  writeFileSync(inRepository('index.lock'), '')
  it.write({ a: '4' })
  const taken = it.take()
  await wait(500)
  expect(existsSync(inRepository('index.lock'))).toBe(true)
  // Plays the other git coming to its end. Until then the point has to wait and leave the lock
  // alone.
  rmSync(inRepository('index.lock'))
  expect(await pathsAt(await taken)).toEqual(['a'])

  // An unfinished repository is finished; a damaged head is no empty one, whose history could begin anew.
  rmSync(inRepository('config'))
  it.write({ a: '5' })
  await it.take()
  // So does one from a backup that has left empty folders out.
  execFileSync('git', ['--git-dir', inRepository(''), 'pack-refs', '--all'])
  // The branch now stands in `packed-refs` alone, and git doesn't recognise a repository that has
  // no `refs` folder.
  rmSync(inRepository('refs'), { recursive: true })
  it.write({ a: '6' })
  await it.take()
  // Six contents of `a` were taken, '1' to '6', so more than five means that no repair has begun
  // the history anew.
  expect((await it.snapshots.listSnapshots(it.name)).length).toBeGreaterThan(5)
  // `HEAD` holds `ref: ` and the path of the branch. Emptying that file leaves a branch that
  // exists but names no commit.
  const head = readFileSync(inRepository('HEAD'), 'utf8').slice('ref: '.length).trim()
  writeFileSync(inRepository(head), '')
  await expect(it.snapshots.createSnapshot(it.name)).rejects.toThrow('broken')
})

test('a point says what it left out and how far the deliveries were, also when its maker was killed', async () => {
  it.write({ a: '1', 'logs/today': 'x' })
  const { processes } = it.env
  const { run } = processes
  // The command is carried out first and the error comes after it, so the head has already moved
  // when the caller believes that it failed.
  processes.run = async (command, args, options) => {
    const result = await run(command, args, options)
    if (args.includes('update-ref')) throw new Error('killed')
    return result
  }
  await expect(it.take()).rejects.toThrow()
  processes.run = run

  const anew = createSnapshots(it.env, it.needs)
  // Nothing has changed since, so no new commit is made. The context must already be there for the
  // commit whose maker never got to finish.
  const taken = await anew.createRunSnapshot(it.name, { phase: 'post' })
  const head = (await anew.headRef(it.name))!
  expect(taken).toMatchObject({ committed: false, headCommit: head })
  expect(await anew.readSnapshotCaptureContext(it.folder, head, it.options)).toMatchObject({
    ignoredPaths: ['logs/'],
    delivery: { epoch: 3 },
  })
})

test('says in one line who made a point and why', async () => {
  it.write({ a: '1' })
  // `|` separates the fields of the subject line, so inside a value it becomes `/`, and the line
  // break goes. The space in `s 1` is dropped, while a run id of nothing but separators and an
  // unknown origin are listed as null.
  const cause = {
    actor: '.',
    reason: 'one |\n two | three',
    sessionId: 's 1',
    runId: ' | ',
    origin: 'elsewhere',
  }
  await it.snapshots.createSnapshot(it.name, cause)
  const [listed] = await it.snapshots.listSnapshots(it.name)
  expect(listed).toMatchObject({ type: 'snapshot', actor: '.', reason: 'one / two / three', sessionId: 's1' })
  expect(listed).toMatchObject({ runId: null, origin: null, author: 'Workspace Snapshot' })
  // The twelve characters after `T` are a time such as `12:34:56.789`. The pattern ends right
  // after the session, so the discarded run id and origin leave no empty field.
  expect(listed!.summary).toMatch(
    /^snapshot \| actor:\. \| reason:one \/ two \/ three \| time:\d{4}-\d\d-\d\dT[\d:.]{12}Z \| session:s1$/,
  )
})

test('asks git for changes only when a file looks different, and then finds them', async () => {
  it.write({ 'a/b': 'one' })
  await it.take()
  const look = () => it.snapshots.createSnapshot(it.name)
  const start = vi.spyOn(it.env.processes, 'run')
  // Files that were written just now could be written again without a trace.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60_000 })
  try {
    // Clears the spy first, so that the number belongs to a single look. The first looks may still
    // start git, hence the polling until one gets by without it.
    const countGit = async () => {
      start.mockClear()
      expect(await look()).toMatchObject({ committed: false })
      return start.mock.calls.length
    }
    await expect.poll(countGit).toBe(0)
    const { atime, mtime } = statSync(join(it.folder, 'a/b'))
    writeFileSync(join(it.folder, 'a/b'), 'two')
    // Same length and the old modification time: neither gives the change away. What `utimesSync`
    // can't set back is the inode's change time.
    utimesSync(join(it.folder, 'a/b'), atime, mtime)
    expect(await look()).toMatchObject({ committed: true })
    it.write({ 'a/b': null })
    expect(await look()).toMatchObject({ committed: true })
  } finally {
    vi.useRealTimers()
    start.mockRestore()
  }
})

test('a file that changes right after git has read it is in the next point', async () => {
  it.write({ a: '1' })
  await it.take()
  // As when git reads large files for so long that the change is no recent one in the end.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60_000 })
  try {
    expect(await it.snapshots.createSnapshot(it.name)).toMatchObject({ committed: false })
    // Runs the real git itself, changes `a` directly afterwards and exits, so that git isn't
    // started a second time below.
    whenAdding(`"$git" "$@"; echo changed > '${join(it.folder, 'a')}'; exit`)
    it.write({ a: '2' })
    await it.take()
    // The state of `a` after the add must not be remembered as recorded, or this change would stay
    // unseen until the file is written again.
    expect(await it.snapshots.createSnapshot(it.name)).toMatchObject({ committed: true })
  } finally {
    vi.useRealTimers()
  }
})
