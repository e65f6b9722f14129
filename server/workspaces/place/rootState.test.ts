/*
 * Runs the realignment of a data folder on real temporary folders, SQLite files and git
 * repositories, and checks what is on the disk afterwards. A test plants state that names some
 * other root, mostly `/old/root`, calls the repair or the migration, and reads the state back;
 * often a second run has to find nothing to do. Workspaces occur in two forms, as a path such as
 * `/old/root/Sales` and as a key such as `old-root-Sales`, and `data.path` and `data.key` are the
 * same two forms of the temporary folder. `data` is shared by the helpers and made anew before
 * each test.
 */
import { execFileSync } from 'node:child_process'
import {
  cpSync,
  existsSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmdirSync,
  statSync,
  symlinkSync,
  utimesSync,
} from 'node:fs'
import fsPromises from 'node:fs/promises'
import { syncBuiltinESMExports } from 'node:module'
import { join, relative } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createAppPaths } from '../../base/appPaths.ts'
import { digestOf } from '../catalogue/remnants.ts'
import { createReplaceAllKnown } from './replaceAllKnown.ts'
import { migrateWorkspaceRootState, repairWorkspaceRootState } from './rootState.ts'
import { createTestDataFolder, type TestDataFolder } from './testDataFolder.ts'

const CONFIG = '.sorvane/project-config.json'
const MANIFEST = '.sorvane/root-migration.json'
const PROJECTS = '.system/users/1/claude-home/.claude/projects'

let data: TestDataFolder
beforeEach(() => {
  data = createTestDataFolder()
})
// Some tests have removed the folder themselves by then, so `remove` has to bear a second call.
afterEach(() => data.remove())

const repair = () => repairWorkspaceRootState({ workspaceDir: data.path })

// Null means that the text has to come back as it was. In the fourth row `/database` and `/data-2`
// go on with a letter or a dash, `/data.old` with a dot and a letter, and `~/data` has a tilde
// before it. In `/data.` nothing follows the dot, so there the path ends and is replaced.
test.each([
  ['/data/Sales', '/mnt/data/Sales'],
  ['"first\\n/data/Sales"', '"first\\n/mnt/data/Sales"'],
  ['see file:///data/Sales, or /data.', 'see file:///mnt/data/Sales, or /mnt/data.'],
  ['/mnt/data/Sales /database /data.old /data-2 ~/data', null],
  [
    '{"key":"data-id","path":"/projects/data-id/x"}',
    '{"key":"mnt-data-id","path":"/projects/mnt-data-id/x"}',
  ],
  ['metadata-id data-id-2 <b data-id="1">', null],
  [
    '/api/projects/data-%E9%94%80/x [a](/my%20data/a)',
    '/api/projects/mnt-data-%E9%94%80/x [a](/mnt/my%20data/a)',
  ],
  ['{"thinking":"Is it in \\"/data/Sales\\"?","signature":"of this"}', null],
])('only what stands for itself is replaced: %s', (text, expected) => {
  // The maps hold plain values only. The forms in addresses, `/my%20data` and `data-%E9%94%80`,
  // are derived from them inside.
  const replace = createReplaceAllKnown({
    paths: new Map([
      ['/data', '/mnt/data'],
      ['/mnt/data', '/mnt/data'],
      ['/my data', '/mnt/my data'],
    ]),
    names: new Map([
      ['data-id', 'mnt-data-id'],
      ['data-销', 'mnt-data-销'],
    ]),
  })
  expect(replace(text)).toBe(expected ?? text)
  // A run that was broken off is repeated over texts that it has already changed, so a second pass
  // must not put `/mnt` in front once more.
  expect(replace(replace(text))).toBe(expected ?? text)
})

