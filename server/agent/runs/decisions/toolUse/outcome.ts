import type { PermissionUpdate } from '../../../live/agentSdk.ts'
import type { ApprovalSource } from '../../../permissions/index.ts'

/** What was decided about a tool call, and by whom. */
export type Outcome =
  | {
      decision: 'allow'
      source: string
      approvedBy: ApprovalSource
      /** Lets the engine settle such calls by itself from now on. */
      updatedPermissions?: PermissionUpdate[]
    }
  | {
      decision: 'deny'
      source: string
      /** Read by the model. */
      reason: string
      /** Nobody was there to be asked. */
      headless?: true
    }

export const denied = (source: string, reason: string) => ({ decision: 'deny', source, reason }) as const
