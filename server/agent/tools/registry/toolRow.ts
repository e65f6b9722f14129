import type { SystemServerName } from '../../../base/tools/toolNames.ts'
import type { OperationImpact, SystemToolAudit, SystemToolEntry, ToolActor } from './systemToolEntry.ts'

/** One tool in the table, without what it shares with its server. */
export type ToolRow = Omit<
  SystemToolEntry,
  'server' | 'name' | 'toolNameRule' | 'toolPack' | 'defaultExposure' | 'allowedActors' | 'audit'
> & { allowedActors?: ToolActor[]; audit: SystemToolAudit }

/** One tool server in the table. */
export interface ToolServer {
  /** The last two are programs of their own. */
  server: SystemServerName | 'excel' | 'office-word'
  /** The server's own name unless given. */
  toolPack?: string
  /** Task-scoped unless given. */
  defaultExposure?: SystemToolEntry['defaultExposure']
  allowedActors: ToolActor[]
  /** What its gated tools change. */
  operationFamily?: string
  tools: Record<string, ToolRow>
}

/** Stands for all tools of a server whose list isn't ours. */
export const ANY_TOOL = '*'

export const EVERYBODY: ToolActor[] = ['workspace_agent', 'mivo']
export const WORKSPACE_AGENTS: ToolActor[] = ['workspace_agent']
export const ASSISTANT: ToolActor[] = ['mivo']

type More = Partial<Pick<ToolRow, 'allowedActors' | 'destructive' | 'crossWorkspace' | 'undo'>>

/** A tool that changes nothing. */
export function reads(userLabel: string, description: string, more: More = {}): ToolRow {
  return row('read_only', userLabel, description, { readOnly: true, ...more })
}

/** A tool that changes something and leaves the question whether to ask to the approval preset. */
export function changes(
  operationImpact: OperationImpact,
  userLabel: string,
  description: string,
  more: More = {},
): ToolRow {
  return row(operationImpact, userLabel, description, more)
}

/** A change that somebody has to approve after seeing a preview of it. */
export function gated(
  operationImpact: OperationImpact,
  userLabel: string,
  description: string,
  {
    confirmationMode = 'dry_run',
    minimumApprover,
    ...more
  }: More & Pick<SystemToolAudit, 'confirmationMode' | 'minimumApprover'> = {},
): ToolRow {
  return {
    ...row(operationImpact, userLabel, description, { requiresConfirmation: true, ...more }),
    audit: {
      operationImpact,
      requiresConfirmationId: true,
      confirmationMode,
      ...(minimumApprover && { minimumApprover }),
    },
  }
}

function row(
  operationImpact: OperationImpact,
  userLabel: string,
  description: string,
  more: Partial<ToolRow>,
): ToolRow {
  return {
    readOnly: false,
    requiresConfirmation: false,
    destructive: false,
    ...more,
    userLabel,
    description,
    audit: { operationImpact, requiresConfirmationId: false },
  }
}
