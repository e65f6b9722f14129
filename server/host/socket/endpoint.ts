import { randomUUID } from 'node:crypto'
import type { IncomingMessage, Server } from 'node:http'
import { type RawData, type WebSocket, WebSocketServer } from 'ws'
import { hasTooManyValues } from '../../base/data/hasTooManyValues.ts'
import { parseJson } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { AppError, messageOf } from '../../base/errors.ts'
import type { SocketUser } from '../accounts/index.ts'
import type { ChatClients } from './delivery.ts'
import type { SocketsNeeds } from './index.ts'
import { createRpcError, isRpcMessage, isWsMessage, sendWsPayload, type WsMessage } from './wsPayload.ts'

/** How long the open pages have to say goodbye when the server ends. */
const CLOSING_LIMIT_MS = 300
/** A computer that fell asleep or lost its network never says goodbye, and a tab that hangs doesn't answer. */
const PING_INTERVAL_MS = 30_000
const RPC_INTERNAL_ERROR = -32603
/** For the lists of large installations, which repeat themselves; the words of the agent go as they are. */
const COMPRESSION = {
  threshold: 64 * 1024,
  zlibDeflateOptions: { level: 1 },
  serverNoContextTakeover: true,
  clientNoContextTakeover: true,
}

interface Session {
  user: SocketUser
  askForUser: ReturnType<SocketsNeeds['accounts']['followWebSocket']>
}

export interface Endpoint {
  attach(httpServer: Server): void
  close(): Promise<void>
}

