import type { RunRequest } from '../request/runRequest.ts'
import type { SessionTurnRef } from '../request/sessionTurnRef.ts'

/** The run to which a delivery belongs. */
export interface DeliveryRun {
  /** The same under which the run's protection points are taken. */
  runId: string
  sessionId: string | null
}

/**
 * Asked at every delivery, because one agent process serves many turns. Null while it serves none: what a
 * process delivers that only waits for a conversation is refused.
 */
export function resolveTurnDeliveryRun(
  turnRef: Pick<SessionTurnRef, 'request' | 'conversationId'> | null | undefined,
  fallback: { request?: RunRequest | null; conversationId?: string | null } = {},
): DeliveryRun | null {
  const request = turnRef?.request ?? fallback.request
  if (request?.runtime30Prewarm) return null
  const runId =
    request?.__runtime30?.preflight?.runId || turnRef?.conversationId || fallback.conversationId || null
  return runId ? { runId, sessionId: request?.providerConversationRef || null } : null
}
