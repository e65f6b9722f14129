import { randomUUID } from 'node:crypto'
import { isTemporarySessionId } from '../../../../contracts/conversation/isTemporarySessionId.ts'
import type { Runs } from '../../../agent/runs/index.ts'
import { AppError, messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { ExecutionSessions } from '../../../office/work/index.ts'
import type { Identity } from '../../identity/index.ts'
import type { Settings } from '../../settings/index.ts'
import type { ChatSocket } from '../endpoint.ts'
import type { Sockets } from '../index.ts'
import type { WsMessage } from '../wsPayload.ts'
import { type Command, type PageOptions, Prewarm, parseMessage } from './pageMessages.ts'
import type { PageTurns } from './pageTurns.ts'

export type TurnResult = Pick<
  Awaited<ReturnType<Runs['runCommand']>>,
  'status' | 'conversationId' | 'providerConversationRef'
>

export interface StartTurnNeeds {
  runs: Pick<Runs, 'sanitizeCommandSessionOptions'> & {
    runCommand(...command: Parameters<Runs['runCommand']>): Promise<TurnResult>
  }
  identity: Pick<Identity, 'buildRuntimeUserContext'>
  settings: Pick<Settings, 'ensureAgentRuntimeConfigured'>
  sockets: Pick<Sockets, 'createClientWsProxy'>
  sessions: {
    /** Keeps with a conversation what its transcript lacks. */
    upsertSessionFailedTurn(
      projectName: string,
      sessionId: string,
      turn: { runId: string; userMessage: string; isStopped: boolean; isUnheard: boolean },
      userId: number,
    ): Promise<boolean>
  }
  work: Pick<ExecutionSessions, 'routeExecutionSessionCommand' | 'workSupplementRecordedEvent'>
}

/** Runs what a user has said to its end; null when the words went to a delegated work. */
export type StartTurn = (socket: ChatSocket, message: Command, source: string) => Promise<TurnResult | null>

export function createStartTurn(
  needs: StartTurnNeeds,
  startingTurns: StartingTurns,
  { runOnce }: PageTurns,
): StartTurn {
  return (socket, message, source) => runOnce(socket, message, (keep) => start(socket, message, source, keep))

  /** There was no run yet that could have kept what the user said. */
  async function keepWords(userMessage: string, session: [projectName: string, id: string], userId: number) {
    const at = new Date().toISOString()
    const times = { startedAt: at, completedAt: at }
    const turn = { runId: randomUUID(), userMessage, isStopped: true, isUnheard: true, ...times }
    await needs.sessions.upsertSessionFailedTurn(...session, turn, userId)
  }

  async function start(
    socket: ChatSocket,
    { command, options: given, clientRequestId = null }: Command,
    source: string,
    keep: (sent: WsMessage) => void,
  ): Promise<TurnResult | null> {
    const text = command ?? ''
    if (!text.trim() && !given.images?.length) {
      throw new AppError('EMPTY_COMMAND', '请先输入内容。', { statusCode: 400 })
    }
    const { user, clientInstanceId } = socket
    const { userId } = user
    const starting = startingTurns.enter(userId, [given.sessionId, given.clientSessionId])
    try {
      const guarded = await needs.runs.sanitizeCommandSessionOptions(given, { source, userId })
      if (guarded.rejected) throw commandRefused(guarded.reason)
      const { options } = guarded
      const { sessionId = null, projectName = null, projectDisplayName = null } = options
      const origin = { clientInstanceId, clientRequestId, projectName, projectDisplayName }
      const sink = needs.sockets.createClientWsProxy(socket, origin, keep)
      const words = { sessionId, userId, text, images: options.images, clientRequestId }
      // An employee, too, reads what the user says in the order in which it was said.
      await starting.isNext()
      const routed = await needs.work.routeExecutionSessionCommand(words)
      if (routed.route !== 'pass') {
        const receipt = { routed, sessionId, projectName, clientRequestId }
        sink.send(needs.work.workSupplementRecordedEvent(receipt))
        return null
      }

      const clientSessionId = nameByPage(given)
      const stop = async () => {
        const id = sessionId ?? clientSessionId
        // Without a folder there is no such workspace, or it is another user's.
        const isKept = !starting.isTakenBack && projectName && id && options.projectPath && text.trim()
        const kept = isKept ? keepWords(text, [projectName, id], userId) : null
        await Promise.resolve(kept).finally(() => sink.send({ type: 'session-aborted', sessionId }))
        return null
      }
      const userContext = needs.identity.buildRuntimeUserContext(user)
      await needs.settings.ensureAgentRuntimeConfigured(userContext)
      if (starting.isStopped) return await stop()
      const request = {
        ...options,
        ...(clientSessionId && { clientSessionId }),
        command: text,
        userId,
        userContext,
        clientInstanceId,
        clientRequestId,
      }
      try {
        const { signal, wait: onWait, leave: onBegin } = starting
        return await needs.runs.runCommand(request, sink, { signal, onWait, onBegin })
      } catch (error) {
        if (!starting.isStopped) throw error
        return await stop()
      }
    } finally {
      starting.leave()
    }
  }
}

/** By this the page speaks of a new conversation until it hears how the agent calls it. Nobody may resume it. */
const nameByPage = ({ sessionId, clientSessionId }: PageOptions) =>
  clientSessionId ?? (isTemporarySessionId(sessionId) ? sessionId : null)

/** Nothing runs; the reason is the guard's. */
const commandRefused = (reason: string | undefined) =>
  new AppError('SESSION_REFUSED', '这个会话已被删除，不能继续。请开始一个新会话。', {
    statusCode: 409,
    ...(reason && { details: { reason } }),
  })

const conversationBusy = () =>
  new AppError('LIVE_SESSION_BUSY', 'Oza 还在处理这件事，你已有消息在排队。请等它们处理完再发送。', {
    statusCode: 409,
  })

/** Whether the user has read on all of their pages why the turn failed. */
export const isTold = (error: unknown): boolean =>
  (error as { suppressClientNotification?: unknown } | null)?.suppressClientNotification === true

type Ids = readonly (string | null | undefined)[]

export interface StartingTurn {
  readonly isStopped: boolean
  /** It was stopped while it waited for the assistant: the user doesn't want to have said it. */
  readonly isTakenBack: boolean
  readonly signal: AbortSignal
  /** From now on it waits until the assistant is done with what it does in the conversation by itself. */
  wait(): void
  /** Settles when every earlier message of the conversation has left. Fails when too many wait for the assistant. */
  isNext(): Promise<void>
  leave(): void
}

/**
 * Messages that are still being checked, before there is a run: none may overtake another one of its conversation,
 * and a stop may already mean them.
 */
export interface StartingTurns {
  enter(userId: number, ids: Ids): StartingTurn
  /** Whether there was one to stop. */
  stop(userId: number, ids: Ids): boolean
  /** Whether one waits for the assistant: what runs in front of it is nothing that the user has asked for. */
  isWaiting(userId: number, ids: Ids): boolean
}

/** As many as a conversation takes while a turn runs: the next one, and one behind it. */
const MOST_BEHIND_ASSISTANT = 2

interface Entry {
  userId: number
  ids: Ids
  stop: AbortController
  isWaiting: boolean
  isTakenBack: boolean
  left: Promise<void>
  refused: PromiseWithResolvers<never>
}

export function createStartingTurns(): StartingTurns {
  const entries = new Set<Entry>()
  const of = (userId: number, ids: Ids) =>
    [...entries].filter((entry) => entry.userId === userId && entry.ids.some((id) => id && ids.includes(id)))
  const isWaiting = (userId: number, ids: Ids) => of(userId, ids).some((entry) => entry.isWaiting)
  const refuseTooMany = ({ userId, ids }: Entry) => {
    for (const { refused } of of(userId, ids).slice(MOST_BEHIND_ASSISTANT)) refused.reject(conversationBusy())
  }

  return {
    isWaiting,
    enter(userId, ids) {
      const earlier = of(userId, ids).map(({ left }) => left)
      const { promise: left, resolve } = Promise.withResolvers<void>()
      const stop = new AbortController()
      const refused = Promise.withResolvers<never>()
      refused.promise.catch(() => {})
      const entry: Entry = { userId, ids, stop, isWaiting: false, isTakenBack: false, left, refused }
      entries.add(entry)
      if (isWaiting(userId, ids)) refuseTooMany(entry)
      return {
        signal: stop.signal,
        get isStopped() {
          return stop.signal.aborted
        },
        get isTakenBack() {
          return entry.isTakenBack
        },
        wait() {
          entry.isWaiting = true
          refuseTooMany(entry)
        },
        isNext: async () => void (await Promise.race([Promise.all(earlier), refused.promise])),
        leave() {
          entries.delete(entry)
          resolve()
        },
      }
    },
    stop(userId, ids) {
      const stopped = of(userId, ids)
      const isTakenBack = isWaiting(userId, ids)
      for (const entry of stopped) {
        entry.isTakenBack = isTakenBack
        entry.stop.abort()
      }
      return stopped.length > 0
    },
  }
}

export interface PrewarmNeeds extends Pick<StartTurnNeeds, 'identity' | 'settings'> {
  runs: Pick<Runs, 'prepareSpareSession' | 'sanitizeCommandSessionOptions'>
}

/** Has an agent process ready for the workspace that the user looks at. The page never hears of it. */
export async function prewarmSession(
  log: Log,
  needs: PrewarmNeeds,
  { user, clientInstanceId }: ChatSocket,
  message: WsMessage,
): Promise<void> {
  try {
    const { options: given } = parseMessage(Prewarm, message)
    const { userId } = user
    const { options } = await needs.runs.sanitizeCommandSessionOptions(
      { ...given, sessionId: null, resume: false, clientInstanceId },
      { source: 'ws:prewarm-session', userId },
    )
    if (!options.projectPath) return
    const userContext = needs.identity.buildRuntimeUserContext(user)
    await needs.settings.ensureAgentRuntimeConfigured(userContext)
    const { prepared, reason, ...memory } = await needs.runs.prepareSpareSession({
      ...options,
      userId,
      userContext,
      triggerType: 'interactive',
      channel: 'interactive',
      conversationId: null,
      providerConversationRef: null,
    })
    log.info('🔥 Spare prewarm request:', {
      workspace: options.projectName,
      prepared,
      ...memory,
      ...(!prepared && { reason }),
    })
  } catch (error) {
    log.warn('[SparePool] prewarm request degraded:', messageOf(error))
  }
}
