/** The time limit of every run of a delegated work. */
export const DELEGATED_WORK_TIMEOUT_SEC = 3600
/** Below the folder of a target workspace: what was brought there for a work. */
export const WORK_INBOX_DIR = '.kavro/work-inbox'
/** Most deliveries of a conversation that count as those of the work that takes it over. */
export const PRIOR_DELIVERIES_LIMIT = 50
/** Most works that a user may have under way. */
export const MAX_ACTIVE_WORKS_PER_USER = 20
/** How long an ended work can still be revised. */
const DELEGATED_WORK_REVISION_DAYS = 30

/** Works that ended since then can be taken up again. */
export const revisableSince = (now: number) =>
  new Date(now - DELEGATED_WORK_REVISION_DAYS * 86_400_000).toISOString()
