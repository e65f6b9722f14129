/*
 * Tries packing, fingerprinting and release checks on real files in a temporary folder. Before
 * each test a small valid playbook with one skill is written, and a test then changes the manifest
 * through write or the files directly. Many steps build on what the step before has left on disk,
 * so their order within a test matters.
 */
import {
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { extractArchiveTo } from '../../../base/archives/extractArchiveTo.ts'
import { createTestEnvironment } from '../../../base/testEnvironment.ts'
import { validatePlaybookManifest } from '../manifest/manifest.ts'
import { directoryHash } from './directoryHash.ts'
import { packagePlaybookRelease } from './packageRelease.ts'
import { validatePlaybookRelease } from './validateRelease.ts'

let dir: string
let outDir: string
beforeEach(() => {
  const env = createTestEnvironment()
  onTestFinished(env.end)
  dir = join(env.root, 'source')
  outDir = join(env.root, 'out')
  mkdirSync(join(dir, 'skills/brief'), { recursive: true })
  writeFileSync(join(dir, 'skills/brief/SKILL.md'), '# brief')
  write({})
})

/**
 * Its sample.md isn't written by the setup, which is why the first check with this task reports it
 * as missing.
 */
const task = {
  id: 'first',
  label: '试一试',
  material: { skill: 'brief', path: 'sample.md' },
  instruction: '写一句话',
  improvements: [{ label: '再短', directive: '短一点' }],
}
const works = { employee: 'clerk', workspace: 'desk' }

/**
 * A change replaces whole top-level keys and isn't merged into them: passing employees drops the
 * default clerk. The same manifest goes to disk, for packing, and back to the caller in its
 * validated form, for checks that take it directly.
 */
function write(change: object) {
  const manifest = {
    meta: { id: 'desk', name: '前台', version: '1.0.0', tagline: '一句话' },
    workspaces: [{ id: 'desk', name: 'desk' }],
    employees: [{ id: 'clerk', name: '小周', skills: [{ name: 'brief' }] }],
    assignments: [works],
    ...change,
  }
  writeFileSync(join(dir, 'playbook.json'), JSON.stringify(manifest))
  return validatePlaybookManifest(manifest)
}

test('one version has one archive, also when a kill has come before its receipt', async () => {
  const first = await packagePlaybookRelease({ dir, outDir })
  expect(first).toMatchObject({ reused: false, validation: { environment: 'self-contained' } })
  const again = { reused: true, sha256: first.sha256 }
  expect(await packagePlaybookRelease({ dir, outDir })).toMatchObject(again)
  const receipt = `${first.zipPath}.release.json`
  expect(statSync(receipt).mode & 0o777).toBe(0o600)
  // Without its receipt the zip is unpacked and compared with the source; as they match, the
  // receipt is written anew.
  rmSync(receipt)
  expect(await packagePlaybookRelease({ dir, outDir })).toMatchObject(again)
  expect(existsSync(receipt)).toBe(true)

  // The new file changes the fingerprint of the source. The first refusal comes from the receipt,
  // the second, with the receipt gone, from the unpacked zip.
  writeFileSync(join(dir, 'skills/brief/more.md'), 'more')
  await expect(packagePlaybookRelease({ dir, outDir })).rejects.toThrow('PLAYBOOK_RELEASE_IMMUTABLE')
  rmSync(receipt)
  await expect(packagePlaybookRelease({ dir, outDir })).rejects.toThrow('PLAYBOOK_RELEASE_IMMUTABLE')
  // A refusal writes no new receipt and leaves no temporary file.
  expect(readdirSync(outDir)).toEqual(['desk-1.0.0.zip'])
  await expect(packagePlaybookRelease({ dir, outDir: join(dir, 'out') })).rejects.toThrow('源目录之外')
})

test('a script that can be called can be called wherever the release is unpacked', async () => {
  const script = 'skills/brief/count.sh'
  writeFileSync(join(dir, script), '#!/bin/sh')
  // 0o750 lets others do nothing, yet it has execute bits and so counts as a program.
  chmodSync(join(dir, script), 0o750)
  const { zipPath } = await packagePlaybookRelease({ dir, outDir })
  const there = join(outDir, 'there')
  await extractArchiveTo(zipPath, there)
  const isProgram = (path: string) => (statSync(join(there, path)).mode & 0o100) !== 0
  expect([script, 'skills/brief/SKILL.md'].map(isProgram)).toEqual([true, false])
})

test('a fingerprint is of what people have written, and of all of it', async () => {
  const folder = join(dir, 'skills/brief')
  const before = await directoryHash(folder)
  // Names that start with .kavro are skipped, so this file leaves the fingerprint as it was.
  writeFileSync(join(folder, '.kavro-origin.json'), '{}')
  expect(await directoryHash(folder)).toBe(before)
  // Even an empty file counts, because its name is hashed along with its bytes.
  writeFileSync(join(folder, 'a.md'), '')
  expect(await directoryHash(folder)).not.toBe(before)
  // The link is refused for what it is, before its target is read.
  symlinkSync('/etc/passwd', join(folder, 'b.md'))
  await expect(directoryHash(folder)).rejects.toThrow('符号链接')
  expect(await directoryHash(join(dir, 'none'))).toBeNull()
})

test('what a release lacks is listed', async () => {
  // Writes the changed manifest first and returns only the issues, so each expectation below is
  // the full list in its order.
  const issuesOf = async (change: object, options = {}) =>
    (await validatePlaybookRelease({ manifest: write(change), dir }, options)).issues
  const employees = [{ id: 'clerk', name: '小周', skills: [{ name: 'brief', source: 'pool' }] }]
  // The pool lies beside the source, so its skills aren't taken for carried ones.
  const poolDirectory = join(dir, '..', 'pool')
  cpSync(join(dir, 'skills'), poolDirectory, { recursive: true })
  expect(await issuesOf({ employees }, { poolDirectory })).toEqual([
    '外部技能必须声明 release.skillLocks: brief',
  ])
  // The lock is taken from the pool as it is now, so it fits until SKILL.md is overwritten below.
  const skillLocks = { brief: await directoryHash(join(poolDirectory, 'brief')) }
  const release = { onboarding: 'none', notes: 'first', skillLocks }
  expect(await issuesOf({ employees, release }, { poolDirectory })).toEqual([])
  writeFileSync(join(poolDirectory, 'brief/SKILL.md'), 'changed')
  expect(await issuesOf({ employees, release }, { poolDirectory })).toEqual([
    '技能内容与锁定摘要不一致: brief',
  ])

  const tasks = {
    teaching: { spotlight: 'clerk', firstTasks: [task] },
    release: { onboarding: 'tasks', notes: 'x' },
  }
  const sample = join(dir, 'skills/brief/sample.md')
  expect(await issuesOf(tasks)).toEqual(['首航任务 first 的素材不存在: brief/sample.md'])
  // The limit is in bytes: 1400 full stops of three bytes each make 4200, over 4096, though they
  // are far fewer characters. The labels come in the order of the patterns, mail before phone.
  writeFileSync(sample, `打 13812345678 或写信到 anna@example.com${'。'.repeat(1400)}`)
  expect(await issuesOf(tasks)).toEqual([
    '首航任务 first 的素材超过 4096 字节',
    '首航任务 first 的素材疑似含真实个人信息（邮箱、手机号），素材必须是合成数据',
  ])
  writeFileSync(sample, '要点')
  expect(await issuesOf(tasks)).toEqual([])
  // Twenty rules of one character: the longest improvement, with three, would make it 21 entries
  // and 23 characters.
  const directives = Array.from({ length: 20 }, (_, at) => ({ id: `d-${at}`, content: '短' }))
  const full = [{ id: 'clerk', name: '小周', skills: [{ name: 'brief' }], directives }]
  expect(await issuesOf({ ...tasks, employees: full })).toEqual([
    '首航任务 first 的改进准则写入后会超出员工「小周」的准则预算',
  ])
  rmSync(join(dir, 'skills'), { recursive: true })
  // A skill declared as bundled isn't looked for in a pool, so only the missing folder is
  // reported.
  const carried = [{ id: 'clerk', name: '小周', skills: [{ name: 'brief', source: 'bundled' }] }]
  expect(await issuesOf({ employees: carried })).toEqual(['捆绑技能缺失: brief'])
})
