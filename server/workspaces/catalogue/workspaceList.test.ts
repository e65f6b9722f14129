/*
 * Checks the workspace catalogue against real folders, links and a pipe on disk, with a fresh
 * catalogue for each test. A test lays out folders, registers some of them in the project config,
 * and then asks the list and the look-ups about them. The central rule is agreement: what the list
 * shows, the look-ups by name and by path find, and what it leaves out they don't. The other tests
 * cover system folders, links, unreadable sessions and the paths a client may use.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestCatalogue, type TestCatalogue } from './testCatalogue.ts'

let it: TestCatalogue
beforeEach(() => {
  it = createTestCatalogue()
})
afterEach(() => it.end())

/**
 * Entries are stored under the encoded key of their folder and replace what was there. Each is
 * copied, so the config shares no object with the test.
 */
const configure = (entries: Record<string, object>) =>
  it.catalogue.updateProjectConfig((config) => {
    for (const [folder, entry] of Object.entries(entries)) config[it.keyOf(folder)] = { ...entry }
  })

test('the list, its short form and every look-up agree on what is a workspace', async () => {
  // `sales` counts by its file and `repo` by `.git`, though that is hidden. `empty` and `junk`
  // hold nothing that shows work, and `gone` has a file but is marked as deleted below.
  it.write(
    'sales/plan.md',
    '财务/',
    'empty/',
    'junk/.DS_Store',
    'junk/.hidden',
    'repo/.git/',
    'gone/notes.txt',
  )
  it.write('node_modules/a/index.js', '.secret/key.txt', 'talked/', 'a-b/', 'a/b/c.txt', 'deep/er/file.txt')
  // The folder `talked` is empty, so this session of user 7 is the one thing that makes it a
  // workspace.
  it.addSession('talked', 's1', '7')
  mkdirSync(join(it.root, '..', 'elsewhere'))
  writeFileSync(join(it.root, '..', 'elsewhere', 'file.txt'), '')
  symlinkSync(join(it.root, '..', 'elsewhere'), join(it.root, 'linked'))
  await configure({
    财务: { autoCreated: true, displayName: '财务部', banner: 'b.webp' },
    gone: { deleted: true, displayName: 'gone' },
    'deep/er': { manuallyAdded: true, originalPath: join(it.root, 'deep/er') },
    'deep/missing': { manuallyAdded: true, originalPath: join(it.root, 'deep/missing') },
    // The first-level folder `a-b` has the same key, and wins.
    'a/b': { manuallyAdded: true, originalPath: join(it.root, 'a/b') },
  })

  const list = await it.catalogue.getProjects('7')
  const names = list.map((project) => project.id)
  expect(names.toSorted()).toEqual(['a', 'a-b', 'deep', 'er', 'mivo', 'repo', 'sales', 'talked', '财务'])
  // Registered workspaces follow the scanned ones. `er` is the one left of three: `deep/missing`
  // doesn't exist, and the key of `a/b` is taken by `a-b`.
  expect(names.at(-1)).toBe('er')
  expect(list.find((project) => project.id === 'talked')?.sessions).toMatchObject([{ id: 's1' }])
  expect(list.find((project) => project.id === 'mivo')?.type).toBe('mivo')
  expect(list.find((project) => project.id === '财务')).toMatchObject({
    displayName: '财务部',
    isCustomName: true,
    type: 'custom',
    banner: 'b.webp',
  })

  const short = await it.catalogue.listProjectsMetadata('7')
  // The short form must be equal in content and in order, except that it reads no sessions.
  const withoutSessions = list.map(({ sessionMeta, ...project }) => ({ ...project, sessions: [] }))
  expect(short).toEqual(withoutSessions)
  for (const project of short) {
    expect(await it.catalogue.findProjectByName(project.name, '7')).toEqual(project)
    // The added `/.` makes the path differ as text while it still means the same folder.
    expect(await it.catalogue.findProjectByWorkspacePath(`${project.fullPath}/.`, '7')).toEqual(project)
    expect(await it.catalogue.resolveProjectFullPath(project.name)).toBe(project.fullPath)
  }

  // Another user has no session in `talked`, and so no reason to see it.
  expect(await it.catalogue.findProjectByName(it.keyOf('talked'), '8')).toBeNull()
  for (const folder of ['empty', 'junk', 'gone', 'linked', 'node_modules', '.secret', 'deep/missing']) {
    expect(await it.catalogue.findProjectByName(it.keyOf(folder), '7'), folder).toBeNull()
  }
  // An empty folder isn't listed, yet its key still leads to its path. The keys below get no path:
  // `gone` is deleted, `linked` is a link, and neither a key with a slash in it nor the empty one
  // names a folder.
  expect(await it.catalogue.resolveProjectFullPath(it.keyOf('empty'))).toBe(join(it.root, 'empty'))
  for (const key of [
    it.keyOf('gone'),
    it.keyOf('linked'),
    it.keyOf('.secret'),
    `${it.keyOf('x/..')}/sales`,
    '',
  ]) {
    expect(await it.catalogue.resolveProjectFullPath(key), key).toBeNull()
  }
})

