/*
 * Judges a tool call before it runs and either refuses it or lets it go on with changes. A call
 * passes the progress report, the limits of its run, the runtime policy and, for a sub-agent, that
 * agent's own policy, and the first objection ends the way. Refusals go into the run's permission
 * ledger, except those by the progress report and those for a failed check. A call that passes
 * gets one answer, merged from context, pictures and what askHost adds.
 */
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type {
  PreToolUseHookInput,
  PreToolUseHookSpecificOutput,
  SyncHookJSONOutput,
} from '../../live/agentSdk.ts'
import { isMcpTool } from '../../permissions/approval/toolLists.ts'
import type { createPermissionAudit, PolicyHit } from '../../permissions/index.ts'
import {
  createWorkspaceRuntimePolicyHookOutput,
  evaluateWorkspaceRuntimePolicy,
  logWorkspaceRuntimePolicyHit,
} from '../../permissions/runtimePolicy/workspaceRuntimePolicy.ts'
import { parseMcpToolName } from '../../tools/registry/mcpToolName.ts'
import { recordPermissionDenial } from '../decisions/toolUse/permissionLedger.ts'
import type { RuntimeHintStore } from '../mcp/runtimeHintStore.ts'
import type { ToolHooksRun } from '../options/parts.ts'
import type { ArtifactObligations } from './artifactObligations.ts'
import { type AskHostNeeds, createAskHost } from './askHost.ts'
import { injectMediaAttachmentsIntoToolInput } from './attachments.ts'
import type { TellProgress } from './tellProgress.ts'
import { findToolLimit, type Refusal, type RunRights, type ToolLimitsNeeds } from './toolLimits.ts'

export type BeforeToolNeeds = AskHostNeeds &
  ToolLimitsNeeds & {
    permissions: Pick<ReturnType<typeof createPermissionAudit>, 'auditPermissionEvent'>
  }

/**
 * The rights in here are handed on whole to findToolLimit; the other parts serve the steps after
 * it.
 */
interface Parts extends RunRights, Pick<RuntimeHintStore, 'persistRuntimePolicyHints'> {
  obligations: ArtifactObligations
  tellProgress: TellProgress
}

/**
 * Partial because several steps give a piece each, which goAhead joins into one output.
 */
type Answer = Partial<PreToolUseHookSpecificOutput>

/**
 * Serves both for a check that threw and for a progress report that refused without giving a
 * reason.
 */
const NOT_CHECKED = '这次调用没能通过执行前的检查，因此没有执行。请稍后重试。'

/** Under these the policy objects to whatever it ever objects to. */
const STRICTEST = {
  policyMode: 'enforce',
  spreadsheetMcpAvailable: true,
  documentMcpAvailable: true,
  modelSupportsVision: false,
} as const

