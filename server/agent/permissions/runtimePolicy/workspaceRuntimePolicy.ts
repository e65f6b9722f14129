import type { Log } from '../../../base/log.ts'
import type { RuntimeHint } from '../../intents/index.ts'
import { buildRuntimeHint } from '../../intents/runtimeHints.ts'
import { commandOf, toToolInput } from '../approval/toolInput.ts'
import { filePathOf } from '../paths/pathScope.ts'
import type { PolicyMode } from './policyMode.ts'
import {
  GIT_SUMMARY_TOOL,
  INSPECT_DOCUMENT_TOOL,
  LIST_ARTIFACTS_TOOL,
  RUNTIME_STATE_TOOL,
  type RuntimePolicyResult,
} from './policyResult.ts'
import { judgeRead } from './readRules.ts'
import { judgeShell } from './shellRules.ts'

export interface PolicyCall {
  toolName: string
  input?: unknown
  policyMode?: PolicyMode
  spreadsheetMcpAvailable?: boolean
  documentMcpAvailable?: boolean
  /** As known at the time of the call: a probe may answer only after the run has begun. */
  modelSupportsVision?: boolean | null
  ocrServerNames?: readonly string[]
}

/** Steers the agent away from ways of working that fail or waste a run. A hit concerns one call, never the run. */
export function evaluateWorkspaceRuntimePolicy({
  toolName,
  input: given,
  policyMode = 'warn',
  spreadsheetMcpAvailable = true,
  documentMcpAvailable = false,
  modelSupportsVision = null,
  ocrServerNames = [],
}: PolicyCall): RuntimePolicyResult {
  const input = toToolInput(given)
  const circumstances = {
    policyMode,
    spreadsheetMcpAvailable,
    documentMcpAvailable,
    modelSupportsVision,
    ocrServerNames,
  }
  const isRead = toolName === 'Read' || toolName === 'read'
  const hit = isRead
    ? judgeRead(String(filePathOf(input) ?? ''), circumstances)
    : toolName === 'Bash'
      ? judgeShell(commandOf(input), circumstances)
      : null
  return hit ?? { matched: false, decision: 'allow', policyMode }
}

/** The answer of a PreToolUse hook. It never ends the turn: the model reads the reason and goes on. */
export function createWorkspaceRuntimePolicyHookOutput(result: RuntimePolicyResult) {
  if (!result.matched) return { continue: true as const }
  const text = [
    `Runtime Policy ${result.decision}: ${result.reason}`,
    result.guidance,
    `Recommended tool: ${result.recommendedTool}`,
  ].join('\n')
  const hookEventName = 'PreToolUse' as const
  if (result.decision === 'warn') {
    return { continue: true as const, hookSpecificOutput: { hookEventName, additionalContext: text } }
  }
  return {
    hookSpecificOutput: {
      hookEventName,
      permissionDecision: 'deny' as const,
      permissionDecisionReason: text,
      additionalContext: text,
    },
  }
}

export interface HitContext {
  conversationId?: string | null
  providerConversationRef?: string | null
  projectName?: string | null
  workspacePath?: string | null
  source?: string
  toolName?: string
}

/** Logs a hit without its command: what a run works on is the user's business. */
export function logWorkspaceRuntimePolicyHit(
  log: Log,
  result: RuntimePolicyResult,
  context: HitContext = {},
): void {
  if (!result.matched) return
  log.info('[WorkspaceRuntimePolicy]', {
    conversationId: context.conversationId ?? null,
    providerConversationRef: context.providerConversationRef ?? null,
    projectName: context.projectName ?? null,
    workspacePath: context.workspacePath ?? null,
    source: context.source ?? null,
    toolName: context.toolName ?? 'Bash',
    ruleId: result.ruleId,
    decision: result.decision,
    policyMode: result.policyMode,
    recommendedTool: result.recommendedTool,
    commandLength: result.command.length,
    severity: result.severity,
  })
}

/** The tool packs that a hit makes available in the conversation's next run. */
const HINTS = [
  { rule: /^git_/, key: 'git', tool: GIT_SUMMARY_TOOL, reason: 'git runtime policy guidance' },
  {
    rule: /^artifact_|_artifact_path$/,
    key: 'artifact',
    tool: LIST_ARTIFACTS_TOOL,
    reason: 'artifact runtime policy guidance',
  },
  { rule: /^pdf_/, key: 'document', tool: INSPECT_DOCUMENT_TOOL, reason: 'PDF runtime policy guidance' },
  {
    rule: /^sensitive_system_state_|_sensitive_path$/,
    key: 'runtime',
    tool: RUNTIME_STATE_TOOL,
    reason: 'runtime diagnostics policy guidance',
  },
] as const

export function runtimeHintsFromPolicyResult(
  result: RuntimePolicyResult,
  { at = new Date() }: { at?: Date | string } = {},
): Record<string, RuntimeHint> | null {
  const hint = result.matched ? HINTS.find(({ rule }) => rule.test(result.ruleId)) : undefined
  if (!hint || !result.matched) return null
  return {
    [hint.key]: buildRuntimeHint(hint.key, {
      matchedBy: 'runtime_policy',
      reason: result.reason || hint.reason,
      evidence: { ruleId: result.ruleId, recommendedTool: result.recommendedTool || hint.tool },
      at,
    }),
  }
}
