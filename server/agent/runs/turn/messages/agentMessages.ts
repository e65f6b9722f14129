import { type CiteToken, extractCiteTokens } from '../../../../../contracts/conversation/extractCiteTokens.ts'
import type { Log } from '../../../../base/log.ts'
import type { Models } from '../../../../host/models/index.ts'
import type {
  SDKAPIRetryMessage,
  SDKAssistantMessage,
  SDKMessage,
  SDKPartialAssistantMessage,
  SDKResultMessage,
  SDKSystemMessage,
  SDKUserMessage,
} from '../../../live/agentSdk.ts'
import { isTaskFactMessage } from '../../../live/sessions/liveTurnRouter.ts'
import { describeSubtask } from '../../../progress/activity/describeSubtask.ts'
import { describeToolUse } from '../../../progress/activity/describeToolUse.ts'
import { describeRuntimePhase, describeThinkingProgress } from '../../../progress/activity/runtimePhases.ts'
import type { Progress } from '../../../progress/index.ts'
import {
  createCredentialsRefused,
  isRefusedForGood,
  normalizeAssistantApiError,
  toUserFacingRuntimeMessage,
} from '../../agentErrors.ts'
import type { Decisions } from '../../decisions/index.ts'
import { isContextOverflowError } from '../../options/compaction.ts'
import { resolveSdkTerminalErrorKind } from '../../options/sdkErrorKind.ts'
import { TASK_PROGRESS_TOOLS } from '../../options/startupContract.ts'
import {
  buildStructuredTaskError,
  extractStructuredOutput,
  normalizeStructuredTaskSpec,
  validateStructuredOutput,
} from '../../options/structuredOutput.ts'
import type { ConversationRegistry } from '../../request/conversationRegistry.ts'
import type { StreamedText } from '../../request/runEvents.ts'
import { isResumed } from '../../request/runRequest.ts'
import type { RunReply } from '../../types.ts'
import type { OpenRun, Turn } from '../openRun.ts'
import type { RunReports } from '../runReports.ts'
import {
  extractPlainTextFromContent,
  formatFilesPersistedOutput,
  formatHookOutput,
  formatResultSummary,
  getCommandFailure,
  shouldForwardUserMessage,
} from './messageContent.ts'
import type { BindSession } from './sessionBinding.ts'
import type { NoteTaskFact, ToolTracking } from './toolActivity.ts'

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

export interface AiHealthNeeds {
  /** Hears how the organisation's AI service does: when it refuses the key, somebody has to be told. */
  assistant: { recordAiAuthFailure(): void; recordAiSuccess(): void }
}

/** Takes every message that the agent streams during a turn, one after the other. */
export type TurnMessageHandler = (message: SDKMessage) => Promise<void>

