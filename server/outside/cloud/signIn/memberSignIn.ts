import type { CloudClient, Handoff } from '../cloudClient.ts'
import type { CloudSecrets } from '../cloudSecrets.ts'
import type { EntitlementStore } from '../entitlementStore.ts'
import { belongsToAnother, bindingChanged, CloudRequestError } from '../errors.ts'
import type { CloudNeeds } from '../index.ts'
import type { InstanceCredentials } from '../instanceCredentials.ts'
import { belongsToSomebodyElse, rememberBinding } from '../owner.ts'

interface Parts {
  client: CloudClient
  secrets: CloudSecrets
  store: EntitlementStore
  resolveCredentials(): InstanceCredentials | null
  passAccountNumber(): void
}

export interface ReturnedSignIn {
  code: string
  /** The address to which the cloud has sent the browser back. */
  return_to: string
  verifier: string
}

/** The member gets an account and a session, and the installation belongs to them from the first time on. */
export function createMemberSignIn(needs: CloudNeeds, parts: Parts) {
  const { client, secrets, store } = parts

  async function exchange(signIn: ReturnedSignIn, credentials: InstanceCredentials | null): Promise<Handoff> {
    try {
      return await client.exchangeHandoff(signIn, credentials)
    } catch (error) {
      // What the server's environment says can't be released here.
      const isReleasable = credentials?.source === 'enrolled'
      const isTaken = error instanceof CloudRequestError && error.status === 409 && isReleasable
      throw isTaken ? belongsToAnother() : error
    }
  }

  async function signIn(returned: ReturnedSignIn): Promise<string> {
    const { kavroDb } = needs.identity
    const credentials = parts.resolveCredentials()
    const isSameBinding = rememberBinding(kavroDb)
    const { user, instance, entitlements_token } = await exchange(returned, credentials)
    if (belongsToSomebodyElse(kavroDb, user.sub)) throw belongsToAnother()
    if (!credentials && !instance)
      throw new CloudRequestError('Kavro Cloud has not enrolled this installation')
    const entitlements = await client.loadEntitlements(entitlements_token)
    if (!isSameBinding()) throw bindingChanged()

    const { db, userDb, generateToken } = needs.accounts
    const { sub, org_id: orgId, email = null, name = null } = user
    const account = db
      .transaction(() => {
        if (instance && credentials?.source !== 'env') {
          kavroDb.saveInstanceCredentials({
            instanceId: instance.id,
            encryptedToken: secrets.encryptKavroSecret(instance.token),
            runtimeType: instance.runtime_type ?? 'local',
          })
        }
        const identity = { sub, org_id: orgId, email, display_name: name }
        userDb.upsertKavroUser(identity, secrets.encryptKavroSecret(entitlements_token))
        parts.passAccountNumber()
        // Last, since it tells the pages what has changed: nothing after it may fail and take that back.
        store.persistKavroEntitlements(entitlements, {
          reason: 'sign-in',
          identitySource: credentials?.source ?? 'enrolled',
          trustedIdentity: { orgId, sub, username: email ?? sub },
        })
        return needs.identity.boundUserFor({ sub, orgId })!
      })
      .immediate()
    userDb.updateLastLogin(account.id)
    return generateToken(account)
  }

  let last: Promise<unknown> = Promise.resolve()

  /** Answers the session token. One after the other: two tabs would enrol a new installation twice. */
  return function signInInTurn(returned: ReturnedSignIn): Promise<string> {
    const turn = last.then(() => signIn(returned))
    last = turn.catch(() => {})
    return turn
  }
}
