import type { EpochIdentity } from './epochIdentity.ts'

/** What is missing before anything can be looked after for a member; null when nothing is. */
export function proactiveIdentityBlock(epoch: EpochIdentity | null): string | null {
  if (!epoch?.localEpoch) return 'IDENTITY_NOT_READY'
  if (!epoch.orgId) return 'BOUND_ORG_MISSING'
  if (!epoch.companyId) return 'COMPANY_ID_MISSING'
  if (!epoch.sub) return 'BOUND_SUB_MISSING'
  return epoch.instanceId ? null : 'INSTANCE_IDENTITY_MISSING'
}
