/*
 * Renames, swaps, copies and removes real folders in a test environment, and checks that what is
 * stored of a workspace ends up under its present name. `addWorkspaces` stores something in the
 * config, a database, a transcript and the kept folders, and notes the folder's id. The tests then
 * move folders and mostly call `start`, which follows the renames as a starting server would.
 * `placeOf` finds the things again by the name they were first given, which no rename changes.
 */
import {
  appendFileSync,
  cpSync,
  existsSync,
  globSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { basename, dirname, join, relative } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestEnvironment, type TestEnvironment } from '../../base/testEnvironment.ts'
import { encodeProjectKey } from '../catalogue/projectKey.ts'
import { folderIdOf } from '../catalogue/renamedArchives.ts'
import { agentFolderName } from '../sessions/transcriptFolders.ts'
import { findRenamed } from './findRenamed.ts'
import { createPlace } from './index.ts'
import { rewriteTextFile } from './rewriteTextFiles.ts'

let env: TestEnvironment
beforeEach(() => {
  env = createTestEnvironment()
})
afterEach(() => env.end())

const CONFIG = '.sorvane/project-config.json'
const NOTES = '.sorvane/workspace-folders.json'
const PROJECTS = '.system/users/1/claude-home/.claude/projects'

const at = (path: string) => join(env.root, path)
const keyOf = (name: string) => encodeProjectKey(at(name))
const json = (path: string) => JSON.parse(readFileSync(at(path), 'utf8'))
function write(path: string, contents: unknown) {
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, JSON.stringify(contents))
}
const database = () =>
  env.databases.open(at('.sorvane/things.db'), (made) =>
    made.exec('CREATE TABLE IF NOT EXISTS things (name TEXT, project TEXT, folder TEXT)'),
  )
/** Where the former rules of a workspace lie. */
const rulesOf = (name: string) => {
  const folder = basename(env.paths.getProjectStateDir(keyOf(name)))
  return join(env.paths.getMivoSnapshotsDir(), 'workspace-directives', folder, 'v1.md')
}
const start = () => createPlace(env).followAtStart()
const rename = (from: string, to: string) => renameSync(at(from), at(to))

const times = new Set<number>()
/** Each at a time of its own: disks count in steps of milliseconds. */
function makeFolder(folder: string) {
  while (!existsSync(folder)) {
    mkdirSync(folder, { recursive: true })
    const { birthtimeMs } = lstatSync(folder)
    // A time that was seen before costs the folder its place: it is removed, and the loop makes it
    // again until the disk gives a new one.
    if (times.has(birthtimeMs)) rmSync(folder, { recursive: true })
    times.add(birthtimeMs)
  }
}

/** The folders that are named after a workspace. */
const keptFor = (key: string) => [
  env.paths.getProjectStateDir(key),
  join(env.paths.getMivoSnapshotsDir(), 'workspace-directives', basename(env.paths.getProjectStateDir(key))),
]

/** Workspaces of which something is kept in each way: their names tell later whose it was. */
async function addWorkspaces(...names: string[]) {
  const folders = new Map<string, string>()
  const config = existsSync(at(CONFIG)) ? json(CONFIG) : {}
  for (const name of names) {
    const [key, folder] = [keyOf(name), at(name)]
    makeFolder(folder)
    folders.set((await folderIdOf(folder))!, folder)
    config[key] = { originalPath: folder, displayName: name }
    database().prepare('INSERT INTO things VALUES (?, ?, ?)').run(name, key, folder)
    // The number keeps transcripts apart where two workspaces share an agent folder; a workspace
    // added alone gets `0.jsonl`.
    write(join(at(PROJECTS), agentFolderName(folder), `${names.indexOf(name)}.jsonl`), { cwd: folder, name })
    for (const place of keptFor(key)) write(join(place, 'note'), { name })
  }
  write(at(CONFIG), config)
  await createPlace(env).noteFolders(folders)
}

