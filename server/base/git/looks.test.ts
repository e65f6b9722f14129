/*
 * Builds real repositories with git, one with a work tree and one bare, gives both a filter, and
 * asks from several folders whether it is found.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createTestEnvironment } from '../testEnvironment.ts'
import { hasOwnFilters } from './looks.ts'

test('finds the filters of a repository wherever git would find it', async () => {
  const env = createTestEnvironment()
  const at = (...names: string[]) => join(env.root, ...names)
  // With `HOME` in the test's folder, the settings of whoever runs the tests stay out.
  const variables = { PATH: process.env.PATH, HOME: env.root }
  const git = (...args: string[]) => execFileSync('git', args, { env: variables, stdio: 'pipe' })
  for (const place of ['repository/below', 'plain']) mkdirSync(at(place), { recursive: true })
  git('init', '-q', at('repository'))
  git('init', '-q', '--bare', at('bare'))
  for (const place of ['repository', 'bare']) git('-C', at(place), 'config', 'filter.gift.clean', 'true')
  symlinkSync(at('repository/below'), at('link'))

  // `link` is found only through its real path, and `bare/refs` through the `HEAD` one folder up;
  // `plain` has neither above it.
  const places = ['repository', 'repository/below', 'link', 'bare', 'bare/refs', 'plain']
  const found = await Promise.all(places.map((place) => hasOwnFilters(env.processes, at(place))))
  expect(places.filter((_, index) => found[index])).toEqual(places.slice(0, -1))
  await env.end()
})
