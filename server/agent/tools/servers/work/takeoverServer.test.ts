/*
 * Checks what a takeover reports as its effect when it revises a work, and that the tool stops
 * working once the run is revoked. The work service is a stub that returns whatever `answer` holds
 * at the time of the call. The fake `commit` runs the act at once and collects its effect, so the
 * test can compare the answers with the effects.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestEnvironment, type TestEnvironment } from '../../../../base/testEnvironment.ts'
import { takeoverServiceContext } from '../../../../office/work/takeover/takeoverContext.ts'
import { createRunCapabilities } from '../../../runs/request/runCapabilities.ts'
import { startTestToolServer } from '../frame/testToolServer.ts'
import { createTakeoverServer, type TakeoverServerNeeds } from './takeoverServer.ts'

const runs = createRunCapabilities({ identity: { assertCurrentEpoch: () => null as never } })
let env: TestEnvironment
let server: Awaited<ReturnType<typeof startTestToolServer>>
let answer: object
let effects: unknown[]

beforeEach(async () => {
  env = createTestEnvironment()
  effects = []
  const service = { claimSessionWork: async () => answer, reviseWork: async () => answer }
  const takeovers: TakeoverServerNeeds['work']['takeovers'] = {
    async commit(_takeoverId, act) {
      const { result, effect } = await act()
      // Null is kept too, so that a call without an effect can be told from one that never came
      // here.
      effects.push(effect)
      return result
    },
  }
  const work = { continuousWorkService: service, takeovers, takeoverServiceContext }
  // The stubs have just the parts that this test reaches, hence the cast.
  const makeTools = createTakeoverServer(env.log, { runs, work } as unknown as TakeoverServerNeeds)
  server = await startTestToolServer('mivo-takeover', makeTools, { workspacePath: env.root })
})
afterEach(async () => {
  await server.end()
  await env.end()
})

test('only what has changed something counts as done by a takeover, and only while it goes on', async () => {
  const revoke = runs.registerTakeoverRun('t-run', {
    takeoverId: 'tko_1',
    kind: 'revise',
    trigger: 'mouth',
    scope: { conversationId: 's1', workspaceId: 'finance', userId: '7' },
    inboundMessageId: 'in-1',
    inboundText: '@Oza 再加一张图表',
    inboundFileRefs: [],
    localEpoch: 'epoch-1',
  })
  server.turnRef.request = runs.grantTakeoverRequest({ clientRequestId: 't-run' }, 't-run') as never
  const contract = { goal: '汇总', deliverables: ['表'], acceptance: ['对得上'] }
  // The quote stands word for word in the `inboundText` above.
  const revise = { workId: 'wk_1', baseRevision: 1, contract, basisQuotes: ['再加一张图表'] }
  answer = { status: 'unchanged', workId: 'wk_1', revision: 1 }
  expect(await server.call('revise_work', revise)).toMatchObject(answer)
  answer = { status: 'revised', workId: 'wk_1', revision: 2 }
  expect(await server.call('revise_work', revise)).toMatchObject(answer)
  // The unchanged answer gave null; the revised one gave 'wk_1:2', made of work id and revision.
  expect(effects).toEqual([null, { type: 'revision', ref: 'wk_1:2' }])

  revoke()
  expect(await server.call('revise_work', revise)).toMatchObject({ code: 'WORK_PERMISSION_REQUIRED' })
  // Still two: the permission check comes before `commit`, so the refused call has added nothing.
  expect(effects).toHaveLength(2)
})