export function createTurnMessageHandlers(log: Log, needs: AiHealthNeeds, parts: TurnMessageParts) {
  const { reports, tools, blocks } = parts
  const { emitRuntimeStage, emitLiveStatus, tellPage } = reports

  return function createTurnMessageHandler(turn: Turn): TurnMessageHandler {
    /** The calls of the question tool, in whose place the page shows a card. */
    const interactionBridgeToolUseIds = new Set<string>()
    let thinkingChars = 0
    const isMember = turn.built.resolvedAgentConfig.source === 'kavro'

    function forward(message: ForwardedMessage): void {
      const data = parts.stripInteractionBridgeBlocks(message, interactionBridgeToolUseIds)
      if (data) tellPage(turn, { type: 'assistant.message', data })
    }

    function emitRawOutput(data: string): void {
      const { sessionId: providerConversationRef } = turn
      if (data) tellPage(turn, { type: 'raw.output', providerConversationRef, data })
    }

    function markFirst(message: SDKMessage): void {
      const { marks } = turn
      const { type: messageType } = message
      if (!marks.firstRuntimeEventRecorded) {
        marks.firstRuntimeEventRecorded = true
        emitRuntimeStage(turn, 'first_event', { messageType })
      }
      if (marks.firstRuntimeModelEventRecorded) return
      if (messageType !== 'stream_event' && messageType !== 'assistant') return
      marks.firstRuntimeModelEventRecorded = true
      turn.onPromptDelivered(turn.handle.aliases)
      emitRuntimeStage(turn, 'first_model_event', { messageType })
      emitLiveStatus(turn, '模型已开始响应', { phase: 'runtime', stage: 'first_model_event' })
      const line = describeRuntimePhase('working')
      turn.progressRuntime?.session.dispatch('runtime', { started: true, line })
    }

    function markFirstText(): void {
      if (!turn.marks.firstTextRecorded) emitRuntimeStage(turn, 'first_text')
      turn.marks.firstTextRecorded = true
    }

    function takeInit({ model, tools: offered, mcp_servers: servers }: SDKSystemMessage): void {
      const isFirst = turn.marks.sessionInitModel === null
      turn.marks.sessionInitModel = model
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
        thinkingChars = 0
        const { content_block: block } = event
        if (block.type === 'tool_use') {
          emitLiveStatus(turn, describeToolUse(block.name, null).line)
          tools.countToolUse(turn, block.name, block.id)
        }
      }
      if (event.type === 'content_block_delta') {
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
      turn.marks.upstreamFailureSignal = signal
      if (isMember) needs.assistant.recordAiAuthFailure()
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
      if (isMember && normalized.category === 'auth_failed') needs.assistant.recordAiAuthFailure()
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
      if (failure && isOfTurnItself && holdsApiError(message, failure)) return
      if (isMember && !failure && isModelsOwn(message)) needs.assistant.recordAiSuccess()
      for (const block of message.message.content) {
        if (block.type === 'tool_use') tools.countToolUse(turn, block.name, block.id)
      }
      const said = message.message.content
        .flatMap((block) => (block.type === 'text' ? [block.text] : []))
        .join('\n')
      if (said && isOfTurnItself && !failure) {
        markFirstText()
        noteReplyText(turn.reply, said)
      }
      const forwarded = blocks.prepare(turn, failure?.message ?? message)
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
      const reply = { id: message.uuid, role: 'assistant', content: [{ type: 'text', text }] }
      takeAssistant({ ...message, type: 'assistant', message: reply } as unknown as SDKAssistantMessage)
    }

    function takeSystem(message: Extract<SDKMessage, { type: 'system' }>): void {
      if (isTaskFactMessage(message)) parts.noteTaskFact(turn, message)
      switch (message.subtype) {
        case 'init':
          takeInit(message)
          break
        case 'compact_boundary':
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
          if (isRefusedForGood(message)) giveUp(message)
          emitLiveStatus(turn, `AI 服务暂时没有响应，正在重试（${attempt}/${limit}）`)
        }
      }
    }

    return async (message) => {
      // It only keeps the connection to the model open, and would keep a silent run alive.
      if (isPing(message)) return
      markFirst(message)
      tools.recordSdkMessageActivity(turn, message)
      parts.resetLiveness(turn)
      await parts.bindSession(turn, message)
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

/** The agent program says some things itself, and names no model then. */
const isModelsOwn = ({ message }: SDKAssistantMessage) =>
  Boolean(message.model) && message.model !== '<synthetic>'

const isPing = (message: SDKMessage) =>
  message.type === 'stream_event' && (message.event as { type: string }).type === 'ping'

/** A message as the page gets it; its keys tie each of its blocks to what was streamed of it before. */
export type ForwardedMessage = SDKMessage & { blockKeys?: string[] }

/**
 * Lets pages that asked for it show a text while it is being written. The agent program sends each block of the
 * model's answer as a message of its own once it is complete, and numbers them nowhere but in the stream.
 */
export interface AssistantBlocks {
  stream(run: OpenRun, message: SDKPartialAssistantMessage): void
  prepare(run: OpenRun, message: SDKAssistantMessage): ForwardedMessage
}

/** The answer of the model that is being written. */
interface Answer {
  /** The service's own name for it, which some relays give to every answer. */
  id: string | null
  /** How many came before it in the run. */
  index: number
  /** How many of its blocks have been forwarded. */
  forwarded: number
  /** The texts that the page has seen a part of. */
  unfinished: Set<string>
  /** The connection to the model broke behind a text, and the next answer goes on with it. */
  isCutOff: boolean
  /** Until its first words have been told. */
  continues: boolean
}

export function createAssistantBlocks({ tellPage }: RunReports): AssistantBlocks {
  const answers = new WeakMap<OpenRun, Answer>()
  const isWanted = (run: OpenRun) => run.request.capabilities?.streamText === true
  const keyOf = ({ runId }: OpenRun, answer: Answer, block: number) => `${runId}:${answer.index}:${block}`

  function tellText(run: OpenRun, data: StreamedText): void {
    tellPage(run, { type: 'assistant.delta', providerConversationRef: run.sessionId, data })
  }

  function beginAnswer(run: OpenRun, id: string): Answer {
    const before = answers.get(run)
    // The connection to the model broke in the middle of a sentence, and it begins anew.
    for (const blockKey of before?.unfinished ?? []) tellText(run, { blockKey, text: '', replaces: true })
    const answer = {
      id,
      index: before ? before.index + 1 : 0,
      forwarded: 0,
      unfinished: new Set<string>(),
      isCutOff: false,
      continues: before?.isCutOff === true,
    }
    answers.set(run, answer)
    return answer
  }

  return {
    stream(run, { event, parent_tool_use_id: parent, ...about }) {
      const { abandoned_blocks: abandoned } = about as { abandoned_blocks?: { from_block_index: number } }
      // What sub-agents write among themselves is told when it is finished.
      if (!isWanted(run) || parent) return
      if (event.type === 'message_start') beginAnswer(run, event.message.id)
      const answer = answers.get(run)
      if (answer && abandoned?.from_block_index) answer.isCutOff = true
      if (event.type !== 'content_block_delta' || event.delta.type !== 'text_delta' || !answer) return
      const blockKey = keyOf(run, answer, event.index)
      answer.unfinished.add(blockKey)
      tellText(run, { blockKey, text: event.delta.text, ...(answer.continues && { continues: true }) })
      answer.continues = false
    },

    prepare(run, message) {
      const { id, content } = message.message
      if (!isWanted(run) || message.parent_tool_use_id || !Array.isArray(content)) return message
      const present = answers.get(run)
      // Not every answer is streamed.
      const answer = present?.id === id ? present : beginAnswer(run, id)
      const first = answer.forwarded
      answer.forwarded += content.length
      const blockKeys = content.map((_, index) => keyOf(run, answer, first + index))
      for (const key of blockKeys) answer.unfinished.delete(key)
      return { ...message, blockKeys }
    },
  }
}

export interface ResultNeeds {
  progress: Pick<Progress, 'telemetry'>
  models: Pick<Models, 'rememberGatewayModels'>
}

/** Takes the message that ends a reply. The run may go on: with another try, or with work in the background. */
export type TakeResult = (turn: Turn, message: SDKResultMessage) => void

export function createTakeResult(log: Log, needs: ResultNeeds, reports: RunReports): TakeResult {
  function checkStructuredOutput(turn: Turn, message: SDKResultMessage): void {
    const task = normalizeStructuredTaskSpec(turn.request.structuredTask)
    if (!task) return
    const output = extractStructuredOutput(message)
    const { valid, errors } = validateStructuredOutput(output, task.outputFormat.schema ?? {})
    turn.marks.structuredOutputStatus = { present: output !== undefined, valid, errors }
    turn.runtime30.structuredOutput = output
    turn.runtime30.structuredOutputValid = valid
    turn.runtime30.structuredTaskError = null
    if (valid) return
    const errorKind = resolveSdkTerminalErrorKind(message)
    const error = buildStructuredTaskError({ specId: task.id, errorKind, errors })
    turn.runtime30.structuredTaskError = error
    log.warn('[AgentDiag] A structured answer is not as it was asked for:', error)
  }

  return (turn, message) => {
    const { userId, runId, projectName, built, request, marks, overflow, handle } = turn
    const run_cost_usd = needs.progress.telemetry.recordSdkSessionCost({
      userId,
      runId,
      workspaceId: projectName ?? built.workingDir,
      sessionId: message.session_id || turn.sessionId,
      totalCostUsd: message.total_cost_usd,
      isNewSession: !isResumed(request),
    })
    marks.lastRunCostUsd = run_cost_usd
    const result = Object.assign(message, { run_cost_usd })
    turn.finalResult = result
    checkStructuredOutput(turn, result)
    if (!result.is_error) {
      const answered = Object.keys(result.modelUsage ?? {})
      // Another one may have taken the place of an employee's own model, which the gateway doesn't have.
      const models = answered.length > 0 ? answered : [marks.sessionInitModel]
      needs.models.rememberGatewayModels(built.options.env?.ANTHROPIC_BASE_URL, models)
    }
    // A stop, an error that is held back and the tidying up are no end of a reply that anybody waits for.
    if (handle.isAborted() || overflow.held || overflow.compacting) return
    reports.dropLiveStatus(turn)
    reports.emitStatus(turn, { message: formatResultSummary(result)!, can_interrupt: true })
  }
}

const MAX_CITATIONS = 100
/** About so much of the end of a reply is kept, for its title and its progress sentence. */
const KEPT_CHARS = 4000

export function noteReplyText(
  { assistantMessageSnippets: snippets, ledgerCitationIds }: RunReply,
  text: string,
) {
  // Before the text is cut, so that what the beginning of a long reply cites counts, too.
  collectLedgerCitationIds(ledgerCitationIds, text)
  snippets.push(text)
  const lengthOf = () => snippets.reduce((sum, snippet) => sum + snippet.length, 0)
  while (snippets.length > 1 && lengthOf() - snippets[0]!.length >= KEPT_CHARS) snippets.shift()
  if (snippets.length === 1) snippets[0] = snippets[0]!.slice(-2 * KEPT_CHARS)
}

export function collectLedgerCitationIds(target: unknown, text: string, max = MAX_CITATIONS): void {
  if (!(target instanceof Set) || target.size >= max || !text) return
  for (const token of extractCiteTokens(text, { limit: max })) {
    target.add(idOf(token))
    if (target.size >= max) return
  }
}

function idOf(token: CiteToken): string {
  switch (token.kind) {
    case 'ledger':
      return token.id
    case 'file':
      return `file:${token.id}${token.version === null ? '' : `@${token.version}`}`
    case 'record':
      return token.href
  }
}
