/*
 * Compares how long the own server and a bare one take to start on the same installation. Each
 * turn stops its process before the next begins, so no two run at once. At a bare 50 ms, ours may
 * take 200.
 */
import type { Figure } from '../figure.ts'
import { useInstallation } from '../parts/installation.ts'
import { bareServer, ownServer, startProcess } from '../parts/serverProcess.ts'
import { takeTurns } from '../takeTurns.ts'

export const start: Figure = {
  name: 'start',
  what: 'server start until it answers, on an installation in use',
  unit: 'ms',
  goal: { atMost: 4 },

  async measure() {
    const variables = await useInstallation()
    const startOnce = async (entry: URL) => {
      const server = await startProcess(entry, variables)
      await server.stop()
      return server.startMs
    }
    return takeTurns(11, { ours: () => startOnce(ownServer), bare: () => startOnce(bareServer) })
  },
}