test('a data folder that was moved by hand finds its state again, and a second look changes nothing', async () => {
  const { path, key } = data
  // These bytes are not valid UTF-8. Decoding and encoding the log as UTF-8 would destroy them,
  // which is why files are read one byte to a letter.
  const inGbk = Buffer.from('\xcf\xfa\xca\xdb ', 'latin1')
  data.write({
    'Sales/own.txt': 'Everything was in /old/root/Sales',
    // Its deletion had just begun.
    [`.moving-${digestOf('/old/root/Team Sales')}-1/own.txt`]: '/old/root',
    'Sales/.claude/settings.json': { folder: '/old/root/Sales' },
    'Sales/.claude/worktrees/x/own.txt': '/old/root/Sales',
    'Team Sales': null,
    [CONFIG]: {
      '-old-root-Sales': { originalPath: '/old/root/Sales', displayName: 'S' },
      'old-root-Team Sales': { displayName: 'T' },
    },
    '.claude/project-config.json': { 'old-root-Sales': { legacy: true } },
    // The agent program has a name of its own for every folder.
    [`${PROJECTS}/-old-root-Team-Sales/1.jsonl`]: '{"cwd":"/old/root/Team Sales"}\n',
    [`${PROJECTS}/old-root-Team Sales/session-meta.json`]: { projectName: 'old-root-Team Sales' },
    '.system/projects/old-root-Sales/media/a': 'a',
    '.system/audit/film.bin': '/old/root\0',
  })
  data.write({ '.system/audit/log.txt': Buffer.concat([inGbk, Buffer.from('/old/root/Sales')]) })
  const transcript = join(path, PROJECTS, '-old-root-Team-Sales/1.jsonl')
  // Seconds here, milliseconds in `mtimeMs`: 2000 has to come back as 2,000,000, although the file
  // is written anew and its folder gets another name.
  utimesSync(transcript, 1000, 2000)

  // Whatever is not an ASCII letter or digit becomes a dash, so `Team Sales` ends in `Team-Sales`
  // here, while the program's own key keeps the space.
  const agentKey = `-${key.replace(/[^A-Za-z0-9]/g, '-')}`
  expect(await repair()).toMatchObject({ repaired: true, staleRoots: ['/old/root'], conflicts: [] })
  // The dash before the first key survives, and the second entry, which has no path at all, is
  // recognised by its key.
  expect(data.json(CONFIG)).toEqual({
    [`-${key}-Sales`]: { originalPath: `${path}/Sales`, displayName: 'S' },
    [`${key}-Team Sales`]: { displayName: 'T' },
  })
  expect(data.json('.claude/project-config.json')).toEqual({ [`${key}-Sales`]: { legacy: true } })
  expect(data.json(`${PROJECTS}/${agentKey}-Team-Sales/1.jsonl`)).toEqual({ cwd: `${path}/Team Sales` })
  expect(statSync(join(path, PROJECTS, `${agentKey}-Team-Sales/1.jsonl`)).mtimeMs).toBe(2_000_000)
  expect(data.json(`${PROJECTS}/${key}-Team Sales/session-meta.json`)).toEqual({
    projectName: `${key}-Team Sales`,
  })
  expect(data.read(`.system/projects/${key}-Sales/media/a`)).toBe('a')
  expect(readFileSync(join(path, '.system/audit/log.txt'))).toEqual(
    Buffer.concat([inGbk, Buffer.from(`${path}/Sales`)]),
  )
  // The zero byte marks it as no text, so even a path that stands there in full is left alone.
  expect(data.read('.system/audit/film.bin')).toBe('/old/root\0')
  expect(data.json('Sales/.claude/settings.json')).toEqual({ folder: `${path}/Sales` })
  // The folder's name carries a digest of the workspace's path and has to follow it; what lies
  // within belongs to the user and stays.
  expect(data.read(`.moving-${digestOf(`${path}/Team Sales`)}-1/own.txt`)).toBe('/old/root')
  // Of a workspace's files only the program's own state is rewritten, as the settings above were.
  // Notes of the user may go on naming the old place, in a work tree as well.
  for (const own of ['Sales/own.txt', 'Sales/.claude/worktrees/x/own.txt']) {
    expect(data.read(own)).toContain('/old/root/Sales')
  }

  const manifest = data.read(MANIFEST)
  expect(await repair()).toMatchObject({ repaired: false, reason: 'no-drift', staleNameCount: 0 })
  // The manifest holds the time of completion, so the same text means that it was not written a
  // second time.
  expect(data.read(MANIFEST)).toBe(manifest)
})

