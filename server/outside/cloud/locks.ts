import type { FastifyReply, FastifyRequest } from 'fastify'
import { AppError } from '../../base/errors.ts'
import type { Variables } from '../../base/processes/processes.ts'

const LOCKED = '当前配置由 Kavro Cloud 企业模板统一下发，不能在本实例手动修改。'
const OFF = ['0', 'false', 'off', 'no', 'disabled']

export type Locks = ReturnType<typeof createLocks>

/** What the organisation configures isn't changed by its members. */
export function createLocks(variables: Variables) {
  /** Stands before routes that change the configuration as a whole: members are refused. */
  async function requireLocalConfigMutable(
    request: FastifyRequest,
    reply: FastifyReply,
  ): Promise<FastifyReply | undefined> {
    if (request.user.auth_mode !== 'kavro-cloud') return undefined
    return reply.code(423).send({ success: false, error: LOCKED })
  }

  return {
    requireLocalConfigMutable,

    /**
     * Stands before routes that change a single entry. Members may have entries of their own beside the
     * delivered ones, so the owner of the entries decides; with the entry lock off, members change none.
     */
    async requireMutableEntry(
      request: FastifyRequest,
      reply: FastifyReply,
    ): Promise<FastifyReply | undefined> {
      const isLockedByEntry = !OFF.includes((variables.KAVRO_LOCAL_MCP_ENTRY_LOCK ?? '').trim().toLowerCase())
      return isLockedByEntry ? undefined : requireLocalConfigMutable(request, reply)
    },

    /** Fails for a binding that the organisation has delivered. */
    assertBindingMutable(binding: { id?: unknown; source?: unknown } | null | undefined): void {
      if (binding?.source !== 'kavro-cloud') return
      const id = typeof binding.id === 'string' ? binding.id : ''
      throw new AppError('KAVRO_ENTRY_LOCKED', `${LOCKED}（${id}）`, { statusCode: 423 })
    },
  }
}
