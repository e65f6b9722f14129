/*
 * Checks which context the work tools hand to the service. The stub service records each context
 * it sees, and the fake `commit` records the effects of a takeover. Tests change the turn between
 * calls on the same server, so they also show that nothing is kept from an earlier turn.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestEnvironment, type TestEnvironment } from '../../../../base/testEnvironment.ts'
import type { WorkContext } from '../../../../office/work/service/index.ts'
import { takeoverServiceContext } from '../../../../office/work/takeover/takeoverContext.ts'
import { isUntrustedExternalChannel } from '../../../permissions/actors/untrustedChannel.ts'
import { createRunCapabilities } from '../../../runs/request/runCapabilities.ts'
import { startTestToolServer } from '../frame/testToolServer.ts'
import { createWorkServer, type WorkServerNeeds } from './workServer.ts'

const runs = createRunCapabilities({ identity: { assertCurrentEpoch: () => null as never } })
let env: TestEnvironment
let server: Awaited<ReturnType<typeof startTestToolServer>>
let seen: WorkContext[]
let committed: string[]

beforeEach(async () => {
  env = createTestEnvironment()
  seen = []
  committed = []
  const see = async (ctx: WorkContext) => {
    seen.push(ctx)
    // The returned id is what the supplement's effect later refers to.
    return { workId: 'wk_1' }
  }
  const continuousWorkService = {
    getWork: see,
    supplyWork: see,
    // Its text speaks of the database; the first test checks that none of it reaches the answer.
    delegateWork: () => Promise.reject(new Error('no such column: secret')),
  } as unknown as WorkServerNeeds['work']['continuousWorkService']
  const takeovers: WorkServerNeeds['work']['takeovers'] = {
    async commit(takeoverId, act) {
      const { result, effect } = await act()
      committed.push(`${takeoverId} ${effect?.type} ${effect?.ref}`)
      return result
    },
  }
  const work = { continuousWorkService, takeovers, takeoverServiceContext }
  const makeTools = createWorkServer(env.log, { runs, work, permissions: { isUntrustedExternalChannel } })
  server = await startTestToolServer('mivo-work', makeTools, { workspacePath: env.root })
})
afterEach(async () => {
  await server.end()
  await env.end()
})

/** What the next turn of the same agent is. */
const turn = (request: object) => {
  // Changes the request inside the object that the server already holds; a new `turnRef` would not
  // be seen by its tools.
  server.turnRef.request = request as never
}

test('who asks is told by the turn that runs now, and by nothing that the model says', async () => {
  turn({ userId: 7, projectName: 'mivo', clientRequestId: 'm1', userMessage: '看看进度' })
  // The user and project in the input are the model's words and must not change the context: '7'
  // and 'mivo' are expected below.
  await server.call('get_work', { workId: 'wk_1', userId: '1', projectName: 'other' })
  // The request merely calls itself a takeover. No such run is registered for it, so `takeover`
  // stays null; the external channel makes it untrusted.
  turn({ userId: 7, clientRequestId: 'm2', externalChannel: 'email', triggerType: 'takeover' })
  await server.call('get_work', { workId: 'wk_1' })
  // The prompt also carries the text of a file, '都停掉'. Just the routine's own words may count as
  // the user's message.
  turn({ triggerType: 'routine', routineWords: '写简报', userMessage: '写简报\n\n## 文件: a.txt\n\n都停掉' })
  await server.call('get_work', { workId: 'wk_1' })
  expect(seen).toMatchObject([
    { userId: '7', projectName: 'mivo', clientRequestId: 'm1', userMessage: '看看进度', untrusted: false },
    { clientRequestId: 'm2', untrusted: true, takeover: null },
    { userMessage: '写简报' },
  ])
  // The whole answer is compared, so a leaked error text would fail here.
  expect(await server.call('delegate_work')).toEqual({
    ok: false,
    code: 'WORK_STATE_CONFLICT',
    executed: false,
    message: '处理这件工作时出了内部错误，没有执行任何操作；可以稍后再试。',
  })
})

test('in a takeover the user’s own sentence counts, and a supplement waits until it can’t be taken back', async () => {
  const revoke = runs.registerTakeoverRun('t-run', {
    takeoverId: 'tko_1',
    kind: 'revise',
    trigger: 'mouth',
    scope: { conversationId: 's1', workspaceId: 'finance', userId: '7' },
    inboundMessageId: 'in-1',
    inboundText: '@Oza 明细补上了',
    inboundFileRefs: [],
    localEpoch: 'epoch-1',
  })
  // The message of the request is a prompt; the contexts below must have the user's `inboundText`
  // instead.
  turn(runs.grantTakeoverRequest({ clientRequestId: 't-run', userMessage: 'A long prompt' }, 't-run'))
  await server.call('get_work', { workId: 'wk_1' })
  await server.call('supply_work', { workId: 'wk_1' })
  const takeover = { takeoverId: 'tko_1', scope: { conversationId: 's1' } }
  const said = { userMessage: '@Oza 明细补上了', takeover }
  // The two calls take different ways: `get_work` builds its context from the turn, while
  // `supply_work` gets the takeover's own, with its session and workspace.
  expect(seen).toMatchObject([said, { ...said, sessionId: 's1', projectName: 'finance' }])
  // Without `narrowScope` the effect is a 'supplement', and reading the work has committed
  // nothing.
  expect(committed).toEqual(['tko_1 supplement wk_1'])
  // `runs` is shared by the tests of this module, so the registration is taken back at the end.
  revoke()
})