test('a workspace on a disk that is not plugged in keeps its identity', async () => {
  const { path, key } = data
  const configuration = { 'mnt-disk-Sales': { originalPath: '/mnt/disk/Sales' } }
  data.write({ 'Sales/x': '', [CONFIG]: { [`${key}-Sales`]: { originalPath: `${path}/Sales` } } })
  // Nothing is repaired, but this call may still record the folder's place, and the next one
  // starts from that record.
  expect(await repair()).toMatchObject({ repaired: false, reason: 'no-drift' })
  data.write({ [CONFIG]: configuration })
  expect(await repair()).toMatchObject({ repaired: false, reason: 'no-drift' })

  // Nor does it follow when the data folder moves.
  data.write({ '.sorvane/data-folder.json': { path: '/old/root' } })
  // The record now claims that the data came from `/old/root`. The result is left open; what
  // counts is that a path outside both roots keeps its entry and its key.
  await repair()
  expect(data.json(CONFIG)).toEqual(configuration)
})

// A key joins folder names with dashes, so the one for `Team/Sales` ends just like that of a
// `Sales` directly under some other root. Taken for the latter, it would be moved to the wrong
// workspace.
test('a workspace within another one is not taken for a third of its name', async () => {
  const { path, key } = data
  data.write({
    'Sales/x': '',
    'Team/Sales/x': '',
    [CONFIG]: { [`${key}-Team-Sales`]: { originalPath: `${path}/Team/Sales` } },
    [`${PROJECTS}/-${key}-Team-Sales/1.jsonl`]: { cwd: `${path}/Team/Sales` },
  })
  expect(await repair()).toMatchObject({ repaired: false, reason: 'no-drift' })
  expect(existsSync(join(path, MANIFEST))).toBe(false)

  // The files stay where they are while the state is to name a place that begins with the old
  // path. An old value that matched within a longer one would turn `2` into `22` on a second pass.
  const moved = { sourceRoot: path, targetRoot: `${path}2`, workspaceDir: path }
  expect(await migrateWorkspaceRootState(moved)).toMatchObject({ alreadyMigrated: false, projectCount: 3 })
  expect(data.json(CONFIG)).toEqual({ [`${key}2-Team-Sales`]: { originalPath: `${path}2/Team/Sales` } })
  expect(readdirSync(join(path, PROJECTS))).toEqual([`-${key}2-Team-Sales`])
  // The manifest of the first call names the same source and target, so this one returns early and
  // takes the count from there.
  expect(await migrateWorkspaceRootState(moved)).toMatchObject({ alreadyMigrated: true, projectCount: 3 })
})

test('databases follow, except for what is sealed in them', async () => {
  const { path, key } = data
  data.write({ 'Sales/x': '', [CONFIG]: { 'old-root-Sales': { originalPath: '/old/root/Sales' } } })
  // Each table holds one case. In `works` the key and the note follow, but not a path in the
  // integer column, nor the blob. In `outcomes` the trigger fires as soon as an update names
  // `body`, so `workspace` has to be updated without it, and it must still agree with the renamed
  // key in `works`. In `costs` the new key is already taken.
  data.sql(
    '.sorvane/work.db',
    'CREATE TABLE works (workspace TEXT PRIMARY KEY, note, size INTEGER)',
    "INSERT INTO works VALUES ('old-root-Sales', '/old/root/Sales/a', '/old/root'), ('other', x'2f', 5)",
    'CREATE TABLE outcomes (body TEXT, workspace TEXT REFERENCES works)',
    "INSERT INTO outcomes VALUES ('/old/root/Sales', 'old-root-Sales')",
    "CREATE TRIGGER sealed BEFORE UPDATE OF body ON outcomes BEGIN SELECT RAISE(ABORT, 'append-only'); END",
    'CREATE TABLE costs (workspace TEXT PRIMARY KEY, cost)',
    `INSERT INTO costs VALUES ('old-root-Sales', 1), ('${key}-Sales', 2)`,
  )
  // No trigger guards this payload, yet it has to stay as it was; only the column with the
  // workspace's key follows.
  data.sql(
    '.sorvane/ledger.db',
    'CREATE TABLE facts (payload TEXT, workspace_id TEXT)',
    `INSERT INTO facts VALUES ('{"file":"/old/root/Sales/a"}', 'old-root-Sales')`,
  )
  data.sql(
    'Sales/.task/tasks.db',
    'CREATE TABLE runs (a TEXT)',
    "INSERT INTO runs VALUES ('/old/root/Sales')",
  )

  expect(await repair()).toMatchObject({ repaired: true, databasesMigrated: 3 })
  expect(data.rows('.sorvane/work.db', 'SELECT * FROM works')).toEqual([
    [`${key}-Sales`, `${path}/Sales/a`, '/old/root'],
    ['other', Buffer.from('/'), 5],
  ])
  expect(data.rows('.sorvane/work.db', 'SELECT * FROM outcomes')).toEqual([
    ['/old/root/Sales', `${key}-Sales`],
  ])
  // Two rows can't have one name; neither is lost.
  expect(data.rows('.sorvane/work.db', 'SELECT * FROM costs ORDER BY cost')).toEqual([
    ['old-root-Sales', 1],
    [`${key}-Sales`, 2],
  ])
  expect(data.rows('.sorvane/ledger.db', 'SELECT * FROM facts')).toEqual([
    ['{"file":"/old/root/Sales/a"}', `${key}-Sales`],
  ])
  expect(data.rows('Sales/.task/tasks.db', 'SELECT * FROM runs')).toEqual([[`${path}/Sales`]])
})

