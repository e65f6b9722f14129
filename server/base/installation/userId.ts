/** Whoever asks: an account's id as a request carries it, or as text from a record. */
export type UserId = string | number | null | undefined

/** In whose name a workspace works by itself. */
export const NOBODY = 'default'

/** The id as the stores of sessions and rooms know it. */
export function userIdText(userId: UserId): string | null {
  return userId === null || userId === undefined || userId === '' ? null : String(userId)
}
