/*
 * Joins the parts of the chat and sends each message of a page to the one that handles it. A
 * single set of starting turns, page turns and one stop function is made per chat and shared, so
 * that a stop finds messages that haven't become turns yet, and devices stop conversations the
 * same way as pages. Answers go back to the socket that asked, while accepted progress steps go to
 * all pages of the user. What a handler throws leaves handleMessage as a rejection, save for
 * failed turns of which the page was already told.
 */
import type { FastifyPluginAsync } from 'fastify'
import type { ProgressReading, TaskExecutions } from '../../../agent/progress/index.ts'
import type { Rooms } from '../../../agent/rooms/index.ts'
import type { Environment } from '../../../base/environment.ts'
import { AppError, messageOf } from '../../../base/errors.ts'
import type { ChatSocket } from '../endpoint.ts'
import type { Sockets } from '../index.ts'
import { isRpcMessage, sendWsPayload, type WsMessage } from '../wsPayload.ts'
import { handleRpcMessage, type RpcNeeds } from './jsonRpc.ts'
import * as messages from './pageMessages.ts'
import { parseMessage } from './pageMessages.ts'
import { createPageTurns, type PageTurnsNeeds } from './pageTurns.ts'
import {
  createActiveRunsRoute,
  createIsRunOfAnother,
  createRunningCountRoute,
  type RunCountNeeds,
} from './runCounts.ts'
import {
  type AnswerNeeds,
  answerDecision,
  createStopConversation,
  type SteerTurnNeeds,
  type StopNeeds,
  steerTurn,
} from './runningTurns.ts'
import {
  createStartingTurns,
  createStartTurn,
  isTold,
  type PrewarmNeeds,
  prewarmSession,
  type StartTurnNeeds,
} from './startTurn.ts'
import {
  type CloudWakeHost,
  createCloudWakeHost,
  createTouchpointsHost,
  type TouchpointsHost,
  type TouchpointsHostNeeds,
} from './touchpointsHost.ts'

interface PresenceNeeds {
  sockets: Pick<Sockets, 'countChatClients'>
  companion: {
    /** Whether the user is at the screen, as far as their pages tell. */
    reportWorkbenchPresence(
      userId: number,
      signal: { connections: number; event: string; connectionId: string; [told: string]: unknown },
    ): unknown
  }
}

/**
 * The sum of what the parts ask for. Members of the same name are merged, so sockets must offer
 * countChatClients beside the two named here.
 */
export type ChatNeeds = AnswerNeeds &
  PageTurnsNeeds &
  PresenceNeeds &
  PrewarmNeeds &
  RpcNeeds &
  RunCountNeeds &
  StartTurnNeeds &
  SteerTurnNeeds &
  StopNeeds &
  TouchpointsHostNeeds & {
    sockets: Pick<Sockets, 'broadcastToUser' | 'createClientWsProxy'>
    rooms: Pick<Rooms, 'handleRoomMessage'>
    progress: Pick<ProgressReading, 'acceptProgressStep'> & {
      taskExecutions: Pick<TaskExecutions, 'handleTaskStop' | 'readTaskExecutionSnapshot'> & {
        taskExecutionStore: Pick<TaskExecutions['taskExecutionStore'], 'conversationsAtWork'>
      }
    }
  }

/** What the pages of the workspace say to the agent, and who else may have a part in that. */
export interface Chat {
  /**
   * Rejects when a message is unknown or doesn't parse; the caller has to tell the page.
   */
  handleMessage(socket: ChatSocket, message: WsMessage): Promise<void>
  reportPresence(socket: ChatSocket, event: 'open' | 'close'): void
  /** The runs that are under way. */
  routes: FastifyPluginAsync
  /** Their number, for the desktop shell. */
  openRoutes: FastifyPluginAsync
  /** For a person's other devices. */
  createTouchpointsHost(): TouchpointsHost
  /**
   * Null where sign-in through the cloud isn't configured.
   */
  createCloudWakeHost(): CloudWakeHost | null
}

