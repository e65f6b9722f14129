import type { FastifyError, FastifyInstance, FastifyRequest } from 'fastify'
import { isJsonObject } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { AppError, messageOf } from '../../../base/errors.ts'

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

/** How much an administrator lets the organisation's routes do, from least to most. */
const MODES = ['assist', 'manage', 'admin']
const DEFAULT_MODE = 'manage'

interface ActionRule {
  lowestMode?: 'assist'
  needsConfirmation?: true
}

/** Whatever isn't listed wants "manage" and no confirmation. */
const ACTION_RULES: Record<string, ActionRule> = {
  create_skill: { lowestMode: 'assist' },
  create_subagent: { lowestMode: 'assist' },
  publish_skill: { needsConfirmation: true },
  rollback_skill: { needsConfirmation: true },
  delete_skill: { needsConfirmation: true },
  retire_employee: { needsConfirmation: true },
}

type PermissionVerdict = { allowed: true } | { allowed: false; requiresConfirm?: true; error: string }

/** The installation's mode, or a lower one that was asked for: nobody raises it by a word in a request. */
export function resolvePermissionMode(asked: unknown, installed: string | undefined): string {
  const levelOf = (mode: unknown) => MODES.indexOf(String(mode ?? '').toLowerCase())
  const most = levelOf(installed) < 0 ? levelOf(DEFAULT_MODE) : levelOf(installed)
  const level = levelOf(asked)
  return MODES[level < 0 ? most : Math.min(level, most)]!
}

export function checkPermission(action: string, mode: string, confirm = false): PermissionVerdict {
  const { lowestMode = DEFAULT_MODE, needsConfirmation = false } = Object.hasOwn(ACTION_RULES, action)
    ? ACTION_RULES[action]!
    : {}
  const level = MODES.indexOf(MODES.includes(mode) ? mode : DEFAULT_MODE)
  if (level < MODES.indexOf(lowestMode)) {
    return { allowed: false, error: `当前权限模式(${mode})不允许执行 ${action}` }
  }
  if (needsConfirmation && !confirm) {
    return { allowed: false, requiresConfirm: true, error: `${action} 需要显式确认(confirm=true)` }
  }
  return { allowed: true }
}
