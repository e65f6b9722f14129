/*
 * Checks how a version text is trimmed and bounded, and where it is read from.
 */
import { expect, test } from 'vitest'
import { normalizeAppVersion, readAppVersion } from './appVersion.ts'

test('a version is a short text or nothing', () => {
  expect(normalizeAppVersion('  1.7.61 \n')).toBe('1.7.61')
  expect(normalizeAppVersion('1'.repeat(64))).toHaveLength(64)
  for (const value of ['1'.repeat(65), ' ', null, 17, {}]) expect(normalizeAppVersion(value)).toBeNull()
  // The variable's text wouldn't match, so the manifest must have won.
  expect(readAppVersion({ npm_package_version: 'of another package' })).toMatch(/^\d+\.\d+\.\d+/)
})
