import type { PolicyCircumstances } from '../../../permissions/index.ts'
import type { RunRequest } from '../../request/runRequest.ts'
import type { SessionTurnRef } from '../../request/sessionTurnRef.ts'

type ReadCircumstances = () => Promise<PolicyCircumstances>

/**
 * Lets hooks judge a call by the turn that runs now. They are made with the agent's process, which may serve
 * later turns with another model and other tools.
 */
export function createPolicyCircumstances() {
  const byRequest = new WeakMap<RunRequest, ReadCircumstances>()
  return (request: RunRequest, turnRef: SessionTurnRef, ownCircumstances: ReadCircumstances) => {
    byRequest.set(request, ownCircumstances)
    return () => {
      const current = turnRef.request && byRequest.get(turnRef.request)
      return (current ?? ownCircumstances)()
    }
  }
}