test('where old and new state meet, nothing is lost', async () => {
  const { key } = data
  // Both folders belong to one workspace after the repair, so the first is merged into the second.
  const [before, now] = [`${PROJECTS}/old-root-Sales`, `${PROJECTS}/${key}-Sales`]
  data.write({
    'Sales/x': '',
    [CONFIG]: {
      'old-root-Sales': { displayName: 'S', originalPath: '/old/root/Sales' },
      [`${key}-Sales`]: { displayName: 'S', originalPath: `${data.path}/Sales` },
      'old-root-mivo': { originalPath: '/old/root/mivo' },
    },
    mivo: null,
    [`${before}/same.json`]: 'same',
    [`${now}/same.json`]: 'same',
    [`${before}/a.json`]: { in: '/old/root/Sales' },
    [`${now}/a.json`]: 'now',
    [`${before}/only.json`]: 'only',
    '.system/projects/old-root-Sales/snapshots.git/HEAD': 'old',
    [`.system/projects/${key}-Sales/snapshots.git/HEAD`]: 'new',
  })
  // What already has the current name keeps it, and what comes from the old folder gets the marker
  // before its extension. A `.git` folder is set aside as a whole, because a mixture of two
  // repositories would be neither of them.
  const kept = [
    `.system/projects/${key}-Sales/snapshots.migration-conflict-1.git`,
    `${now}/a.migration-conflict-1.json`,
  ]
  expect(await repair()).toMatchObject({ repaired: true, conflicts: kept })
  // The first two entries become equal once their paths are rewritten, and therefore one. Had they
  // differed, the run would have failed.
  expect(Object.keys(data.json(CONFIG) as object)).toEqual([`${key}-Sales`, `${key}-mivo`])
  expect(readdirSync(join(data.path, PROJECTS))).toEqual([`${key}-Sales`])
  expect(readdirSync(join(data.path, now))).toEqual([
    ...['a.json', 'a.migration-conflict-1.json', 'only.json', 'same.json'],
  ])
  // The copy that was set aside names the new place, too: folders are merged before the texts are
  // collected and rewritten.
  expect(data.json(kept[1]!)).toEqual({ in: `${data.path}/Sales` })
})

test('a damaged database keeps nothing else from coming back', async () => {
  // The header is that of a database, and only what follows is broken, so the file is picked up as
  // one and fails when it is opened or read.
  const damaged = `SQLite format 3\0${'broken '.repeat(1000)}`
  data.write({
    'Sales/x': '',
    [CONFIG]: { 'old-root-Sales': { originalPath: '/old/root/Sales' } },
    '.system/audit/a.jsonl': '/old/root/Sales',
    '.sorvane/broken.db': damaged,
  })
  // The error is held back until the texts are done, and thrown before the manifest is written.
  // That leaves the migration unfinished, and the next run takes it up again.
  await expect(repair()).rejects.toThrow()
  expect(data.json(CONFIG)).toEqual({ [`${data.key}-Sales`]: { originalPath: `${data.path}/Sales` } })
  expect(data.read('.system/audit/a.jsonl')).toBe(`${data.path}/Sales`)
  expect(data.read('.sorvane/broken.db')).toBe(damaged)
  expect(existsSync(join(data.path, MANIFEST))).toBe(false)

  // For SQLite an empty file is a valid database without tables.
  data.write({ '.sorvane/broken.db': '' })
  expect(await repair()).toMatchObject({ repaired: true })
  expect(await repair()).toMatchObject({ repaired: false })
})

