import type { FastifyPluginAsync, FastifyRequest } from 'fastify'
import type { Environment } from '../../base/environment.ts'
import { clampLines, readLogTail, resolveDiagnosticsLogPaths } from './diagnosticsLogs.ts'
import type { HttpNeeds } from './index.ts'

interface Host {
  instanceId: string
  port(): number
}

/** Answers as soon as the server listens; the desktop shell waits for it. */
export function healthRoute(env: Environment, host: Host): FastifyPluginAsync {
  return async (app) => {
    // Too short to compress, and the first answer of all: what the compression loads for it can wait.
    app.get('/api/health', { compress: false }, async () => {
      const uptime = process.uptime()
      const buildSha = env.variables.KAVRO_BUILD_SHA?.trim()
      return {
        ok: true,
        status: 'healthy',
        timestamp: new Date().toISOString(),
        uptime,
        uptimeSec: Math.round(uptime),
        port: host.port(),
        instanceId: host.instanceId,
        version: env.appVersion,
        buildSha: buildSha && buildSha !== 'unknown' ? buildSha : null,
      }
    })
  }
}

/** What the page has to know about this server, and what helps to find out what went wrong on it. */
export function hostRoutes(env: Environment, needs: HttpNeeds, host: Host): FastifyPluginAsync {
  return async (app) => {
    app.get('/api/config', async (request) => {
      const address = addressOf(request, host.port())
      env.log.info('Config API called - Returning host:', address.host, address.protocol)
      const publicBaseUrl = env.variables.PUBLIC_BASE_URL?.trim().replace(/\/+$/, '')
      const rpcEnabled = env.variables.RPC_ENABLED === 'true'
      return {
        sessionRoomEnabled: needs.rooms.isSessionRoomEnabled(),
        serverPort: host.port(),
        publicBaseUrl: publicBaseUrl || `${address.protocol}://${address.publicHost}`,
        wsUrl: `${address.protocol === 'https' ? 'wss' : 'ws'}://${address.host}`,
        rpcEnabled,
        rpcVersion: rpcEnabled ? '2.0' : null,
        instanceId: host.instanceId,
        mailInboundEnabled: needs.mail.isMailInboundEnabled(env.variables),
      }
    })

    app.get<{ Querystring: { scope?: unknown; lines?: unknown } }>(
      '/api/diagnostics/logs',
      async ({ query }) => {
        const scope = String(query.scope ?? 'all')
          .trim()
          .toLowerCase()
        const lines = clampLines(query.lines)
        const logs: { desktop?: string; server?: string } = {}
        const paths = resolveDiagnosticsLogPaths(env.variables)
        for (const name of ['desktop', 'server'] as const) {
          if (scope === 'all' || scope === name) logs[name] = await readLogTail(paths[name], lines)
        }
        return {
          ok: true,
          scope,
          lines,
          logs,
          generatedAt: new Date().toISOString(),
          availableScopes: ['desktop', 'server'],
        }
      },
    )

    app.get('/api/metrics', async () => env.metrics.getMetricsSnapshot())
  }
}

/** How the browser reaches this server, through a reverse proxy or without one. */
function addressOf({ headers, hostname, protocol }: FastifyRequest, port: number) {
  const host = headers.host ?? `${hostname}:${port}`
  return {
    host,
    protocol: firstOf(headers['x-forwarded-proto']) ?? protocol,
    publicHost: firstOf(headers['x-forwarded-host']) ?? host,
  }
}

/** Each proxy on the way adds its own value behind the one that the browser used. */
function firstOf(header: string | string[] | undefined): string | undefined {
  return (
    String(header ?? '')
      .split(',')[0]!
      .trim() || undefined
  )
}
