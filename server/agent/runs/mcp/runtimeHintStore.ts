/*
 * Stores hints about tools in the context of a conversation, so that its next runs can start with
 * them. Hints come ready made, or are found in a tool's response or a policy result. The latter
 * two go through persistFrom, which turns away runs from untrusted channels before it looks for
 * anything, and then through the same write as the first. A failed write ends in a warning, since
 * a hint is not worth failing a run for.
 */
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import { formatRuntimeHintsForLog } from '../../intents/runtimeHints.ts'
import {
  getUntrustedChannelName,
  isUntrustedExternalChannel,
} from '../../permissions/actors/untrustedChannel.ts'
import type { RuntimePolicyResult } from '../../permissions/index.ts'
import { runtimeHintsFromPolicyResult } from '../../permissions/runtimePolicy/workspaceRuntimePolicy.ts'
import { unpackToolResponse } from '../../progress/activity/toolResults.ts'

type Hints = Readonly<Record<string, unknown>>

interface ConversationContext {
  runtimeHints?: Record<string, unknown>
  lastActivity?: number
  /**
   * Whatever else the context holds has to pass through an update unchanged.
   */
  [field: string]: unknown
}

export interface RuntimeHintsNeeds {
  sessions: {
    updateConversationContext(
      conversationId: string,
      update: (context: ConversationContext) => ConversationContext,
    ): Promise<unknown>
  }
  catalogue: Pick<Catalogue, 'persistableFileDiscoveryHints'>
}

interface HintSource {
  conversationId: string | null
  toolName: string | null
  projectName: string | null
  workspacePath: string | null
}

/** The run whose tool call brings a hint: what outsiders drive may not widen the tools of later runs. */
interface FromRun {
  runContext: unknown
}

/** Keeps with a conversation what its next runs will need. Never fails. */
export interface RuntimeHintStore {
  /**
   * Takes no run context and so checks no channel; that is left to whoever calls it directly.
   */
  persistRuntimeHints(hints: HintSource & { runtimeHints: object | null; source: string }): Promise<void>
  persistRuntimeToolPackHints(call: HintSource & FromRun & { toolResponse: unknown }): Promise<void>
  persistRuntimePolicyHints(call: HintSource & FromRun & { policyResult: RuntimePolicyResult }): Promise<void>
}

export function createRuntimeHintStore(
  { log }: Pick<Environment, 'log'>,
  needs: RuntimeHintsNeeds,
): RuntimeHintStore {
  const persistRuntimeHints: RuntimeHintStore['persistRuntimeHints'] = async (given) => {
    const { conversationId, source, toolName, projectName, workspacePath } = given
    // Spreading null gives an empty object, so null and empty hints both end at the next check,
    // without a write or a log line.
    const hints = { ...given.runtimeHints } as Hints
    if (!conversationId || Object.keys(hints).length === 0) return
    try {
      // The merge happens inside the update, on the context that the store hands over. New hints
      // win key by key without a deep merge: { git: 1, document: 'old' } with { document: { pdf: 1
      // } } keeps git and replaces document. A null project or path leaves the stored one alone.
      await needs.sessions.updateConversationContext(conversationId, (context) => ({
        ...context,
        runtimeHints: { ...context.runtimeHints, ...hints },
        ...(projectName && { projectName }),
        ...(workspacePath && { projectPath: workspacePath }),
        lastActivity: Date.now(),
      }))
      log.info('[RuntimeToolProjection] Stored next-run tool pack hints', {
        conversationId,
        projectName,
        workspacePath,
        source,
        toolName,
        hintKeys: Object.keys(hints),
        hints: formatRuntimeHintsForLog(hints),
      })
    } catch (error) {
      log.warn('[RuntimeToolProjection] Failed to store next-run tool pack hints', {
        conversationId,
        source,
        toolName,
        error: messageOf(error),
      })
    }
  }

  /** The hints are only looked for in a run that may leave some. */
  async function persistFrom(
    call: HintSource & FromRun,
    source: string,
    findHints: () => object | null,
  ): Promise<void> {
    const { runContext, conversationId, toolName, projectName, workspacePath } = call
    // Has to stay ahead of findHints and the write, because this is the only check of the channel
    // on this way.
    if (isUntrustedExternalChannel(runContext)) {
      const channel = getUntrustedChannelName(runContext)
      log.info('[RuntimeToolProjection] 外部不可信通道，不保存工具提示', { conversationId, channel, source })
      return
    }
    const runtimeHints = findHints()
    await persistRuntimeHints({ conversationId, toolName, projectName, workspacePath, source, runtimeHints })
  }

  return {
    persistRuntimeHints,
    persistRuntimeToolPackHints: (call) =>
      persistFrom(call, 'tool_response', () => {
        // Runs only once the channel is accepted, so the response of an untrusted run isn't even
        // unpacked.
        const { toolPackHints } = unpackToolResponse(call.toolResponse)
        return needs.catalogue.persistableFileDiscoveryHints(toolPackHints)
      }),
    persistRuntimePolicyHints: (call) =>
      persistFrom(call, 'runtime_policy', () => runtimeHintsFromPolicyResult(call.policyResult)),
  }
}
