import type { Runs } from '../../../agent/runs/index.ts'
import { AppError } from '../../../base/errors.ts'
import type { ChatSocket } from '../endpoint.ts'
import {
  createRpcError,
  createRpcResponse,
  markRpcEnabled,
  sendWsPayload,
  type WsMessage,
} from '../wsPayload.ts'
import { Command, Compaction, type PageOptions, parseMessage } from './pageMessages.ts'
import type { StartTurn } from './startTurn.ts'

export interface RpcNeeds {
  runs: Pick<Runs, 'sanitizeCommandSessionOptions'>
  sessions: {
    /** In which session a window has spoken last. */
    getLastSessionId(folder: string | undefined, clientInstanceId: string): Promise<string | null>
  }
}

const METHOD_NOT_FOUND = -32601

/** Answers a client that speaks JSON-RPC. From its first request on it gets everything as notifications. */
export async function handleRpcMessage(
  needs: RpcNeeds,
  startTurn: StartTurn,
  socket: ChatSocket,
  { id, method, params }: WsMessage,
  isOffered: boolean,
): Promise<void> {
  if (!isOffered) {
    throw new AppError('RPC_SWITCHED_OFF', 'JSON-RPC is switched off on this server', { statusCode: 404 })
  }
  markRpcEnabled(socket)
  const command = await commandOf(needs, socket, method, params)
  if (!command) {
    const error = { code: METHOD_NOT_FOUND, message: `There is no method ${String(method)}` }
    return void sendWsPayload(socket, createRpcError(id, error))
  }
  const result = await startTurn(socket, command, `rpc:${String(method)}`)
  const {
    status = 'recorded',
    conversationId = null,
    providerConversationRef: sessionId = null,
  } = result ?? {}
  sendWsPayload(socket, createRpcResponse(id, { status, conversationId, sessionId }))
}

async function commandOf(
  needs: RpcNeeds,
  socket: ChatSocket,
  method: unknown,
  params: unknown,
): Promise<Command | null> {
  switch (method) {
    case 'claude.execute':
      return parseMessage(Command, params)
    case 'claude.compact': {
      const { instructions, options, ...rest } = parseMessage(Compaction, params)
      const isNamed = options.sessionId || options.clientSessionId
      const sessionId = isNamed ? options.sessionId : await findPresentSession(needs, socket, options)
      return { ...rest, options: { ...options, sessionId }, command: buildCompactCommand(instructions) }
    }
    default:
      return null
  }
}

/** The one in which this window has spoken last: there would be nothing to sum up in a new one. */
async function findPresentSession(
  { runs, sessions }: RpcNeeds,
  { user: { userId }, clientInstanceId }: ChatSocket,
  given: PageOptions,
): Promise<string> {
  const context = { source: 'rpc:claude.compact', userId, rejectInvalid: true }
  const { options } = await runs.sanitizeCommandSessionOptions({ ...given, sessionId: null }, context)
  // What has no name of its own isn't told from routines and other clients.
  const sessionId = clientInstanceId && (await sessions.getLastSessionId(options.cwd, clientInstanceId))
  // Meanwhile it may have been deleted, or somebody else has signed in.
  const isOwn =
    sessionId && !(await runs.sanitizeCommandSessionOptions({ ...given, sessionId }, context)).rejected
  if (isOwn) return sessionId
  throw new AppError('NO_SESSION_TO_COMPACT', '这里还没有可以压缩的会话。', { statusCode: 409 })
}

/** Asks the agent to sum up the conversation, in words that it follows in any engine. */
export function buildCompactCommand(instructions?: string | null): string {
  const wishes = instructions?.trim()
  return [
    wishes
      ? `请将当前会话压缩为可继续对话的摘要，重点遵循以下指引：${wishes}`
      : '请将当前会话压缩为可继续对话的摘要，保留关键上下文、约束与未完成事项。',
    '请直接输出摘要，不要包含额外解释。',
    '压缩完成后，本会话后续回复应仅依赖该摘要。',
  ].join('\n')
}
