/*
 * Runs `createSockets` behind an HTTP server on a free loopback port, with simple doubles for
 * accounts and chat. Tests open pages through `open` and change the course of things through
 * `chat` and `ended`, both read anew at each call. `presence` and `env.logged` keep what happened,
 * and `end` has to be called to release the port.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { openChatSocket } from '../../../test/kit/chatSocket.ts'
import type { Variables } from '../../base/processes/processes.ts'
import { createTestEnvironment } from '../../base/testEnvironment.ts'
import { asNeighbours } from '../../base/testNeighbours.ts'
import type { SocketUser } from '../accounts/sessionGuard.ts'
import type { ChatSocket } from './endpoint.ts'
import { createSockets, type SocketsNeeds } from './index.ts'
import type { WsMessage } from './wsPayload.ts'

/** The sockets of a real server; "key-7" signs user 7 in. */
export async function createTestSockets(variables: Variables = {}) {
  const env = createTestEnvironment(variables)
  const presence: string[] = []
  const chat = {
    handleMessage: (_socket: ChatSocket, _message: WsMessage): unknown => undefined,
    reportPresence(_socket: ChatSocket, _event: 'open' | 'close') {},
  }
  /** Tokens that are good for nothing any more. */
  const ended = new Set<string>()
  const userOf = (token: string | null | undefined) => {
    // "key-7" gives 7; a missing or different token gives NaN, which counts as no user, as does 0.
    const id = Number(/^key-(\d+)$/.exec(token ?? '')?.[1])
    return id && !ended.has(token!) ? ({ id, userId: id, username: `user ${id}` } as SocketUser) : null
  }
  const needs = asNeighbours<SocketsNeeds>({
    accounts: {
      authenticateWebSocket: userOf,
      // Looks the token up at every call, so adding it to `ended` also affects sockets that are
      // already open.
      followWebSocket: (token) => async () => userOf(token),
      // Without a configured key the expected value is null, just what a query without `apiKey`
      // yields.
      isApiKey: (key) => key === (variables.API_KEY ?? null),
    },
    chat: {
      // Goes through `chat` at call time, so a test can swap the handler after the server has
      // started.
      handleMessage: (socket, message) => chat.handleMessage(socket, message),
      reportPresence(socket, event) {
        chat.reportPresence(socket, event)
        const { user, clientInstanceKey } = socket
        // The count is taken after the socket was registered or removed, so a close line tells how
        // many tabs are left.
        presence.push(`${clientInstanceKey} ${event}, ${sockets.countChatClients(user.userId)} open`)
      },
    },
  })
  const sockets = createSockets(env, needs)
  const httpServer = createServer()
  sockets.attach(httpServer)
  await once(httpServer.listen(0, '127.0.0.1'), 'listening')
  const address = `ws://127.0.0.1:${(httpServer.address() as AddressInfo).port}`

  return {
    env,
    sockets,
    httpServer,
    address,
    presence,
    chat,
    ended,
    // The query comes last and may replace the token.
    open: (userId: number, query: Record<string, string> = {}) =>
      openChatSocket(`${address}/ws`, { token: `key-${userId}`, ...query }),
    async end() {
      // Sockets go first, since open ones would keep the HTTP server from closing.
      await sockets.close()
      httpServer.close()
      await env.end()
    },
  }
}

export type TestSockets = Awaited<ReturnType<typeof createTestSockets>>
