/*
 * Takes the agent's messages for one turn and turns them into events for the page, status lines
 * and marks on the turn. Each message first refreshes the activity and liveness of the run and
 * binds the session, and is then handed on by its type. Assistant messages, and user messages that
 * report a failed command, share one path to the page, where failures of the AI service are sorted
 * out. What later steps need is left on the turn, in its marks, overflow and reply.
 */
import type { Log } from '../../../../base/log.ts'
import { describeSubtask } from '../../../progress/activity/describeSubtask.ts'
import { describeToolUse } from '../../../progress/activity/describeToolUse.ts'
import { describeRuntimePhase, describeThinkingProgress } from '../../../progress/activity/runtimePhases.ts'
import type {
  SDKAPIRetryMessage,
  SDKAssistantMessage,
  SDKMessage,
  SDKPartialAssistantMessage,
  SDKSystemMessage,
  SDKUserMessage,
} from '../../agentSdk.ts'
import type { Decisions } from '../../decisions/index.ts'
import { normalizeAssistantApiError } from '../../errors/agentApiError.ts'
import { createCredentialsRefused, isRefusedForGood } from '../../errors/refusedCredentials.ts'
import { toUserFacingRuntimeMessage } from '../../errors/toUserFacingRuntimeMessage.ts'
import { isContextOverflowError } from '../../options/compaction/contextOverflow.ts'
import { TASK_PROGRESS_TOOLS } from '../../options/startup/startupContract.ts'
import { isTaskFactMessage } from '../../options/startup/taskMessages.ts'
import type { ConversationRegistry } from '../../request/conversations/conversationRegistry.ts'
import type { Turn } from '../openRun.ts'
import type { RunReports } from '../reports/runReports.ts'
import type { AssistantBlocks, ForwardedMessage } from './assistantBlocks.ts'
import { extractPlainTextFromContent, getCommandFailure, shouldForwardUserMessage } from './messageContent.ts'
import { formatFilesPersistedOutput, formatHookOutput } from './messageTexts.ts'
import { noteReplyText } from './replyText.ts'
import type { TakeResult } from './resultMessage.ts'
import type { BindSession } from './sessionBinding.ts'
import type { NoteTaskFact } from './taskFacts.ts'
import type { ToolTracking } from './toolActivity.ts'

export interface TurnMessageParts
  extends Pick<Decisions, 'stripInteractionBridgeBlocks'>,
    Pick<ConversationRegistry, 'clearStandingContext'> {
  reports: RunReports
  tools: ToolTracking
  blocks: AssistantBlocks
  bindSession: BindSession
  noteTaskFact: NoteTaskFact
  takeResult: TakeResult
  resetLiveness(turn: Turn): void
}

/** Takes every message that the agent streams during a turn, one after the other. */
export type TurnMessageHandler = (message: SDKMessage) => Promise<void>

