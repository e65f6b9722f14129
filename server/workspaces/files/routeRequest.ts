import type { FastifyRequest } from 'fastify'
import { recordOf } from '../../base/data/jsonValues.ts'

/** The prefix of every route about one workspace's files. */
export const PROJECT_PATH = '/api/projects/:projectName'

export interface OfProject {
  Params: { projectName: string }
}

/** Who asks, and about which workspace. */
export function callerOf({ params, user }: Pick<FastifyRequest<OfProject>, 'params' | 'user'>) {
  return { projectName: params.projectName, userId: String(user.id), actor: user.username || 'system' }
}

/** The members of a JSON body, or of none: what is missing is told route by route. */
export function bodyOf({ body }: FastifyRequest): Record<string, unknown> {
  return recordOf(body)
}
