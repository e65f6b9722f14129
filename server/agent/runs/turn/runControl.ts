import { randomUUID } from 'node:crypto'
import type { Log } from '../../../base/log.ts'
import type { Live, LiveSessions } from '../../live/index.ts'
import { FORCE_KILL_DELAY_MS } from '../../live/processes/escalateChildTermination.ts'
import type { Decisions } from '../decisions/index.ts'
import type { ConversationRegistry } from '../request/conversationRegistry.ts'
import type { ActiveRuns, Caller } from './activeRuns.ts'
import type { LiveTurns, Runtime } from './dispatch/liveTurns.ts'
import type { OpenRun } from './openRun.ts'
import { prependRoomCatchups, type RoomCatchupNeeds } from './prepareTurn.ts'

type UserId = string | number | null

/** One run that is under way. */
export interface ActiveConversation {
  /** Every id under which it can be addressed, in the order in which they became known. */
  aliases: string[]
  /** The agent's session when it is known, else the last alias. */
  sessionId: string | null
  projectName: string | null
  projectPath: string | null
}

/** Whose conversation it has to be: another user's counts as not running. Without it, the host itself asks. */
interface OnBehalfOf {
  userId?: UserId
}

export type SteerResult =
  | {
      ok: true
      sessionId: string
      uuid: string
      /** False for words that a page has sent again, because it couldn't know whether they had arrived. */
      isNew: boolean
    }
  | { ok: false; reason: string }

/** What can be done to a run that is under way. */
export interface RunControl {
  listActiveConversations(): ActiveConversation[]
  /** Whether there was a run to stop. "all" also ends the session's work in the background, "reply" leaves it alone. */
  abortConversation(id: string, options?: OnBehalfOf & { mode?: 'all' | 'reply' }): Promise<boolean>
  /** Adds words to a running turn, under an id that the message keeps; never queues them and never starts a turn. */
  steerConversation(
    id: string,
    message: OnBehalfOf & { text: string; uuid?: string | null },
  ): Promise<SteerResult>
}

interface Parts
  extends Pick<Decisions, 'clearPendingRequestsForConversation'>,
    Pick<LiveTurns, 'closeLiveRuntimeForFailure'> {
  activeRuns: ActiveRuns
  locate: LocateLiveRuntimeWithActiveTurn
}

/** "handled": the turn has been stopped and its process is as good as before. */
type LiveStop =
  | { handled: true; retained: true; mode: 'reply'; backgroundTaskCount: number }
  | { handled: true; retained: true; mode: 'all'; stoppedTasks: number }
  | { handled: false; reason: string }

export function createAbortConversation(
  log: Log,
  { activeRuns, locate, clearPendingRequestsForConversation, closeLiveRuntimeForFailure }: Parts,
): RunControl['abortConversation'] {
  const limits = { timeoutMs: FORCE_KILL_DELAY_MS }

  async function stopReply(run: OpenRun, runtime: Runtime): Promise<LiveStop> {
    run.handle.markReplyAborted()
    // Permissions are taken back with their calls, and those of the work in the background stay.
    clearPendingRequestsForConversation(run.conversationId, 'aborted', ({ kind }) => kind === 'question')
    const { ok, reason } = await runtime.interruptCurrentTurn(limits)
    if (ok) {
      const backgroundTaskCount = runtime.backgroundTasks().length
      return { handled: true, retained: true, mode: 'reply', backgroundTaskCount }
    }
    log.warn('[AgentDiag] live session reply-only interrupt failed', { reason })
    return { handled: false, reason: reason ?? 'unknown' }
  }

  async function stopAll(run: OpenRun, runtime: Runtime): Promise<LiveStop> {
    const { conversationId, sessionId } = run
    // Before the first wait: the turn may end while it is being stopped.
    run.handle.markAborted()
    clearPendingRequestsForConversation(conversationId)
    const { closed, stopped, interrupted, reason: unconfirmed } = await runtime.stopAllWork(limits)
    const facts = { conversationId, sessionId, turnCount: runtime.turnCount }
    if (!closed && interrupted?.ok !== false) {
      const stoppedTasks = stopped.length
      log.info('[AgentDiag] live session work stopped, runtime retained', { ...facts, stoppedTasks })
      return { handled: true, retained: true, mode: 'all', stoppedTasks }
    }
    const reason = interrupted?.reason ?? unconfirmed ?? 'unconfirmed'
    log.warn('[AgentDiag] live session stop degraded to close', { ...facts, reason, closed })
    runtime.close(`abort_${reason}`)
    return { handled: false, reason }
  }

  async function abortLiveSessionTurn(
    conversationId: string,
    { mode, userId }: { mode: 'all' | 'reply'; userId: Caller },
  ): Promise<LiveStop> {
    const isReplyOnly = mode === 'reply'
    const which = isReplyOnly ? { includeHostTurn: true } : { includeBackgroundWait: true }
    const { run, runtime, reason } = locate(conversationId, { userId, ...which })
    if (!runtime) return { handled: false, reason }
    return isReplyOnly ? stopReply(run, runtime) : stopAll(run, runtime)
  }

  return async (conversationId, { mode = 'all', userId } = {}) => {
    // A turn that waits behind the running one is another message, which its user hasn't taken back.
    const [run] = activeRuns.of(conversationId, userId)
    if (!run || (mode === 'reply' && hasReplied(run))) return false
    const { handled } = await abortLiveSessionTurn(conversationId, { mode, userId })
    if (handled) return true
    void run.handle.abort()
    clearPendingRequestsForConversation(run.conversationId)
    closeLiveRuntimeForFailure(run, 'aborted')
    return true
  }
}

