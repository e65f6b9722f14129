/*
 * Runs small manifests through validation, hashing, the library and the summary. The fixtures are
 * spread into changed copies and not altered, so that the tests can share them. The library test
 * writes its folders into an environment of its own, which is ended with the test.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createTestEnvironment } from '../../../base/testEnvironment.ts'
import { exportPlaybookManifest } from './exportSchema.ts'
import { fingerprintManifest, validatePlaybookManifest } from './manifest.ts'
import { createPlaybookLibrary } from './playbookLibrary.ts'
import { describePlaybookScale, summarizePlaybook } from './summary.ts'

const desk = {
  meta: { id: 'desk-team', name: 'Desk team', version: '1.0.0' },
  workspaces: [{ id: 'desk', name: 'desk' }],
}
const clerk = { id: 'clerk', name: '小周', skills: [{ name: 'brief' }] }
const works = { employee: 'clerk', workspace: 'desk' }
const task = {
  id: 'first',
  label: '试一试',
  instruction: '写一句话',
  improvements: [{ label: '再短', directive: '短一点' }],
}

test('a manifest has the hash by which the cloud knows it, whatever else stands in it', () => {
  // What is hashed is the validated manifest, not the raw input.
  const hashOf = (manifest: unknown) => fingerprintManifest(validatePlaybookManifest(manifest))
  expect(hashOf(desk)).toBe('63981f1d81cb9f44')
  // Validation drops `mood` and `extra`, and the empty lists equal the defaults for lists left
  // out, so both inputs become the same manifest before they are hashed.
  const more = { ...desk, meta: { ...desk.meta, mood: 'good' }, employees: [], assignments: [], extra: 1 }
  expect(hashOf(more)).toBe('63981f1d81cb9f44')
})

test('the exported schema is current', async () => {
  expect(await exportPlaybookManifest({ check: true })).toBe(true)
})

// Each row has a part of the expected message and the top-level fields that replace those of
// `desk`. The first three rows fail in the schema, the others in the checks after it. The label of
// nine characters is one over the limit, and the server `notes` has neither type nor url, so it
// counts as stdio and needs a command.
test.each([
  ['too_small', { workspaces: [] }],
  ['invalid_format', { meta: { ...desk.meta, id: 'Bad_Slug' } }],
  ['too_big', { teaching: { firstTasks: [{ ...task, label: '一二三四五六七八九' }] } }],
  ['工作空间 id 重复：desk', { workspaces: [...desk.workspaces, ...desk.workspaces] }],
  ['派驻引用了不存在的员工：clerk', { assignments: [works] }],
  ['teaching.teacher 必须派驻', { employees: [clerk], teaching: { teacher: 'clerk' } }],
  ['首航任务 first 没有指定员工', { teaching: { firstTasks: [task] } }],
  [
    '首航任务 first 的素材所属技能 other 没有授予员工 clerk',
    {
      employees: [clerk],
      assignments: [works],
      teaching: { spotlight: 'clerk', firstTasks: [{ ...task, material: { skill: 'other', path: 'a' } }] },
    },
  ],
  [
    '是系统保留命名空间',
    { workspaces: [{ ...desk.workspaces[0], mcpServers: [{ name: ' skill-admin ' }] }] },
  ],
  ['缺少 command', { workspaces: [{ ...desk.workspaces[0], mcpServers: [{ name: 'notes' }] }] }],
])('what is wrong with a manifest is told: %s', (words, change) => {
  // A string given to toThrow has to occur somewhere in the message, so a schema fault can be
  // named by its zod code.
  expect(() => validatePlaybookManifest({ ...desk, ...change })).toThrow(words)
})

test('of several playbooks with one id the organisation’s counts, and a broken one hides none of the others', async () => {
  const env = createTestEnvironment()
  onTestFinished(env.end)
  const write = (folder: string, id: string, text: string) => {
    mkdirSync(join(folder, id), { recursive: true })
    writeFileSync(join(folder, id, 'playbook.json'), text)
  }
  const [local, cloud] = [env.paths.getLocalPlaybooksDir(), env.paths.getCloudPlaybooksDir()]
  write(local, 'desk-team', JSON.stringify(desk))
  write(local, 'renamed', JSON.stringify(desk))
  // A valid manifest, yet passed over because of its folder's name, as is `.new` below.
  write(local, 'state', JSON.stringify(desk))
  write(cloud, 'desk-team', JSON.stringify(desk))
  write(cloud, '.new', JSON.stringify(desk))
  const marker = { catalog_id: 'c-1', locked: true }
  writeFileSync(join(cloud, 'desk-team', '.kavro-cloud.json'), JSON.stringify(marker))

  const library = createPlaybookLibrary(env)
  // The built-in ones change with the release, so the expectation leaves them out.
  const found = (await library.listPlaybooks()).filter(({ source }) => source !== 'builtin')
  // The length of the array counts too, so a folder that should be skipped would show here.
  // `renamed` goes by its folder's name and so doesn't compete with desk-team, though its manifest
  // claims that id.
  expect(found.map(summarizePlaybook)).toMatchObject([
    { id: 'desk-team', source: 'local', shadowedBy: 'cloud' },
    { id: 'renamed', valid: false, error: '目录名 renamed 与 meta.id desk-team 不一致' },
    { id: 'desk-team', managedBy: 'kavro-cloud', locked: true, shadows: ['local'] },
  ])
  expect(await library.loadPlaybook('desk-team')).toMatchObject({ source: 'cloud', cloud: marker })
  await expect(library.loadPlaybook('renamed')).rejects.toThrow('组织蓝图校验失败（renamed）')
  await expect(library.loadPlaybook('none')).rejects.toThrow('组织蓝图不存在：none。可用蓝图：')
})

test('a playbook’s size in one phrase', () => {
  expect(describePlaybookScale({ workspaces: 1, employees: 2, skills: 3 })).toBe(
    '1 个工作空间、2 位数字员工与 3 个技能',
  )
  // A missing count is treated as zero, and a single part stands without a joining word.
  expect([describePlaybookScale({}), describePlaybookScale({ employees: 2 })]).toEqual(['', '2 位数字员工'])
})
