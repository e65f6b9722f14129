import { randomUUID } from 'node:crypto'
import { type AddressInfo, Socket } from 'node:net'
import Fastify, { type FastifyInstance, type FastifyPluginAsync } from 'fastify'
import helmet from 'helmet'
import type { Rooms } from '../../agent/rooms/index.ts'
import type { Environment } from '../../base/environment.ts'
import { answerErrors } from '../../base/http/errorAnswers.ts'
import { BUNDLE_PREVIEW_ROUTE } from '../../base/http/htmlPreviews.ts'
import { isUnderDesktopShell } from '../../base/installation/desktopShell.ts'
import type { Variables } from '../../base/processes/processes.ts'
import { commaSeparated } from '../../base/text/commaSeparated.ts'
import type { Accounts } from '../accounts/index.ts'
import { logAccess } from './accessLog.ts'
import { acceptBodies } from './bodyParsers.ts'
import { tellFullDisk } from './fullDisk.ts'
import { healthRoute, hostRoutes } from './hostRoutes.ts'
import { listeningAt } from './listeningAt.ts'
import { allowAnyOrigin, guardOrigins, guardSignIn } from './originPolicy.ts'
import { productionConfig } from './productionConfig.ts'
import { serveWebPage } from './webPage.ts'

export interface HttpNeeds {
  accounts: Pick<Accounts, 'validateApiKey' | 'authenticateToken'>
  rooms: Pick<Rooms, 'isSessionRoomEnabled'>
  mail: { isMailInboundEnabled(variables: Variables): boolean }
}

/** The routes of the subsystems, by what a request has to pass before it reaches them. */
export interface Mounts {
  /** Also for pages without an origin of their own, such as sandboxed previews. */
  beforeOriginGate: FastifyPluginAsync[]
  /** Without a session: these check credentials of their own, or need none. */
  open: FastifyPluginAsync[]
  /** How people get in: closed to the pages of other websites, whatever else these may do. */
  signIn: FastifyPluginAsync[]
  signedIn: FastifyPluginAsync[]
}

export interface Http {
  /** Names this running server, in its answers and to its neighbours. */
  instanceId: string
  /** Puts everything in place that a request passes; the answer takes requests once `listen` is called. */
  build(mounts: Mounts): Promise<FastifyInstance>
  /** Answers the address under which the server can be opened on this machine. */
  listen(): Promise<string>
  /** Takes no further requests and gives the running ones a moment to finish. */
  close(): Promise<void>
}

const DEFAULT_PORT = 3001
/** Pages and shells wait for the end of the server; event streams would never end by themselves. */
const CLOSING_LIMIT_MS = 1000

