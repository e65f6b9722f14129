/*
 * Translates HTTP requests into calls on the standing instructions and their lists into JSON.
 * Every handler takes the owner from the request's user and not from path or body, so
 * `request.user` must be set before a handler runs. Input is only brought into shape here; whether
 * it is acceptable is decided by the store, whose refusals are thrown and turned into replies by
 * the one error handler. Each change answers with the whole list as it stands afterwards.
 */
import type { FastifyError, FastifyPluginAsync, FastifyRequest } from 'fastify'
import { z } from 'zod'
import type { Environment } from '../../../base/environment.ts'
import { AppError, messageOf } from '../../../base/errors.ts'
import { parseInput } from '../../../base/http/parseInput.ts'
import type { InstructionList, StandingInstruction, StandingInstructions } from './standingInstructions.ts'

const PATH = '/api/standing-instructions'
/**
 * The page gets the 30 newest versions, fewer than the store keeps.
 */
const VERSIONS_SHOWN = 30
const ID_CHARS = 64

/**
 * An id that is too long is cut, not refused. The store's own ids have 20 characters, so a cut one
 * matches nothing and ends as "not found".
 */
const Instruction = z.object({ id: z.string().transform((id) => id.slice(0, ID_CHARS)) })
/**
 * A missing text or one that is no string becomes empty, so the store refuses it with its own
 * words for the user.
 */
const Wording = z.object({ text: z.string().catch('') })
/**
 * Left unchecked on purpose of the type: the store takes 3 as well as "3" and refuses the rest
 * with its own code.
 */
const Version = z.object({ version: z.unknown().optional() })

/**
 * What somebody has told the assistant to do from now on, in their settings. They take back, reword and restore; what is
 * new they say to the assistant itself. Everybody only ever reaches their own list.
 */
export function createInstructionRoutes(
  { log }: Pick<Environment, 'log'>,
  instructions: StandingInstructions,
): FastifyPluginAsync {
  return async (app) => {
    // Fastify keeps this handler to the plugin's own scope, so routes registered beside it aren't
    // affected.
    app.setErrorHandler<FastifyError | AppError | Error>(async (error, _request, reply) => {
      if (error instanceof AppError) {
        // Of the details only the usage goes out. The violations and the id of a twin stay on the
        // server.
        const { code, message, statusCode, details: { usage } = {} } = error
        return reply.code(statusCode).send({ ok: false, code, error: message, ...(usage ? { usage } : {}) })
      }
      log.error('[StandingInstructions] route failed', messageOf(error))
      return reply.code(500).send({ ok: false, error: '读取长期吩咐失败' })
    })

    app.get(PATH, async (request) => {
      const owner = ownerOf(request)
      const versions = instructions.versions(owner, { limit: VERSIONS_SHOWN })
      return { ...toAnswer(instructions.list(owner)), versions }
    })

    app.post(`${PATH}/:id/revoke`, async (request) => {
      const { id } = parseInput(Instruction, request.params)
      return toAnswer(instructions.revoke(ownerOf(request), id, byOwner(request)))
    })

    app.post(`${PATH}/:id/restore`, async (request) => {
      const { id } = parseInput(Instruction, request.params)
      return toAnswer(instructions.restore(ownerOf(request), id, byOwner(request)))
    })

    app.put(`${PATH}/:id`, async (request) => {
      const { id } = parseInput(Instruction, request.params)
      const { text } = parseInput(Wording, request.body ?? {})
      return toAnswer(instructions.edit(ownerOf(request), id, text, byOwner(request)))
    })

    app.post(`${PATH}/rollback`, async (request) => {
      // A request without a body counts as an empty object, so the missing version is refused by
      // the store.
      const { version } = parseInput(Version, request.body ?? {})
      return toAnswer(instructions.rollback(ownerOf(request), version, byOwner(request)))
    })
  }
}

const ownerOf = ({ user }: FastifyRequest) => String(user.id)
/**
 * The id goes into the actor, for example "owner:7", and so into both the version and the audit
 * log.
 */
const byOwner = (request: FastifyRequest) => ({ actor: `owner:${ownerOf(request)}` })

/**
 * `changed`, `result` and `recentlyRevoked` are left out: revoking twice answers just like
 * revoking once, and `revoked` holds the old ones too.
 */
function toAnswer({ version, active, revoked, usage }: InstructionList) {
  return { ok: true, version, active: active.map(inForce), revoked: revoked.map(withdrawn), usage }
}

const inForce = ({ id, text, quote, origin, created_at, updated_at }: StandingInstruction) => ({
  id,
  text,
  quote,
  origin,
  createdAt: created_at,
  updatedAt: updated_at,
})

/**
 * A withdrawn instruction goes out without its quote, and with the time of its withdrawal in place
 * of the last change.
 */
const withdrawn = ({ id, text, origin, created_at, revoked_at }: StandingInstruction) => ({
  id,
  text,
  origin,
  createdAt: created_at,
  revokedAt: revoked_at,
})
