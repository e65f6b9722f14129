/*
 * Compares the start of a server whose 200 workspaces hold 25 routines each with the start of one
 * whose workspaces hold none. Before those turns the busy installation runs once for a full
 * minute, and the computing it needs in that time becomes a limit of its own. Both installations
 * are files written in advance, which the servers find when they start.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Figure } from '../figure.ts'
import { computingMsOf } from '../parts/computingMsOf.ts'
import { useInstallation } from '../parts/installation.ts'
import { ownServer, startProcess } from '../parts/serverProcess.ts'
import { takeTurns } from '../takeTurns.ts'

const WORKSPACES = 200
const ROUTINES_EACH = 25
const MINUTE_MS = 60_000
/** By then every schedule is planned. */
const SETTLE_MS = 10_000

export const routines: Figure = {
  name: 'routines',
  what: 'server start with 5,000 routines in 200 workspaces',
  unit: 'ms',
  goal: { atMost: 1.5 },

  async measure() {
    const [busy, idle] = [await useWorkspaces(ROUTINES_EACH), await useWorkspaces(0)]
    const startOnce = async (variables: Record<string, string>) => {
      const server = await startProcess(ownServer, variables)
      await server.stop()
      return server.startMs
    }
    // The first time makes the databases.
    const server = await startProcess(ownServer, busy)
    await wait(SETTLE_MS)
    // Taken after the settling, so the planning of the schedules stays out. The limit of 600 ms in
    // a minute is one percent of a core.
    const before = computingMsOf(server.process)
    await wait(MINUTE_MS)
    const value = computingMsOf(server.process) - before
    await server.stop()
    const measured = await takeTurns(7, { ours: () => startOnce(busy), bare: () => startOnce(idle) })
    return { ...measured, also: [{ what: 'an idle minute takes', value, unit: 'ms of a core', below: 600 }] }
  },
}

/** An installation whose workspaces have so many routines each, none of which is due while it is measured. */
async function useWorkspaces(routinesEach: number): Promise<Record<string, string>> {
  const variables: Record<string, string> = { ...(await useInstallation()), KAVRO_LOCAL_ROUTINES: '1' }
  // Twelve hours away on the clock: at 15:30 UTC the routines are set from 3:00 to 3:24, far from
  // the few minutes of the measuring.
  const hour = (new Date().getUTCHours() + 12) % 24
  for (let workspace = 0; workspace < WORKSPACES; workspace++) {
    const folder = join(variables.WORKSPACE_PATH!, `workspace-${workspace}`)
    mkdirSync(join(folder, '.task'), { recursive: true })
    writeFileSync(join(folder, 'notes.txt'), 'So that it counts as one')
    const tasks = Array.from({ length: routinesEach }, (_, index) => ({
      id: `routine-${index}`,
      name: `Routine ${index}`,
      action: { prompt: 'Write the report' },
      schedule: { type: 'daily', time: `${hour}:${String(index).padStart(2, '0')}`, timezone: 'UTC' },
    }))
    // Without routines no task file is written, but the folder and its notes are still there, so
    // both installations have the same number of workspaces.
    if (tasks.length > 0) writeFileSync(join(folder, '.task', 'tasks.json'), JSON.stringify({ tasks }))
  }
  return variables
}
