/*
 * Answers the engine's hooks after a tool call, whether it succeeded or failed. A success is
 * posted as progress and noted for the turn's obligations; if it came from an MCP tool, it is
 * first unpacked into one common shape, then has its media stored and its runtime hints kept, and
 * may go back to the engine changed. The function that packs it again is made while unpacking,
 * since only then is the original form known. A failure is posted as progress and can at most earn
 * a routine a hint. What has to outlast a call is kept on the turn.
 */
import { isRecord } from '../../../../contracts/isRecord.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { hasToolBusinessError } from '../../../base/tools/toolBusinessError.ts'
import type { Mcp } from '../../../outside/mcp/index.ts'
import type { Artifacts } from '../../../records/artifacts/index.ts'
import type {
  PostToolUseFailureHookInput,
  PostToolUseHookInput,
  SyncHookJSONOutput,
} from '../../live/agentSdk.ts'
import { isMcpTool } from '../../permissions/approval/toolLists.ts'
import type { RuntimeHintStore } from '../mcp/runtimeHintStore.ts'
import type { ToolHooksRun } from '../options/parts.ts'
import { fieldsOf } from '../request/fieldsOf.ts'
import { isRoutineRun } from '../request/runChannel.ts'
import type { RoutineContext, RunRequest } from '../request/runRequest.ts'
import type { SessionTurnRef } from '../request/sessionTurnRef.ts'
import type { ArtifactObligations } from './artifactObligations.ts'
import type { TellProgress } from './tellProgress.ts'

type ToolResult = Record<string, unknown>

