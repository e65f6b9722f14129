/*
 * Follows one turn ref, updated in place, from a waiting process through two turns, and checks
 * which run a delivery would be attributed to at each point.
 */
import { expect, it } from 'vitest'
import type { RunRequest } from '../request/runRequest.ts'
import { applyTurnRefUpdate, createSessionTurnRef } from '../request/sessionTurnRef.ts'
import { resolveTurnDeliveryRun } from './turnDelivery.ts'

const asked = (fields: object) => fields as RunRequest

it('attributes a delivery to the turn that the process serves at that moment', () => {
  const waiting = createSessionTurnRef({ request: asked({ runtime30Prewarm: true }), conversationId: 'c0' })
  // Prewarming decides before any id is looked at, so even the fallback's c1 gives no run.
  expect(resolveTurnDeliveryRun(waiting, { conversationId: 'c1' })).toBeNull()

  const request = asked({ providerConversationRef: 's1', __runtime30: { preflight: { runId: 'r1' } } })
  applyTurnRefUpdate(waiting, { request, conversationId: 'c1' })
  expect(resolveTurnDeliveryRun(waiting)).toEqual({ runId: 'r1', sessionId: 's1' })

  // Without a preflight run id the conversation id takes its place, and nothing of r1 or s1
  // lingers.
  applyTurnRefUpdate(waiting, { request: asked({}), conversationId: 'c2' })
  expect(resolveTurnDeliveryRun(waiting)).toEqual({ runId: 'c2', sessionId: null })
  expect(resolveTurnDeliveryRun(null, { request })).toEqual({ runId: 'r1', sessionId: 's1' })
  expect(resolveTurnDeliveryRun(null)).toBeNull()
})
