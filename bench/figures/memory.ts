/*
 * Compares the memory of the own server with that of a bare one, each started anew for every turn
 * on the same installation, left idle and then measured.
 */
import { setTimeout as wait } from 'node:timers/promises'
import type { Figure } from '../figure.ts'
import { useInstallation } from '../parts/installation.ts'
import { memoryOf } from '../parts/memoryOf.ts'
import { bareServer, ownServer, startProcess } from '../parts/serverProcess.ts'
import { takeTurns } from '../takeTurns.ts'

/** By then everything that a server does after its start is done. */
const IDLE_MS = 3000

export const memory: Figure = {
  name: 'memory',
  what: 'memory of the idle server after its start',
  unit: 'MB',
  goal: { atMost: 3 },

  async measure() {
    const variables = await useInstallation()
    const memoryAfterStart = async (entry: URL) => {
      const server = await startProcess(entry, variables)
      await wait(IDLE_MS)
      const memory = await memoryOf(server.process)
      // Stopped only after the reading, which needs the living process, and before the next turn
      // starts another.
      await server.stop()
      return memory
    }
    return takeTurns(3, {
      ours: () => memoryAfterStart(ownServer),
      bare: () => memoryAfterStart(bareServer),
    })
  },
}