/** To which folder the things of a workspace belong; several answers where they don't agree. */
function placeOf(name: string): string {
  const [row] = database().prepare('SELECT * FROM things WHERE name = ?').all(name) as Record<
    string,
    string
  >[]
  const entries = Object.entries<Record<string, string>>(json(CONFIG))
  const [key, entry] = entries.find(([, { displayName }]) => displayName === name)!
  const files = globSync(`${PROJECTS}/*/*.jsonl`, { cwd: env.root })
  const transcript = files.find((file) => json(file).name === name)!
  const { cwd } = json(transcript)
  // Row, config entry and transcript each name a folder; when they agree the set shrinks to one,
  // and the answer is a plain name such as `new`.
  const places = new Set([row!.folder!, entry.originalPath!, cwd])
  const isFiled = basename(dirname(transcript)) === agentFolderName(cwd)
  const notes = keptFor(encodeProjectKey(cwd)).map((folder) => join(folder, 'note'))
  const isKept = notes.every(
    (note) => existsSync(note) && JSON.parse(readFileSync(note, 'utf8')).name === name,
  )
  const keys = new Set([row!.project, key, encodeProjectKey(cwd)])
  const told = [...places].map((place) => relative(env.root, place))
  // Agreement on the path isn't enough: with a transcript in the wrong folder, a missing note or a
  // second key, the answer becomes `new and elsewhere` and no longer equals the expected name.
  return [...told, ...(isFiled && isKept && keys.size === 1 ? [] : ['and elsewhere'])].join(' ')
}

test('all that is kept of a renamed folder follows, with the workspaces in it, and nothing of its namesakes', async () => {
  // The agent program gives the first two the same folder.
  await addWorkspaces('销售', '采购', '销售/华东', 'a', 'a b')
  write(rulesOf('a'), 'Be kind')
  rename('销售', '财务 2')
  rename('a', 'c')
  await start()
  expect(existsSync(rulesOf('c'))).toBe(true)
  expect(['销售', '采购', '销售/华东', 'a', 'a b'].map(placeOf)).toEqual([
    ...['财务 2', '采购', '财务 2/华东', 'c', 'a b'],
  ])
  rename('财务 2', '销售')
  await start()
  expect(['销售', '销售/华东'].map(placeOf)).toEqual(['销售', '销售/华东'])
})

test('who changes places, takes a free one, or comes back finds their own things, and a copy finds none', async () => {
  await addWorkspaces('one', 'two', 'three')
  // The start sees just the outcome of the three renames, a swap, so one workspace's things have
  // to wait aside before the other's can move in.
  rename('one', 'x')
  rename('two', 'one')
  rename('x', 'two')
  cpSync(at('three'), at('copy'), { recursive: true })
  await start()
  expect(['one', 'two', 'three'].map(placeOf)).toEqual(['two', 'one', 'three'])
  // The stop under a `.formerly-` name isn't told as an arrival: one that went, say, from `two`
  // aside and then to `one` is listed as `two` to `one`.
  const arrivals = (await createPlace(env).listArrivals()).map((way) => [way.from, way.to])
  expect(arrivals.sort()).toEqual([
    [at('one'), at('two')],
    [at('two'), at('one')],
  ])

  // The first is away for a while, and the third takes its name.
  renameSync(at('two'), `${env.root}-away`)
  await start()
  expect(placeOf('one')).toBe('two')
  rename('three', 'two')
  // An empty newcomer in the third's old place must not inherit anything, which the missing state
  // folder shows further down.
  mkdirSync(at('three'))
  await start()
  expect(placeOf('three')).toBe('two')
  renameSync(`${env.root}-away`, at('back'))
  await start()
  // The first one's things were put aside when the third took `two`, and they are still known by
  // its id, so they can follow to `back`.
  expect(['one', 'two', 'three'].map(placeOf)).toEqual(['back', 'one', 'two'])
  expect(existsSync(env.paths.getProjectStateDir(keyOf('three')))).toBe(false)

  // A name that files can't hold keeps nobody else waiting.
  rename('back', 'a "quoted" one')
  rename('one', 'last')
  await start()
  // The new names are looked for before a step is written down, so the quoted name leaves no step
  // that would block the second one; the first stays under `back`.
  expect(['one', 'two'].map(placeOf)).toEqual(['back', 'last'])
  rename('a "quoted" one', 'first')
  await start()
  expect(['one', 'two', 'three'].map(placeOf)).toEqual(['first', 'last', 'two'])

  // The assistant has its place for good.
  await addWorkspaces('mivo')
  rename('mivo', 'robot')
  rename('first', 'mivo')
  rename('robot/snapshots', 'mivo/snapshots')
  await start()
  // `find` leaves out pairs that lead from or to the assistant's folder, so the first, now lying
  // there, is still filed under `first`.
  expect(['mivo', 'one'].map(placeOf)).toEqual(['mivo', 'first'])
})

