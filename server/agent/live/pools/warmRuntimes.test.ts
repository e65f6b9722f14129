/*
 * Checks the warm pool through its service functions, with real agent processes talking to a
 * scripted model. Every test gets its own pools and ends them afterwards, so places taken in one
 * test don't count in the next. The cases follow a process from warming to its claim, release,
 * death or replacement.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import type { Options } from '../agentSdk.ts'
import { createTestPools, replyOf } from './testPools.ts'

let house: Awaited<ReturnType<typeof createTestPools>>
beforeEach(async () => {
  house = await createTestPools()
})
afterEach(() => house.end())

/**
 * Two runs from here differ only in their run scope unless told otherwise: they have different
 * keys but compete for the single place of workspace "sales".
 */
const runOf = (runScopeId: string, workspaceId = 'sales') => ({
  runScopeId,
  workspaceId,
  projectionHash: 'tools',
  options: house.options,
  startup: house.startup,
})

it('gives the process to the run that has warmed it, once', async () => {
  const { prewarmMcpRuntime, acquireWarmMcpRuntime, releaseWarmMcpRuntime } = house.pools
  const run = runOf('run-1')
  expect(await prewarmMcpRuntime(run)).toEqual({ enabled: true, warmed: true, reason: 'ready' })
  expect((await prewarmMcpRuntime(runOf('run-2'))).reason).toBe('pool_limit')
  expect(acquireWarmMcpRuntime(runOf('run-2'))).toBeNull()
  // The key holds a digest of the environment, so changed credentials miss. The miss leaves the
  // waiting process in place for the claim below.
  const corrected: Options = {
    ...house.options,
    env: { ...house.options.env, ANTHROPIC_API_KEY: 'corrected' },
  }
  expect(acquireWarmMcpRuntime({ ...run, options: corrected })).toBeNull()

  const handle = acquireWarmMcpRuntime(run)!
  expect(acquireWarmMcpRuntime(run)).toBeNull()
  // The claim took the process out of the pool, so the release finds nothing to end.
  expect(releaseWarmMcpRuntime(run)).toBe(0)
  expect(await replyOf(handle.query('good morning'))).toBe('You said: good morning')
  expect(house.children).toHaveLength(1)
})

it('never gives out a process that has died, nor lets it take a place', async () => {
  const run = runOf('run-1')
  await house.pools.prewarmMcpRuntime(run)
  house.children[0]!.kill('SIGKILL')
  // The exit is reported asynchronously; before that the pool would still take the process for a
  // live one.
  await expect.poll(house.alive).toBe(0)
  expect(house.pools.acquireWarmMcpRuntime(run)).toBeNull()
  expect((await house.pools.prewarmMcpRuntime(runOf('run-2'))).reason).toBe('ready')
})

describe.each(['waits', 'starts'])('a process that %s', (state) => {
  it.each([
    ['its run ends', () => house.pools.releaseWarmMcpRuntime({ runScopeId: 'run-1' })],
    ['the server ends', () => house.pools.shutdownMcpWarmPool()],
  ])('ends when %s', async (_, end) => {
    const warming = house.pools.prewarmMcpRuntime(runOf('run-1'))
    // In the "starts" case the child exists but its startup is still pending, so the end meets an
    // entry without a handle. Whether that startup then fails or still succeeds, the warm-up
    // rejects because its entry is gone.
    if (state === 'waits') await warming
    else await expect.poll(() => house.children.length).toBe(1)
    await end()
    expect((await warming).reason).toBe(state === 'waits' ? 'ready' : 'startup_failed')
    expect(house.pools.acquireWarmMcpRuntime(runOf('run-1'))).toBeNull()
    await expect.poll(house.alive).toBe(0)
  })
})

it('replaces only what the same run has warmed', async () => {
  const { prewarmMcpRuntime, acquireWarmMcpRuntime } = house.pools
  await prewarmMcpRuntime(runOf('run-1', 'other'))
  await prewarmMcpRuntime(runOf('run-2'))
  // The other effort gives another key; with the same key the waiting process would simply be
  // reported as ready.
  const run = { ...runOf('run-2'), options: { ...house.options, effort: 'low' as const } }
  expect((await prewarmMcpRuntime(run)).reason).toBe('pool_limit')
  expect((await prewarmMcpRuntime({ ...run, replaceExisting: true })).reason).toBe('ready')
  expect(acquireWarmMcpRuntime(runOf('run-1', 'other'))).not.toBeNull()
  expect(acquireWarmMcpRuntime(run)).not.toBeNull()
})

it('starts nothing without an identity, and tells why a start failed', async () => {
  const { prewarmMcpRuntime, releaseWarmMcpRuntime } = house.pools
  const run = runOf('run-1')
  const reasonOf = async (given: object) => (await prewarmMcpRuntime({ ...run, ...given })).reason
  expect(await reasonOf({ startup: undefined })).toBe('sdk_startup_unavailable')
  expect(await reasonOf({ projectionHash: null })).toBe('missing_identity')
  expect(await reasonOf({ runScopeId: null })).toBe('missing_run_scope')
  // Without a run scope the release answers 0 before it asks the pool.
  expect(releaseWarmMcpRuntime({ workspaceId: 'sales', projectionHash: 'tools' })).toBe(0)
  expect(house.children).toHaveLength(0)

  const startup = async () => Promise.reject(new Error('no such program'))
  expect(await prewarmMcpRuntime({ ...run, startup })).toMatchObject({
    reason: 'startup_failed',
    error: 'no such program',
  })
  // The failed start removed its entry. Had it stayed, this call with the same key would get the
  // old rejection.
  expect((await prewarmMcpRuntime(run)).reason).toBe('ready')
})
