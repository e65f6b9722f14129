import { createTurns } from '../../../base/async/createTurns.ts'
import { codeOf } from '../../../base/errors.ts'
import type { CloudClient, CloudUser, Handoff } from '../cloudClient.ts'
import type { CloudSecrets } from '../cloudSecrets.ts'
import type { Deliveries } from '../deliveries/index.ts'
import type { EntitlementStore } from '../entitlementStore.ts'
import {
  belongsToAnother,
  bindingChanged,
  CloudRequestError,
  instanceOutdated,
  leftBehind,
} from '../errors.ts'
import type { CloudNeeds } from '../index.ts'
import type { Installation, InstanceCredentials } from '../installation.ts'

interface Parts {
  client: CloudClient
  secrets: CloudSecrets
  store: EntitlementStore
  installation: Installation
  deliveries: Pick<Deliveries, 'deliver' | 'settleOwner'>
  passAccountNumber(): void
  resolveAuthBlock(): void
}

export interface ReturnedSignIn {
  code: string
  /** The address to which the cloud has sent the browser back. */
  return_to: string
  verifier: string
  isAtThisMachine: boolean
  /** The installation's own member wants it to be enrolled anew. */
  isReconnecting: boolean
}

/** The member gets an account and a session, and the installation belongs to them from the first time on. */
export function createMemberSignIn(needs: CloudNeeds, parts: Parts) {
  const { client, secrets, store, installation } = parts
  const listeners = new Set<() => void>()

  /**
   * Answers who has signed in. A renewed token replaces the former at once: the cloud takes no other from now
   * on, whatever becomes of the rest.
   */
  async function exchange(
    request: Parameters<CloudClient['exchangeHandoff']>[0],
    credentials: InstanceCredentials | null,
  ): Promise<Handoff> {
    const isSameBinding = installation.rememberBinding()
    const handoff = await client.exchangeHandoff(request, credentials)
    if (!isSameBinding()) throw bindingChanged()
    if (handoff.instance && credentials?.source === 'enrolled') {
      installation.keepInstance(handoff.instance)
      // The cloud may have refused the former token before its answer was here.
      parts.resolveAuthBlock()
    }
    return handoff
  }

  /** Those of an older backup are: each sign-in since has renewed them. */
  async function areOutdated(credentials: InstanceCredentials): Promise<boolean> {
    try {
      await client.refreshEntitlements(credentials)
      return false
    } catch (error) {
      // With these it speaks of the member, whom the organisation may have dismissed.
      if (error instanceof CloudRequestError && [401, 403].includes(error.status ?? 0)) return false
      if (codeOf(error) === 'KAVRO_CLOUD_REFUSED') return true
      throw error
    }
  }

  async function whyRefused(error: unknown, credentials: InstanceCredentials | null): Promise<unknown> {
    // What the server's environment says can neither be released here nor renewed.
    const isTaken = error instanceof CloudRequestError && error.status === 409
    if (!isTaken || credentials?.source !== 'enrolled') return error
    return (await areOutdated(credentials).catch(() => false)) ? instanceOutdated() : belongsToAnother()
  }

  async function signIn({ isAtThisMachine, isReconnecting, ...returned }: ReturnedSignIn): Promise<string> {
    const known = installation.resolveInstanceCredentials()
    // Another tab may have been faster.
    const isEnrolledAnew = isReconnecting && known?.source === 'enrolled' && (await areOutdated(known))
    const credentials = isEnrolledAnew ? null : known
    if (installation.isLeftBehind() && !isAtThisMachine) throw leftBehind()
    const isSameBinding = installation.rememberBinding()
    const { user, instance, entitlements_token } = await exchange(returned, credentials).catch(
      async (error) => {
        throw await whyRefused(error, credentials)
      },
    )
    const isTheirs = isEnrolledAnew
      ? installation.belongsTo(user.sub)
      : !installation.belongsToSomebodyElse(user.sub)
    if (!isTheirs) throw belongsToAnother()
    if (!credentials && !instance)
      throw new CloudRequestError('Kavro Cloud has not enrolled this installation')
    const entitlements = await client.loadEntitlements(entitlements_token)
    if (!isSameBinding()) throw bindingChanged()

    const { db, userDb, generateToken } = needs.accounts
    const { sub, org_id: orgId, email = null, name = null } = user
    const account = db
      .transaction(() => {
        // Until here the outdated ones stay, so that a reconnection that is cut off can be begun once more.
        if (instance && !credentials)
          installation.keepInstance(instance, { isSameInstallation: isEnrolledAnew })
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
    // Nothing of a former organisation works for the new one; what this one delivers, nobody waits for.
    await parts.deliveries.settleOwner()
    parts.resolveAuthBlock()
    void parts.deliveries.deliver({ entitlements, isForced: true })
    for (const listener of listeners) listener()
    return generateToken(account)
  }

  /** One after the other: two tabs would enrol a new installation twice, and the last token is the one that counts. */
  const inTurn = createTurns()

  return {
    /** Answers the session token. */
    signIn: (returned: ReturnedSignIn): Promise<string> => inTurn(() => signIn(returned)),

    /** For whoever has something to tell the cloud, which takes this installation's word again. Answers how to stop. */
    onSignedIn(listener: () => void): () => void {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },

    /** Who has signed in on another device, by the code with which the cloud sent them back. */
    exchangeCloudHandoff: (code: string, credentials: InstanceCredentials): Promise<CloudUser> =>
      inTurn(async () => {
        // An exchange before this one may have renewed them.
        const present = installation.resolveInstanceCredentials() ?? credentials
        return (await exchange({ code }, present)).user
      }),
  }
}
