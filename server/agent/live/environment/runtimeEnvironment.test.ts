/*
 * Checks how variables, the application's home and a marker file decide between desktop and
 * container, and what the snapshot derives from that. The table covers the variables one mix at a
 * time; the last test changes variables and files under a single instance, which has to notice
 * each change.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { createTestEnvironment, type TestEnvironment } from '../../../base/testEnvironment.ts'
import { createRuntimeEnvironment } from './runtimeEnvironment.ts'

let env: TestEnvironment
beforeEach(() => {
  env = createTestEnvironment()
})
afterEach(() => env.end())

// `/workspace-of-mine` only begins like the container's root and is not inside it. A desktop data
// folder outweighs `/workspace`, but a blank one does not count.
it.each([
  ['desktop_local', {}],
  ['desktop_local', { WORKSPACE_PATH: '/workspace-of-mine' }],
  ['desktop_local', { WORKSPACE_PATH: '/workspace', KAVRO_DESKTOP_USER_DATA_DIR: '/data' }],
  ['desktop_local', { KAVRO_RUNTIME_ENV: 'desktop_local' }],
  ['container_managed', { WORKSPACE_PATH: '/workspace' }],
  ['container_managed', { WORKSPACE_PATH: '/workspace/deeper', KAVRO_DESKTOP_USER_DATA_DIR: ' ' }],
  ['container_managed', { KAVRO_RUNTIME_ENV: ' container_managed ' }],
  ['container_managed', { KUBERNETES_SERVICE_HOST: '10.0.0.1' }],
])('is %s with %o', (environment, variables) => {
  Object.assign(env.variables, variables)
  // The marker points at a path that doesn't exist, so the outcome is the same when the tests
  // themselves run in a container.
  const detected = createRuntimeEnvironment(env, { containerMarker: join(env.root, 'missing') })
  expect(detected.getRuntimeEnvironmentSnapshot()).toEqual({
    environment,
    managed: environment === 'container_managed',
    desktopRuntimeReady: false,
    platformPresetReady: environment === 'container_managed',
    bootstrapMode: environment === 'container_managed' ? 'auto' : 'manual',
  })
})

it('knows a container by its marker, and the desktop by the runtimes that came with it', () => {
  const runtimes = join(env.root, 'runtimes')
  const { getRuntimeEnvironmentSnapshot } = createRuntimeEnvironment(env, {
    containerMarker: env.root,
  })
  expect(getRuntimeEnvironmentSnapshot().managed).toBe(true)

  Object.assign(env.variables, { KAVRO_DESKTOP_USER_DATA_DIR: '/data', KAVRO_DESKTOP_RUNTIME_DIR: runtimes })
  for (const [folder, name] of [
    ['node/bin', 'node'],
    ['python/bin', 'python3'],
  ] as const) {
    // Checked before each file is written: first with neither runtime, then with node alone. One
    // of the two is not enough.
    expect(getRuntimeEnvironmentSnapshot()).toMatchObject({ managed: false, bootstrapMode: 'manual' })
    mkdirSync(join(runtimes, folder), { recursive: true })
    writeFileSync(join(runtimes, folder, name), '')
  }
  expect(getRuntimeEnvironmentSnapshot()).toMatchObject({
    platformPresetReady: true,
    bootstrapMode: 'seeded',
  })
})
