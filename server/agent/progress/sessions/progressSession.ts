import type { Environment } from '../../../base/environment.ts'
import { codeOf } from '../../../base/errors.ts'
import { foreignProgress } from '../errors.ts'
import type { ProgressCapabilities, ProgressEventData, ProgressEventType } from '../state/progressEvent.ts'
import type { ProgressState } from '../state/progressState.ts'
import type { AttachProgressPromise } from '../turn/progressPromise.ts'
import type { Conversations } from './conversations.ts'
import type { ProgressSnapshot, SnapshotOf } from './progressSnapshot.ts'

export interface ProgressSessionOptions {
  conversationId: string
  /** Other ids that the conversation may already be known by, such as the agent session it resumes. */
  knownAs?: readonly string[]
  runId: string
  userId: string | number
  projectName: string | null
  capabilities: ProgressCapabilities
  /** What started the turn; only an interactive one makes promises to its user. */
  trigger?: string | null
  deliveryRunId?: string | null
  /** Gets every new snapshot, for the page. */
  emit?: (snapshot: ProgressSnapshot) => void
}

interface DispatchTarget {
  /** The turn that the event belongs to, when it isn't this one. */
  runId?: string
  skillInstanceId?: string | undefined
  stageId?: string | undefined
}

/** The progress of one running turn, as long as this process runs it. */
export interface ProgressSession {
  readonly conversationId: string
  readonly runId: string
  readonly owner: { userId: string; projectName: string | null }
  readonly state: ProgressState
  readonly disposed: boolean
  /** The turn is over; what still comes in only completes its record. */
  readonly ended: boolean
  /** A write has failed: the file may lag behind. */
  readonly degraded: boolean
  /** The page asked for no task progress. */
  readonly disabled: boolean
  /** Makes the conversation known by a further id. */
  alias(id: string): void
  /** After the session is disposed of, events are dropped. */
  dispatch<Type extends ProgressEventType>(
    type: Type,
    data: ProgressEventData[Type],
    target?: DispatchTarget,
  ): ProgressSnapshot
  snapshot(): ProgressSnapshot
  /** Ends the turn, and with it the decisions that it still waits for. */
  close(outcome: string): ProgressSnapshot
  dispose(): void
}

interface Parts {
  env: Environment
  conversations: Conversations
  snapshotOf: SnapshotOf
  /** Ends what an earlier turn of the conversation still seems to wait for. */
  endLostDecisions(id: string): void
  attachPromise: AttachProgressPromise
}

export type OpenProgressSession = (options: ProgressSessionOptions) => ProgressSession

export function createOpenProgressSession(parts: Parts): OpenProgressSession {
  const { env, conversations, snapshotOf, endLostDecisions, attachPromise } = parts

  /** A turn that resumes an agent session goes on with the progress that is known under that session's id. */
  function findConversation({ conversationId, knownAs = [] }: ProgressSessionOptions): string {
    const ids = [conversationId, ...knownAs].map(conversations.resolve)
    return ids.find((id) => conversations.owner(id)) ?? ids[0]!
  }

  return (options) => {
    const { runId, projectName, trigger = null, deliveryRunId = null, capabilities, emit } = options
    const userId = String(options.userId)
    const id = attempt(() => findConversation(options)) ?? options.conversationId
    const owner = attempt(() => conversations.owner(id))
    if (owner && owner.user_id !== userId) throw foreignProgress()
    if (!conversations.held(id)?.sessions.length) attempt(() => endLostDecisions(id))
    const conversation = conversations.hold(id)

    let disposed = false
    let degraded = false
    let ended = false
    let promise: ReturnType<AttachProgressPromise> = null
    const session: ProgressSession = {
      conversationId: id,
      runId,
      owner: { userId, projectName },
      get state() {
        return conversation.state
      },
      get disposed() {
        return disposed
      },
      get ended() {
        return ended
      },
      get degraded() {
        return degraded
      },
      disabled: capabilities.taskProgress !== true,

      alias(alias) {
        if (!disposed) conversations.alias(id, alias)
      },

      dispatch(type, data, target = {}) {
        if (disposed) return session.snapshot()
        if (type === 'run.end') ended = true
        if (!conversations.record(id, { type, data, runId, ...target })) degraded = true
        promise?.onEvent(type)
        const snapshot = session.snapshot()
        attempt(() => emit?.(snapshot))
        return snapshot
      },

      snapshot: () => snapshotOf(conversation),

      close(outcome) {
        if (ended) return session.snapshot()
        const { decisions } = conversation.state
        const open = Object.values(decisions).filter(
          ({ resolution, owner }) => !resolution && owner.runId === runId,
        )
        const settled = open.map((decision) => ({ id: decision.id, resolution: 'run-ended' as const }))
        return session.dispatch('run.end', { outcome, settled })
      },

      dispose() {
        if (disposed) return
        disposed = true
        promise?.stop()
        forgetAtClose()
        conversation.sessions = conversation.sessions.filter((other) => other !== session)
        conversations.release(conversation)
      },
    }

    conversation.sessions.push(session)
    conversations.begin(conversation, { conversation_id: id, user_id: userId, project_name: projectName }, [
      options.conversationId,
      ...(options.knownAs ?? []),
    ])
    const forgetAtClose = env.closing.add(`the progress of run ${runId}`, session.dispose)
    session.dispatch('run.start', { trigger, deliveryRunId, capabilities })
    promise = attachPromise(session, { trigger, startedAt: conversation.state.startedAt! })
    return session
  }

  function attempt<T>(work: () => T): T | undefined {
    try {
      return work()
    } catch (error) {
      env.log.warn('[TaskProgress] the turn goes on without:', codeOf(error) ?? 'failed')
      return undefined
    }
  }
}
