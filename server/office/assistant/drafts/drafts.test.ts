/*
 * Runs drafts, evaluation, publishing, templates and the mirror against real files, in an
 * environment made anew for each test. The tests go through the service functions and then look at
 * the folders, the registry store or the returned values, so they pin down both the answer and
 * what is left on disk. Several change files behind the service's back, by adding a note, planting
 * a link or deleting a draft, to show how it reacts to a state it did not create itself.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { acquireProcessDirectoryLock } from '../../../base/files/directoryLock.ts'
import { createTestSkills } from '../../skills/testSkills.ts'
import { createMivoAuditLogger } from '../organisation/mivoAuditLogger.ts'
import { createMivoStore, type MivoStore } from '../organisation/mivoStore.ts'
import { createDrafts, type MivoSkillService } from './index.ts'
import { createMivoCloudService } from './mirror.ts'
import { createMivoAgentService } from './subagents.ts'
import { createMivoTemplateService } from './templates.ts'

/**
 * The empty object is a placeholder until beforeEach fills the three bindings, so nothing at
 * module level may read them.
 */
let { env, skills, end } = {} as ReturnType<typeof createTestSkills>
let drafts: MivoSkillService
let store: MivoStore
beforeEach(() => {
  ;({ env, skills, end } = createTestSkills())
  // The mirror test passes this same store to its own services, so the registry they change is the
  // one the drafts use.
  store = createMivoStore(env)
  const auditLogger = createMivoAuditLogger(env)
  drafts = createDrafts(env, { skills }, { store, auditLogger }).mivoSkillService
})
afterEach(() => end())

const name = 'weekly-report'
/**
 * A function and not a constant, because `env` exists only once beforeEach has run and is another
 * one in the next test.
 */
const folder = () => join(env.paths.getMivoSkillsRepoDir(), name)
const textOf = () => readFileSync(join(folder(), 'SKILL.md'), 'utf8')
const skill = { name, description: '汇总周报', triggers: ['周报'], instructions: '先收齐。' }