/** Lets the pages in over the port of the HTTP server, and hands on what they say. */
export function createEndpoint(env: Environment, needs: SocketsNeeds, clients: ChatClients): Endpoint {
  const { log } = env
  const sessions = new WeakMap<IncomingMessage, Session>()
  const server = new WebSocketServer({
    noServer: true,
    perMessageDeflate: COMPRESSION,
    verifyClient: ({ req }: { req: IncomingMessage }) => verifyClient(req),
  })

  function verifyClient(request: IncomingMessage): boolean {
    log.info('WebSocket connection attempt to:', request.url)
    const { query } = addressOf(request)
    const token = query.get('token') || request.headers.authorization?.split(' ')[1]
    const user = needs.accounts.authenticateWebSocket(token)
    // A page can't send headers with a socket.
    const isKeyRight = needs.accounts.isApiKey(request.headers['x-api-key'] ?? query.get('apiKey'))
    if (!token || !user || !isKeyRight) {
      log.warn('❌ WebSocket authentication failed')
      return false
    }
    sessions.set(request, { user, askForUser: needs.accounts.followWebSocket(token) })
    log.info('✅ WebSocket authenticated for user:', user.username)
    return true
  }

  function connect(socket: WebSocket, request: IncomingMessage): void {
    log.info('🔗 Client connected to:', request.url)
    socket.on('error', (error) => log.warn('A page broke the connection:', error.message))
    const { path, query } = addressOf(request)
    if (path === '/ws') {
      const isRpcOffered = env.variables.RPC_ENABLED === 'true'
      const { user, askForUser } = sessions.get(request)!
      handleChatConnection(toChatSocket(socket, user, query, isRpcOffered), askForUser)
    } else if (path === '/shell') {
      log.warn('⛔ Terminal mode removed in 2.0')
      socket.close(1008, 'Terminal mode has been removed in 2.0')
    } else {
      log.warn('❌ Unknown WebSocket path:', path)
      socket.close()
    }
  }

  function handleChatConnection(socket: ChatSocket, askForUser: Session['askForUser']): void {
    socket.on('message', (data) => void handleMessage(socket, askForUser, data))
    socket.on('close', (code, reason) => {
      const { user, clientInstanceKey } = socket
      log.info('🔌 Chat client disconnected', code, String(reason), user.userId, clientInstanceKey)
      if (clients.untrackChatClient(socket)) needs.chat.reportPresence(socket, 'close')
    })
    keepAsking(socket, askForUser)
    clients.trackChatClient(socket)
    needs.chat.reportPresence(socket, 'open')
  }

  /** Sessions end while a socket is open, and with them whatever it may do and hear. */
  async function isSignedIn(socket: ChatSocket, askForUser: Session['askForUser']): Promise<boolean> {
    const user = await askForUser()
    if (user?.userId !== socket.user.userId) {
      socket.close(1008, 'Signed out')
      return false
    }
    socket.user = user
    return true
  }

  /** Ends a connection whose other side has not answered between two pings, or has no session any more. */
  function keepAsking(socket: ChatSocket, askForUser: Session['askForUser']): void {
    let hasAnswered = true
    let waitingBytes = 0
    socket.on('pong', () => {
      hasAnswered = true
    })
    const timer = setInterval(() => {
      // Over a slow connection the answer comes after all that is still on its way.
      const isReading = socket.bufferedAmount < waitingBytes
      if (!hasAnswered && !isReading) return socket.terminate()
      hasAnswered = false
      waitingBytes = socket.bufferedAmount
      socket.ping()
      isSignedIn(socket, askForUser).catch((error) => {
        log.error('A page could not be asked for its session:', messageOf(error))
      })
    }, PING_INTERVAL_MS)
    socket.on('close', () => clearInterval(timer))
  }

  async function handleMessage(
    socket: ChatSocket,
    askForUser: Session['askForUser'],
    data: RawData,
  ): Promise<void> {
    if (!(await isSignedIn(socket, askForUser))) return
    const text = String(data)
    const message = hasTooManyValues(text) ? undefined : parseJson(text)
    if (!isWsMessage(message)) {
      const error = '收到的消息不是 JSON 对象，未处理。'
      sendWsPayload(socket, { type: 'claude-error', code: 'INVALID_MESSAGE', error })
      return
    }
    try {
      await needs.chat.handleMessage(socket, message)
    } catch (error) {
      answerFailure(socket, message, error)
    }
  }

  function answerFailure(socket: ChatSocket, message: WsMessage, cause: unknown): void {
    const isMeantForReader = cause instanceof AppError
    if (!isMeantForReader) log.error('A message of a page failed:', message.type ?? message.method, cause)
    const code = isMeantForReader ? cause.code : 'INTERNAL_ERROR'
    const error = isMeantForReader ? cause.message : '服务器处理这条消息时出错，请重试。'
    const answer = isRpcMessage(message)
      ? createRpcError(message.id, { code: RPC_INTERNAL_ERROR, message: error, data: { code } })
      : { type: 'claude-error', code, error, clientRequestId: message.clientRequestId }
    sendWsPayload(socket, answer)
  }

  return {
    attach(httpServer) {
      httpServer.on('upgrade', (request, stream, head) => {
        server.handleUpgrade(request, stream, head, connect)
      })
    },

    async close() {
      const closed = new Promise((resolve) => server.close(resolve))
      for (const socket of server.clients) socket.close(1001, 'The server is closing')
      const limit = setTimeout(() => {
        for (const socket of server.clients) socket.terminate()
      }, CLOSING_LIMIT_MS)
      await closed
      clearTimeout(limit)
    },
  }
}

/** Taken apart by hand: a URL parser throws on some of what a stranger may send. */
function addressOf({ url = '' }: IncomingMessage): { path: string; query: URLSearchParams } {
  const [path = '', ...query] = url.split('?')
  return { path, query: new URLSearchParams(query.join('?')) }
}

/** The open connection of one browser tab. */
export interface ChatSocket extends WebSocket {
  /** As the account was at the present message. */
  user: SocketUser
  /** Names the browser tab, also after it has connected anew. Null for clients that give no such name. */
  readonly clientInstanceId: string | null
  /** What the connection is registered under: the tab's name, or one that nobody else has. */
  readonly clientInstanceKey: string
  /** Whether messages to this client travel as JSON-RPC notifications. */
  rpcEnabled: boolean
}

export function toChatSocket(
  socket: WebSocket,
  user: SocketUser,
  query: URLSearchParams,
  isRpcOffered: boolean,
): ChatSocket {
  const clientInstanceId = query.get('clientInstanceId') || null
  return Object.assign(socket, {
    user,
    clientInstanceId,
    clientInstanceKey: clientInstanceId ?? randomUUID(),
    rpcEnabled: isRpcOffered && ['1', 'true'].includes(query.get('rpc') ?? ''),
  })
}
