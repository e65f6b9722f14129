/*
 * Tests how workspaces come into being: made by the system, registered from an existing folder, or
 * found again as the assistant's own. Each test gets a fresh catalogue with folders on disk and
 * looks both at the answer and at what lies there afterwards. Failures and kills are brought about
 * by damaging the configuration or by replacing a function of the environment.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { runGit } from '../../base/git/runGit.ts'
import { createProjectIdentifier } from './creation.ts'
import { createTestCatalogue, type TestCatalogue } from './testCatalogue.ts'

/**
 * This is the test catalogue and not the `it` of Vitest, which is why the cases are declared with
 * `test`.
 */
let it: TestCatalogue
beforeEach(() => {
  it = createTestCatalogue()
})
afterEach(() => it.end())

// Each row holds the name, the folder and the name on screen. In the fourth, 19 letters, a "-" and
// "tuv" are cut to 20 characters, which leaves the "-" at the end, and the id adds its own.
// Chinese characters drop out of the folder name, so the first row falls back to "project". Only
// the bare name "MIVO" gets a folder without an id.
test.each([
  ['  季度 报表 ', 'project-0a1b2c3d', '季度 报表'],
  [' ', 'project-0a1b2c3d', 'Project 0A1B2C3D'],
  ['Q3  Sales_report!', 'q3-sales_report-0a1b2c3d', 'Q3  Sales_report!'],
  ['abcdefghijklmnopqrs tuv', 'abcdefghijklmnopqrs--0a1b2c3d', 'abcdefghijklmnopqrs tuv'],
  [' MIVO', 'mivo', 'MIVO'],
  ['Mivo 报表', 'mivo-0a1b2c3d', 'Mivo 报表'],
])('a workspace called %j lies in %s', (name, folderName, displayName) => {
  expect(createProjectIdentifier(name, '0a1b2c3d')).toEqual({ id: '0a1b2c3d', folderName, displayName })
})

test('a new workspace has everything that it starts with, and is listed at once', async () => {
  const heard: string[] = []
  it.env.arrivals.workspace.add(() => heard.push('rooms'))
  it.needs.routines.registerTaskWorkspace = async () => void heard.push('routines')
  const project = await it.catalogue.createProjectAutomatically('报表 2026', '年度报表', {
    description: '每年一次',
    category: '财务',
    template: '年报',
    tags: ['年度', ' 年度 ', '报表'],
  })
  expect(project).toMatchObject({ displayName: '年度报表', type: 'custom', description: '每年一次' })
  // Of "报表 2026" the folder keeps "2026"; the eight hex digits are the start of a random UUID.
  expect(project.fullPath).toMatch(/\/2026-[0-9a-f]{8}$/)
  expect((await it.catalogue.getProjects()).map((listed) => listed.name)).toContain(project.name)
  // What works by itself begins last.
  expect(heard).toEqual(['rooms', 'routines'])

  expect(await it.filesOf(project.id)).toEqual([
    ...['.git', '.kavro', '.output', '.workspace', 'NEXT_STEPS.md', 'README.md'],
  ])
  const readme = readFileSync(join(project.fullPath, 'README.md'), 'utf8')
  expect(readme).toMatch(/^# 年度报表\n/)
  expect(readme).toContain(`- 本地路径：${project.fullPath}\n`)
  // " 年度 " is trimmed and then is the same tag as the first, so it appears once.
  expect(readme).toContain('- 标签：年度、报表\n')
  expect(readme).not.toContain('能力预设')
  const nextSteps = readFileSync(join(project.fullPath, 'NEXT_STEPS.md'), 'utf8')
  const [steps = ''] = nextSteps.split('## 第一次对话建议')
  const items = steps.split('\n').filter((line) => line.startsWith('- [ ]'))
  expect(items).toHaveLength(7)
  expect(items[1]).toContain('“财务”')
  expect(items[4]).toContain('“年报”')
  expect(readFileSync(join(project.fullPath, '.git', 'config'), 'utf8')).toContain('name = Kavro User')
  const status = await runGit(it.env.processes, ['status', '--short'], { cwd: project.fullPath })
  // Nothing has been committed yet, and the folders that the system keeps for itself must not show
  // up as changes.
  expect(status.stdout).toBe('?? NEXT_STEPS.md\n?? README.md\n')
})

test('a workspace that can’t be recorded leaves no folder behind', async () => {
  await it.catalogue.updateProjectConfig((config) => {
    config.x = {}
  })
  // The name is entered before the folder is made, so a configuration that can't be updated stops
  // the creation before `mkdir`.
  it.write('.sorvane/project-config.json')
  await expect(it.catalogue.createProjectAutomatically('sales')).rejects.toMatchObject({ statusCode: 500 })
  expect(await it.filesOf('')).toEqual(['.sorvane', '.system', 'mivo'])
})

test('a kill while a workspace is made leaves no folder that is on no list', async () => {
  // An update that never ends stands for the kill: the creation gets as far as entering the name
  // and stays there. Its promise never settles, so the test waits for this signal instead.
  const isNaming = new Promise<void>((resolve) => {
    it.env.stateFiles.update = () => {
      resolve()
      return new Promise(() => {})
    }
  })
  void it.catalogue.createProjectAutomatically('sales')
  await isNaming
  expect(await it.filesOf('')).toEqual(['.sorvane', '.system', 'mivo'])
})

test('the assistant’s workspace is made once, keeps the name its user chose, and is found ever after', async () => {
  // This name counts as a legacy one and not as the user's choice, so "Oza" may replace it;
  // "我的工作台" below may not be replaced.
  await it.catalogue.renameProject(it.keyOf('mivo'), 'Mivo 助手')
  const first = await it.catalogue.createProjectAutomatically('mivo', 'Oza', { type: 'mivo' })
  expect(first).toMatchObject({
    id: 'mivo',
    displayName: 'Oza',
    type: 'mivo',
    fullPath: join(it.root, 'mivo'),
  })
  await it.catalogue.renameProject(first.name, '我的工作台')
  const again = await it.catalogue.createProjectAutomatically('Mivo', 'Oza')
  expect(again).toMatchObject({ name: first.name, displayName: '我的工作台' })
})

test('an existing folder is registered once and renamed without losing anything', async () => {
  it.write('clients/阿里/合同.pdf')
  const folder = join(it.root, 'clients/阿里')
  // The slash at the end is resolved away; with it the path would not equal the one that is
  // registered.
  const added = await it.catalogue.addProjectManually(`${folder}/`)
  expect(added).toMatchObject({ id: '阿里', fullPath: folder, displayName: `.../clients/阿里`, sessions: [] })
  await expect(it.catalogue.addProjectManually(folder)).rejects.toThrow(
    `Project already configured for path: ${folder}`,
  )
  await expect(it.catalogue.addProjectManually(`${folder}/x`)).rejects.toThrow(
    `Path does not exist: ${folder}/x`,
  )

  await it.catalogue.renameProject(added.name, ' 阿里项目 ')
  expect(await it.catalogue.findProjectByName(added.name)).toMatchObject({ displayName: '阿里项目' })
  // A blank name deletes the field instead of storing an empty text, so the generated name shows
  // again.
  await it.catalogue.renameProject(added.name, ' ')
  expect((await it.catalogue.loadProjectConfig())[added.name]).toEqual({
    manuallyAdded: true,
    originalPath: folder,
  })
})