/** Looks at every call before it runs: of the main thread and of sub-agents, under every approval preset. */
export function createBeforeTool({ log }: Pick<Environment, 'log'>, needs: BeforeToolNeeds, parts: Parts) {
  const { obligations, tellProgress } = parts
  const askHost = createAskHost(needs)

  return async (run: ToolHooksRun, hook: PreToolUseHookInput): Promise<SyncHookJSONOutput> => {
    const { turnRef, workingDir, sessionBridges } = run
    const { tool_name: toolName, tool_input: toolInput, tool_use_id: toolUseId } = hook
    const reported = tellProgress(turnRef, 'pre', (progress) => progress.pre(hook, toolUseId))
    // An explicit false is needed to refuse. A missing report, or one without a verdict, lets the
    // checks go on.
    if (reported?.allowed === false) return refuse(reported.reason ?? NOT_CHECKED)
    try {
      const { request } = turnRef
      const call = { toolName, input: toolInput, workingDir, shellDirectory: hook.cwd, request }
      const limit = findToolLimit(needs, parts, call)
      // The await inside the try matters: without it a failing audit would reject past the catch
      // below, and the call would not be refused there.
      if (limit) return await refuseForGood(run, hook, limit)
      const advice = await findAdvice(run, hook)
      // A hit that doesn't deny falls through, and its text reaches the model as context further
      // down.
      if (advice?.decision === 'deny') {
        recordPermissionDenial(turnRef.runPermissionLedger, toolName)
        // A denied call doesn't run, so its end is told here.
        tellFailure(run, hook, advice.reason)
        return createWorkspaceRuntimePolicyHookOutput(advice)
      }
      // A call without agent_id comes from the main thread and skips this policy. No evaluate
      // function counts as no objection.
      const denial = hook.agent_id ? await sessionBridges.subagentPolicy.evaluate?.(hook) : null
      if (denial) return await refuseForGood(run, hook, { source: 'subagent-policy', reason: denial.message })
      // Comes after the checks above, so that a call they refuse isn't noted as work done towards
      // an obligation.
      obligations.noteToolCall(turnRef, { toolName, toolInput })

      const context = [reported?.additionalContext, advice && contextOf(advice)].filter(Boolean).join('\n\n')
      // Later spreads win: a field that askHost returns replaces the same field from the pictures
      // or the context. Empty context is left out altogether, so that a call with nothing to add
      // gives an empty answer.
      return goAhead({
        ...(context && { additionalContext: context }),
        ...(isMcpTool(toolName) && withPictures(run, hook)),
        ...(await askHost(run, hook)),
      })
    } catch (error) {
      // The engine takes a hook that fails for one without objections.
      log.error('[ToolHooks] A tool call could not be checked and was refused:', toolName, messageOf(error))
      tellFailure(run, hook, NOT_CHECKED)
      return refuse(NOT_CHECKED)
    }
  }

  /** Nothing else will tell that the call has come to its end. */
  function tellFailure({ turnRef }: ToolHooksRun, hook: PreToolUseHookInput, error: string): void {
    tellProgress(turnRef, 'post', (progress) => progress.post({ ...hook, error }, hook.tool_use_id, true))
  }

  /** The permission callback never hears of such a call, so whatever it does for a refusal is done here. */
  async function refuseForGood(
    { turnRef }: ToolHooksRun,
    hook: PreToolUseHookInput,
    { source, reason, target }: Refusal,
  ): Promise<SyncHookJSONOutput> {
    const { request, conversationId, projectName } = turnRef
    const { tool_name: toolName, tool_use_id: toolUseId } = hook
    recordPermissionDenial(turnRef.runPermissionLedger, toolName)
    // Goes out as an event of its own, unlike the failures told through tellFailure.
    tellProgress(turnRef, 'event', (progress) => progress.hook('PermissionDenied', hook, toolUseId))
    // Awaited before the refusal is returned, so the record is there when the model hears of it.
    // Should the writing fail, the catch of the caller still refuses, with the general reason. The
    // preflight's runId comes before the request's own.
    await needs.permissions.auditPermissionEvent({
      eventType: 'permission.host_blocked',
      requestId: request?.clientRequestId ?? null,
      runId: request?.__runtime30?.preflight?.runId ?? request?.runId ?? null,
      conversationId,
      workspaceId: projectName,
      decision: 'deny',
      source,
      toolName,
      reason,
      metadata: { target: target ?? null, approvalPreset: request?.approvalPreset ?? null },
    })
    return refuse(reason)
  }

  /** What the runtime policy has against a call. */
  async function findAdvice(
    { turnRef, workingDir, readPolicyCircumstances }: ToolHooksRun,
    { tool_name: toolName, tool_input: input }: PreToolUseHookInput,
  ): Promise<PolicyHit | null> {
    // Few calls matter to it, and whether the model sees pictures may have to be asked of the model.
    if (!evaluateWorkspaceRuntimePolicy({ toolName, input, ...STRICTEST }).matched) return null
    // Read anew for each call that gets this far. Reading a.png matches under the strictest terms,
    // but comes out as null here when the model does see pictures.
    const circumstances = await readPolicyCircumstances()
    const policyResult = evaluateWorkspaceRuntimePolicy({ toolName, input, ...circumstances })
    if (!policyResult.matched) return null

    const { conversationId, providerConversationRef, request } = turnRef
    const call = { toolName, projectName: turnRef.projectName, workspacePath: workingDir }
    const source = 'PreToolUse'
    // Reached by denials and mere advice alike, so both are logged and kept as hints.
    logWorkspaceRuntimePolicyHit(log, policyResult, {
      conversationId,
      providerConversationRef,
      source,
      ...call,
    })
    // The hints are filed under the provider's conversation once that is known, and under our own
    // id until then.
    await parts.persistRuntimePolicyHints({
      conversationId: providerConversationRef ?? conversationId,
      ...call,
      policyResult,
      runContext: request,
    })
    return policyResult
  }
}

function withPictures(
  { turnRef }: ToolHooksRun,
  { tool_name: toolName, tool_input: input }: PreToolUseHookInput,
): Answer {
  const { injected, input: updatedInput } = injectMediaAttachmentsIntoToolInput({
    toolName,
    input,
    toolOptions: { serverName: parseMcpToolName(toolName)?.server ?? '' },
    attachments: turnRef.request?.images,
  })
  // An empty piece adds nothing to the merged answer, so the tool keeps the input that the model
  // gave.
  return injected ? { updatedInput } : {}
}

/**
 * Takes just the context out of the full policy output, for a hit that lets the call go on.
 * Undefined when the hit has none.
 */
const contextOf = (advice: PolicyHit) =>
  createWorkspaceRuntimePolicyHookOutput(advice).hookSpecificOutput?.additionalContext

/**
 * With nothing to say, the output has no hookSpecificOutput at all. Otherwise the event name is
 * added here, so the pieces needn't carry it.
 */
const goAhead = (answer: Answer): SyncHookJSONOutput =>
  Object.keys(answer).length === 0
    ? { continue: true }
    : { continue: true, hookSpecificOutput: { hookEventName: 'PreToolUse', ...answer } }

/**
 * Denies this one call. The run itself goes on, and the model reads the reason as the answer of
 * the tool.
 */
const refuse = (permissionDecisionReason: string): SyncHookJSONOutput => ({
  hookSpecificOutput: { hookEventName: 'PreToolUse', permissionDecision: 'deny', permissionDecisionReason },
})
