import type { FastifyPluginAsync } from 'fastify'
import type { Database } from '../../base/data/databases.ts'
import { prepareOnce } from '../../base/data/preparedStatements.ts'
import type { Environment } from '../../base/environment.ts'
import type { Cloud } from '../../outside/cloud/index.ts'
import { createAccountLookup } from './accountLookup.ts'
import { createAccountRoutes } from './accountRoutes.ts'
import { initializeDatabase, openApplicationDatabase } from './applicationDatabase.ts'
import { createKeyGuards, type KeyGuards } from './keyGuards.ts'
import { createSessionGuard, type SessionGuard } from './sessionGuard.ts'
import { createSessionTokens } from './sessionTokens.ts'
import { resolveTokenSecret } from './tokenSecret.ts'
import { type AccountIdentity, createUserDb, type UserDb } from './userDb.ts'

export type { Guard } from './keyGuards.ts'
export type { SocketUser } from './sessionGuard.ts'
export type { AccountIdentity, UserDb } from './userDb.ts'

export interface AccountsNeeds {
  cloud: Pick<
    Cloud,
    | 'isKavroOAuthConfigured'
    | 'refreshKavroSessionForUser'
    | 'capKavroSessionExp'
    | 'decryptKavroSecret'
    | 'resolveOrgDisplayName'
  >
  connectors: { clearCloudAccessState(reason: 'logout'): void }
}

/** Who may use this installation, and the database that holds its accounts. */
export interface Accounts extends SessionGuard, KeyGuards {
  /** The application database, which other subsystems keep tables in too. No transaction on it may wait. */
  readonly db: Database
  /** Creates and updates its tables; the server starts only when this has succeeded. */
  initializeDatabase(): Promise<void>
  userDb: UserDb
  /** Signs session tokens, and is what other keys are derived from. */
  jwtSecret: string
  generateToken(user: AccountIdentity): string
  /** Status, registration and login. */
  openRoutes: FastifyPluginAsync
  /** The rest, behind the session check. */
  routes: FastifyPluginAsync
}

/** Fails with `TOKEN_SECRET_REFUSED` where others are served and no strong `JWT_SECRET` is set. */
export function createAccounts(env: Environment, needs: AccountsNeeds): Accounts {
  const jwtSecret = resolveTokenSecret(env)
  let opened: Database | undefined
  const database = () => {
    opened ??= openApplicationDatabase(env)
    return opened
  }
  const userDb = createUserDb(prepareOnce(database), env.log)
  const tokens = createSessionTokens(env.variables, needs, userDb, jwtSecret)
  const { generateToken } = tokens
  const guard = createSessionGuard(env.log, needs, createAccountLookup(database, userDb), tokens)
  const { isLocalAuthAllowed } = guard

  return {
    get db() {
      return database()
    },
    initializeDatabase: async () => initializeDatabase(database(), env.log),
    userDb,
    jwtSecret,
    generateToken,
    ...guard,
    ...createKeyGuards(env.variables),
    ...createAccountRoutes(env, needs, { database, userDb, generateToken, isLocalAuthAllowed }),
  }
}
