import type { SDKMessage } from '../../agentSdk.ts'

/** The agent process that has a turn. */
export interface TurnProcess {
  /** Sends words to the agent; settles when it has replied. A run may have to speak more than once. */
  send(prompt: string): Promise<void>
}

export type HandleMessage = (message: SDKMessage) => Promise<void>
