import type { Variables } from './processes.ts'

/**
 * True when several people share this installation: then nobody reads the transcripts and session metadata
 * in another user's agent home, not even those of the home that all shared before.
 */
export function isMultiUserMode(variables: Variables): boolean {
  return variables.KAVRO_MULTI_USER_MODE === 'true'
}
