/*
 * Puts the same load on one route of the own server and of a bare one, with the same token. More
 * is better here, so the goal is a lower bound: at a bare 10,000 a second, ours has to reach
 * 6,000.
 */
import type { Figure } from '../figure.ts'
import { besideBareServer } from '../parts/besideBareServer.ts'
import { createRequestLoad } from '../parts/requestLoad.ts'
import { takeTurns } from '../takeTurns.ts'

const PATH = '/api/auth/user'

export const requests: Figure = {
  name: 'requests',
  what: 'a small route for somebody who is signed in',
  unit: 'a second',
  goal: { atLeast: 0.6 },

  measure: () =>
    besideBareServer(async (server, bare, token) => {
      const load = createRequestLoad()
      try {
        return await takeTurns(15, {
          ours: () => load.measure(server.url, PATH, token),
          bare: () => load.measure(bare.url, PATH, token),
        })
      } finally {
        await load.end()
      }
    }),
}
