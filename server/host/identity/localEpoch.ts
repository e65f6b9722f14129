import { type Prepare, prepareOnce } from '../../base/data/preparedStatements.ts'
import type { Variables } from '../../base/processes/processes.ts'
import type { AccountIdentity } from '../accounts/index.ts'
import { type Binding, storedEpoch, writeEpoch } from './binding.ts'
import { buildEpochIdentity, type EpochIdentity, nextEpoch } from './epochIdentity.ts'
import { staleLocalEpoch } from './errors.ts'
import type { IdentityNeeds } from './index.ts'

/** Who and when an event of the assistant belongs to. */
export interface LocalScope {
  identity: {
    companyId: string
    orgId: string | null
    sub: string
    employeeId: null
    instanceId: string | null
  }
  binding: { localEpoch: string; bindingId: null }
}

export type LocalEpoch = ReturnType<typeof createLocalEpoch>

/**
 * The period in which this installation belongs to the same person of the same organisation. Whatever is
 * done on their behalf carries it, and nothing of an earlier period goes on under the next person.
 */
export function createLocalEpoch(
  binding: Pick<Binding, 'getBinding' | 'getInstanceCredentials'>,
  prepare: Prepare,
  variables: Variables,
  needs: Pick<IdentityNeeds, 'accounts' | 'assistant'>,
) {
  const prepareProactive = prepareOnce(() => needs.assistant.getProactiveDb())

  /**
   * Computed afresh at every call, so that a changed environment counts at once; written only when it
   * changed. Null while the installation is unbound or has no instance id.
   */
  function reconcileLocalEpoch({ rebind = false }: { rebind?: boolean } = {}): EpochIdentity | null {
    const row = binding.getBinding()
    // The column is missing only in a file that no server of this release has migrated yet.
    if (!row?.org_id || row.local_epoch === undefined) return null
    const identity = buildEpochIdentity(
      { orgId: row.org_id, sub: row.sub, companyId: row.company_id },
      binding.getInstanceCredentials(),
      variables,
    )
    if (!identity.instanceId) return null
    const previous = row.local_epoch ? storedEpoch(row) : null
    const epoch = nextEpoch(previous, identity, { rebind })
    const isStored =
      previous !== null &&
      !epoch.changed &&
      (previous.companyId ?? null) === epoch.companyId &&
      previous.cloudUrl === epoch.cloudUrl
    if (!isStored) writeEpoch(prepare, epoch)
    return epoch
  }

  const currentEpoch = () => reconcileLocalEpoch()

  return {
    reconcileLocalEpoch,
    currentEpoch,

    /** Fails with `STALE_LOCAL_EPOCH` for work of another binding; such work is never tried again. */
    assertCurrentEpoch(epoch: string | null | undefined): EpochIdentity {
      const current = currentEpoch()
      if (!epoch || current?.localEpoch !== epoch) throw staleLocalEpoch()
      return current
    },

    /** Null while the binding doesn't name a company and a person yet; what is missing is recorded. */
    localScope(): LocalScope | null {
      const epoch = currentEpoch()
      if (!epoch) return null
      const { localEpoch, companyId, orgId, sub, instanceId } = epoch
      if (!companyId) {
        needs.assistant.recordIdentityBlock('COMPANY_ID_MISSING', localEpoch)
        return null
      }
      if (!sub) {
        needs.assistant.recordIdentityBlock('BOUND_SUB_MISSING', localEpoch)
        return null
      }
      prepareProactive(
        `UPDATE mivo_identity_blocks SET resolvedAt = ?
         WHERE localEpoch = ? AND code IN ('COMPANY_ID_MISSING', 'BOUND_SUB_MISSING') AND resolvedAt IS NULL`,
      ).run(new Date().toISOString(), localEpoch)
      return {
        identity: { companyId, orgId, sub, employeeId: null, instanceId },
        binding: { localEpoch, bindingId: null },
      }
    },

    /** The account under which unattended work runs. */
    boundUserFor(
      identity: { sub?: string | null; orgId?: string | null } | null | undefined,
    ): AccountIdentity | null {
      if (!identity?.sub || !identity.orgId) return null
      const isBound = (user: AccountIdentity) =>
        user.kavro_sub === identity.sub && user.kavro_org_id === identity.orgId
      return needs.accounts.userDb.listKavroCloudUsers().find(isBound) ?? null
    },
  }
}
