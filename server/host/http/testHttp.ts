/*
 * Sets up the production HTTP front with stubs for accounts, rooms and mail, so that a test can
 * send requests to its own routes through the real hooks. Building does not listen on a port.
 */
import type { Variables } from '../../base/processes/processes.ts'
import { createTestEnvironment } from '../../base/testEnvironment.ts'
import { createHttp, type Mounts } from './index.ts'

/** The whole HTTP front around some routes; "Bearer anna" is signed in. */
export async function createTestHttp(variables: Variables = {}, mounts: Partial<Mounts> = {}) {
  // The caller's variables come last and win, NODE_ENV included.
  const env = createTestEnvironment({ PORT: '0', NODE_ENV: 'production', ...variables })
  const http = createHttp(env, {
    accounts: {
      validateApiKey: (_request, _reply, done) => done(),
      authenticateToken(request, reply, done) {
        if (request.headers.authorization === 'Bearer anna') done()
        else reply.code(401).send({ error: 'Who?' })
      },
    },
    rooms: { isSessionRoomEnabled: () => true },
    mail: { isMailInboundEnabled: () => false },
  })
  const app = await http.build({ beforeOriginGate: [], open: [], signIn: [], signedIn: [], ...mounts })
  return {
    env,
    http,
    app,
    // The front goes first, since closing it still writes to the environment's log.
    async end() {
      await http.close()
      await env.end()
    },
  }
}

export type TestHttp = Awaited<ReturnType<typeof createTestHttp>>
