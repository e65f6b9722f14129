/*
 * Offers the governance of experiences over HTTP. Handlers take the handle from the path and the
 * actor from the signed-in user, call the governance, and wrap the result with success. Errors
 * thrown on the way end in one shared handler, which turns them into a status, a code and a
 * message.
 */
import type { FastifyInstance } from 'fastify'
import { recordOf } from '../../../base/data/jsonValues.ts'
import { AppError, messageOf } from '../../../base/errors.ts'
import { parseInput } from '../../../base/http/parseInput.ts'
import type { Log } from '../../../base/log.ts'
import type { ExperienceGovernance } from './experienceGovernance.ts'
import { ListedHints } from './experienceTraces.ts'

interface OfExperience {
  Params: { handle: string; action: string; pendingId: string }
}

/**
 * Pending isn't among them, as it has a route of its own that carries the id of the waiting text.
 */
const ACTIONS = ['suppress', 'restore', 'confirm', 'rollback']

/** What routines have learnt, for the people who answer for it. */
export function addExperienceRoutes(app: FastifyInstance, log: Log, governance: ExperienceGovernance): void {
  const { applyExperienceAction, getGovernedExperience, listExperienceHints, listGovernedExperiences } =
    governance

  app.setErrorHandler<Error>(async (error, request, reply) => {
    const { handle } = recordOf(request.params)
    // Anything but an AppError becomes a 500; its message goes to the log and the caller gets only
    // a general text.
    const known = error instanceof AppError ? error : null
    const status = known?.statusCode ?? 500
    if (status >= 500) log.warn('[OpenViking] 履职经验治理失败:', messageOf(error))
    // What has changed meanwhile comes along, so that people can decide again.
    const isConflict = status === 409 && typeof handle === 'string'
    // A failure of this extra read is swallowed, so the conflict itself is still reported, just
    // without the experience.
    const experience = isConflict ? await getGovernedExperience(handle).catch(() => null) : null
    return reply.code(status).send({
      success: false,
      code: known?.code ?? 'EXPERIENCE_ERROR',
      error: status >= 500 ? 'Internal server error' : messageOf(error),
      ...(experience && { experience }),
    })
  })

  app.get('/governance/experiences', async () => ({ success: true, ...(await listGovernedExperiences()) }))

  app.get('/governance/experience-hints', async ({ query }) => ({
    success: true,
    hints: await listExperienceHints(parseInput(ListedHints, query)),
  }))

  app.get<OfExperience>('/governance/experiences/:handle', async ({ params }) => ({
    success: true,
    experience: await getGovernedExperience(params.handle),
  }))

  app.post<OfExperience>('/governance/experiences/:handle/:action', async ({ params, body, user }, reply) => {
    const { handle, action } = params
    if (!ACTIONS.includes(action)) return reply.code(404).send({ success: false, error: 'unknown action' })
    // An empty username falls back to the id as text, because the actor is stored as a string.
    const actor = user.username || String(user.id)
    const experience = await applyExperienceAction(handle, action, recordOf(body), actor)
    return { success: true, experience }
  })

  app.post<OfExperience>(
    '/governance/experiences/:handle/pending/:pendingId',
    async ({ params: { handle, pendingId }, body, user }) => {
      const actor = user.username || String(user.id)
      // The id from the path is spread last and so wins over a pendingId in the body.
      const decided = { ...recordOf(body), pendingId }
      return { success: true, experience: await applyExperienceAction(handle, 'pending', decided, actor) }
    },
  )
}
