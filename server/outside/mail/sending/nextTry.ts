import type { MailRow } from '../outbox/mailRow.ts'

const FIRST_PAUSE_MS = 5 * 60_000
/** Each pause is twice as long as the one before: together they last about a day. */
export const MOST_RETRIES = 8

/** What a mail that goes by itself is told after a failure that may pass; the last one stands. */
export function nextTry(retriesLeft: number | null, now: Date): Pick<MailRow, 'retry_at' | 'retries_left'> {
  if (!retriesLeft) return { retry_at: null, retries_left: retriesLeft }
  const pauseMs = FIRST_PAUSE_MS * 2 ** (MOST_RETRIES - retriesLeft)
  return {
    retry_at: new Date(now.getTime() + pauseMs).toISOString(),
    retries_left: retriesLeft - 1,
  }
}
