import type { Environment } from '../../base/environment.ts'
import { codeOf, messageOf } from '../../base/errors.ts'
import type { CloudClient } from './cloudClient.ts'
import { CloudRequestError } from './errors.ts'
import type { CloudNeeds } from './index.ts'
import type { Installation } from './installation.ts'
import type { SessionRenewal } from './sessionRefresh.ts'

/** Routines may run every minute, and the cloud has to answer for many installations. */
const ANSWER_HOLDS_MS = 5 * 60_000

interface Parts {
  client: CloudClient
  installation: Installation
  refreshKavroSessionForUser(userId: number): Promise<SessionRenewal>
}

/** "unclear": the cloud doesn't know this installation any more, and says nothing about the member. */
type Standing = 'accepted' | 'dismissed' | 'unclear'

interface Answer {
  /** For which sign-in: a new one is asked about at once. */
  token: string
  askedAt: number
  standing: Promise<Standing>
}

/** Whether the organisation still wants work to go on for somebody who isn't there to sign in. */
export function createMemberStanding({ log }: Environment, needs: CloudNeeds, parts: Parts) {
  const answers = new Map<number, Answer>()

  async function ask(userId: number): Promise<Standing> {
    if (!(await parts.refreshKavroSessionForUser(userId)).isRefused) return 'accepted'
    // So is a sign-in that has merely ended. The installation's own credentials don't end, and tell the two apart.
    const credentials = parts.installation.resolveInstanceCredentials()
    if (!credentials) return 'dismissed'
    const { kavro_sub: sub, kavro_org_id: orgId } = needs.accounts.userDb.getUserById(userId) ?? {}
    try {
      const present = await parts.client.refreshEntitlements(credentials)
      return present.sub === sub && present.org_id === orgId ? 'accepted' : 'dismissed'
    } catch (error) {
      if (error instanceof CloudRequestError && error.status === 409) return 'unclear'
      if (codeOf(error) === 'KAVRO_CLOUD_REFUSED') return 'dismissed'
      throw error
    }
  }

  function standingOf(userId: number): Promise<Standing> | Standing {
    const token = needs.accounts.userDb.getUserRefreshTokenById(userId)?.kavro_refresh_token
    if (!token) return 'accepted'
    const known = answers.get(userId)
    const last = known?.token === token ? known : null
    if (last && performance.now() - last.askedAt < ANSWER_HOLDS_MS) return last.standing
    const standing = ask(userId).catch((error) => {
      log.warn('[KavroCloud] Whether a member may go on working could not be asked:', messageOf(error))
      return last?.standing ?? 'accepted'
    })
    answers.set(userId, { token, askedAt: performance.now(), standing })
    return standing
  }

  return {
    isMemberRefused: async (userId: number) => (await standingOf(userId)) !== 'accepted',
    isMemberDismissed: async (userId: number) => (await standingOf(userId)) === 'dismissed',
  }
}
