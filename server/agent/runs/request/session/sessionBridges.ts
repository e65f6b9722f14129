import type { ToolDenial } from '../../../permissions/actors/untrustedChannel.ts'
import type { CanUseTool, OnElicitation, PreToolUseHookInput } from '../../agentSdk.ts'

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
