import { AppError } from '../../../base/errors.ts'
import type { ChatSocket } from '../endpoint.ts'
import {
  createRpcError,
  createRpcResponse,
  markRpcEnabled,
  sendWsPayload,
  type WsMessage,
} from '../wsPayload.ts'
import { Command, Compaction, parseMessage } from './pageMessages.ts'
import type { StartTurn } from './startTurn.ts'

const METHOD_NOT_FOUND = -32601

/** Answers a client that speaks JSON-RPC. From its first request on it gets everything as notifications. */
export async function handleRpcMessage(
  startTurn: StartTurn,
  socket: ChatSocket,
  { id, method, params }: WsMessage,
  isOffered: boolean,
): Promise<void> {
  if (!isOffered) {
    throw new AppError('RPC_SWITCHED_OFF', 'JSON-RPC is switched off on this server', { statusCode: 404 })
  }
  markRpcEnabled(socket)
  const command = commandOf(method, params)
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

function commandOf(method: unknown, params: unknown): Command | null {
  switch (method) {
    case 'claude.execute':
      return parseMessage(Command, params)
    case 'claude.compact': {
      const { instructions, ...rest } = parseMessage(Compaction, params)
      return { ...rest, command: buildCompactCommand(instructions) }
    }
    default:
      return null
  }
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
