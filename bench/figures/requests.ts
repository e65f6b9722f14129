import { startServer } from '../../test/kit/startServer.ts'
import type { Figure } from '../figure.ts'
import { installed } from '../parts/installation.ts'
import { createRequestLoad } from '../parts/requestLoad.ts'
import { bareServer, startProcess } from '../parts/serverProcess.ts'
import { takeTurns } from '../takeTurns.ts'

const PATH = '/api/auth/user'

export const requests: Figure = {
  name: 'requests',
  what: 'a small route for somebody who is signed in',
  unit: 'a second',
  goal: { atLeast: 0.6 },

  async measure() {
    const server = await startServer(installed)
    const token = await server.signIn()
    const bare = await startProcess(bareServer)
    const load = createRequestLoad()
    try {
      return await takeTurns(15, {
        ours: () => load.measure(server.url, PATH, token),
        bare: () => load.measure(bare.url, PATH, token),
      })
    } finally {
      await Promise.all([load.end(), server.stop(), bare.stop()])
    }
  },
}