test('wherever a kill cuts it off, the next run comes to the same end', async () => {
  const { rename } = fsPromises
  // Each round adds the state in which it ended, and all of them have to be equal.
  const ends: unknown[] = []
  // The first round is left alone, and counts the steps.
  for (let steps = 1, cut = 0; cut < steps; cut++) {
    const root = createTestDataFolder()
    root.write({
      'Sales/.task/tasks.json': '/old/root/Sales',
      [CONFIG]: { 'old-root-Sales': { originalPath: '/old/root/Sales' } },
      [`${PROJECTS}/-old-root-Sales/1.jsonl`]: '/old/root/Sales',
      [`.system/projects/${root.key}-Sales/media/a`]: 'a',
      '.system/projects/old-root-Sales/media/b': 'b',
    })
    symlinkSync('/old/root/.system/skills/a', join(root.path, '.system/link'))
    root.sql('.sorvane/a.db', 'CREATE TABLE a (path TEXT)', "INSERT INTO a VALUES ('/old/root/Sales')")

    let done = 0
    // Once `cut` renames have gone through, every further one fails, as if the process were gone:
    // with a cut of 3 the fourth is the first to throw. Only renames through `node:fs/promises`
    // are counted, not the `renameSync` with which a text file is put in place.
    fsPromises.rename = async (from, to) => {
      if (cut > 0 && done >= cut) throw new Error('killed')
      done++
      await rename(from, to)
    }
    // Modules that imported `rename` by name see the replacement only after this call, and the
    // real one only after the call below.
    syncBuiltinESMExports()
    await repairWorkspaceRootState({ workspaceDir: root.path }).catch(() => {})
    fsPromises.rename = rename
    syncBuiltinESMExports()
    // Taken before the second repair, which runs with the real `rename` and is not counted. From
    // here the loop goes on with cuts from 1 to `steps - 1`.
    if (cut === 0) steps = done
    await repairWorkspaceRootState({ workspaceDir: root.path })

    // Backups and the manifest differ between rounds by nature, and a database may differ in its
    // bytes while its rows are the same, so the rows are compared instead.
    const found = readdirSync(root.path, { recursive: true, withFileTypes: true })
      .filter(({ name, parentPath }) => !/migration|link\.|\.db$/.test(join(parentPath, name)))
      .map((entry) => {
        const path = join(entry.parentPath, entry.name)
        // A symbolic link is no file here. Reading through it would fail, since its target does
        // not exist; where it points is added below.
        return [path, entry.isFile() && readFileSync(path, 'utf8')]
      })
    const state = [found.sort(), root.rows('.sorvane/a.db', 'SELECT * FROM a')]
    state.push([readlinkSync(join(root.path, '.system/link'))])
    // Every round has a temporary folder of its own, so its path and key have to go before the
    // states can be compared.
    ends.push(JSON.stringify(state).replaceAll(root.path, '').replaceAll(root.key, ''))
    root.remove()
  }
  // Were the replaced `rename` never called, `steps` would be 0 and the single round would agree
  // with itself.
  expect(ends.length).toBeGreaterThan(8)
  expect(new Set(ends).size).toBe(1)
  // Equal ends prove little if no round has changed anything, so the common one must be free of
  // old keys.
  expect(ends[0]).not.toContain('old-root')
})

test('a folder that is moved on, or back, while it is put in order is put in order there', async () => {
  const elsewhere = createTestDataFolder('elsewhere')
  data.write({
    'Sales/x': '',
    [CONFIG]: { 'old-root-Sales': { originalPath: '/old/root/Sales' } },
    '.sorvane/data-folder.json': { path: '/old/root' },
    // Nothing can be written in its place, which is the last step but one.
    [MANIFEST]: null,
  })
  // By now the configuration names `data.path`, and the record of the place still names
  // `/old/root`, with `data.path` among the places begun.
  await expect(repair()).rejects.toThrow('EISDIR')
  rmdirSync(join(data.path, MANIFEST))
  cpSync(data.path, elsewhere.path, { recursive: true })
  data.remove()
  // That list of begun places is how the copy learns that `data.path` is an old root as well.
  expect(await repairWorkspaceRootState({ workspaceDir: elsewhere.path })).toMatchObject({ repaired: true })
  expect(elsewhere.json(CONFIG)).toEqual({
    [`${elsewhere.key}-Sales`]: { originalPath: `${elsewhere.path}/Sales` },
  })

  // The other direction: a move to `/new` had begun, some state names it already, and the folder
  // is back at its recorded place.
  const { path } = elsewhere
  elsewhere.write({
    '.sorvane/data-folder.json': { path, begun: ['/new'] },
    '.system/a.json': ['/new/Sales'],
  })
  expect(await repairWorkspaceRootState({ workspaceDir: path })).toMatchObject({ staleRoots: ['/new'] })
  expect(elsewhere.json('.system/a.json')).toEqual([`${path}/Sales`])
  // The list of begun moves goes away with the end of the run; otherwise `/new` would count as an
  // old root again.
  expect(elsewhere.json('.sorvane/data-folder.json')).toEqual({ path })
  elsewhere.remove()
})

