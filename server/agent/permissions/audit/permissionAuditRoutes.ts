import type { FastifyPluginAsync } from 'fastify'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { summarizePermissionAudit } from './permissionAuditSummary.ts'

const DAY_MS = 86_400_000

export function createPermissionAuditRoutes(env: Environment): FastifyPluginAsync {
  return async (app) => {
    app.get<{ Querystring: { days?: unknown; conversationId?: unknown } }>(
      '/api/permissions/audit/summary',
      async ({ query }, reply) => {
        const days = Math.min(90, Math.max(1, Number(query.days) || 7))
        const { conversationId } = query
        try {
          const summary = await summarizePermissionAudit(env, {
            sinceMs: Date.now() - days * DAY_MS,
            conversationId: typeof conversationId === 'string' ? conversationId : null,
          })
          return { days, ...summary }
        } catch (error) {
          env.log.error('[PermissionAudit] summary failed', error)
          return reply.code(500).send({ error: messageOf(error) || 'summary failed' })
        }
      },
    )
  }
}
