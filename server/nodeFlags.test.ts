/*
 * Holds the start script in package.json to NODE_FLAGS: a flag changed or reordered on one side
 * fails.
 */
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { NODE_FLAGS } from './nodeFlags.ts'

test('the server is started alike by hand and by programs', () => {
  const { scripts } = JSON.parse(readFileSync(new URL('../package.json', import.meta.url), 'utf8'))
  expect(scripts.start).toBe(`node ${NODE_FLAGS.join(' ')} server/main.js`)
})