export function createTurnMessageHandlers(log: Log, parts: TurnMessageParts) {
  const { reports, tools, blocks } = parts
  const { emitRuntimeStage, emitLiveStatus, safeEmitCompatibilityEvent } = reports

  // One handler belongs to one turn: the set of ids and the count of thinking below live in its
  // closure and must not be shared between turns.
  return function createTurnMessageHandler(turn: Turn): TurnMessageHandler {
    /** The calls of the question tool, in whose place the page shows a card. */
    const interactionBridgeToolUseIds = new Set<string>()
    let thinkingChars = 0
    const isMember = turn.built.resolvedAgentConfig.source === 'kavro'

    function forward(message: ForwardedMessage): void {
      // The same set goes along with each forwarded message of the turn. If nothing is left after
      // stripping, no event is sent.
      const data = parts.stripInteractionBridgeBlocks(message, interactionBridgeToolUseIds)
      if (data) safeEmitCompatibilityEvent(turn, { type: 'assistant.message', data })
    }

    function emitRawOutput(data: string): void {
      const { latestProviderConversationRef: providerConversationRef } = turn
      if (data) safeEmitCompatibilityEvent(turn, { type: 'raw.output', providerConversationRef, data })
    }

    function markFirst(message: SDKMessage): void {
      const { marks } = turn
      const { type: messageType } = message
      // The two firsts are apart: an init message sets only this one, and the first streamed or
      // assistant message sets the one for the model. If the stream opens with an assistant
      // message, both are set at once.
      if (!marks.firstRuntimeEventRecorded) {
        marks.firstRuntimeEventRecorded = true
        emitRuntimeStage(turn, 'first_event', { messageType })
      }
      if (marks.firstRuntimeModelEventRecorded) return
      if (messageType !== 'stream_event' && messageType !== 'assistant') return
      marks.firstRuntimeModelEventRecorded = true
      // The mark above lets this run once per turn, with all the ids that the run goes by at that
      // moment.
      turn.onPromptDelivered(turn.handle.aliases)
      emitRuntimeStage(turn, 'first_model_event', { messageType })
      emitLiveStatus(turn, '模型已开始响应', { phase: 'runtime', stage: 'first_model_event' })
      const line = describeRuntimePhase('working')
      turn.progressRuntime?.session.dispatch('runtime', { started: true, line })
    }

    // Called for streamed text and again for the complete message, so a reply that was never
    // streamed is marked as well.
    function markFirstText(): void {
      if (!turn.marks.firstTextRecorded) emitRuntimeStage(turn, 'first_text')
      turn.marks.firstTextRecorded = true
    }

    function takeInit({ model, tools: offered, mcp_servers: servers }: SDKSystemMessage): void {
      // Has to be read before the next line stores the model, or no init would count as the first.
      const isFirst = turn.marks.sessionInitModel === null
      turn.marks.sessionInitModel = model
      // Without a list of tools this stays undefined, which says that nothing is known; an empty
      // list would report every expected tool as missing.
      const missingTaskTools = offered && TASK_PROGRESS_TOOLS.filter((tool) => !offered.includes(tool))
      const unreachableServers = (servers ?? []).flatMap(({ name, status }) =>
        status === 'failed' ? [name] : [],
      )
      const technicalDetails = { missingTaskTools, unreachableServers }
      emitRuntimeStage(turn, 'sdk_system_init', technicalDetails)
      // Another try, or a turn of the agent's own, begins the same way.
      if (!isFirst) return
      reports.emitStatus(turn, { message: '已引导对话', can_interrupt: true, technicalDetails })
    }

    function takeStreamEvent(message: SDKPartialAssistantMessage): void {
      const { event } = message
      if (event.type === 'content_block_start') {
        // Each block starts its own count of thinking: pieces of 40 and 25 characters show 40 and
        // then 65, and the next block begins at zero.
        thinkingChars = 0
        const { content_block: block } = event
        if (block.type === 'tool_use') {
          emitLiveStatus(turn, describeToolUse(block.name, null).line)
          tools.countToolUse(turn, block.name, block.id)
        }
      }
      if (event.type === 'content_block_delta') {
        // Text that carries the id of a parent call comes from a sub-agent and doesn't count as
        // the first text of the reply.
        if (event.delta.type === 'text_delta' && !message.parent_tool_use_id) markFirstText()
        if (event.delta.type === 'thinking_delta') {
          thinkingChars += event.delta.thinking.length
          emitLiveStatus(turn, describeThinkingProgress(thinkingChars))
        }
      }
      blocks.stream(turn, message)
    }

    function giveUp(retry: SDKAPIRetryMessage): never {
      const { failure, signal } = createCredentialsRefused(retry, isMember)
      // Stored before the throw, since nothing after it runs; the failure then rejects the
      // handler's promise.
      turn.marks.upstreamFailureSignal = signal
      throw failure
    }

    /** True when the message is held back: there may be a cure. */
    function holdsApiError(
      message: SDKAssistantMessage,
      { normalized, signal }: NonNullable<ReturnType<typeof normalizeAssistantApiError>>,
    ): boolean {
      const { conversationId, marks, overflow } = turn
      log.warn('[AgentDiag] A call of the AI service failed:', { conversationId, error: normalized.rawText })
      marks.upstreamFailureSignal = signal
      // An overflow is held only while the run is armed for its cure. In the other cases the error
      // is marked as shown and goes on to the page.
      if (overflow.armed && isContextOverflowError(normalized)) {
        overflow.held = message
        return true
      }
      marks.shownApiError = normalized
      return false
    }

    function takeAssistant(message: SDKAssistantMessage): void {
      const isOfTurnItself = !message.parent_tool_use_id
      const text = extractPlainTextFromContent(message.message.content)
      const failure = normalizeAssistantApiError(message, text, isMember)
      // The order of the conditions matters: a sub-agent's failure never reaches holdsApiError, so
      // it leaves the marks alone and is still forwarded. A held message stops here, before its
      // calls are counted or anything is sent.
      if (failure && isOfTurnItself && holdsApiError(message, failure)) return
      for (const block of message.message.content) {
        if (block.type === 'tool_use') tools.countToolUse(turn, block.name, block.id)
      }
      const said = message.message.content
        .flatMap((block) => (block.type === 'text' ? [block.text] : []))
        .join('\n')
      // The text of a failure is shown but not noted as part of the reply.
      if (said && isOfTurnItself && !failure) {
        markFirstText()
        noteReplyText(turn.reply, said)
      }
      const forwarded = blocks.prepare(turn, failure?.message ?? message)
      // Hides the outer parts within this function: here it is the number of blocks in the message
      // as it arrived, not as it is forwarded.
      const parts = message.message.content.length
      turn.progressRuntime?.session.dispatch('message.bind', { uuid: message.uuid, parts })
      forward(forwarded)
    }

    function takeUser(message: SDKUserMessage): void {
      const failure = getCommandFailure(message)
      if (failure === null) {
        if (shouldForwardUserMessage(message)) forward(message)
        return
      }
      const text = toUserFacingRuntimeMessage(failure)
      turn.marks.failedCommand = text
      // A failed command comes as a user message. Recast as an assistant message under the same
      // id, it is noted, bound and forwarded like any reply.
      const reply = { id: message.uuid, role: 'assistant', content: [{ type: 'text', text }] }
      takeAssistant({ ...message, type: 'assistant', message: reply } as unknown as SDKAssistantMessage)
    }

    function takeSystem(message: Extract<SDKMessage, { type: 'system' }>): void {
      // Comes before the switch and doesn't replace it: a started task can be both recorded here
      // and shown as a status below.
      if (isTaskFactMessage(message)) parts.noteTaskFact(turn, message)
      switch (message.subtype) {
        case 'init':
          takeInit(message)
          break
        case 'compact_boundary':
          // Standing context is cleared under each id of the run, because it may have been kept
          // under more than one of them.
          turn.overflow.boundarySeen = true
          // What the conversation had been told once is no longer in it.
          for (const id of turn.handle.aliases) parts.clearStandingContext(id)
          break
        case 'hook_started':
        case 'hook_progress':
        case 'hook_response':
          emitRawOutput(formatHookOutput(message))
          break
        case 'files_persisted':
          emitRawOutput(formatFilesPersistedOutput(message))
          break
        case 'local_command_output':
          emitRawOutput(message.content)
          break
        case 'task_started':
        case 'task_progress':
          emitLiveStatus(turn, describeSubtask(message))
          break
        case 'api_retry': {
          const { attempt, max_retries: limit } = message
          // giveUp throws, so a refusal that is final never shows the line about another try.
          if (isRefusedForGood(message)) giveUp(message)
          emitLiveStatus(turn, `AI 服务暂时没有响应，正在重试（${attempt}/${limit}）`)
        }
      }
    }

    return async (message) => {
      markFirst(message)
      tools.recordSdkMessageActivity(turn, message)
      parts.resetLiveness(turn)
      // Awaited before the message is handed on, so that what it sets off finds the session
      // already bound. The activity is noted earlier and doesn't wait for this.
      await parts.bindSession(turn, message)
      // System and result messages are taken before the check for compacting, so the boundary and
      // the result still arrive while the rest is dropped.
      if (message.type === 'system') return takeSystem(message)
      if (message.type === 'result') return parts.takeResult(turn, message)
      // What is said about tidying up is not part of the conversation.
      if (turn.overflow.compacting) return
      if (message.type === 'stream_event') takeStreamEvent(message)
      if (message.type === 'assistant') takeAssistant(message)
      if (message.type === 'user') takeUser(message)
    }
  }
}
