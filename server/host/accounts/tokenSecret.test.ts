/*
 * Resolves the secret under different modes, in two environments with a data folder each. The
 * order matters: the secret made in development is the one that the desktop case must find again
 * later.
 */
import { statSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createTestEnvironment } from '../../base/testEnvironment.ts'
import { resolveTokenSecret } from './tokenSecret.ts'

test('production signs only with a strong secret that it was given, everybody else with one of their own', async () => {
  const [env, other] = [createTestEnvironment(), createTestEnvironment()]
  const resolve = (mode: string, secret?: string, { paths } = env, more = {}) =>
    resolveTokenSecret({ paths, variables: { NODE_ENV: mode, JWT_SECRET: secret, ...more } })
  const strong = 's'.repeat(32)
  expect(resolve('production', ` ${strong} `)).toBe(strong)
  // One character short of the 32 that production asks for.
  expect(() => resolve('production', strong.slice(1))).toThrow('长度不足 32 字符')
  expect(() => resolve('production', '  ')).toThrow('必须设置 JWT_SECRET')
  expect(resolve('development', 'short')).toBe('short')

  const own = resolve('development')
  expect(own).toMatch(/^[0-9a-f]{64}$/)
  // The second call reads back what the first one stored; the other folder gets a secret of its
  // own.
  expect([resolve('development'), resolve('development', '', other) === own]).toEqual([own, false])
  // The shell runs its server in production, and the server finds the secret without being told.
  const desktop = { KAVRO_DESKTOP_USER_DATA_DIR: '/of the desktop' }
  expect(resolve('production', '', env, desktop)).toBe(own)
  expect(() => resolve('production', 'short', env, desktop)).toThrow('长度不足 32 字符')
  // The mask drops the bits for the file type. What remains lets only the owner read and write.
  expect(statSync(join(env.paths.getSorvaneDir(), '.token-secret')).mode & 0o777).toBe(0o600)
  await Promise.all([env.end(), other.end()])
})
