import { isJsonObject, textOf } from '../../../base/data/jsonValues.ts'
import { normaliseDomain, type Recipients } from './recipients.ts'

/** What the organisation allows for its employees' mailboxes. */
export interface MailPolicy {
  dailyLimit: number
  /** Null for all. */
  allowedDomains: readonly string[] | null
  blockedDomains: readonly string[]
  /** Nothing goes out without a person's yes. */
  requireReview: boolean
}

const DEFAULT_DAILY_LIMIT = 200

export function readMailPolicy(given: unknown): MailPolicy {
  const policy = isJsonObject(given) ? given : {}
  const limit = policy.dailyLimit
  const allowed = domainsOf(policy.allowedDomains)
  return {
    dailyLimit: typeof limit === 'number' && limit >= 0 ? limit : DEFAULT_DAILY_LIMIT,
    allowedDomains: allowed.length > 0 ? allowed : null,
    blockedDomains: domainsOf(policy.blockedDomains),
    requireReview: policy.requireReview === true,
  }
}

/** One that can't be a domain stays on its list, and allows nobody. */
const domainsOf = (given: unknown): string[] =>
  (Array.isArray(given) ? given : [given])
    .map(textOf)
    .filter(Boolean)
    .map((domain) => normaliseDomain(domain) || domain)

/** Whole domains are compared: "notcorp.com" is another company than "corp.com". */
export function hasBlockedRecipient(
  { allowedDomains, blockedDomains }: MailPolicy,
  { to, cc }: Recipients,
): boolean {
  const domains = [...to, ...cc].map((address) => address.slice(address.lastIndexOf('@') + 1))
  return domains.some(
    (domain) =>
      blockedDomains.includes(domain) || (allowedDomains !== null && !allowedDomains.includes(domain)),
  )
}