test('what lies outside follows a folder that was moved, and stays with the original of a copy', async () => {
  const original = createTestDataFolder()
  const outside = createTestDataFolder('outside')
  const gitDir = join(original.path, '.system/projects/x/git')
  const files = {
    '.claude.json': { command: `${original.path}/.system/mcp-servers/a/run` },
    '.git': `gitdir: ${relative(outside.path, gitDir)}\n`,
    'own.txt': original.path,
  }
  outside.write(files)
  const facts = join(outside.path, 'facts')
  // The declared type of the second column contains `SEALED`. Both columns hold the same key, so
  // the last check can tell that only the first one follows.
  outside.sql('facts', 'CREATE TABLE a (key TEXT, signed SEALED TEXT)')
  outside.sql('facts', `INSERT INTO a VALUES ('${original.key}-Sales', '${original.key}-Sales')`)
  original.write({ 'Sales/x': '', [CONFIG]: { out: { originalPath: outside.path } } })
  original.write({ '.sorvane/data-folder.json': { path: original.path } })
  // The copy brings along the record that names the original, which still exists. From that the
  // run sees that it works on a copy.
  cpSync(original.path, data.path, { recursive: true })

  const settle = () => repairWorkspaceRootState({ workspaceDir: data.path }, [facts])
  expect(await settle()).toMatchObject({ repaired: true })
  expect(outside.json('.claude.json')).toEqual(files['.claude.json'])
  expect(outside.read('.git')).toBe(files['.git'])
  expect(outside.rows('facts', 'SELECT key FROM a')).toEqual([[`${original.key}-Sales`]])

  // With the original gone the same record means a move, and what lies outside now has to follow.
  original.remove()
  data.write({ '.sorvane/data-folder.json': { path: original.path } })
  expect(await settle()).toMatchObject({ repaired: true })
  expect(data.json(CONFIG)).toEqual({ out: { originalPath: outside.path } })
  expect(outside.json('.claude.json')).toEqual({ command: `${data.path}/.system/mcp-servers/a/run` })
  // The pointer was relative and stays so, but it has to lead to the git directory in the new data
  // folder.
  const moved = relative(outside.path, join(data.path, '.system/projects/x/git'))
  expect(outside.read('.git')).toBe(`gitdir: ${moved}\n`)
  expect(outside.read('own.txt')).toBe(original.path)
  expect(outside.rows('facts', 'SELECT * FROM a')).toEqual([[`${data.key}-Sales`, `${original.key}-Sales`]])
  outside.remove()
})

test('a repair that was broken off when it had begun with the texts is finished, too', async () => {
  const changed = '.system/audit/a.jsonl'
  data.write({
    'Sales/x': '',
    '.sorvane/data-folder.json': { path: '/old/root' },
    // Nothing can be written in its place.
    [MANIFEST]: null,
  })
  await expect(repair()).rejects.toThrow('EISDIR')
  rmdirSync(join(data.path, MANIFEST))
  // Stands for a text that the broken run had not reached. There is no configuration to tell the
  // old root, so it has to come from the record, which names `/old/root` until the very last step.
  data.write({ [changed]: '/old/root/Sales' })
  expect(await repair()).toMatchObject({ repaired: true })
  expect(data.read(changed)).toBe(`${data.path}/Sales`)
  expect(await repair()).toMatchObject({ repaired: false })
})

