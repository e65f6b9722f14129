import type { ToolDenial } from '../../permissions/index.ts'
import type {
  CanUseTool,
  ElicitationResult,
  OnElicitation,
  PermissionResult,
  PreToolUseHookInput,
} from '../agentSdk.ts'

/** What the agent's question tool gets back. */
export interface AskAnswer {
  /** What the user, the policy or the end of the time has answered. */
  answer: Readonly<Record<string, unknown>>
  /** How the model should go on. */
  instruction?: string
}

/** What one turn puts into the slots. */
export interface BridgeImplementations {
  canUseTool: CanUseTool
  /** Only where the run may ask questions at all. */
  ask: (input: { questions: unknown }) => Promise<AskAnswer>
  /** Judges a sub-agent's tool call; null leaves it to the engine. */
  evaluate: (call: PreToolUseHookInput) => Promise<ToolDenial | null>
  elicitation: OnElicitation
}

/**
 * The slots through which callbacks that are fixed with the agent's process reach the turn that runs now.
 * Each turn binds its own before it begins and they are emptied when it ends. Whoever calls reads the slot at
 * that moment; an empty one never allows anything.
 */
export interface SessionBridges {
  readonly canUseTool: { impl: BridgeImplementations['canUseTool'] | null }
  readonly interaction: { ask: BridgeImplementations['ask'] | null }
  readonly subagentPolicy: { evaluate: BridgeImplementations['evaluate'] | null }
  readonly elicitation: { impl: BridgeImplementations['elicitation'] | null }
  /** Leaves the slots alone that it isn't given. */
  bind(implementations: Partial<BridgeImplementations>): SessionBridges
  reset(): SessionBridges
}

export function createSessionBridges(): SessionBridges {
  const bridges: SessionBridges = {
    canUseTool: { impl: null },
    interaction: { ask: null },
    subagentPolicy: { evaluate: null },
    elicitation: { impl: null },
    bind({ canUseTool, ask, evaluate, elicitation }) {
      if (canUseTool !== undefined) bridges.canUseTool.impl = canUseTool
      if (ask !== undefined) bridges.interaction.ask = ask
      if (evaluate !== undefined) bridges.subagentPolicy.evaluate = evaluate
      if (elicitation !== undefined) bridges.elicitation.impl = elicitation
      return bridges
    },
    reset() {
      bridges.canUseTool.impl = null
      bridges.interaction.ask = null
      bridges.subagentPolicy.evaluate = null
      bridges.elicitation.impl = null
      return bridges
    },
  }
  return bridges
}

/**
 * The answer to a tool call that no turn stands behind. The page and the audit tell it from a refusal of the
 * user by its reason, so neither the wording nor the shape may change.
 */
export function buildPermissionBridgeUnboundDenial(
  toolName: string,
  { toolUseID }: Pick<Parameters<CanUseTool>[2], 'toolUseID'>,
): PermissionResult {
  const detail = `工具 ${toolName} 的权限裁决通道尚未就绪，本次调用被拒绝。这是运行时内部时序问题，不代表用户拒绝了该操作；请稍后重试本工具。`
  const message = JSON.stringify({ executed: false, reason: 'permission_bridge_unbound', detail })
  return { behavior: 'deny', message, toolUseID }
}

/** The same as having no such callback at all. */
export const buildElicitationBridgeUnboundDecline = (): ElicitationResult => ({ action: 'decline' })
