/*
 * Builds the accounts as the server does, but with a plain object in the cloud's place. The
 * functions handed over read that object at each call, so a test may change its fields at any time
 * after the setup.
 */
import type { RequestUser } from '../../base/http/requestUser.ts'
import type { Variables } from '../../base/processes/processes.ts'
import { createTestEnvironment } from '../../base/testEnvironment.ts'
import { type AccountsNeeds, createAccounts } from './index.ts'

/** Accounts on a new database, beside a cloud whose answers a test can set. */
export async function createTestAccounts(variables: Variables = {}) {
  const env = createTestEnvironment(variables)
  const cloud = {
    isConfigured: false,
    /** What a renewal answers; by default the cloud refuses the member. */
    renewal: async (_userId: number): Promise<RequestUser | null> => null,
    forgottenFor: [] as string[],
  }
  const needs: AccountsNeeds = {
    cloud: {
      isKavroOAuthConfigured: () => cloud.isConfigured,
      async refreshKavroSessionForUser(userId) {
        const user = await cloud.renewal(userId)
        return { user, isRefused: user === null }
      },
      // With a session due in 7 days, a grant of one hour gives one hour, and a grant that has run
      // out gives 60 seconds. Without a known grant the session keeps its full length.
      capKavroSessionExp: ({ ttlExp, entitlementsExp, nowSec }) =>
        entitlementsExp == null ? ttlExp : Math.max(nowSec + 60, Math.min(ttlExp, entitlementsExp)),
      decryptKavroSecret: (text) => (text ?? '').replace('enciphered:', ''),
      resolveOrgDisplayName: () => 'Example Ltd',
    },
    connectors: { clearCloudAccessState: (reason) => void cloud.forgottenFor.push(reason) },
  }
  const accounts = createAccounts(env, needs)
  await accounts.initializeDatabase()
  return { env, cloud, accounts }
}
