import { execFileSync } from 'node:child_process'
import { chmodSync, readFileSync, rmSync, statSync } from 'node:fs'
import { delimiter, dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createRunScratchDir } from '../../../agent/live/environment/runScratchDir.ts'
import { createWall } from '../../../agent/live/processes/wall.ts'
import { createTestEnvironment } from '../../../base/testEnvironment.ts'
import { createTestMarketplace, type TestMarketplace } from '../testMarketplace.ts'
import { createTestSkills, markdown, writeFiles } from '../testSkills.ts'
import { prepareSshAccess } from './sshAccess.ts'

let marketplace: TestMarketplace
let { env, places, skills, end } = {} as ReturnType<typeof createTestSkills>
let updater: typeof skills.skillUpdater
beforeEach(() => {
  ;({ env, places, skills, end } = createTestSkills())
  updater = skills.skillUpdater
  marketplace = createTestMarketplace(env.variables.HOME!)
  env.variables.SKILLS_MARKETPLACE_REPO_URL = marketplace.url
})
afterEach(() => end())

const listed = async (forceRefresh = true) =>
  (await skills.getMarketplaceWithInstallStatus({ forceRefresh })).map(({ name, source, version }) =>
    [source, name, version].join(' '),
  )
const cached = (...path: string[]) => join(env.paths.getCacheDir(), 'skills-marketplace', ...path)

test('skills lie in two folders of the catalogue, or in none', async () => {
  marketplace.publish({ 'a/SKILL.md': '', 'docs/README.md': '' })
  expect(await listed()).toEqual(['root a '])
  marketplace.publish({
    'upstream/b/SKILL.md': markdown('version: 1'),
    'custom/b/SKILL.md': markdown('version: 2'),
  })
  expect(await listed(false)).toEqual(['root a '])
  expect(await listed()).toEqual(['upstream b 1', 'custom b 2'])
  expect(await skills.install('b')).toMatchObject({ version: '2' })
  expect(await skills.install('a')).toMatchObject({ version: null })
  await expect(skills.install('docs')).rejects.toMatchObject({ code: 'SKILL_NOT_FOUND' })
  expect(await skills.installBatch(['a', 'c', 'b'], { force: true })).toMatchObject({
    success: false,
    results: [{ success: true }, { success: false, error: '技能 "c" 在市场中不存在' }, { success: true }],
  })

  // Whatever has happened to the copy, the next look mends it.
  rmSync(cached('custom'), { recursive: true })
  expect(await listed()).toContain('custom b 2')
  rmSync(cached('.git', 'HEAD'))
  expect(await listed()).toContain('custom b 2')
})

test('a link in the catalogue shows nothing of this machine', async () => {
  writeFiles(env.root, { 'secret/SKILL.md': 'secret' })
  marketplace.publish({ 'custom/a/SKILL.md': '' })
  marketplace.link('custom/b', join(env.root, 'secret'))
  marketplace.link('custom/c/SKILL.md', join(env.root, 'secret', 'SKILL.md'))
  expect(await listed()).toEqual(['custom a '])
  await expect(skills.install('b')).rejects.toMatchObject({ code: 'SKILL_NOT_FOUND' })
})

test.each([
  'https://me:secret@skills.example.test/a.git',
  'https://skills.example.test:8443/a.git',
  'https://skills.example.test/a',
  '--upload-pack=x/a.git',
  'ext::sh -c touch% /a.git',
])('the address %s is refused', async (address) => {
  env.variables.SKILLS_MARKETPLACE_REPO_URL = address
  await expect(listed()).rejects.toThrow('SKILLS_MARKETPLACE_REPO_URL 格式无效，应为 SSH 或 HTTPS 格式')
})

test('git gets the operator’s key, and nobody else does', async () => {
  const folder = join(env.root, "100% o'Neil & co")
  const own = createTestEnvironment({ WORKSPACE_PATH: folder })
  const bin = writeFiles(join(folder, 'bin'), {
    ssh: '#!/bin/sh\nprintf "%s\\n" "$@" > "$HOME/asked"\nexit 1\n',
  })
  chmodSync(join(bin, 'ssh'), 0o755)
  writeFiles(own.variables.HOME!, { asked: '' })
  Object.assign(own.variables, {
    PATH: `${bin}${delimiter}${own.variables.PATH}`,
    SKILLS_MARKETPLACE_REPO_URL: 'git@skills.example.test:team/skills.git',
    SKILLS_SSH_PRIVATE_KEY: Buffer.from('the key').toString('base64'),
    SKILLS_SSH_KNOWN_HOSTS: 'skills.example.test ssh-ed25519 AAAA',
  })
  const refreshing = createTestSkills(own).skills.getMarketplaceWithInstallStatus()
  await expect(refreshing).rejects.toMatchObject({ code: 'MARKETPLACE_UNAVAILABLE' })

  const [, keyFile, ...options] = readFileSync(join(own.variables.HOME!, 'asked'), 'utf8').split('\n')
  expect(readFileSync(keyFile!, 'utf8')).toBe('the key\n')
  expect([keyFile!, dirname(keyFile!)].map((path) => statSync(path).mode & 0o777)).toEqual([0o600, 0o700])
  const wall = createWall(own)
  const TMPDIR = createRunScratchDir(own).ensureRunScratchDir({})!
  const agent = { variables: { TMPDIR }, workspacePath: undefined, projectName: null }
  const look = wall.around({ command: 'cat', args: [keyFile!] }, agent)
  if (wall.stands())
    expect(() => execFileSync(look.command, look.args, { stdio: 'pipe' })).toThrow('No such file')
  const hosts = join(folder, '.system', 'ssh', 'known_hosts')
  expect(readFileSync(hosts, 'utf8')).toBe('skills.example.test ssh-ed25519 AAAA\n')
  expect(options).toContain(`UserKnownHostsFile="${hosts.replace('%', '%%')}"`)

  for (const change of [{ GIT_SSH_COMMAND: 'ssh' }, { SKILLS_SSH_PRIVATE_KEY: '' }]) {
    const variables = { ...own.variables, ...change }
    expect(await prepareSshAccess({ ...own, variables }, 'git@skills.example.test:a.git')).toEqual({})
  }
  expect(await prepareSshAccess(own, marketplace.url)).toEqual({})
  await own.end()
})

