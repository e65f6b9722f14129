import {
  prependInjectedPromptContext,
  userWordsOf,
} from '../../../../contracts/conversation/injectedPromptContext.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { firstCharacters } from '../../../base/text/clipText.ts'
import type { Sessions } from '../../../workspaces/sessions/index.ts'
import type { Suppressions } from '../governance/suppressions.ts'
import type { MemoryTraces } from '../governance/traces.ts'
import type { CreateConversationSession } from '../service/conversationSession.ts'
import type { MemoryAccess } from '../service/memoryAccess.ts'
import type { MemoryServices, OpenVikingServices } from '../service/memoryServices.ts'
import { type BuildMemoryBlock, type MemoryBlock, withoutSuppressed } from './memoryBlock.ts'

/** A turn that is being prepared. */
export interface RetrievalRequest {
  normalized: {
    userMessage: string
    resumeMode: string
    userId?: string | number | null | undefined
    userContext?: object | null | undefined
    /** What a routine is told to do: the whole prompt holds files that stay at home. */
    routineWords?: string | null | undefined
  }
  /** The words are those of a stranger or of a program: they call up nothing. */
  areOthersWords: boolean
  conversationId: string
  projectName: string | null
  /** Ends the look with the run. */
  signal: AbortSignal
}

/** A look into the memory that is under way. */
export interface PromptRetrieval {
  words: string
  conversationId: string
  projectName: string | null
  /** Null when it isn't worth waiting for. */
  block: Promise<MemoryBlock | null> | null
  session: Promise<string | null> | null
  hasSettled: boolean
  signal: AbortSignal
}

export interface PromptMemory {
  /** The user's words with what was found in front. */
  prompt: string
  /** Also when an earlier turn of the conversation has been given something. */
  memoryInjected: boolean
  /** The session of the memory service for a new conversation, when there is one. Nobody has to wait for it. */
  memorySession: Promise<string | null> | null
}

export interface PromptContextNeeds {
  sessions: Pick<Sessions, 'getSessionIdentity'>
  runs: {
    hasMemoryInjected(conversationId: string): boolean
    markMemoryInjected(conversationId: string): void
    setOpenVikingSessionRef(conversationId: string, sessionRef: string): void
  }
}

export interface PromptContext {
  /** Begins to look for what is remembered about the user's words. */
  startOpenVikingPromptRetrieval(request: RetrievalRequest): PromptRetrieval
  /** Never fails, and waits no longer than one request may take. */
  commitOpenVikingPromptContext(
    retrieval: PromptRetrieval,
    options: { onWaitStart: () => void },
  ): Promise<PromptMemory>
}

const MOST_CHARS_OF_QUERY = 2000

/** Puts in front of a conversation's words what is remembered about them, once. A turn never fails for it. */
export function createPromptContext(
  { log }: Pick<Environment, 'log'>,
  needs: PromptContextNeeds,
  parts: Pick<MemoryAccess, 'isOfMemoryOwner'> &
    Pick<MemoryServices, 'getOpenVikingServices'> &
    Pick<MemoryTraces, 'recordInjections'> &
    Pick<Suppressions, 'getActiveSuppressedUriSet'> & {
      buildMemoryBlock: BuildMemoryBlock
      createSession: CreateConversationSession
    },
): PromptContext {
  const degraded = (error: unknown) => {
    log.warn('[OpenViking] prompt context degraded:', messageOf(error))
    return null
  }

  /** Null where nothing is to be looked for, or nobody could answer. */
  function servicesFor({ normalized, areOthersWords }: RetrievalRequest): OpenVikingServices | null {
    try {
      if (areOthersWords || !parts.isOfMemoryOwner(normalized.userId)) return null
      const services = parts.getOpenVikingServices()
      const isOpen = services.breaker.isRetrievalCircuitOpen()
      return services.config.memory.enabled && services.client.isConfigured() && !isOpen ? services : null
    } catch (error) {
      return degraded(error)
    }
  }

  /** Where the conversation will be told of. The turn doesn't wait for it, and whoever needs it can make another. */
  async function beginSession(
    { client, config }: OpenVikingServices,
    conversationId: string,
  ): Promise<string | null> {
    if (!config.memory.archiveEnabled) return null
    try {
      const sessionRef = await parts.createSession(client)
      if (sessionRef) needs.runs.setOpenVikingSessionRef(conversationId, sessionRef)
      return sessionRef
    } catch {
      return null
    }
  }

  /** Whatever the conversation is told, the program that has begun it can ask for. */
  async function isOfProgram({
    normalized,
    conversationId,
    projectName,
  }: RetrievalRequest): Promise<boolean> {
    if (normalized.resumeMode === 'new' || !projectName) return false
    const known = await needs.sessions.getSessionIdentity(projectName, conversationId, normalized.userId)
    return known?.origin?.kind === 'client'
  }

  return {
    startOpenVikingPromptRetrieval(request) {
      const { normalized, conversationId, projectName, signal } = request
      const words = normalized.userMessage
      const idle = {
        words,
        conversationId,
        projectName,
        signal,
        block: null,
        session: null,
        hasSettled: true,
      }
      // The agent program knows a command only by its beginning.
      const isCommand = words.trimStart().startsWith('/')
      const isIdle = isCommand || needs.runs.hasMemoryInjected(conversationId)
      const services = isIdle ? null : servicesFor(request)
      const query = firstCharacters(
        (normalized.routineWords || userWordsOf(words)).trim(),
        MOST_CHARS_OF_QUERY,
      )
      if (!services || query === '' || !services.config.memory.retrievalEnabled) return idle

      const user = normalized.userContext
      const block = isOfProgram(request)
        .then((isTheirs) =>
          isTheirs ? null : parts.buildMemoryBlock(services, { query, conversationId, user, signal }),
        )
        .catch((error) => (signal.aborted ? null : degraded(error)))
      const isNew = normalized.resumeMode === 'new' && !normalized.routineWords
      const session = isNew ? beginSession(services, conversationId) : null
      const retrieval: PromptRetrieval = { ...idle, block, session, hasSettled: false }
      void block.then(() => {
        retrieval.hasSettled = true
      })
      return retrieval
    },

    async commitOpenVikingPromptContext(retrieval, { onWaitStart }) {
      const { words, conversationId, session: memorySession } = retrieval
      // The turn before may have got its memories only after this one had begun to look.
      const without = () => {
        const memoryInjected = needs.runs.hasMemoryInjected(conversationId)
        return { prompt: words, memoryInjected, memorySession }
      }
      if (!retrieval.block) return without()
      try {
        if (!retrieval.hasSettled) onWaitStart()
        const found = await retrieval.block
        const block = found && withoutSuppressed(found, parts.getActiveSuppressedUriSet())
        if (!block?.text || retrieval.signal.aborted) return without()
        if (needs.runs.hasMemoryInjected(conversationId)) return without()
        needs.runs.markMemoryInjected(conversationId)
        parts.recordInjections(
          block.items.map(({ uri }) => uri),
          { conversationId, workspaceId: retrieval.projectName },
        )
        return {
          prompt: prependInjectedPromptContext(words, block.text),
          memoryInjected: true,
          memorySession,
        }
      } catch (error) {
        degraded(error)
        return without()
      }
    },
  }
}
