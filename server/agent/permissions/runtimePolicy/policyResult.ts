import type { PolicyMode } from './policyMode.ts'

/** Advice against one tool call, with a better way to the same end. */
export interface PolicyHit {
  matched: true
  decision: 'warn' | 'deny'
  ruleId: string
  /** Read by the model. */
  reason: string
  guidance: string
  recommendedTool: string
  /** The command or path that matched. It stays in memory: it may name a business file. */
  command: string
  severity: 'medium' | 'high'
  policyMode: PolicyMode
  /** Refused in every mode in which the rule applies. */
  alwaysDeny?: true
  guardType?: 'hard_guard'
  allowsScriptFallback?: true
  allowsLibraryFallback?: true
  documentMcpAvailable?: boolean
}

export type RuntimePolicyResult = PolicyHit | { matched: false; decision: 'allow'; policyMode: PolicyMode }

export const LIST_FILES_TOOL = 'mcp__workspace__list_workspace_files'
export const INSPECT_DOCUMENT_TOOL = 'mcp__document__inspect_pdf'
export const INSPECT_SPREADSHEET_TOOL = 'mcp__excel__get_workbook_metadata'
export const GIT_SUMMARY_TOOL = 'mcp__git__get_git_summary'
export const LIST_ARTIFACTS_TOOL = 'mcp__artifact__list_artifacts'
export const RUNTIME_STATE_TOOL = 'mcp__runtime__describe_runtime_state'

const DEFAULT_GUIDANCE =
  'Prefer the recommended tool: it answers in a structured form and skips system files.'

/** A hit in the common form: refused where the policy is enforced, advised against elsewhere. */
export function makeDecision(
  policyMode: PolicyMode,
  hit: Pick<PolicyHit, 'ruleId' | 'reason' | 'command'> & Partial<PolicyHit>,
): PolicyHit {
  return {
    matched: true,
    decision: policyMode === 'enforce' ? 'deny' : 'warn',
    guidance: DEFAULT_GUIDANCE,
    recommendedTool: LIST_FILES_TOOL,
    severity: 'medium',
    policyMode,
    ...hit,
  }
}
