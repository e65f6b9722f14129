import {
  cpSync,
  existsSync,
  globSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  renameSync,
  writeFileSync,
} from 'node:fs'
import { basename, dirname, join, relative } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestEnvironment, type TestEnvironment } from '../../base/testEnvironment.ts'
import { encodeProjectKey } from '../catalogue/projectKey.ts'
import { folderIdOf } from '../catalogue/renamedArchives.ts'
import { agentFolderName } from '../sessions/transcriptFolders.ts'
import { createPlace } from './index.ts'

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
const start = () => createPlace(env).followAtStart()
const rename = (from: string, to: string) => renameSync(at(from), at(to))

/** Workspaces of which something is kept in each way: their names tell later whose it was. */
async function addWorkspaces(...names: string[]) {
  const folders = new Map<string, string>()
  const config = existsSync(at(CONFIG)) ? json(CONFIG) : {}
  for (const name of names) {
    const [key, folder] = [keyOf(name), at(name)]
    mkdirSync(folder, { recursive: true })
    folders.set((await folderIdOf(folder))!, folder)
    config[key] = { originalPath: folder, displayName: name }
    database().prepare('INSERT INTO things VALUES (?, ?, ?)').run(name, key, folder)
    write(join(at(PROJECTS), agentFolderName(folder), `${names.indexOf(name)}.jsonl`), { cwd: folder, name })
    write(join(env.paths.getProjectStateDir(key), 'note'), { name })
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
  const places = new Set([row!.folder!, entry.originalPath!, cwd])
  const isFiled = basename(dirname(transcript)) === agentFolderName(cwd)
  const note = join(env.paths.getProjectStateDir(encodeProjectKey(cwd)), 'note')
  const isKept = existsSync(note) && JSON.parse(readFileSync(note, 'utf8')).name === name
  const keys = new Set([row!.project, key, encodeProjectKey(cwd)])
  const told = [...places].map((place) => relative(env.root, place))
  return [...told, ...(isFiled && isKept && keys.size === 1 ? [] : ['and elsewhere'])].join(' ')
}

test('all that is kept of a renamed folder follows, with the workspaces in it, and nothing of its namesakes', async () => {
  // The agent program gives the first two the same folder.
  await addWorkspaces('销售', '采购', '销售/华东', 'a', 'a b')
  rename('销售', '财务 2')
  rename('a', 'c')
  await start()
  expect(['销售', '采购', '销售/华东', 'a', 'a b'].map(placeOf)).toEqual([
    ...['财务 2', '采购', '财务 2/华东', 'c', 'a b'],
  ])
  rename('财务 2', '销售')
  await start()
  expect(['销售', '销售/华东'].map(placeOf)).toEqual(['销售', '销售/华东'])
})

test('who changes places, takes a free one, or comes back finds their own things, and a copy finds none', async () => {
  await addWorkspaces('one', 'two', 'three')
  rename('one', 'x')
  rename('two', 'one')
  rename('x', 'two')
  cpSync(at('three'), at('copy'), { recursive: true })
  await start()
  expect(['one', 'two', 'three'].map(placeOf)).toEqual(['two', 'one', 'three'])

  // The first is away for a while, and the third takes its name.
  renameSync(at('two'), `${env.root}-away`)
  await start()
  expect(placeOf('one')).toBe('two')
  rename('three', 'two')
  mkdirSync(at('three'))
  await start()
  expect(placeOf('three')).toBe('two')
  renameSync(`${env.root}-away`, at('back'))
  await start()
  expect(['one', 'two', 'three'].map(placeOf)).toEqual(['back', 'one', 'two'])
  expect(existsSync(env.paths.getProjectStateDir(keyOf('three')))).toBe(false)

  // A name that files can't hold keeps nobody else waiting.
  rename('back', 'a "quoted" one')
  rename('one', 'last')
  await start()
  expect(['one', 'two'].map(placeOf)).toEqual(['back', 'last'])
  rename('a "quoted" one', 'first')
  await start()
  expect(['one', 'two', 'three'].map(placeOf)).toEqual(['first', 'last', 'two'])

  // The assistant has its place for good.
  await addWorkspaces('mivo')
  rename('mivo', 'robot')
  rename('first', 'mivo')
  await start()
  expect(['mivo', 'one'].map(placeOf)).toEqual(['mivo', 'first'])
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
  await expect(place.followRenamed(renamed!, breakOff)).rejects.toThrow('killed')
  expect(json(NOTES).steps).toMatchObject([{ from: at('old'), to: at('new') }])
  expect(placeOf('old')).toContain('and elsewhere')

  await start()
  expect(['old', 'other'].map(placeOf)).toEqual(['new', 'other'])
  expect(json(NOTES)).toMatchObject({ steps: [], standIns: [] })
  expect(existsSync(at('old'))).toBe(false)
})
