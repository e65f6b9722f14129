import type { SDKResultMessage } from '../../agentSdk.ts'
import type { ConversationRegistry } from '../../request/conversations/conversationRegistry.ts'
import type { Turn } from '../openRun.ts'

/** What a finished turn gives to the memory, beside whose it is. */
interface FinishedTurn {
  userMessage: string
  assistantMessage: string
  /** Of the memory service. */
  sessionRef: unknown
  runCompletedAt: string
  finalResult: SDKResultMessage | null
}

export interface MemoryArchiveNeeds {
  memory: {
    /** A question that was answered out of the memory would only be remembered twice. */
    shouldSkipArchiveForPureRetrieval(turn: { userMessage: string; memoryInjected: boolean }): boolean
    archiveConversationMemory(turn: FinishedTurn): Promise<unknown>
    /** Keeps what the user has said about how they like things. */
    captureIncrementalMemoriesFromText(turn: FinishedTurn): Promise<unknown>
  }
}

export async function archiveTurn(
  { memory }: MemoryArchiveNeeds,
  { getOpenVikingSessionRef }: Pick<ConversationRegistry, 'getOpenVikingSessionRef'>,
  { memoryContext, request, reply, finalResult, conversationId }: Turn,
): Promise<void> {
  const { userMessage } = request
  const { scope, memoryInjected, openVikingSessionRef } = memoryContext ?? {}
  // Without a look into the memory there is none.
  if (
    !scope ||
    memory.shouldSkipArchiveForPureRetrieval({ userMessage, memoryInjected: memoryInjected === true })
  ) {
    return
  }
  const turn = {
    ...{ ...scope, userMessage, finalResult, runCompletedAt: new Date().toISOString() },
    assistantMessage: reply.assistantMessageSnippets.join('\n\n'),
    sessionRef: openVikingSessionRef ?? getOpenVikingSessionRef(conversationId),
  }
  await memory.archiveConversationMemory(turn)
  await memory.captureIncrementalMemoriesFromText(turn)
}
