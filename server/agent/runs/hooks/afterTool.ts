import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { isMcpTool } from '../../permissions/approval/toolLists.ts'
import { hasToolBusinessError } from '../../progress/activity/toolResults.ts'
import type { PostToolUseFailureHookInput, PostToolUseHookInput, SyncHookJSONOutput } from '../agentSdk.ts'
import type { RuntimeHintStore } from '../mcp/runtimeHints.ts'
import type { ToolHooksRun } from '../options/parts.ts'
import { fieldsOf } from '../request/fieldsOf.ts'
import type { ArtifactObligations } from './artifactObligations.ts'
import type { RoutineExperienceHintFor } from './routineExperienceHint.ts'
import type { TellProgress } from './tellProgress.ts'
import { readToolResponse, type ToolResponse } from './toolResponse.ts'

type ToolResult = Record<string, unknown>

export interface AfterToolNeeds {
  artifacts: {
    /** Stores the pictures and films of artifacts in a result, and lets the result point there. */
    materializeToolResponseMedia(
      toolResponse: ToolResult,
      options: { projectRoot: string; projectName: string | null; sourceTool: string },
    ): Promise<{ response: ToolResult; changed: boolean }>
  }
  mcp: {
    /** The result with a text for the model where it had none; nothing when it can stay as it is. */
    normalizeMcpToolOutputForSdk(
      input: { tool_response: ToolResult },
      options: { forceUpdate: boolean },
    ): ToolResult | null | undefined
  }
}

interface Parts extends Pick<RuntimeHintStore, 'persistRuntimeToolPackHints'> {
  obligations: ArtifactObligations
  routineExperienceHintFor: RoutineExperienceHintFor
  tellProgress: TellProgress
}

const GO_ON: SyncHookJSONOutput = { continue: true }

export function createAfterTool({ log }: Pick<Environment, 'log'>, needs: AfterToolNeeds, parts: Parts) {
  const { obligations, routineExperienceHintFor, tellProgress } = parts

  /** What the engine shall show instead; undefined leaves the response as it is. */
  async function rewrite(
    { workingDir, turnRef }: ToolHooksRun,
    toolName: string,
    { result, toOutput }: ToolResponse,
  ): Promise<{ response: ToolResult; output?: unknown }> {
    const { projectName } = turnRef
    const place = { projectRoot: workingDir, projectName, sourceTool: toolName }
    try {
      const { response, changed } = await needs.artifacts.materializeToolResponseMedia(result, place)
      const answer = needs.mcp.normalizeMcpToolOutputForSdk(
        { tool_response: response },
        { forceUpdate: changed },
      )
      return answer ? { response, output: toOutput(answer) } : { response }
    } catch (error) {
      log.warn('[ToolHooks] A tool response was passed on as it came:', toolName, messageOf(error))
      return { response: result }
    }
  }

  return {
    async afterTool(run: ToolHooksRun, hook: PostToolUseHookInput): Promise<SyncHookJSONOutput> {
      const { turnRef, workingDir } = run
      const { tool_name: toolName, tool_input: toolInput, tool_use_id: toolUseId } = hook
      const answered = isMcpTool(toolName) ? readToolResponse(hook.tool_response) : null
      const response = answered?.result ?? hook.tool_response
      tellProgress(turnRef, 'post', (progress) =>
        progress.post({ ...hook, tool_response: response }, toolUseId),
      )
      if (!hook.agent_id && isBackgroundLaunch(response)) turnRef.backgroundLaunches?.add(toolUseId)
      const hasFailed = hasToolBusinessError(response)
      if (!hasFailed) obligations.noteToolSuccess(turnRef, { toolName, toolInput })
      if (!answered) return GO_ON

      const { request, conversationId, providerConversationRef, projectName } = turnRef
      const additionalContext = hasFailed ? routineExperienceHintFor(request, toolName) : null
      const { response: toolResponse, output: updatedMCPToolOutput } = await rewrite(run, toolName, answered)
      await parts.persistRuntimeToolPackHints({
        conversationId: providerConversationRef ?? conversationId,
        ...{ toolName, toolResponse, projectName, workspacePath: workingDir, runContext: request },
      })
      if (updatedMCPToolOutput === undefined && !additionalContext) return GO_ON
      return {
        continue: true,
        hookSpecificOutput: {
          hookEventName: 'PostToolUse',
          ...(updatedMCPToolOutput !== undefined && { updatedMCPToolOutput }),
          ...(additionalContext && { additionalContext }),
        },
      }
    },

    /** The engine also takes a result that calls itself an error for a failure. */
    async afterToolFailure(
      { turnRef }: ToolHooksRun,
      hook: PostToolUseFailureHookInput,
    ): Promise<SyncHookJSONOutput> {
      const { tool_name: toolName, tool_use_id: toolUseId } = hook
      tellProgress(turnRef, 'post', (progress) => progress.post(hook, toolUseId, true))
      const isAnswer = isMcpTool(toolName) && !hook.is_interrupt
      const additionalContext = isAnswer ? routineExperienceHintFor(turnRef.request, toolName) : null
      if (!additionalContext) return GO_ON
      return {
        continue: true,
        hookSpecificOutput: { hookEventName: 'PostToolUseFailure', additionalContext },
      }
    },
  }
}

/** Commands and sub-agents whose end comes as a message of its own. */
function isBackgroundLaunch(response: unknown): boolean {
  const { backgroundTaskId, isAsync } = fieldsOf(response)
  return !!backgroundTaskId || isAsync === true
}
