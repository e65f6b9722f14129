/*
 * Checks which runtime is chosen to start a script and which path of the script it gets. Empty
 * files stand for the executables, since only their existence counts. Each test passes in its own
 * executable, so that the results don't depend on the process that runs the tests.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { createTestEnvironment, type TestEnvironment } from '../../../base/testEnvironment.ts'
import { createAgentRuntime } from './agentRuntime.ts'

let env: TestEnvironment
beforeEach(() => {
  env = createTestEnvironment({ ELECTRON_RUN_AS_NODE: '1' })
})
afterEach(() => env.end())

function file(...path: string[]): string {
  const full = join(env.root, ...path)
  mkdirSync(dirname(full), { recursive: true })
  writeFileSync(full, '')
  return full
}

it('prefers the runtime that the desktop application brings, then whatever exists', () => {
  const server = file('server')
  const { resolveAgentRuntimeCommand } = createAgentRuntime(env.variables, {
    path: server,
    isDesktopApplication: false,
  })
  // The spaces are trimmed before the file is looked up. The variables are read at each call, so a
  // change after the runtime was created still counts.
  env.variables.KAVRO_NODE_PATH = ` ${file('runtime', 'node')} `
  expect(resolveAgentRuntimeCommand()).toBe(join(env.root, 'runtime', 'node'))
  env.variables.KAVRO_NODE_PATH = join(env.root, 'missing')
  env.variables.ORIGINAL_NODE_PATH = file('earlier', 'node')
  expect(resolveAgentRuntimeCommand('node')).toBe(env.variables.ORIGINAL_NODE_PATH)

  // Outside the desktop application a named command never falls back on the variables set above: a
  // missing one leads straight to the server's own executable.
  expect(resolveAgentRuntimeCommand(file('other'))).toBe(join(env.root, 'other'))
  expect(resolveAgentRuntimeCommand(join(env.root, 'missing'))).toBe(server)
  expect(resolveAgentRuntimeCommand(server)).toBe(server)
})

it('finds what lies beside the archive of the desktop application', () => {
  const application = file('application')
  const runtime = createAgentRuntime(env.variables, { path: application, isDesktopApplication: true })
  const unpacked = file('app.asar.unpacked', 'agent.js')
  const packed = join(env.root, 'app.asar', 'agent.js')
  const onlyPacked = join(env.root, 'app.asar', 'other.js')

  expect(runtime.resolveAgentRuntimeCommand(packed)).toBe(unpacked)
  expect(runtime.resolveExecutableScriptPath(packed, 'node')).toBe(unpacked)
  // No unpacked copy exists here, so the path stays as it was given.
  expect(runtime.resolveExecutableScriptPath(onlyPacked, 'node')).toBe(onlyPacked)
  expect(runtime.runtimeSwitchOf('node')).toEqual({})
  // The application itself reads its archive, and has to be told that it is to run a script.
  expect(runtime.resolveExecutableScriptPath(packed, application)).toBe(packed)
  // The value comes from the variables in `beforeEach`; without it the switch would be empty.
  expect(runtime.runtimeSwitchOf(application)).toEqual({ ELECTRON_RUN_AS_NODE: '1' })
})
