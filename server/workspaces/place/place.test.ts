/*
 * Plays the move of a data folder by noting a foreign path in `data-folder.json`, then settles
 * three more times: with a damaged database in the way, after its removal, and when nothing is
 * left to do. The steps share one environment, so each builds on the state before it.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { lockDataFolder, lockPathOf } from '../../base/installation/lockDataFolder.ts'
import { createTestEnvironment } from '../../base/testEnvironment.ts'
import { createPlace } from './index.ts'

test('a start in a moved folder goes on whatever fails, says so, and keeps others out', async () => {
  const env = createTestEnvironment()
  const at = (path: string) => join(env.root, path)
  const read = (path: string) => JSON.parse(readFileSync(at(path), 'utf8'))
  const { settle } = createPlace(env)
  await settle()
  expect(read('.sorvane/data-folder.json')).toEqual({ path: env.root })

  mkdirSync(at('Sales'))
  writeFileSync(at('.sorvane/data-folder.json'), JSON.stringify({ path: '/old/root' }))
  writeFileSync(at('.system/tools.json'), JSON.stringify({ folder: '/old/root/Sales' }))
  writeFileSync(at('.sorvane/broken.db'), `SQLite format 3\0${'broken '.repeat(1000)}`)
  lockDataFolder(env)
  await settle()
  expect(env.logged.at(-1)).toMatch(/^error ❌ Not everything.*malformed|not a database/)
  expect(read('.system/tools.json')).toEqual({ folder: at('Sales') })
  // A process of its own tries for the lock; with a timeout of 0 it fails at once instead of
  // waiting.
  const intrude = `new (require('better-sqlite3'))(process.argv[1], { timeout: 0 }).exec('BEGIN EXCLUSIVE')`
  expect(() =>
    execFileSync(process.execPath, ['-e', intrude, lockPathOf(env.root)], { stdio: 'pipe' }),
  ).toThrow('database is locked')

  rmSync(at('.sorvane/broken.db'))
  await settle()
  expect(env.logged.at(-1)).toContain(`It names ${env.root} now: 2 workspaces`)
  const lines = env.logged.length
  // With the path noted, a further run has nothing to say.
  await settle()
  expect(env.logged).toHaveLength(lines)
  await env.end()
})
