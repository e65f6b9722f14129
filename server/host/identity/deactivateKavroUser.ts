import { messageOf } from '../../base/errors.ts'
import type { Log } from '../../base/log.ts'
import type { Prepare } from '../../base/preparedStatements.ts'

export interface DeactivationCondition {
  sub?: string | null
  orgId?: string | null
  /** Stays active: the person who has just signed in. */
  exceptSub?: string | null
}

/**
 * Ends the cloud accounts of somebody, or of an organisation, and answers how many. The rows stay, since
 * session history refers to them. Without a condition nobody is meant.
 */
export function deactivateKavroUser(
  prepare: Prepare,
  log: Log,
  { sub, orgId, exceptSub }: DeactivationCondition,
): number {
  if (!sub && !orgId) return 0
  try {
    return prepare(
      `UPDATE users SET is_active = 0, kavro_refresh_token = NULL
       WHERE auth_mode = 'kavro-cloud'
         AND (@sub IS NULL OR kavro_sub = @sub)
         AND (@org IS NULL OR kavro_org_id = @org)
         AND (@spared IS NULL OR kavro_sub IS NOT @spared)`,
    ).run({ sub: sub || null, org: orgId || null, spared: exceptSub || null }).changes
  } catch (error) {
    log.error('Deactivating cloud accounts failed:', messageOf(error))
    return 0
  }
}
