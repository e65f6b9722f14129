/*
 * Answers the requests for setup status, registration, login, password change, the current user
 * and logout. The plugins come in two sets: openRoutes take callers without a session, while
 * routes read request.user and so need the session check to run first. Handlers refuse by throwing
 * a refusal, which reporting lets through; other errors it logs and turns into INTERNAL_ERROR.
 * Passwords are hashed or compared asynchronously, so what was read from userDb before such a wait
 * is checked again before writing.
 */
import type { FastifyPluginAsync, FastifyReply, FastifyRequest } from 'fastify'
import { z } from 'zod'
import type { Database } from '../../base/data/databases.ts'
import type { Environment } from '../../base/environment.ts'
import { AppError, codeOf } from '../../base/errors.ts'
import { answerErrors } from '../../base/http/errorAnswers.ts'
import { refusal } from './errors.ts'
import type { AccountsNeeds } from './index.ts'
import { createPasswords } from './passwords.ts'
import type { AccountIdentity, UserDb } from './userDb.ts'

/**
 * The refusal texts in errors.ts spell out 3 and 6, so they have to change together with these two
 * limits.
 */
const SHORTEST_USERNAME = 3
export const SHORTEST_PASSWORD = 6

/**
 * Only tells missing or empty values from present ones, because login shares it. The password
 * 'abc' passes here; registration then refuses it as too short, while login goes on to compare it.
 */
const credentials = z.object({ username: z.string().min(1), password: z.string().min(1) })
const passwordChange = z.object({ currentPassword: z.string().min(1), newPassword: z.string().min(1) })

interface AccountAccess {
  /**
   * A function, so that creating the routes doesn't open the database yet.
   */
  database: () => Database
  userDb: UserDb
  generateToken(user: AccountIdentity): string
  isLocalAuthAllowed(): boolean
}