export function createChat(env: Environment, needs: ChatNeeds): Chat {
  const { log, variables } = env
  // Shared between starting and stopping: a second instance would hide waiting messages from a
  // stop.
  const startingTurns = createStartingTurns()
  const pageTurns = createPageTurns(env, needs)
  // Serves both the pages' commands and JSON-RPC, so the same rules hold for both.
  const startTurn = createStartTurn(needs, startingTurns, pageTurns)
  const stopConversation = createStopConversation(needs)
  const isRunOfAnother = createIsRunOfAnother(env, needs)

  async function runCommand(socket: ChatSocket, message: WsMessage): Promise<void> {
    try {
      await startTurn(socket, parseMessage(messages.Command, message), 'ws:claude-command')
    } catch (error) {
      // A failure that the page already knows is only logged, or it would be told twice; any other
      // is passed on to the caller.
      if (!isTold(error)) throw error
      log.warn('A turn failed:', { clientRequestId: message.clientRequestId, error: messageOf(error) })
    }
  }

  /** What runs in the background of conversations goes on while no page hears of it. */
  function sendRunningTasks(socket: ChatSocket): void {
    const { taskExecutions } = needs.progress
    try {
      // One frame for each conversation with work under way; the store knows users by text, hence
      // String.
      for (const id of taskExecutions.taskExecutionStore.conversationsAtWork(String(socket.user.userId))) {
        sendWsPayload(socket, { type: 'task-executions', data: taskExecutions.readTaskExecutionSnapshot(id) })
      }
    } catch (error) {
      // Only logged, so that the page still opens and its presence is still reported.
      log.warn('[TaskExecutions] snapshot not sent:', messageOf(error))
    }
  }

  async function handleMessage(socket: ChatSocket, message: WsMessage): Promise<void> {
    const { user, clientInstanceId } = socket
    const { userId } = user
    const answer = (payload: object) => void sendWsPayload(socket, payload)
    // Comes before the switch, because JSON-RPC messages carry a method and no type, and would end
    // as unknown.
    if (isRpcMessage(message)) {
      return handleRpcMessage(needs, startTurn, socket, message, variables.RPC_ENABLED === 'true')
    }
    switch (message.type) {
      case 'claude-command':
        return runCommand(socket, message)
      case 'steer-session':
        return answer(await steerTurn(needs, userId, parseMessage(messages.Steering, message)))
      case 'abort-session': {
        const { sessionId, scope, options } = parseMessage(messages.Stop, message)
        // A page may know one conversation by several ids, for example "new-session-1" and, in the
        // options, "s2"; a match with one of them is enough.
        const sessionIds = [sessionId, options.sessionId, options.clientSessionId]
        // What runs in front of such a message is the assistant's own, and not what the user stops.
        if (startingTurns.isWaiting(userId, sessionIds)) return void startingTurns.stop(userId, sessionIds)
        // A run of somebody else under the same id doesn't count, so it can't keep the user's own
        // starting message from being stopped.
        const isRunning = needs.runs
          .listActiveConversations()
          .some((run) => run.aliases.some((id) => sessionIds.includes(id)) && !isRunOfAnother(run, userId))
        // A message that comes after a running turn is not what the user stops.
        if (!isRunning) startingTurns.stop(userId, sessionIds)
        // Comes after the starting turns are stopped, so that none of them begins while this is
        // awaited. It is called even if nothing runs, and scope is passed only when given.
        await stopConversation({ userId, sessionIds, ...(scope && { scope }) })
        return
      }
      case 'tool-result':
        return answer(await answerDecision(log, needs, userId, message))
      case 'prewarm-session':
        return prewarmSession(log, needs, socket, message)
      case 'presence': {
        // The event is taken out of the signal, and a page that names none is taken to send a
        // heartbeat.
        const { event, ...signal } = parseMessage(messages.Presence, message)
        return reportChatPresence(needs, socket, event ?? 'heartbeat', signal)
      }
      case 'room-send':
      case 'room-cancel': {
        const proxy = needs.sockets.createClientWsProxy(socket, { clientInstanceId })
        // The user comes from the connection and not from the message.
        const caller = { userId, proxy, user: needs.identity.buildRuntimeUserContext(user) }
        await needs.rooms.handleRoomMessage(message, caller)
        return
      }
      case 'task-stop':
        return answer(needs.progress.taskExecutions.handleTaskStop(message, { userId }))
      case 'progress-step-accept': {
        const { sessionId, stepId, expectedSeq } = parseMessage(messages.StepAcceptance, message)
        const data = needs.progress.acceptProgressStep(sessionId, stepId, userId, expectedSeq)
        // Goes to every page of the user, since each may show the same progress.
        return needs.sockets.broadcastToUser(userId, { type: 'progress-snapshot', data })
      }
      default:
        // Thrown and not answered here, like a message that doesn't parse.
        throw unknownMessage(message.type)
    }
  }

  return {
    handleMessage,
    reportPresence(socket, event) {
      if (event === 'open') {
        // First what a running turn has told so far, then the background work; both only on
        // opening, while presence is reported on closing too.
        pageTurns.catchUp(socket)
        sendRunningTasks(socket)
      }
      reportChatPresence(needs, socket, event)
    },
    routes: createActiveRunsRoute(env, needs),
    openRoutes: createRunningCountRoute(env, needs),
    // Made with the same stop function that pages use, so a device's stop is recorded and told
    // alike.
    createTouchpointsHost: () => createTouchpointsHost(needs, stopConversation),
    createCloudWakeHost: () => createCloudWakeHost(needs),
  }
}

/**
 * Shows at most 80 characters of what the page sent as its type.
 */
const unknownMessage = (type: unknown) =>
  new AppError('UNKNOWN_MESSAGE', `服务器不认识这种消息：${String(type).slice(0, 80)}`, { statusCode: 400 })

/** Never fails: nobody's connection depends on who else wants to know of it. */
function reportChatPresence(
  { sockets, companion }: PresenceNeeds,
  { user, clientInstanceKey }: ChatSocket,
  event: string,
  signal: object = {},
): void {
  try {
    const connections = sockets.countChatClients(user.userId)
    const known = { connections, event, connectionId: clientInstanceKey }
    // What the server knows comes last, so a page can't overwrite the count, the event or the
    // connection's id with its own signal.
    companion.reportWorkbenchPresence(user.userId, { ...signal, ...known })
  } catch {}
}
