import type { FastifyError, FastifyInstance, FastifyRequest } from 'fastify'
import type { Environment } from '../../../base/environment.ts'
import { AppError, messageOf } from '../../../base/errors.ts'
import { isJsonObject } from '../../../base/jsonValues.ts'
import { checkPermission, resolvePermissionMode } from './permissionModes.ts'

/** Where the routes that administer the organisation stand. */
export const ADMINISTRATION_PATH = '/api/mivo'

export const success = <Data>(data: Data) => ({ success: true, data })

/** Who did it, as records name a signed-in person. */
export const actorOf = ({ user }: FastifyRequest): string => String(user.id)

/** The mode under which a request wants to act: it may say so in its body or its address. */
export function permissionModeOf(
  { variables }: Pick<Environment, 'variables'>,
  request: FastifyRequest,
): string {
  const [asked] = [request.body, request.query].flatMap((fields) =>
    isJsonObject(fields) && fields.permissionMode ? [fields.permissionMode] : [],
  )
  return resolvePermissionMode(asked, variables.MIVO_PERMISSION_MODE)
}

/** Refuses what the request's mode doesn't allow, or what it has not confirmed with exactly `confirm: true`. */
export function requirePermission(env: Environment, request: FastifyRequest, action: string): void {
  const confirm = isJsonObject(request.body) && request.body.confirm === true
  const verdict = checkPermission(action, permissionModeOf(env, request), confirm)
  if (verdict.allowed) return
  throw verdict.requiresConfirm
    ? new AppError('CONFIRM_REQUIRED', verdict.error, { statusCode: 400 })
    : new AppError('FORBIDDEN', verdict.error, { statusCode: 403 })
}

/**
 * Whoever administers is told what went wrong, whatever it was. A change that failed is answered 400; of the codes
 * the page only knows those of a refused permission.
 */
export function answerAdministration(app: FastifyInstance, { log }: Environment): void {
  app.setErrorHandler<FastifyError | AppError | Error>(async (error, request, reply) => {
    const own = 'statusCode' in error ? (error.statusCode ?? 500) : 500
    if (own >= 500) log.error(`${request.method} ${request.url} failed:`, error)
    const code =
      'code' in error && ['FORBIDDEN', 'CONFIRM_REQUIRED'].includes(error.code) ? error.code : undefined
    const status = request.method === 'GET' || code ? own : 400
    return reply.code(status).send({ success: false, error: messageOf(error), ...(code && { code }) })
  })
}
