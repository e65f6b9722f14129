import type { Variables } from '../processes/processes.ts'
import { NOBODY, type UserId, userIdText } from './userId.ts'

/**
 * True when several people share this installation: then nobody reads the transcripts and session metadata
 * in another user's agent home, not even those of the home that all shared before.
 */
export function isMultiUserMode(variables: Variables): boolean {
  return variables.KAVRO_MULTI_USER_MODE === 'true'
}

/** Under which names something may be kept that this user may delete. */
export const ownersFor = (variables: Variables, userId: string): Set<string> =>
  new Set(isMultiUserMode(variables) ? [userId] : [userId, NOBODY])

/**
 * Whether what is at work for the one user is no business of the other. What a workspace does by itself belongs to
 * nobody, and so to the one who works here.
 */
export const isOfAnotherUser = (variables: Variables, ownerId: string, userId: UserId): boolean =>
  ownerId !== (userIdText(userId) ?? NOBODY) && (ownerId !== NOBODY || isMultiUserMode(variables))