const installOld = () => {
  const old = markdown('version: 1.0.0')
  writeFiles(places.pool, {
    'free/SKILL.md': old,
    'locked/SKILL.md': old,
    'locked/.kavro-cloud.json': '{"locked":true}',
    'plain/SKILL.md': '',
    'broken/SKILL.md': old,
    'local/SKILL.md': old,
  })
  for (const name of ['broken', 'free', 'locked', 'plain']) marketplace.publishSkill(name, '2.0.0')
  marketplace.publish({ 'custom/broken/SKILL.md': markdown('version: 2.0.0\neffort: odd') })
}

test('all that can be updated is, and the rest is said', async () => {
  installOld()
  expect(await updater.getUpdateLogs()).toMatchObject({ success: false, logs: [] })
  const locked = { updateAvailable: false, managedBy: 'cloud', code: 'CLOUD_MANAGED_SKILL_LOCKED' }
  const check = await updater.checkUpdates()
  expect(check).toMatchObject({ total: 5, updatesAvailable: 2, lockedCount: 1, versionUnknown: ['plain'] })
  expect(check.skills.find(({ name }) => name === 'locked')).toMatchObject(locked)

  const { summary } = await updater.updateAll({ skipErrors: true, concurrent: true })
  expect(summary).toMatchObject({ total: 3, success: 1, skipped: 1, failed: 1 })
  expect(skills.getGlobalSkillInfo('free')).toMatchObject({ version: '2.0.0' })
  expect(skills.getGlobalSkillInfo('broken')).toMatchObject({ version: '1.0.0' })
  expect(await updater.updateSkill('locked')).toMatchObject({ success: false, skipped: true })
  expect(await updater.updateSkill('nobody')).toMatchObject({ error: '技能 "nobody" 未安装' })

  const { logs, total, hasMore } = (await updater.getUpdateLogs({ limit: 2 })) as { [name: string]: unknown }
  expect([total, hasMore, logs]).toMatchObject([5, true, [{ skillName: 'nobody' }, { status: 'blocked' }]])
  expect(await updater.getUpdateLogs({ status: 'success' })).toMatchObject({
    total: 1,
    logs: [{ skillName: 'free' }],
  })
  expect(await updater.getUpdateLogs({ endDate: '2020-01-01' })).toMatchObject({ total: 0 })
})

test('a user’s own skill is replaced where it lies, a link to the pool in the pool', async () => {
  marketplace.publishSkill('own', '2.0.0')
  marketplace.publishSkill('linked', '2.0.0')
  writeFiles(places.user, { 'own/SKILL.md': markdown('version: 1.0.0') })
  const source = writeFiles(join(places.pool, 'linked'), { 'SKILL.md': markdown('version: 1.0.0') })
  await skills.ensureClaudePersonalSkill('linked', source)
  for (const name of ['own', 'linked']) {
    expect(await updater.updateSkill(name)).toMatchObject({
      success: true,
      changes: { metadataChanged: true },
    })
  }
  expect(skills.getGlobalSkillInfo('own')).toEqual({ exists: false })
  expect(skills.getGlobalSkillInfo('linked')).toMatchObject({ version: '2.0.0' })
  expect(await skills.getSkill('own')).toMatchObject({ type: 'claude', version: '2.0.0' })
})

test('updates come at the times that were asked for, until somebody stops them', async () => {
  const status = { scheduled: false, schedule: '0 2 * * *', running: false }
  expect(updater.getScheduleStatus()).toEqual(status)
  expect(await updater.scheduleAutoUpdate('*/5 * * * *')).toBe('*/5 * * * *')
  for (const wrong of ['* * * * * *', '61 * * * *', '2030-01-01T00:00:00']) {
    const refusal = { statusCode: 400, message: expect.stringContaining(`「${wrong}」不是有效的更新时间`) }
    await expect(updater.scheduleAutoUpdate(wrong), wrong).rejects.toMatchObject(refusal)
  }
  expect(updater.getScheduleStatus()).toEqual({ scheduled: true, schedule: '*/5 * * * *', running: true })
  updater.stopAutoUpdate()
  expect(updater.getScheduleStatus()).toMatchObject({ scheduled: false })
})