test('git finds its directories and work trees again', async () => {
  const { path, key } = data
  // Such a name has to be quoted in git's own configuration.
  const moved = createTestDataFolder('a #1')
  const git = (folder: string, ...args: string[]) =>
    execFileSync('git', ['-C', folder, '-c', 'user.name=n', '-c', 'user.email=e', ...args], {
      encoding: 'utf8',
    })
  data.write({ 'Sales/own.txt': 'own', [`.system/projects/${key}-Sales`]: null })
  const sales = join(path, 'Sales')
  const gitDir = `../.system/projects/${key}-Sales/git`
  git(sales, 'init', '--quiet', '--separate-git-dir', gitDir)
  // `init` has written a pointer of its own; this one is relative to the workspace.
  data.write({ 'Sales/.git': `gitdir: ${gitDir}\n` })
  // An absolute path in git's own configuration, which would go on naming the old folder after the
  // move.
  git(sales, 'config', 'core.worktree', sales)
  git(sales, 'add', 'own.txt')
  git(sales, 'commit', '--quiet', '-m', 'first')
  git(sales, 'worktree', 'add', '--quiet', '.claude/worktrees/x')

  cpSync(path, moved.path, { recursive: true, verbatimSymlinks: true })
  // With the old folder gone, a path that was forgotten makes git fail instead of quietly finding
  // the old files.
  data.remove()
  await migrateWorkspaceRootState({ sourceRoot: path, targetRoot: moved.path })
  const [there, added] = [join(moved.path, 'Sales'), join(moved.path, 'Sales/.claude/worktrees/x')]
  expect(git(there, 'rev-parse', '--show-toplevel')).toBe(`${there}\n`)
  // A name with such characters is not what the folder is called among the system's own.
  const state = createAppPaths({ WORKSPACE_PATH: moved.path }).getProjectStateDir(`${moved.key}-Sales`)
  expect(readdirSync(state)).toEqual(['git'])
  expect(git(there, 'worktree', 'list', '--porcelain')).toContain(`worktree ${added}\n`)
  // An empty status means that git finds index, commits and files from both folders, and that no
  // tracked file has changed.
  for (const folder of [there, added]) {
    expect(git(folder, 'status', '--short', '--untracked-files=no')).toBe('')
  }
  moved.remove()
})

test('of two different entries for one workspace none is given up', async () => {
  const config = {
    'old-root-Sales': { originalPath: '/old/root/Sales', displayName: 'A' },
    [`${data.key}-Sales`]: { displayName: 'B' },
  }
  data.write({ 'Sales/x': '', [CONFIG]: config })
  // The conflict shows while the new texts are worked out, before the first file is written, so
  // both entries are still there.
  await expect(repair()).rejects.toThrow(`项目配置迁移发生冲突：${data.key}-Sales`)
  expect(data.json(CONFIG)).toEqual(config)
})

test('a folder that was registered at another place stays there', async () => {
  const { path, key } = data
  const elsewhere = { 'home-me-Sales': { originalPath: '/home/me/Sales' } }
  // A folder `Sales` exists here, too, and the foreign key ends in the same name. The registered
  // path decides, not the likeness of the names.
  data.write({
    'Sales/x': '',
    [CONFIG]: { ...elsewhere, [`${key}-mivo`]: { originalPath: `${path}/mivo` } },
    [`${PROJECTS}/home-me-Sales/session-meta.json`]: {},
    [`${PROJECTS}/-home-me-Sales/1.jsonl`]: { cwd: '/home/me/Sales' },
  })
  expect(await repair()).toMatchObject({ repaired: false, reason: 'no-drift' })
  await migrateWorkspaceRootState({ sourceRoot: path, targetRoot: '/new', workspaceDir: path })
  // `mivo` moves with the root although no such folder was created, because its registered path
  // lies within it.
  expect(data.json(CONFIG)).toEqual({ ...elsewhere, 'new-mivo': { originalPath: '/new/mivo' } })
  expect(readdirSync(join(path, PROJECTS))).toEqual(['-home-me-Sales', 'home-me-Sales'])
})

test('without a configuration the conversations tell where the data was', async () => {
  data.write({
    'Sales/x': '',
    [`${PROJECTS}/-old-root-Sales/1.jsonl`]: '{"type":"queue"}\n{"cwd":"/old/root/Sales"}\n',
  })
  expect(await repair()).toMatchObject({ repaired: true, staleRoots: ['/old/root'] })
  expect(readdirSync(join(data.path, PROJECTS))).toHaveLength(1)
  expect(await repair()).toMatchObject({ repaired: false })
})
