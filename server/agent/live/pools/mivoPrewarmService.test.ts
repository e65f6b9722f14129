/*
 * Runs the service against a clock, a project list and a runs object that the tests control. The
 * clock moves only when a test adds to `time`, so the cooldown can be checked to the second.
 * Requests and log lines are collected to show what was passed on.
 */
import { beforeEach, expect, it } from 'vitest'
import { createLog } from '../../../base/log.ts'
import { isMivoProject, type KnownProject } from '../../permissions/actors/actorScope.ts'
import type { RunPayload } from '../../runs/request/runRequest.ts'
import { createMivoPrewarmService, type MivoPrewarmService } from './mivoPrewarmService.ts'

const sales: KnownProject = { id: 'sales', name: 'sales-key', fullPath: '/w/sales' }
const mivo: KnownProject = { id: 'mivo', name: 'mivo-key', fullPath: '/w/mivo', type: 'mivo' }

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
  const needs = {
    catalogue: { listProjectsMetadata: async () => projects },
    permissions: { isMivoProject },
    runs: {
      async prewarmRuntime(request: RunPayload) {
        requests.push(request)
        // Only the user "broken" makes the run fail; the others get an ordinary reason back.
        if (request.userId === 'broken') throw new Error('no room')
        return { reason: 'missing_run_scope' }
      },
    },
  }
  service = createMivoPrewarmService(
    createLog((_, line) => logged.push(line)),
    needs,
    () => time,
  )
})

it("prepares the assistant's workspace once for everybody who asks", async () => {
  // Both calls come before the first has finished, so the second joins it: two equal answers, but
  // one request, made for user 7 alone.
  const answers = await Promise.all([
    service.prewarmMivoRuntime({ id: 7 }),
    service.prewarmMivoRuntime({ userId: 8 }),
  ])
  expect(answers).toEqual(Array(2).fill({ attempted: true, reason: 'missing_run_scope' }))
  expect(requests).toEqual([
    {
      ...{ userId: '7', userContext: { id: 7 }, channel: 'interactive', userMessage: '' },
      ...{ projectName: 'mivo-key', projectPath: '/w/mivo', cwd: '/w/mivo', workspaceId: 'mivo' },
    },
  ])
  // Half a minute after the start is still within the cooldown; the next step makes it 61 seconds,
  // and a request goes out again, for "default" because no user was given.
  time += 30_000
  expect(await service.prewarmMivoRuntime()).toEqual({ attempted: false, reason: 'cooldown' })
  time += 31_000
  await service.prewarmMivoRuntime()
  expect(requests.map(({ userId }) => userId)).toEqual(['7', 'default'])
})

it('never fails', async () => {
  projects = [sales]
  expect((await service.prewarmMivoRuntime()).reason).toBe('mivo_project_not_found')
  // A search that found no project has used up the cooldown too.
  expect((await service.prewarmMivoRuntime()).reason).toBe('cooldown')
  // Exactly 60 seconds are enough, since only a shorter time is refused.
  time += 60_000
  projects = [mivo]
  const user = { id: 'broken' as unknown as number }
  expect(await service.prewarmMivoRuntime(user)).toEqual({ attempted: false, reason: 'error' })
  expect(logged).toEqual(['[MivoPrewarm] 预热失败（不影响首航）: no room'])
})
