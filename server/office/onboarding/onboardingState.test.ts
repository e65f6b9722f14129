/*
 * Checks that a broken state file costs users their progress but not their way in, and that saving
 * works again afterwards.
 */
import { readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createTestEnvironment } from '../../base/testEnvironment.ts'
import { createOnboardingStates } from './onboardingState.ts'

test('a damaged file is set aside, and keeps nobody out', async () => {
  const env = createTestEnvironment()
  const folder = env.paths.getSystemOnboardingDir()
  const states = createOnboardingStates(env)
  await states.saveOnboardingState({ completed: true }, '1')
  // Cut off in the middle, so it can't be parsed as JSON.
  writeFileSync(join(folder, 'state.json'), '{"users": {"1"')
  expect(await states.loadOnboardingState('1')).toMatchObject({ completed: false })
  await states.saveOnboardingState({ completed: true }, '1')
  expect(await states.loadOnboardingState('1')).toMatchObject({ completed: true })
  // Exactly one copy: the later save and load find a sound file.
  expect(readdirSync(folder).filter((name) => name.startsWith('state.json.damaged'))).toHaveLength(1)
  await env.end()
})
