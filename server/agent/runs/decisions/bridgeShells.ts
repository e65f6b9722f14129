import { codeOf, messageOf } from '../../../base/errors.ts'
import type { CanUseTool, Options, PermissionResult } from '../../live/agentSdk.ts'
import type { Live, SessionBridges } from '../../live/index.ts'
import type { SessionTurnRef } from '../request/sessionTurnRef.ts'
import { recordPermissionDenial } from './toolUse/permissionLedger.ts'

export interface BridgeShellNeeds {
  live: Pick<Live, 'buildElicitationBridgeUnboundDecline' | 'buildPermissionBridgeUnboundDenial'>
}

/** Nothing was done, and the model can go on from there. */
const REFUSALS = ['PLAN_STALE', 'CONFIRMATION_CONTEXT_REQUIRED']

/**
 * Puts the two callbacks into the options of an agent process that may serve many turns: whether they are there
 * is settled when the process starts, and they reach whichever turn runs when they are called.
 */
export function installSessionBridgeShells(
  needs: BridgeShellNeeds,
  options: Options,
  { canUseTool, elicitation }: SessionBridges,
  turnRef: SessionTurnRef,
): Options {
  async function decide(...call: Parameters<CanUseTool>): Promise<PermissionResult | null> {
    const [toolName, , toolOptions] = call
    if (!canUseTool.impl) return needs.live.buildPermissionBridgeUnboundDenial(toolName, toolOptions)
    try {
      return await canUseTool.impl(...call)
    } catch (error) {
      if (!REFUSALS.includes(codeOf(error) ?? '')) throw error
      return { behavior: 'deny', message: messageOf(error), toolUseID: toolOptions.toolUseID }
    }
  }

  return Object.assign(options, {
    async canUseTool(...call) {
      const result = await decide(...call)
      if (result?.behavior === 'deny') recordPermissionDenial(turnRef.runPermissionLedger, call[0])
      return result
    },
    onElicitation: async (request, elicitationOptions) =>
      elicitation.impl
        ? elicitation.impl(request, elicitationOptions)
        : needs.live.buildElicitationBridgeUnboundDecline(),
  } satisfies Pick<Options, 'canUseTool' | 'onElicitation'>)
}
