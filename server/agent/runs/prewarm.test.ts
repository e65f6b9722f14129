/*
 * Tests the two layers of prewarming separately. The service for the assistant's workspace runs
 * against a clock that the tests move by hand and a fake prewarm that records its requests, which
 * shows sharing, cooldown and failure without waiting. The prewarm itself runs with the neighbours
 * of the test runs, and only the building of the options is replaced.
 */
import { beforeEach, expect, it } from 'vitest'
import { createLog } from '../../base/log.ts'
import { asNeighbours } from '../../base/testNeighbours.ts'
import { isMivoProject, type KnownProject } from '../permissions/actors/actorScope.ts'
import {
  createMivoPrewarmService,
  createPrewarmRuntime,
  type MivoPrewarmNeeds,
  type MivoPrewarmService,
} from './prewarm.ts'
import type { RunPayload } from './request/runRequest.ts'
import { createTestRuns } from './request/testRuns.ts'
import type { ClaudeRunOptions } from './types.ts'

const sales: KnownProject = { id: 'sales', name: 'sales-key', fullPath: '/w/sales' }
const mivo: KnownProject = { id: 'mivo', name: 'mivo-key', fullPath: '/w/mivo', type: 'mivo' }

/**
 * The service reads this through a closure, so a test moves the clock simply by adding to it.
 */
let time: number
let projects: KnownProject[]
let requests: RunPayload[]
let logged: string[]
let service: MivoPrewarmService

beforeEach(() => {
  time = 1_000_000
  projects = [sales, mivo]
  requests = []
  logged = []
  const needs = asNeighbours<MivoPrewarmNeeds>({
    catalogue: { listProjectsMetadata: async () => projects },
    permissions: { isMivoProject },
  })
  // Records before it throws, so a request that fails is in the list too.
  const prewarmRuntime = async (request: RunPayload) => {
    requests.push(request)
    if (request.userId === 'broken') throw new Error('no room')
    return { reason: 'missing_run_scope' }
  }
  service = createMivoPrewarmService(
    createLog((_, line) => logged.push(line)),
    needs,
    prewarmRuntime,
    () => time,
  )
})

it("prepares the assistant's workspace once for everybody who asks", async () => {
  // Both calls are made before the first can finish, so the second joins it: user 8 gets the
  // answer of the attempt made for user 7, and one request is recorded.
  const answers = await Promise.all([
    service.prewarmMivoRuntime({ id: 7 }),
    service.prewarmMivoRuntime({ userId: 8 }),
  ])
  expect(answers).toEqual(Array(2).fill({ attempted: true, reason: 'missing_run_scope' }))
  expect(requests).toEqual([
    {
      userId: '7',
      userContext: { id: 7 },
      channel: 'interactive',
      userMessage: '',
      projectName: 'mivo-key',
      projectPath: '/w/mivo',
      cwd: '/w/mivo',
      workspaceId: 'mivo',
    },
  ])
  // 30 seconds after the start is within the cooldown of 60.
  time += 30_000
  expect(await service.prewarmMivoRuntime()).toEqual({ attempted: false, reason: 'cooldown' })
  // Now 61 seconds have passed since the start. The refusal in between has not prolonged the
  // cooldown.
  time += 31_000
  await service.prewarmMivoRuntime()
  // The second attempt had no user context, hence 'default'.
  expect(requests.map(({ userId }) => userId)).toEqual(['7', 'default'])
})

it('never fails', async () => {
  projects = [sales]
  expect((await service.prewarmMivoRuntime()).reason).toBe('mivo_project_not_found')
  // An attempt that found no project uses up the cooldown like any other.
  expect((await service.prewarmMivoRuntime()).reason).toBe('cooldown')
  // Exactly the length of the cooldown is already enough.
  time += 60_000
  projects = [mivo]
  // The id is declared a number; the cast lets in the one user at whom the fake throws.
  const user = { id: 'broken' as unknown as number }
  expect(await service.prewarmMivoRuntime(user)).toEqual({ attempted: false, reason: 'error' })
  expect(logged).toEqual(['[MivoPrewarm] 预热失败（不影响首航）: no room'])
})

it('prewarms with the options of a run that nobody has begun', async () => {
  const { held, needs, runs, workspace, end } = createTestRuns()
  const built: unknown[] = []
  const prewarmRuntime = createPrewarmRuntime(needs, {
    ...runs,
    async buildClaudeOptions(request) {
      built.push(request)
      return { options: { model: 'm' }, projectionHash: 'h' } as ClaudeRunOptions
    },
  })
  const request = { projectName: 'sales', cwd: workspace, userMessage: '' }
  // The options are built all the same; the answer only says that no run was named to own a
  // process.
  expect(await prewarmRuntime(request)).toMatchObject({ warmed: false, reason: 'missing_run_scope' })
  expect(built).toMatchObject([{ runtime30Prewarm: true, __runtime30: { preflight: { ok: true } } }])
  const startup = expect.any(Function)
  // The call names no run, which is what keeps a process from being started.
  expect(held.warmed).toEqual([
    { startup, options: { model: 'm' }, workspaceId: 'sales', projectionHash: 'h' },
  ])

  // A folder that doesn't exist stops at the preflight.
  const nowhere = { ...request, cwd: `${workspace}/missing` }
  expect(await prewarmRuntime(nowhere)).toMatchObject({ reason: 'preflight_blocked' })
  // Still the one from the first request: a blocked prewarm builds no options.
  expect(built).toHaveLength(1)
  await end()
})