test('a change is only made to what was seen, and can be taken back', async () => {
  await drafts.createSkill(skill)
  // With the s flag `.*` also crosses line breaks, so the frontmatter may hold other fields
  // between the name and updated_at.
  expect(textOf()).toMatch(/^---\nname: weekly-report\n.*updated_at: .*\n---\n\n# weekly-report\n## 目标\n/s)
  await expect(drafts.createSkill(skill)).rejects.toThrow('技能目录已存在：')

  // The revision seen here is used twice. The first update matches it and moves the draft on; the
  // second brings the same, now outdated, revision and must leave the file untouched.
  const { revisionId: seen } = await drafts.draftState(name)
  const first = await drafts.updateSkill(name, { instructions: '先核对。' }, { expectedRevision: seen })
  expect(first).toMatchObject({ revision: 1, version: '0.1.0' })
  const changed = textOf()
  const stale = drafts.updateSkill(name, { description: '别的' }, { expectedRevision: seen })
  await expect(stale).rejects.toMatchObject({ code: 'PLAN_STALE' })
  expect(textOf()).toBe(changed)
  await expect(drafts.updateSkill(name, { version: 'soon' })).rejects.toThrow('语义化版本号')
  await expect(drafts.evaluateSkill('none')).rejects.toThrow('技能不存在：none')

  const { snapshotId } = first.rollbackRef
  expect(await drafts.restoreDraft(name, snapshotId)).toMatchObject({ revision: 2 })
  expect(textOf()).toContain('先收齐。')
  // An id that differs just in letter case is refused like one that climbs out of the snapshot
  // folder.
  for (const id of [snapshotId.toUpperCase(), '../../../../../../../../../../etc/ab']) {
    await expect(drafts.restoreDraft(name, id)).rejects.toThrow('Invalid draft snapshot')
  }
  await drafts.createSkill({ ...skill, force: true })
  // toMatchObject compares array lengths, so `[{}]` demands exactly one history entry after the
  // forced creation.
  expect(await drafts.getSkill(name)).toMatchObject({ publishState: 'draft', history: [{}] })

  const locks = join(env.paths.getMivoSnapshotsDir(), 'skills/locks')
  // Takes the very lock folder that the service uses for this draft. An update that finds it held
  // is refused with PLAN_STALE, even when it would change nothing.
  const release = acquireProcessDirectoryLock(join(locks, name))
  await expect(drafts.updateSkill(name, {})).rejects.toMatchObject({ code: 'PLAN_STALE' })
  release()
})

test('a draft that leads elsewhere is neither read nor published', async () => {
  const elsewhere = join(env.root, 'private')
  mkdirSync(elsewhere)
  // The linked skill has a version, a description and triggers, so validation would find no fault
  // in it. That leaves the link as the reason for both refusals.
  writeFileSync(join(elsewhere, 'SKILL.md'), `---\nversion: 1.0.0\ndescription: x\ntriggers: [x]\n---\nkey`)
  symlinkSync(elsewhere, folder())
  await expect(drafts.draftState(name)).rejects.toThrow('普通文件')
  await expect(drafts.publishSkill({ name, confirm: true })).rejects.toThrow('sourcePath')
  expect(existsSync(join(env.paths.getSystemSkillsDir(), name))).toBe(false)
})

test('exactly what was agreed to reaches the pool, and what it replaces comes back with its marks', async () => {
  await drafts.createSkill(skill)
  const pooled = join(env.paths.getSystemSkillsDir(), name)
  mkdirSync(pooled)
  writeFileSync(join(pooled, 'SKILL.md'), '---\nname: weekly-report\nversion: 0.0.9\n---\n企业的')
  // The mark that makes the pool copy count as managed by the cloud. Publishing drops it, and the
  // rollback further down has to bring it back.
  writeFileSync(join(pooled, '.kavro-cloud.json'), '{"version":"0.0.9"}')

  // Taken before notes.md exists, so the added file makes the publication stale. Deleting it
  // restores the same hash, because names and contents count and timestamps do not.
  const expectedTreeHash = await drafts.draftTreeRevision(name)
  writeFileSync(join(folder(), 'notes.md'), '后来加的')
  const publication = { name, confirm: true }
  await expect(drafts.publishSkill(publication, { expectedTreeHash })).rejects.toMatchObject({
    code: 'PLAN_STALE',
  })
  rmSync(join(folder(), 'notes.md'))
  const { snapshotId } = await drafts.publishSkill(publication, { expectedTreeHash })
  expect(existsSync(join(pooled, '.kavro-cloud.json'))).toBe(false)

  // Found by the version noted in the snapshot when the pool copy was replaced, which must be the
  // snapshot the publication reported.
  const rolledBack = await drafts.rollbackSkill({ name, version: '0.0.9', confirm: true })
  expect(rolledBack.snapshotId).toBe(snapshotId)
  expect(skills.getGlobalSkillInfo(name)).toMatchObject({ version: '0.0.9', managedBy: 'cloud' })
  await expect(drafts.rollbackSkill({ name, version: '9.9.9', confirm: true })).rejects.toThrow('未找到')

  // The middle name has no draft. Without skipErrors the batch stops there with two results; with
  // it the third name is still published, giving true, false, true.
  const batch = { names: [name, 'none', name], confirm: true }
  expect(await drafts.publishBatch(batch)).toMatchObject({ success: false, results: [{}, {}] })
  const all = await drafts.publishBatch({ ...batch, skipErrors: true })
  expect(all.results.map(({ success }) => success)).toEqual([true, false, true])
})

test('a poor skill hears what it lacks', async () => {
  await drafts.createSkill({ name })
  writeFileSync(join(folder(), 'SKILL.md'), 'Do it.')
  // Without frontmatter the file loses 20 for its validation errors and 10 + 15 + 5 + 10 + 10 + 20
  // for the six shortcomings: 100 - 90 = 10.
  expect(await drafts.evaluateSkill(name)).toMatchObject({ score: 10, recommendations: { length: 6 } })
  expect((await drafts.getSkill(name))!.evaluation).toMatchObject({ score: 10 })
  await expect(drafts.publishSkill({ name, confirm: true })).rejects.toThrow(
    '技能校验失败: frontmatter.version 缺失, frontmatter.description 缺失, frontmatter.triggers 缺失',
  )
})

test('templates of an administrator join the built-in ones, which nobody replaces', async () => {
  const own = join(env.root, 'templates')
  env.variables.MIVO_TEMPLATES_DIR = own
  const templates = createMivoTemplateService(env)
  mkdirSync(own)
  writeFileSync(join(own, 'a.yaml'), 'skills:\n  - id: ours\n  - id: skill-reviewer\n')
  // Cut off on purpose: a template file that cannot be parsed must not keep the others from being
  // listed.
  writeFileSync(join(own, 'b.json'), '{"skills":')
  const { skills: listed } = await templates.loadTemplates()
  // Built-in templates come first, and an own one with the same id is listed as well. The lookup
  // by id below still returns the built-in one.
  expect(listed.map(({ id }) => id)).toEqual([
    ...['skill-basic-training', 'skill-reviewer', 'ours', 'skill-reviewer'],
  ])
  expect(await templates.getTemplate('skill', 'skill-reviewer')).toMatchObject({ name: '评审型技能模板' })
  // The id exists, but among the skills; a lookup stays within the type it was given.
  expect(await templates.getTemplate('subagent', 'ours')).toBeUndefined()
})

test('a mirror brings back what it was given, helpers included', async () => {
  const auditLogger = createMivoAuditLogger(env)
  const helpers = createMivoAgentService(env, store, auditLogger)
  const mirror = createMivoCloudService(env, store, auditLogger)
  const helper = {
    name: 'analyst',
    description: '分析',
    tools: ['search', 'mcp__x__y'],
    prompt: '给出证据。',
  }
  const { path } = await helpers.createSubagent(helper)
  // `search` is written out as Glob and Grep, a name starting with mcp__ passes unchanged, and a
  // helper without a model gets `inherit`.
  expect(readFileSync(path, 'utf8')).toBe(
    '---\nname: analyst\ndescription: 分析\nmodel: inherit\ntools: Glob, Grep, mcp__x__y\n---\n\n给出证据。\n',
  )
  await expect(helpers.createSubagent(helper)).rejects.toThrow('已存在')
  await drafts.createSkill(skill)
  expect((await mirror.sync({})).actions).toEqual(['push:skills-repo', 'push:agents', 'push:registry'])

  // After the push one thing is changed and another deleted, so the pull has to overwrite in one
  // place and recreate in the other.
  await helpers.updateSubagent('analyst', { prompt: '随便。' })
  rmSync(folder(), { recursive: true })
  const { actions } = await mirror.sync({ direction: 'pull' })
  expect(actions).toEqual(['pull:skills-repo', 'pull:agents', 'pull:registry'])
  expect(readFileSync(path, 'utf8')).toContain('给出证据。')
  // The helper lives both in its file and in the registry, and the pull must set back the two
  // together.
  expect((await store.load()).agents.analyst).toMatchObject({ prompt: '给出证据。' })
  expect(textOf()).toContain('先收齐。')
  expect(await mirror.getStatus()).toMatchObject({ userId: 'default', lastDirection: 'pull' })
})
