import { isJsonObject } from '../../../base/data/jsonValues.ts'
import type { Log } from '../../../base/log.ts'

/** What an organisation lets its members do on their devices. */
export interface OrgPolicy {
  filesToPhone: boolean
}

export type OrgPolicyOf = (ownerUserId: string) => OrgPolicy

/** Everything is allowed that nobody has switched off; no organisation can do so yet. */
export function createOrgPolicy(log: Log, read?: (ownerUserId: string) => unknown): OrgPolicyOf {
  return (ownerUserId) => {
    let policy: unknown
    try {
      policy = read?.(ownerUserId)
    } catch (error) {
      log.warn('[Touchpoints] org policy read failed:', error)
    }
    return { filesToPhone: !(isJsonObject(policy) && policy.filesToPhone === false) }
  }
}