test('the system’s own folders never become workspaces, whatever leads there', async () => {
  it.write('.system/users/')
  symlinkSync('.sorvane', join(it.root, 'keys'))
  symlinkSync('/', join(it.root, 'everything'))
  mkdirSync(join(it.root, '../data'))
  // With the database in `../data`, that folder is expected to be refused as a system folder, too.
  it.env.variables.SORVANE_DB_PATH = join(it.root, '../data/accounts.db')
  writeFileSync(it.env.variables.SORVANE_DB_PATH, '')
  for (const folder of [
    '',
    '../data',
    '.sorvane',
    '.system/users',
    'keys',
    'everything',
    `everything/${it.root}`,
  ]) {
    const path = join(it.root, folder)
    await expect(it.catalogue.addProjectManually(path), folder).rejects.toMatchObject({
      code: 'SYSTEM_FOLDER',
    })
    // An earlier release has let it in.
    const key = it.keyOf(folder).replace(/-$/, '')
    // Writes the entry straight into the config, past the check in `addProjectManually`, so the
    // look-ups must refuse the folder by themselves.
    await it.catalogue.updateProjectConfig((config) => {
      config[key] = { manuallyAdded: true, originalPath: path }
    })
    expect(await it.catalogue.findProjectByName(key), folder).toBeNull()
    expect(await it.catalogue.resolveProjectFullPath(key), folder).toBeNull()
  }
  expect((await it.catalogue.listProjectsMetadata()).map((project) => project.id)).toEqual(['mivo'])
})

test('a workspace in which a pipe has the place of a file is listed, too', async () => {
  it.write('sales/a.txt')
  // Opening a pipe to read waits until somebody writes to it. A look-up that simply read this
  // `package.json` for a display name would hang.
  execFileSync('mkfifo', [join(it.root, 'sales/package.json')])
  expect(await it.catalogue.findProjectByName(it.keyOf('sales'))).toMatchObject({ id: 'sales' })
})

test('a workspace is the same by whatever link somebody comes', async () => {
  it.write('sales/a.txt')
  symlinkSync('sales', join(it.root, 'linked'))
  const byLink = join(it.root, 'linked')
  // `linked` itself is no scanned folder, so the first attempt finds nothing. The second one goes
  // by the folder behind the link and finds `sales`.
  expect(await it.catalogue.findProjectByWorkspacePath(byLink)).toMatchObject({ name: it.keyOf('sales') })
  await expect(it.catalogue.addProjectManually(byLink)).rejects.toMatchObject({ code: 'PROJECT_EXISTS' })
})

test('a workspace whose sessions can’t be read is listed without them', async () => {
  it.write('good/a.txt', 'bad/a.txt')
  // Kept before it is replaced, so that the other workspaces still get their real summaries.
  const summary = it.needs.sessions.getSessionsSummary
  it.needs.sessions.getSessionsSummary = async (key, ...rest) => {
    if (key === it.keyOf('bad')) throw new Error('torn transcript')
    return summary(key, ...rest)
  }
  const list = await it.catalogue.getProjects()
  expect(list.find((project) => project.id === 'good')?.sessionMeta?.total).toBe(0)
  expect(list.find((project) => project.id === 'bad')).toMatchObject({ sessions: [] })
  expect(it.env.logged.join()).toContain('Could not load sessions for project')
})

test('a client’s path is accepted only when it is one of the workspaces', async () => {
  // `sales-old` begins with the path of `sales`, so comparing only the beginnings of paths would
  // let it pass.
  it.write('sales/a.txt', 'sales-old/')
  const authorize = (projectPath: unknown) =>
    it.catalogue.resolveAuthorizedProjectPath({ projectPath, userId: 1 })
  expect(await authorize(`${it.root}/./sales/`)).toBe(join(it.root, 'sales'))
  await expect(authorize(`${it.root}/sales-old`)).rejects.toMatchObject({
    code: 'PROJECT_PATH_UNAUTHORIZED',
    statusCode: 403,
  })
  await expect(authorize('')).rejects.toMatchObject({ code: 'PROJECT_PATH_REQUIRED', statusCode: 400 })
})
