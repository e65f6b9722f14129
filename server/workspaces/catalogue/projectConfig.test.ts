/*
 * Runs the configuration file against a real temporary folder, with an optional legacy file under
 * `.claude` in the root. The tests change entries through `updateProjectConfig`, read them through
 * `loadProjectConfig`, and look at the raw file where it matters what was or wasn't written.
 * `onChange` is one mock for all tests and is cleared before each.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createTestEnvironment, type TestEnvironment } from '../../base/testEnvironment.ts'
import { createProjectConfigFile, entryToChange, type ProjectConfigFile } from './projectConfig.ts'

let env: TestEnvironment
let file: ProjectConfigFile
let path: string
const onChange = vi.fn()

beforeEach(() => {
  env = createTestEnvironment()
  onChange.mockClear()
  file = createProjectConfigFile(env, onChange)
  path = join(env.paths.getSorvaneDir(), 'project-config.json')
})
afterEach(() => env.end())

function writeLegacy(config: object) {
  mkdirSync(join(env.root, '.claude'), { recursive: true })
  writeFileSync(join(env.root, '.claude', 'project-config.json'), JSON.stringify(config))
}

test('changes made at the same time all arrive, and a refused one changes nothing', async () => {
  const names = Array.from({ length: 20 }, (_, index) => `w${index}`)
  const refused = file.updateProjectConfig((config) => {
    config.lost = {}
    throw new Error('refused')
  })
  const changes = names.map((name) =>
    file.updateProjectConfig((config) => {
      entryToChange(config, name).displayName = name
    }),
  )
  await expect(refused).rejects.toThrow('refused')
  await Promise.all(changes)
  // The order counts too: changes are applied in the order of the calls, and the entry `lost` of
  // the refused one has left no trace.
  expect(Object.keys(await file.loadProjectConfig())).toEqual(names)
  // Twenty calls for twenty-one attempts: a refused change isn't announced.
  expect(onChange).toHaveBeenCalledTimes(names.length)
})

test('a damaged file reads as empty and is never written over', async () => {
  writeLegacy({ old: { displayName: 'old' } })
  // One text is cut off, the other is valid JSON but no object. Both leave the legacy entries
  // readable.
  for (const damaged of ['{"sales": {"displayName"', '[]']) {
    writeFileSync(path, damaged)
    expect(await file.loadProjectConfig()).toEqual({ old: { displayName: 'old' } })
    await expect(file.updateProjectConfig(() => {})).rejects.toMatchObject({ statusCode: 500 })
    expect(readFileSync(path, 'utf8')).toBe(damaged)
  }
})

test('an earlier installation’s file is taken over once and shadowed entry by entry', async () => {
  writeLegacy({ a: { displayName: 'A', tags: ['x'] }, b: { displayName: 'B' } })
  expect(await file.loadProjectConfig()).toEqual({
    a: { displayName: 'A', tags: ['x'] },
    b: { displayName: 'B' },
  })
  expect(JSON.parse(readFileSync(path, 'utf8'))).toHaveProperty('b')
  await file.updateProjectConfig((config) => {
    config.a = { displayName: 'new' }
  })
  // `a` comes from the current file, `b` was taken over before and stays, `c` is new in the legacy
  // file. Entries replace each other whole, so the old `tags` of `a` don't shine through.
  writeLegacy({ a: { displayName: 'A2' }, c: { displayName: 'C' } })
  expect(await file.loadProjectConfig()).toMatchObject({ a: { displayName: 'new' }, b: {}, c: {} })
  expect((await file.loadProjectConfig()).a).not.toHaveProperty('tags')
})

test('only plain names become keys, and none is there by inheritance', async () => {
  for (const key of ['__proto__', '../x', 'a/b', '']) {
    const change = file.updateProjectConfig((config) => entryToChange(config, key))
    await expect(change, key).rejects.toMatchObject({ statusCode: 400 })
  }
  // On an ordinary object this would find the inherited `constructor` function.
  expect((await file.loadProjectConfig()).constructor).toBeUndefined()
})