test('a copy that takes the place of its original finds what that one has left, unless somebody comes for it', async () => {
  await addWorkspaces('first', 'second')
  const note = async (name: string) =>
    createPlace(env).noteFolders(new Map([[(await folderIdOf(at(name)))!, at(name)]]))
  makeFolder(at('copy'))
  // The copy's id is noted, yet it has neither a config entry nor a state folder; with nobody
  // coming for the original's things, that lets it take them over.
  await note('copy')
  rmSync(at('first'), { recursive: true })
  rename('copy', 'first')
  await start()
  expect(placeOf('first')).toBe('first')

  makeFolder(at('new'))
  await note('new')
  rename('second', 'third')
  rename('new', 'second')
  await start()
  expect(['first', 'second'].map(placeOf)).toEqual(['first', 'third'])
  expect(existsSync(env.paths.getProjectStateDir(keyOf('second')))).toBe(false)
})

test('a disk that numbers its folders anew gives no workspace the things of another one', async () => {
  const twins = new Map<number, string>()
  let pair: string[] = []
  for (let count = 0; pair.length === 0; count++) {
    const folder = at(`twin${count}`)
    mkdirSync(folder)
    const { birthtimeMs } = lstatSync(folder)
    const twin = twins.get(birthtimeMs)
    if (twin) pair = [twin, folder]
    twins.set(birthtimeMs, folder)
  }
  const [one, two] = pair as [string, string]
  const exchanged = new Map([
    [(await folderIdOf(one))!, two],
    [(await folderIdOf(two))!, one],
  ])
  const place = createPlace(env)
  await place.noteFolders(exchanged)
  // With the ids noted crosswise and no third folder to confirm the numbers, this counts as new
  // numbering and not as a swap.
  expect(await place.findRenamed()).toEqual([])
  // Where others have kept their numbers, two have changed places.
  await addWorkspaces('home')
  expect(await place.findRenamed()).toHaveLength(2)
  rename('home', 'away')
  // No folder is left where its id was noted, so the twins count for nothing again, while `home`
  // is still found.
  renameSync(one, at('gone'))
  expect(await place.findRenamed()).toMatchObject([{ from: at('home'), to: at('away') }])
})

test('what others add to a file while it gets the new name stays in it', async () => {
  const file = at('transcript.jsonl')
  writeFileSync(file, 'in old\n')
  let isFirst = true
  await rewriteTextFile(file, (text) => {
    // The addition comes after the text was read and before it is written back; it is made once,
    // or a repeated pass would add it again.
    if (isFirst) appendFileSync(file, 'and old\n')
    isFirst = false
    return text.replaceAll('old', 'new')
  })
  expect(readFileSync(file, 'utf8')).toBe('in new\nand new\n')
})

test('a folder that gets a further name in the middle misses nothing', async () => {
  await addWorkspaces('old')
  write(at('old/.task/tasks.json'), { prompt: `in ${at('old')}` })
  rename('old', 'new')
  const place = createPlace(env)
  // The question whether a transcript is being written serves as a hook into the middle of the
  // work. After the first call `new` is gone, so it renames once.
  const renameOnce = () => {
    if (existsSync(at('new'))) rename('new', 'newer')
    return false
  }
  // `carryOut` looks up the place before and after the step; `new` has become `newer`, so it
  // repeats the step instead of ticking it off, and the start below then follows to `newer`.
  await place.followRenamed((await folderIdOf(at('new')))!, renameOnce)
  await start()
  expect(placeOf('old')).toBe('newer')
  expect(json('newer/.task/tasks.json')).toEqual({ prompt: `in ${at('newer')}` })
})