/** What still goes on is its work in the background, which outlives a stop of the reply. */
const hasReplied = ({ live: { runtime } }: OpenRun) =>
  runtime?.hasHostActivity === true && !runtime.hasActiveTurn && !runtime.autonomousActive

/** A page sends its words again within moments. */
const REMEMBERED_WORDS = 200

export type SteerNeeds = RoomCatchupNeeds & { live: Pick<LiveSessions, 'buildStreamUserMessage'> }

/** Adds the user's words to the reply that is being written. The model sees them once its present tool call is over. */
export function createSteerConversation(
  log: Log,
  needs: SteerNeeds,
  locate: LocateLiveRuntimeWithActiveTurn,
): RunControl['steerConversation'] {
  /** By user and message, also when the turn is over meanwhile. */
  const taken = new Map<string, { sessionId: string; addedWords: OpenRun['addedWords'] }>()

  return async (conversationId, { text, uuid, userId }) => {
    const words = typeof text === 'string' ? text.trim() : ''
    if (!words) return { ok: false, reason: 'empty_text' }
    const id = uuid || randomUUID()
    const name = `${userId} ${id}`
    const before = taken.get(name)
    if (before?.addedWords.has(id)) return { ok: true, sessionId: before.sessionId, uuid: id, isNew: false }
    const { run, runtime, reason } = locate(conversationId, { userId, includeHostTurn: true })
    if (!runtime) return { ok: false, reason }
    // What the assistant does there by itself is no answer to its user.
    if (run.sink.internalProactive) return { ok: false, reason: 'no_active_live_turn' }
    const notes: (() => void)[] = []
    // News that is on its way with the turn's own prompt would be told twice.
    const prompt = run.marks.firstRuntimeModelEventRecorded
      ? prependRoomCatchups(needs, run, words, (note) => notes.push(note))
      : words
    const message = needs.live.buildStreamUserMessage(prompt, { uuid: id })
    const steered = runtime.pushInput(message)
    if (!steered.ok) return { ok: false, reason: steered.reason }
    for (const note of notes) note()
    run.addedWords.set(id, { text: words, saidAt: Date.now() })
    const sessionId = run.sessionId ?? conversationId
    taken.set(name, { sessionId, addedWords: run.addedWords })
    if (taken.size > REMEMBERED_WORDS) taken.delete(taken.keys().next().value!)
    const { turnCount } = runtime
    const { steerCount } = steered
    log.info('[AgentDiag] live session turn steered', {
      conversationId,
      sessionId,
      turnCount,
      steerCount,
      chars: words.length,
    })
    return { ok: true, sessionId, uuid: id, isNew: true }
  }
}

/** Reads memory only and at once, so that whoever asks can act before anything changes. */
export function createListActiveConversations(
  activeRuns: ActiveRuns,
  { getConversationProject }: Pick<ConversationRegistry, 'getConversationProject'>,
): () => ActiveConversation[] {
  return () =>
    activeRuns.list().map(({ handle, sessionId }) => {
      const aliases = [...handle.aliases]
      const project = aliases.map(getConversationProject).find(Boolean)
      return {
        aliases,
        sessionId: sessionId ?? aliases.at(-1) ?? null,
        projectName: project?.projectName ?? null,
        projectPath: project?.projectPath ?? null,
      }
    })
}

export interface LocateNeeds {
  live: Pick<Live, 'sessionRuntimeRegistry'>
}

export type LiveTurnLocation =
  | { run: OpenRun; runtime: Runtime; reason: null }
  | { run: null; runtime: null; reason: 'no_live_session' | 'no_active_live_turn' }

interface Which {
  userId?: Caller
  /** Also a turn whose process is new, and which nobody but its run knows. */
  includeHostTurn?: boolean
  /** Also one that has replied and waits for its work in the background. */
  includeBackgroundWait?: boolean
}

/** Finds the turn of a conversation that runs in a live session, by any of the conversation's ids. */
export type LocateLiveRuntimeWithActiveTurn = (conversationId: string, which?: Which) => LiveTurnLocation

export function createLocateLiveTurn(
  needs: LocateNeeds,
  activeRuns: ActiveRuns,
): LocateLiveRuntimeWithActiveTurn {
  const isKept = ({ live, sessionId: ref }: OpenRun) =>
    needs.live.sessionRuntimeRegistry.peekLive(ref) === live.runtime

  return (conversationId, { userId, includeHostTurn = false, includeBackgroundWait = false } = {}) => {
    const runs = activeRuns.of(conversationId, userId)
    for (const run of runs) {
      const { runtime } = run.live
      if (!runtime || runtime.isClosed() || !(includeHostTurn || isKept(run))) continue
      if (runtime.hasActiveTurn || (includeBackgroundWait && runtime.hasHostActivity)) {
        return { run, runtime, reason: null }
      }
    }
    const reason = runs.some(({ live }) => live.runtime) ? 'no_active_live_turn' : 'no_live_session'
    return { run: null, runtime: null, reason }
  }
}