export function createHttp(env: Environment, needs: HttpNeeds): Http {
  const { variables, log } = env
  const instanceId = randomUUID()
  let app: FastifyInstance | undefined

  function port(): number {
    const address = app?.server.address() as AddressInfo | null | undefined
    return address?.port ?? Number(variables.PORT || DEFAULT_PORT)
  }

  async function build(mounts: Mounts): Promise<FastifyInstance> {
    const isProduction = variables.NODE_ENV === 'production'
    const { timeout } = productionConfig.performance
    app = Fastify({
      bodyLimit: productionConfig.bodyLimit,
      // Some clients offer HTTP/2 with every request; only a socket is worth an upgrade.
      http: { shouldUpgradeCallback: (request) => request.headers.upgrade?.toLowerCase() === 'websocket' },
      keepAliveTimeout: timeout.keepAlive,
      connectionTimeout: timeout.server,
      // Anybody could claim to be a proxy, and to speak for another client with every request.
      trustProxy: isProduction && ['loopback', ...commaSeparated(variables.TRUSTED_PROXIES)],
      // A shown page names what it likes; what can't be decoded still has to reach the route and its answer.
      rewriteUrl: ({ url = '/' }) =>
        url.startsWith(`${BUNDLE_PREVIEW_ROUTE}/`) ? url.replaceAll('%', '%25') : url,
      // The key of a workspace is made of its whole path.
      routerOptions: { maxParamLength: 4096 },
      schemaController: { compilersFactory: { buildValidator: refuseSchema, buildSerializer: refuseSchema } },
    })
    app.server.headersTimeout = timeout.headers
    answerErrors(app, 'plain', log)
    app.addHook('onResponse', ({ method, originalUrl }, { statusCode, elapsedTime }, done) => {
      env.debug('[HTTP]', method, originalUrl, statusCode, `${Math.round(elapsedTime)} ms`)
      done()
    })
    tellFullDisk(app, env)
    acceptBodies(app)
    if (isProduction) {
      addSecurityHeaders(app)
      if (variables.ENABLE_COMPRESSION !== 'false') {
        const { default: compress } = await import('@fastify/compress')
        await app.register(compress, { globalDecompression: false })
      }
      await logAccess(app, env)
      const { limitRates } = await import('./rateLimits.ts')
      await limitRates(app, variables)
    }

    for (const routes of mounts.beforeOriginGate) await app.register(routes)
    await app.register(async (gated) => {
      await (isProduction ? guardOrigins(gated, env) : allowAnyOrigin(gated))
      const host = { instanceId, port }
      for (const routes of [healthRoute(env, host), ...mounts.open]) await gated.register(routes)
      await gated.register(async (signIn) => {
        await guardSignIn(signIn, env)
        for (const routes of mounts.signIn) await signIn.register(routes)
      })
      await gated.register(async (signedIn) => {
        const { accounts } = needs
        signedIn.addHook('onRequest', accounts.validateApiKey)
        signedIn.addHook('onRequest', accounts.authenticateToken)
        for (const routes of [hostRoutes(env, needs, host), ...mounts.signedIn])
          await signedIn.register(routes)
      })
      serveWebPage(gated, variables)
    })
    await app.ready()
    return app
  }

  async function listen(): Promise<string> {
    if (!app) throw new Error('The server has to be built before it can listen')
    const isForOthers = variables.NODE_ENV === 'production' && !isUnderDesktopShell(variables)
    const host = variables.HOST || (isForOthers ? '0.0.0.0' : '127.0.0.1')
    await app.listen({ host, port: port() })
    if (isForOthers) log.info(`Listening at ${listeningAt(app.server.address() as AddressInfo).join(', ')}`)
    const shown = host === '0.0.0.0' || host === '::' ? '127.0.0.1' : host
    return `http://${shown.includes(':') ? `[${shown}]` : shown}:${port()}`
  }

  async function close(): Promise<void> {
    if (!app) return
    log.info('🔌 Closing HTTP server...')
    const { server } = app
    // A connection that becomes free while others still answer would otherwise be kept for the next request.
    const sweep = setInterval(() => server.closeIdleConnections(), 20)
    const limit = setTimeout(() => server.closeAllConnections(), CLOSING_LIMIT_MS)
    try {
      await app.close()
    } finally {
      clearInterval(sweep)
      clearTimeout(limit)
    }
    log.info('✅ HTTP server closed')
  }

  return { instanceId, build, listen, close }
}

/** Routes parse their input with `parseInput`; the library's own compilers would be a twentieth of the start. */
function refuseSchema(): never {
  throw new Error('This server has no use for the schema of a route: its input is parsed with parseInput')
}

/**
 * The headers are the same for every answer, so they are worked out once: doing it for each request costs
 * half of what the server can answer. A route's own header of the same name takes their place.
 */
function addSecurityHeaders(app: FastifyInstance): void {
  // To import it would also load the web client that stands in it, a thirtieth of the whole start.
  const { IncomingMessage, ServerResponse } = process.getBuiltinModule('node:http')
  const sample = new ServerResponse(new IncomingMessage(new Socket()))
  helmet(productionConfig.security.helmet)(sample.req, sample, () => {})
  const headers = { ...sample.getHeaders() }
  app.addHook('onRequest', (_request, reply, done) => {
    reply.headers(headers)
    done()
  })
}