test('what was begun under a name in between is found under the last one, also after a kill', async () => {
  await addWorkspaces('a', 'b')
  const place = createPlace(env)
  for (const [name, between] of [
    ['a', 'a2'],
    ['b', 'b2'],
  ] as const) {
    rename(name, between)
    const renamed = (await place.findRenamed()).find(({ from }) => from === at(name))
    await place.standIn(renamed!)
    write(join(at(PROJECTS), agentFolderName(at(between)), `${name}.jsonl`), { cwd: at(between) })
    // The link goes, while the note of the name in between stays for the next start to find.
    rmSync(at(name))
  }
  rename('a2', 'a3')
  // Back under its first name, `b` isn't found as renamed, so just the noted `b2` leads to the
  // transcript begun there.
  rename('b2', 'b')
  await start()
  for (const [name, last] of [
    ['a', 'a3'],
    ['b', 'b'],
  ] as const) {
    expect(json(join(PROJECTS, agentFolderName(at(last)), `${name}.jsonl`))).toEqual({ cwd: at(last) })
  }
  expect(['a', 'b'].map(placeOf)).toEqual(['a3', 'b'])
  // Some rooms know it by the name in between.
  rename('a3', 'a4')
  await start()
  const ways = (await place.listArrivals()).filter(({ to }) => to === at('a4'))
  // Earlier arrivals get the latest destination and keep their origin, so `a` and `a2`, first
  // bound for `a3`, now lead to `a4` beside the new one from `a3`.
  expect(ways.map(({ from }) => from)).toEqual(['a', 'a2', 'a3'].map(at))
})

test('what an earlier version has made in a renamed folder joins what was there before', async () => {
  await addWorkspaces('old')
  // Notes dated one second after the epoch are older than the state folder made below, so `plan`
  // takes that folder for this workspace's own and adds a last step that joins it back.
  utimesSync(at(NOTES), 1, 1)
  rename('old', 'new')
  const folder = at('new')
  const talks = join(PROJECTS, agentFolderName(folder))
  write(join(at(talks), 'later.jsonl'), { cwd: folder })
  write(join(env.paths.getProjectStateDir(keyOf('new')), 'note'), { name: 'later' })
  database().prepare('INSERT INTO things VALUES (?, ?, ?)').run('later', keyOf('new'), folder)
  await start()
  expect(placeOf('old')).toBe('new')
  expect(globSync('*.jsonl', { cwd: at(talks) }).sort()).toEqual(['0.jsonl', 'later.jsonl'])
  expect(database().prepare('SELECT DISTINCT project, folder FROM things').all()).toEqual([
    { project: keyOf('new'), folder },
  ])
})

test('what is cut off in the middle is finished by the next start, and its link is taken away', async () => {
  await addWorkspaces('old', 'other')
  writeFileSync(at('.sorvane/broken.db'), 'no database')
  const place = createPlace(env)
  rename('old', 'new')
  const [renamed] = await place.findRenamed()
  expect(await place.standIn(renamed!)).toBe(true)
  expect(lstatSync(at('old')).isSymbolicLink()).toBe(true)
  const breakOff = () => {
    throw new Error('killed')
  }
  // The place hasn't changed, so `carryOut` passes the error on and leaves the step first in the
  // list.
  await expect(place.followRenamed(renamed!.id, breakOff)).rejects.toThrow('killed')
  expect(json(NOTES).steps).toMatchObject([{ from: at('old'), to: at('new') }])
  expect(placeOf('old')).toContain('and elsewhere')
  // Whoever has to do something with its things waits until they are there.
  expect(await place.listArrivals()).toEqual([])

  await start()
  expect(await place.listArrivals()).toMatchObject([{ from: at('old'), to: at('new') }])
  expect(['old', 'other'].map(placeOf)).toEqual(['new', 'other'])
  expect(json(NOTES)).toMatchObject({ steps: [], standIns: [] })
  expect(existsSync(at('old'))).toBe(false)
})

test('a folder that comes back while it is looked for was never renamed', async () => {
  makeFolder(at('home'))
  const folders = { [(await folderIdOf(at('home')))!]: at('home') }
  const notes = { folders, steps: [], arrivals: [], standIns: [], between: [] }
  rename('home', 'away')
  // Takes the part of the listing of added folders, so that the folder returns to its noted place
  // in the midst of the search.
  const comeBack = async () => {
    rename('away', 'home')
    return []
  }
  expect(await findRenamed(env.root, notes, comeBack)).toEqual([])
})
