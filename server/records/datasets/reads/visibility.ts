import type { Dataset } from '../catalogue/dataset.ts'

/** A dataset without an owner is everybody's, and an installation without an organisation sees all. */
export function isVisibleTo(
  { ownerOrgId }: Pick<Dataset, 'ownerOrgId'>,
  orgId: string | null | undefined,
): boolean {
  return !ownerOrgId || !orgId || ownerOrgId === orgId
}

/** The same as a condition on the table `d`, for the parameter `orgId`. */
export const VISIBLE =
  "(COALESCE(d.owner_org_id, '') = '' OR COALESCE(@orgId, '') = '' OR d.owner_org_id = @orgId)"