export interface AfterToolNeeds {
  artifacts: Pick<Artifacts, 'materializeToolResponseMedia'>
  mcp: Pick<Mcp, 'normalizeMcpToolOutputForSdk'>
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
    { projectName, artifactRunLedger }: SessionTurnRef,
    { tool_name: toolName, session_id: sessionId }: PostToolUseHookInput,
    { result, toOutput }: ToolResponse,
  ): Promise<{ response: ToolResult; output?: unknown }> {
    const place = { projectName, sessionId, sourceTool: toolName }
    try {
      const stored = await needs.artifacts.materializeToolResponseMedia(result, place)
      const { response, changed, files } = stored
      // Entered before the normalizing below, so the stored files stay on the ledger even if that
      // step throws and the old response is used.
      artifactRunLedger?.files.push(...files)
      const answer = needs.mcp.normalizeMcpToolOutputForSdk(
        { tool_response: response },
        { forceUpdate: changed },
      )
      // Without an answer the output stays undefined and the engine keeps its response, while the
      // response with its stored media still goes on to the runtime hints.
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
      // Null for tools of the engine itself, which also ends their handling at the early return
      // below.
      const answered = isMcpTool(toolName) ? readToolResponse(hook.tool_response) : null
      const response = answered?.result ?? hook.tool_response
      tellProgress(turnRef, 'post', (progress) =>
        progress.post({ ...hook, tool_response: response }, toolUseId),
      )
      // The stop reminder reads this set: it keeps quiet while a launch is noted here and
      // background tasks are still open. Calls that carry an agent_id are not counted.
      if (!hook.agent_id && isBackgroundLaunch(response)) turnRef.backgroundLaunches?.add(toolUseId)
      // A call can arrive here as a success and still report an error in its response. It then
      // earns no stage evidence, but may earn the routine hint.
      const hasFailed = hasToolBusinessError(response)
      if (!hasFailed) obligations.noteToolSuccess(turnRef, { toolName, toolInput })
      if (!answered) return GO_ON

      const { request, conversationId, providerConversationRef, projectName } = turnRef
      const additionalContext = hasFailed ? routineExperienceHintFor(request, toolName) : null
      const { response: toolResponse, output: updatedMCPToolOutput } = await rewrite(turnRef, hook, answered)
      // Comes before the early return, so hints are kept even when the engine is told nothing new.
      await parts.persistRuntimeToolPackHints({
        conversationId: providerConversationRef ?? conversationId,
        toolName,
        toolResponse,
        projectName,
        workspacePath: workingDir,
        runContext: request,
      })
      // Compared with undefined rather than tested for truth, so that an empty output would still
      // replace the response.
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
      // An interrupted call says nothing about how the tool server behaves, so it brings up no
      // earlier experience.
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
  // Either mark is enough, but isAsync has to be true itself: the text 'true' doesn't count.
  const { backgroundTaskId, isAsync } = fieldsOf(response)
  return !!backgroundTaskId || isAsync === true
}

/** What a tool server has answered, and how a changed answer goes back to the engine. */
export interface ToolResponse {
  result: ToolResult
  /**
   * Turns a changed result back into the form in which the response came: text, blocks or a
   * record.
   */
  toOutput(changed: ToolResult): unknown
}

/**
 * The engine gives hooks the blocks that the model reads. Where the server has answered structured content, its
 * JSON stands there in place of all texts.
 */
export function readToolResponse(response: unknown): ToolResponse {
  if (typeof response === 'string') {
    // The text '{"a":1}' becomes one text block plus structuredContent { a: 1 }. Text that holds
    // no JSON object becomes the block alone, and goes back as a list of blocks.
    const structuredContent = parseRecord(response)
    if (!structuredContent) return { result: { content: [textBlock(response)] }, toOutput: contentOf }
    return {
      result: { content: [textBlock(response)], structuredContent },
      // The engine gets text again, made from the structured content alone.
      toOutput: (changed) => JSON.stringify(changed.structuredContent),
    }
  }
  if (Array.isArray(response)) {
    // Searched from the end, so the last block with a JSON object wins: of a note followed by
    // '{"a":1}', place is 1. With no such block, place is -1 and the blocks are passed on as plain
    // content.
    const place = response.findLastIndex((block) => parseRecord(block?.text) !== null)
    if (place < 0) return { result: { content: response }, toOutput: contentOf }
    return {
      result: { content: response, structuredContent: parseRecord(response[place].text) },
      // Copies the list with one block exchanged, so the hook's own response isn't altered and the
      // other blocks go back as they came.
      toOutput: (changed) => response.with(place, textBlock(JSON.stringify(changed.structuredContent))),
    }
  }
  // A record already has the common shape and needs no packing. Anything else, such as null or a
  // number, counts as an empty result.
  return { result: isRecord(response) ? response : {}, toOutput: (changed) => changed }
}

const textBlock = (text: string) => ({ type: 'text', text })

const contentOf = ({ content }: ToolResult) => content

function parseRecord(text: unknown): ToolResult | null {
  // Only text that starts with a brace is parsed, which spares plain prose the attempt and keeps
  // out lists: ' {"a":1}' gives a record, '[1]' gives null. Broken JSON gives null too.
  if (typeof text !== 'string' || !text.trimStart().startsWith('{')) return null
  try {
    const value: unknown = JSON.parse(text)
    return isRecord(value) ? value : null
  } catch {
    return null
  }
}

export interface RoutineExperienceNeeds {
  memory: {
    /** What earlier runs of the routine have learnt about an external tool and this one hasn't read yet. */
    buildRoutineExperienceErrorHint(call: {
      toolName: string
      routineContext: RoutineContext
    }): { text: string; handles: readonly string[] } | null
  }
}

export type RoutineExperienceHintFor = (request: RunRequest | null, toolName: string) => string | null

/** Reminds a routine, when a tool has failed, that it could read how earlier runs got along with it. */
export function createRoutineExperienceHintFor(
  { log }: Pick<Environment, 'log'>,
  needs: RoutineExperienceNeeds,
): RoutineExperienceHintFor {
  return (request, toolName) => {
    const routineContext = request && isRoutineRun(request) ? request.routineContext : null
    // Without any at its start the run has no tool to read them with.
    if (!routineContext || routineContext.experienceCount <= 0) return null
    // A hint is an extra: if the lookup throws, the hook goes on without one.
    try {
      const hint = needs.memory.buildRoutineExperienceErrorHint({ toolName, routineContext })
      if (!hint) return null
      const { runId } = routineContext
      log.info('[OpenViking] 外部工具报错,已提示相关履职经验:', { runId, toolName, handles: hint.handles })
      // Only the text reaches the agent; the handles are just logged.
      return hint.text
    } catch (error) {
      log.warn('[OpenViking] 履职经验提示失败(不影响运行):', messageOf(error))
      return null
    }
  }
}
