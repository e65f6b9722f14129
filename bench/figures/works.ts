/*
 * Times handing a work to the service until the agent's turn begins, in a house with 10,000
 * finished works and in one that starts with none. The agent is a scripted turn that ends at once,
 * so the time is the service's own. Each call waits for its work to finish before it returns,
 * which leaves the house free for the next.
 */
import { join } from 'node:path'
import { createTestService } from '../../server/office/work/service/testService.ts'
import { contract, scope } from '../../server/office/work/store/testStore.ts'
import type { Figure } from '../figure.ts'
import { takeTurns, timeOf } from '../takeTurns.ts'

const FINISHED = 10_000

export const works: Figure = {
  name: 'works',
  what: 'accepting a work and starting its run, after 10,000 others; the first',
  unit: 'ms',
  goal: { atMost: 1.2 },

  async measure() {
    const [busy, idle] = [await openHouse(FINISHED), await openHouse(0)]
    try {
      return await takeTurns(30, { ours: busy.delegate, bare: idle.delegate })
    } finally {
      await Promise.all([busy.end(), idle.end()])
    }
  },
}

/** A house in which so many works are done, with an agent that needs no time. */
async function openHouse(finished: number) {
  const it = await createTestService()
  const { env, store, service } = it
  store.countActiveWorks(scope)
  const database = env.databases.open(join(env.paths.getSorvaneDir(), 'continuous-work.db'))
  // All the works go into one transaction instead of one for each step. For the idle house the
  // loop does not run and it stays empty.
  database.transaction(() => {
    for (let count = 0; count < finished; count++) {
      const { workId } = it.accept()
      store.bindQueuedRun(workId, { workspaceId: 'finance', runId: `run-${count}` })
      store.supplyWork({ workId, scope, source: 'mivo_turn', body: { material: true, items: [] } })
      store.commitResult(workId, { to: 'incomplete' })
      store.setReportState(workId, { to: 'published', messageId: `m-${count}` })
    }
  })()
  const input = await it.delegation(it.ctx())
  let asked = 0

  return {
    end: it.end,
    async delegate(): Promise<number> {
      // Resolved by the agent's turn. The promise keeps its result, so it does not matter if the
      // turn begins before the receipt is back.
      const started = Promise.withResolvers<void>()
      // Has to be queued before the work is delegated. It reads the counter only when it runs,
      // after the increase below, so the first request gets session-1.
      it.turns.push((_request, tell) => {
        started.resolve()
        tell({ type: 'session-created', sessionId: `session-${asked}` })
        tell({ type: 'claude-complete', exitCode: 0 })
      })
      const request = it.ctx('', { clientRequestId: `asked-${++asked}` })
      let workId = ''
      const value = await timeOf(async () => {
        const receipt = await service.delegateWork(request, {
          ...input,
          contract: { ...contract, period: null },
        })
        workId = receipt.workId
        await started.promise
      })
      // One at a time works in a workspace.
      while (store.getWorkForHost(workId)!.finishedAt === null) await new Promise(setImmediate)
      return value
    },
  }
}
