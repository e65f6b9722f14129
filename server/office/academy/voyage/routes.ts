/*
 * Registers the voyage's HTTP routes as a Fastify plugin. The handlers ask `loadClassroom` for the
 * classroom on each request, so registering the plugin loads nothing. Bodies are parsed before
 * that, and a malformed one never reaches the classroom. Results go out in one envelope of
 * `success` and `data`, and only the offer of first tasks turns its own failure into an answer.
 */
import type { FastifyPluginAsync } from 'fastify'
import { z } from 'zod'
import type { Environment } from '../../../base/environment.ts'
import { answerErrors } from '../../../base/http/errorAnswers.ts'
import { parseInput } from '../../../base/http/parseInput.ts'
import type { Classroom } from '../classroom.ts'

const Focus = z.object({ status: z.string() })
const Confirmation = z.object({
  taskId: z.string(),
  planId: z.string(),
  manifestHash: z.string(),
  ownMaterial: z.string().optional(),
})
/**
 * Both `index` and `content` may be left out; missing content arrives as an empty string, a
 * missing index as undefined.
 */
const Improvement = z.object({
  kind: z.string(),
  index: z.number().optional(),
  content: z.string().default(''),
})
/**
 * Query values are text, hence the coercion: "20" becomes 20. Something like "abc" becomes
 * undefined instead of failing the request, just as if no limit had been given.
 */
const Funnel = z.object({ limit: z.coerce.number().optional().catch(undefined) })

/** The first voyage: how far it is, and the task with which somebody can begin. */
export function createVoyageRoutes(
  { log }: Pick<Environment, 'log'>,
  loadClassroom: () => Promise<Classroom>,
): FastifyPluginAsync {
  const success = <Data>(data: Data) => ({ success: true, data })

  return async (app) => {
    answerErrors(app, 'firstHour', log)

    app.get('/api/voyage/status', async ({ user }) =>
      success(await (await loadClassroom()).getVoyageStatus(user)),
    )
    app.get('/api/voyage/funnel', async ({ query }) =>
      success(await (await loadClassroom()).loadVoyageFunnel(parseInput(Funnel, query))),
    )
    app.post('/api/voyage/focus', async ({ body }) => {
      const { status } = parseInput(Focus, body)
      return success({ triage: await (await loadClassroom()).setTriageFocus(status) })
    })

    // Without an offer the page asks how to begin, as it does where there are no tasks.
    app.get('/api/voyage/first-tasks', async ({ user }) => {
      // The classroom is loaded inside this function, so that a failure to load it also ends as
      // null and not as an error.
      const offer = async () => (await loadClassroom()).describeFirstTaskOffer(String(user.id))
      return success(await offer().catch(() => null))
    })
    app.post('/api/voyage/first-task', async ({ body, user }) => {
      const confirmation = parseInput(Confirmation, body)
      return success(await (await loadClassroom()).confirmFirstTask(confirmation, String(user.id)))
    })
    app.post('/api/voyage/first-task/improve', async ({ body, user }) => {
      const improvement = parseInput(Improvement, body)
      return success(await (await loadClassroom()).improveFirstTask(improvement, String(user.id)))
    })
    app.post('/api/voyage/first-task/retry', async () =>
      success(await (await loadClassroom()).retryFirstTask()),
    )
    app.post('/api/voyage/first-task/close', async () =>
      success({ triage: await (await loadClassroom()).closeFirstTaskCoach() }),
    )
  }
}
