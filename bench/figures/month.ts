import { setTimeout as wait } from 'node:timers/promises'
import { startScriptedModel } from '../../test/kit/scriptedModel.ts'
import { type RunningServer, startServer } from '../../test/kit/startServer.ts'
import type { Figure } from '../figure.ts'
import { computingMsOf } from '../parts/computingMsOf.ts'
import { installed } from '../parts/installation.ts'
import { repeatRun } from '../parts/month.ts'
import { takeTurns, timeOf } from '../takeTurns.ts'

const MINUTES = 30 * 24 * 60
/** By then a server has done what follows its start, or the end of a run. */
const SETTLING_MS = 2500
const HEALTH_EVERY_MS = 50
const RUNS = '/api/workspace-tasks/watch'

export const month: Figure = {
  name: 'month',
  what: 'computing for a run, after a month of one each minute',
  unit: 'ms',
  goal: { atMost: 1.3 },

  async measure() {
    const model = await startScriptedModel(() => 'All is well')
    const address = { ANTHROPIC_BASE_URL: model.url, ANTHROPIC_API_KEY: 'any' }
    const [busy, idle] = [await useRoutine(address, MINUTES), await useRoutine(address, 1)]
    const health = watchHealth([busy.server, idle.server])
    try {
      const before = computingMsOf(busy.server.process)
      await busy.server.json('GET', '/api/projects')
      const listing = computingMsOf(busy.server.process) - before
      const measured = await takeTurns(7, {
        ours: () => costOfRun(busy.server),
        bare: () => costOfRun(idle.server),
      })
      const path = `/api/projects/${encodeURIComponent(busy.key)}`
      const deletion = await timeOf(() =>
        busy.server.json('DELETE', path, { deleteWorkspace: true, force: true }),
      )
      const also = [
        { what: 'first list', value: listing, unit: 'ms of a core', below: 1000 },
        { what: 'slowest health', value: health.end(), unit: 'ms', below: 500 },
        { what: 'deletion', value: deletion / 1000, unit: 's', below: 30 },
      ]
      return { ...measured, also }
    } finally {
      health.end()
      await busy.server.stop()
      await idle.server.stop()
      await model.close()
    }
  },
}

/** A server that has just started on a workspace whose routine has run so often. */
async function useRoutine(address: Record<string, string>, runs: number) {
  const server = await startServer({ ...installed, ...address, KAVRO_LOCAL_ROUTINES: '1' })
  await server.signIn()
  const workspace = await server.addWorkspace('watch')
  const schedule = { type: 'daily', time: `${(new Date().getUTCHours() + 12) % 24}:00`, timezone: 'UTC' }
  const routine = { id: 'look', name: 'look', schedule, action: { prompt: 'Is all well?' } }
  await server.json('POST', `${RUNS}/tasks`, routine)
  await costOfRun(server)
  await server.stop()
  repeatRun(server.variables, workspace, runs)

  // The first start finds what an earlier release has left, and the second what this one has.
  const first = await server.restart()
  await first.signIn()
  await first.json('GET', '/api/projects')
  await first.stop()
  const second = await first.restart()
  await second.signIn()
  await wait(SETTLING_MS)
  return { server: second, key: workspace.key }
}

/** In milliseconds of a core; what the agent program needs is the same everywhere. */
async function costOfRun(server: RunningServer): Promise<number> {
  const before = computingMsOf(server.process)
  const { id } = await server.json('POST', `${RUNS}/tasks/look/run`)
  for (let status = 'queued'; status !== 'success'; await wait(100)) {
    status = (await server.json('GET', `${RUNS}/runs/${id}`)).status
    if (['failed', 'timeout'].includes(status)) throw new Error('The routine has failed')
  }
  await wait(SETTLING_MS)
  return computingMsOf(server.process) - before
}

/** Asks both servers all the time, so that it costs both the same; the end tells the longest wait. */
function watchHealth(servers: readonly RunningServer[]) {
  let longest = 0
  let isOver = false
  for (const server of servers) {
    void (async () => {
      while (!isOver) {
        const waited = await timeOf(() => server.request('GET', '/api/health').catch(() => {}))
        longest = Math.max(longest, waited)
        await wait(HEALTH_EVERY_MS)
      }
    })()
  }
  return {
    end() {
      isOver = true
      return longest
    },
  }
}
