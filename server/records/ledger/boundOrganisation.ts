import type { Identity } from '../../host/identity/index.ts'
import { textOrNull } from './facts/normalise.ts'

export interface BoundOrganisationNeeds {
  identity: Pick<Identity, 'currentEpoch'> & { kavroDb: Pick<Identity['kavroDb'], 'getBinding'> }
}

export type BoundOrganisation = ReturnType<typeof createBoundOrganisation>

/** Whose data this is. It comes from the installation's binding and never from what a session says. */
export function createBoundOrganisation(needs: BoundOrganisationNeeds) {
  return {
    /** Null while the installation isn't bound. */
    readOrgId: (): string | null => textOrNull(needs.identity.kavroDb.getBinding()?.org_id),

    /** The installation, by the name under which that organisation has enrolled it; null when it hasn't. */
    deriveOriginInstanceId(orgId: string | null | undefined): string | null {
      if (!orgId) return null
      const epoch = needs.identity.currentEpoch()
      return epoch?.orgId === orgId ? epoch.instanceId : null
    },
  }
}
