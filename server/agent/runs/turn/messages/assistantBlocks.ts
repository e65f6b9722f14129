import type { SDKAssistantMessage, SDKMessage, SDKPartialAssistantMessage } from '../../agentSdk.ts'
import type { OpenRun } from '../openRun.ts'
import type { RunReports } from '../reports/runReports.ts'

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

interface Answers {
  /** The answer that is being written. */
  current: string | null
  /** How many blocks of each have been forwarded. */
  forwarded: Map<string, number>
}

export function createAssistantBlocks({ safeEmitCompatibilityEvent }: RunReports): AssistantBlocks {
  const answers = new WeakMap<OpenRun, Answers>()
  const answersOf = (run: OpenRun) => {
    const known = answers.get(run) ?? { current: null, forwarded: new Map() }
    answers.set(run, known)
    return known
  }
  const isWanted = (run: OpenRun) => run.request.capabilities?.streamText === true
  const keyOf = (answerId: string, index: number) => `${answerId}:${index}`

  return {
    stream(run, { event, parent_tool_use_id: parent }) {
      // What sub-agents write among themselves is told when it is finished.
      if (!isWanted(run) || parent) return
      const state = answersOf(run)
      if (event.type === 'message_start') state.current = event.message.id
      if (event.type !== 'content_block_delta' || event.delta.type !== 'text_delta' || !state.current) return
      const { latestProviderConversationRef: providerConversationRef } = run
      const data = { blockKey: keyOf(state.current, event.index), text: event.delta.text }
      safeEmitCompatibilityEvent(run, { type: 'assistant.delta', providerConversationRef, data })
    },

    prepare(run, message) {
      const { id, content } = message.message
      if (!isWanted(run) || message.parent_tool_use_id || !Array.isArray(content)) return message
      const { forwarded } = answersOf(run)
      const first = forwarded.get(id) ?? 0
      forwarded.set(id, first + content.length)
      return { ...message, blockKeys: content.map((_, index) => keyOf(id, first + index)) }
    },
  }
}