/** The account screens of an installation that keeps its one account itself. */
export function createAccountRoutes(
  env: Environment,
  needs: AccountsNeeds,
  { database, userDb, generateToken, isLocalAuthAllowed }: AccountAccess,
): { openRoutes: FastifyPluginAsync; routes: FastifyPluginAsync } {
  const { hashPassword, isPassword } = createPasswords()

  const openRoutes: FastifyPluginAsync = async (app) => {
    answerErrors(app, 'plain', env.log)
    // Refused before the body is read.
    const onlyLocal = { onRequest: requireLocalAuth }

    app.get(
      '/api/auth/status',
      reporting('Auth status error:', async () => ({
        needsSetup: !userDb.hasUsers(),
        isAuthenticated: false,
        kavroCloudOAuth: { enabled: needs.cloud.isKavroOAuthConfigured() },
      })),
    )

    app.post(
      '/api/auth/register',
      onlyLocal,
      reporting('Registration error:', async (request) => {
        const { username, password } = readBody(credentials, request, 'CREDENTIALS_REQUIRED')
        if (username.length < SHORTEST_USERNAME || password.length < SHORTEST_PASSWORD) {
          throw refusal('CREDENTIALS_TOO_SHORT')
        }
        // Spares the hashing when an account exists. It doesn't settle the matter, since another
        // registration can finish during the await below; register asks again.
        if (userDb.hasUsers()) throw refusal('ACCOUNT_EXISTS')
        return register(username, await hashPassword(password))
      }),
    )

    app.post(
      '/api/auth/login',
      onlyLocal,
      reporting('Login error:', async (request) => {
        const { username, password } = readBody(credentials, request, 'CREDENTIALS_REQUIRED')
        const user = userDb.getUserByUsername(username)
        // An unknown name, an account that isn't local and a wrong password get the same answer.
        // Without a user, auth_mode is undefined and differs from 'local' too, so the hash is read
        // only from a user that exists.
        if (user?.auth_mode !== 'local' || !(await isPassword(password, user.password_hash))) {
          throw refusal('CREDENTIALS_WRONG')
        }
        // Comes before the update, so a login that fails here leaves the last login as it was.
        const token = generateToken(user)
        userDb.updateLastLogin(user.id)
        return accountAnswer(user, token)
      }),
    )
  }

  const routes: FastifyPluginAsync = async (app) => {
    answerErrors(app, 'plain', env.log)

    app.post(
      '/api/auth/change-password',
      reporting('Change password error:', async (request, reply) => {
        if (request.user.auth_mode === 'kavro-cloud') {
          return reply.code(403).send({
            error:
              '企业账号的密码由企业身份服务统一管理，无法在本地修改。请联系管理员或前往企业身份服务处理。',
            error_en:
              'Enterprise accounts are managed by your organization identity service; passwords cannot be changed here.',
            code: 'PASSWORD_MANAGED_BY_IDP',
          })
        }
        const { currentPassword, newPassword } = readBody(passwordChange, request, 'PASSWORDS_REQUIRED')
        if (newPassword.length < SHORTEST_PASSWORD) throw refusal('PASSWORD_TOO_SHORT')
        const user = userDb.getUserByUsername(request.user.username)
        if (!user) throw refusal('ACCOUNT_GONE')
        if (!(await isPassword(currentPassword, user.password_hash))) throw refusal('PASSWORD_WRONG')
        // Stands after the check of the current password, so only someone who knows that one
        // learns that the new one is the same.
        if (await isPassword(newPassword, user.password_hash)) throw refusal('PASSWORD_UNCHANGED')
        const passwordHash = await hashPassword(newPassword)
        // In a second tab somebody may have been quicker.
        const present = userDb.getUserByUsername(user.username)
        // Hashing waited, so the row may have changed. If another request went from A to B
        // meanwhile, this one, which proved A, is refused. From this read to the update there must
        // be no await, or the gap opens again.
        if (present?.password_hash !== user.password_hash) throw refusal('PASSWORD_WRONG')
        userDb.updatePassword(user.id, passwordHash)
        return { success: true }
      }),
    )

    // The user goes out as the session check left it, so a field added to request.user shows up in
    // this answer.
    app.get('/api/auth/user', async ({ user }) =>
      user.auth_mode === 'kavro-cloud'
        ? { user: { ...user, orgName: needs.cloud.resolveOrgDisplayName(user) } }
        : { user },
    )

    app.post('/api/auth/logout', async () => {
      // The next person to sign in must not inherit what the cloud granted to this one.
      needs.connectors.clearCloudAccessState('logout')
      return { success: true, message: 'Logged out successfully' }
    })
  }

  /** Of two registrations at once only one finds no account: nothing asynchronous happens in here. */
  function register(username: string, passwordHash: string) {
    const create = database().transaction(() => {
      if (userDb.hasUsers()) throw refusal('ACCOUNT_EXISTS')
      const user = userDb.createUser(username, passwordHash)
      // Made inside the transaction, so a failure here also takes back the new account.
      const token = generateToken(user)
      userDb.updateLastLogin(user.id)
      return accountAnswer(user, token)
    })
    try {
      // Takes the write lock before the first read, so another connection can't add an account
      // between hasUsers and createUser.
      return create.immediate()
    } catch (error) {
      throw codeOf(error) === 'SQLITE_CONSTRAINT_UNIQUE' ? refusal('USERNAME_TAKEN') : error
    }
  }

  async function requireLocalAuth(_request: FastifyRequest, reply: FastifyReply): Promise<unknown> {
    // Asked at every request. Returning nothing lets the request go on to its handler; returning
    // the sent reply ends it there.
    if (isLocalAuthAllowed()) return
    return reply.code(403).send({
      error: '当前实例仅支持 Kavro Cloud 企业账号登录。',
      error_en: 'Local accounts are disabled on this instance. Please sign in with Kavro Cloud.',
      code: 'LOCAL_AUTH_DISABLED',
    })
  }

  /** Names the route in the log when it fails by our fault. */
  function reporting(title: string, handler: Handler): Handler {
    return async (request, reply) => {
      try {
        // The await is needed: without it a rejected promise would leave this function past the
        // catch.
        return await handler(request, reply)
      } catch (cause) {
        if (cause instanceof AppError) throw cause
        env.log.error(title, cause)
        throw new AppError('INTERNAL_ERROR', 'Internal server error', { cause })
      }
    }
  }

  return { openRoutes, routes }
}

type Handler = (request: FastifyRequest, reply: FastifyReply) => Promise<unknown>

function readBody<T>(
  schema: z.ZodType<T>,
  request: FastifyRequest,
  otherwise: Parameters<typeof refusal>[0],
): T {
  // An absent body fails the schema like a wrong one, so the caller's refusal covers both.
  const body = schema.safeParse(request.body)
  if (!body.success) throw refusal(otherwise)
  return body.data
}

/**
 * Picks the fields one by one, so the password hash of the row never gets into the answer. A
 * missing or empty organization becomes null.
 */
function accountAnswer({ id, username, auth_mode, kavro_org_id }: AccountIdentity, token: string) {
  return { success: true, user: { id, username, auth_mode, kavro_org_id: kavro_org_id || null }, token }
}
