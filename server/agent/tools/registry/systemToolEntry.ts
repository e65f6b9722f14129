/** Who works in a run: an agent in one workspace, or the assistant across all of them. */
export type ToolActor = 'workspace_agent' | 'mivo'

/** What a call does to the product. */
export type OperationImpact = 'read_only' | 'read_write' | 'create_delete' | 'config_change'

export interface SystemToolAudit {
  operationImpact: OperationImpact
  /** A gated tool: a call only takes effect with a confirmation token that the host has issued. */
  requiresConfirmationId: boolean
  /** Gated tools only: whether the first call is a preview, or each call itself waits for approval. */
  confirmationMode?: 'dry_run' | 'token_only'
  /** Gated tools only: neither a preset nor an organisation may approve in the user's stead. */
  minimumApprover?: 'human'
  /** Gated tools only: the kind of thing that is changed, by which confirmations are judged together. */
  operationFamily?: string
}

/** What the house knows about one built-in tool. */
export interface SystemToolEntry {
  server: string
  name: string
  /** A pattern for the names of all tools of a server whose list isn't ours. */
  toolNameRule?: string
  toolPack: string
  /** In every run of an allowed actor, or only where a run's projection asks for it. */
  defaultExposure: 'always_on' | 'task_scoped'
  allowedActors: ToolActor[]
  /** The coarse tasks that the tool serves; absent means all. */
  taskIntents?: string[]
  readOnly: boolean
  requiresConfirmation: boolean
  /** Deletes or overwrites, and is therefore asked about under every preset. */
  destructive: boolean
  /** Reads across workspaces. */
  crossWorkspace?: boolean
  /** How the user takes the change back. */
  undo?: string
  description: string
  /** What the user is told the call does; the tool's identifier is never shown. */
  userLabel: string
  audit: SystemToolAudit
}
