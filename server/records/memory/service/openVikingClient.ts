/*
 * Sends the calls to the memory service for one configuration and turns the answers into plain
 * values or errors. The client's methods build a path and hand it to request, which counts the
 * call and repeats it where that may help. Below it, requestOnce sets the time limit and holds
 * requests back while the key is untested, exchange does the fetch and unwraps the answer, and
 * failureOf sorts what went wrong. They share whether the key is proven, whether it is refused,
 * and the record of the last call. A refusal is never taken back, so new credentials need a new
 * client.
 */
import { setTimeout as pause } from 'node:timers/promises'
import {
  isJsonObject,
  type JsonRecord,
  listOf,
  parseJson,
  recordOf,
  stringOf,
} from '../../../base/data/jsonValues.ts'
import { limitAnswer } from '../../../base/http/limitAnswer.ts'
import type { Log } from '../../../base/log.ts'
import type { OpenVikingConfig } from './memoryConfig.ts'
import { isOpenVikingTimeout, NOT_CONFIGURED, OpenVikingError, unavailable } from './openVikingErrors.ts'

/** One message of a session. The service reads nothing but these fields. */
export interface SessionMessage {
  role: 'user' | 'assistant' | 'system'
  parts: MessagePart[]
  /** ISO time. */
  created_at?: string
}

export type MessagePart =
  | { type: 'text'; text: string }
  | {
      type: 'tool'
      tool_id: string
      tool_name: string
      tool_input: unknown
      tool_output: string
      tool_status: string
      duration_ms?: number
    }

export interface CommitAnswer {
  /** "accepted" is queued, not extracted. */
  status: string | null
  /**
   * What getTask takes to follow the extraction.
   */
  taskId: string | null
  /** Older versions of the service leave it out. */
  archiveUri: string | null
  /** Why the service has skipped it. */
  reason: string | null
}

/** A file or folder, as the service describes it. */
export type ContextNode = JsonRecord

/**
 * The outcome of one try, not of a whole call with its retries. The status is absent when no HTTP
 * answer came, the code when the try succeeded. The latency includes the wait for another
 * request's trial of the key.
 */
interface CallRecord {
  ok: boolean
  status?: number
  code?: string
  latencyMs: number
}

/**
 * Commits count as "archive", search and recall as "retrieval", and the remaining calls as
 * "other".
 */
type Bucket = 'archive' | 'retrieval' | 'other'
export type CallCounters = Record<Bucket, { calls: number; failures: number }>

/**
 * Made apart from the client so that a caller can pass the same counters to successive clients,
 * and the numbers outlive a change of key.
 */
export const createCallCounters = (): CallCounters => ({
  archive: { calls: 0, failures: 0 },
  retrieval: { calls: 0, failures: 0 },
  other: { calls: 0, failures: 0 },
})

interface RequestOptions {
  body?: object | undefined
  /**
   * Further tries after the first: 1 means two requests at most.
   */
  retries?: number
  /** A second full wait would only double the time that somebody waits for. */
  retryOnTimeout?: boolean
  metric?: Bucket
  /** Gives the request up. */
  signal?: AbortSignal | undefined
}

type Cancelable = Pick<RequestOptions, 'signal'>

export type OpenVikingClient = ReturnType<typeof createOpenVikingClient>

const RETRY_PAUSE_MS = 300
/**
 * Concerns answers that did arrive. A 404 or a refused key is not repeated whatever stands here,
 * since failureOf returns before it looks at this list.
 */
const RETRYABLE_STATUSES = [429, 500, 502, 503, 504]

/**
 * Everything that is asked of the memory service. It lives as long as its key: one that is refused is never sent
 * again.
 */
export function createOpenVikingClient(
  log: Log,
  config: OpenVikingConfig,
  counters: CallCounters = createCallCounters(),
) {
  // Set once and never reset; from then on isConfigured is false and nothing more is sent.
  let authRevoked = false
  let lastCall: CallRecord | null = null
  /** The service has answered to the key. Until then requests go one after the other, so that it is refused once. */
  let isKeyProven = false
  // The request under way with an unproven key, or null. It settles without ever rejecting, so
  // those who wait for it don't inherit its failure.
  let trial: Promise<unknown> | null = null

  const isConfigured = () => !authRevoked && config.enabled && config.baseUrl !== '' && config.apiKey !== ''

  async function request(method: string, path: string, options: RequestOptions = {}): Promise<unknown> {
    const { retries = 0, retryOnTimeout = true, metric = 'other', signal } = options
    const counter = counters[metric]
    // Counted once per call, however many tries follow; likewise a failure counts only when the
    // last try is lost.
    counter.calls += 1
    try {
      for (let attempt = 1; ; attempt++) {
        try {
          // The await is needed: without it a rejection would pass by the catch below and nothing
          // would be retried.
          return await requestOnce(method, path, options)
        } catch (error) {
          const mayHelp = error instanceof OpenVikingError && error.retryable
          const isTooSlow = isOpenVikingTimeout(error) && !retryOnTimeout
          // With retries = 1 the first failure passes (1 > 1 is false) and the second is thrown.
          // The configuration is asked again because another request may have had the key refused
          // meanwhile.
          if (attempt > retries || !mayHelp || isTooSlow || !isConfigured()) throw error
          // The pause grows with the tries, 300 ms and then 600 ms. It doesn't keep the process
          // alive, and an abort by the caller ends it early.
          await pause(attempt * RETRY_PAUSE_MS, undefined, { ref: false, ...(signal && { signal }) })
        }
      }
    } catch (error) {
      counter.failures += 1
      throw error
    }
  }

  async function requestOnce(method: string, path: string, options: RequestOptions): Promise<unknown> {
    // A new limit for each try, which covers waiting for the trial, the fetch and reading the
    // body. With 5000 ms, a call that times out twice takes about 5000 + 300 + 5000 = 10300 ms.
    const limit = AbortSignal.timeout(config.timeoutMs)
    const signal = options.signal ? AbortSignal.any([limit, options.signal]) : limit
    const startedAt = performance.now()
    try {
      // A loop, because a trial may end without proof, for instance with a 502. Then the first to
      // wake starts the next trial and the others must wait again. No await may come between this
      // check and the setting of trial, or two requests would go out with an unproven key.
      while (!isKeyProven && trial) await orAborted(trial, signal)
      if (!isConfigured()) throw unavailable(NOT_CONFIGURED)
      const answer = exchange(method, path, options.body, signal, startedAt)
      if (isKeyProven) return await answer
      const thisTrial = answer
        .catch(() => {})
        .finally(() => {
          if (trial === thisTrial) trial = null
        })
      trial = thisTrial
      return await answer
    } catch (cause) {
      // Already complete: failureOf has recorded the try, and a call that was never sent leaves
      // the last record as it was.
      if (cause instanceof OpenVikingError) throw cause
      // When the caller gives up, the caller's own reason is thrown. This is not noted in
      // lastCall, as it says nothing about the service.
      options.signal?.throwIfAborted()
      const isTimeout = limit.aborted
      const code = isTimeout ? 'OPENVIKING_TIMEOUT' : 'OPENVIKING_UNAVAILABLE'
      lastCall = { ok: false, code, latencyMs: since(startedAt) }
      throw unavailable(isTimeout ? 'OpenViking 请求超时' : 'OpenViking 请求失败', { code, cause })
    }
  }

  async function exchange(
    method: string,
    path: string,
    body: object | undefined,
    signal: AbortSignal,
    startedAt: number,
  ): Promise<unknown> {
    const response = await fetch(config.baseUrl + path, {
      method,
      signal,
      // The key goes nowhere but to the address that was configured.
      redirect: 'error',
      headers: {
        Accept: 'application/json',
        'Content-Type': 'application/json',
        'X-API-Key': config.apiKey,
        'User-Agent': 'KavroTembry/1.0',
      },
      ...(body && { body: JSON.stringify(body) }),
    })
    const text = await limitAnswer(response).text()
    // Text that doesn't parse is kept as it is, so that a proxy's HTML page still leads to an
    // error with its status.
    const payload = parseJson(text) ?? text
    const latencyMs = since(startedAt)
    const { status } = response
    const isError = isJsonObject(payload) && payload.status === 'error'
    // The service may report a failure under status 200, so the body counts as much as the HTTP
    // status.
    if (!response.ok || isError) throw failureOf(status, payload, latencyMs)
    isKeyProven = true
    lastCall = { ok: true, status, latencyMs }
    // Unwraps {"status":"ok","result":{"memories":[]}} to {"memories":[]}. An answer without this
    // envelope is passed on whole.
    return isJsonObject(payload) && payload.status === 'ok' && 'result' in payload ? payload.result : payload
  }

  // Returns the error for the caller to throw, and on the way updates lastCall and what is known
  // of the key. The 401 and 403 must be handled first, since a status below 500 otherwise proves
  // the key.
  function failureOf(status: number, payload: unknown, latencyMs: number): OpenVikingError {
    const answer = recordOf(payload)
    const nested = recordOf(answer.error)
    const message = stringOf(answer.message) || stringOf(nested.message)
    const suffix = message && `: ${message}`
    const details = { code: answer.code ?? nested.code ?? null }
    const fail = (code: string, words: string, retryable = false) => {
      lastCall = { ok: false, status, code, latencyMs }
      return new OpenVikingError(words + suffix, { code, status, details, retryable })
    }
    if (status === 401 || status === 403) {
      markAuthRevoked(status)
      return fail('OPENVIKING_AUTH_REJECTED', `OpenViking 凭据被拒绝: ${status}`)
    }
    // A proxy in front of it may have failed without looking at the key.
    isKeyProven ||= status < 500
    if (status === 404) return fail('OPENVIKING_NOT_FOUND', 'OpenViking 资源不存在: 404')
    // Below 400 only the body has said "error", which is not retried.
    const code = status >= 400 ? 'OPENVIKING_HTTP_ERROR' : 'OPENVIKING_ENVELOPE_ERROR'
    return fail(code, `OpenViking 请求失败: ${status}`, RETRYABLE_STATUSES.includes(status))
  }

  function markAuthRevoked(status: number): void {
    // Several requests may be under way with a proven key when it is refused; the warning is given
    // once.
    if (authRevoked) return
    authRevoked = true
    log.warn('[OpenViking] 凭据被拒绝，记忆功能降级停用', {
      status,
      source: config.credentialSource,
      hint: '等待下一次 entitlements 刷新（重新登录 / JWT 续期 / 手动同步）换发新凭据',
    })
  }

  /** The service refuses addresses of a user that don't say of which. */
  const toRequestVikingUri = (uri: string) =>
    uri.replace(/^viking:\/\/user\/(?=(?:memories|sessions)(?:\/|$))/, () => {
      return `viking://user/${config.defaultUserId ?? '~'}/`
    })

  const contextPath = (path: string, uri: string, options: JsonRecord = {}) =>
    appendQueryParams(`/api/v1/${path}`, { uri: toRequestVikingUri(uri), ...options })

  return {
    config,
    isConfigured,
    isAuthRevoked: () => authRevoked,
    getLastCall: () => lastCall,
    // A copy, since the counters may be shared and go on counting.
    getCounters: () => structuredClone(counters),

    /** Answers its id; null when the service doesn't tell one. */
    async createSession(
      session: { session_id?: string; memory_policy?: object } = {},
      { signal }: Cancelable = {},
    ): Promise<string | null> {
      // Not retried: if only the answer was lost, a second try could begin a second session.
      const answer = await request('POST', '/api/v1/sessions', { body: session, signal })
      return stringOf(recordOf(answer).session_id) || null
    },

    async getSession(sessionId: string): Promise<JsonRecord> {
      return recordOf(await request('GET', sessionPath(sessionId)))
    },

    async addMessage(sessionId: string, message: SessionMessage, { signal }: Cancelable = {}): Promise<void> {
      const path = sessionPath(sessionId, '/messages')
      await request('POST', path, { body: message, retries: 1, signal })
    },

    /** Lets the service look for what is worth remembering; it does so later. */
    async commitSession(sessionId: string, { signal }: Cancelable = {}): Promise<CommitAnswer> {
      const path = sessionPath(sessionId, '/commit')
      const answer = recordOf(await request('POST', path, { retries: 1, metric: 'archive', signal }))
      return {
        status: stringOf(answer.status) || null,
        taskId: stringOf(answer.task_id) || null,
        archiveUri: stringOf(answer.archive_uri) || null,
        reason: stringOf(answer.reason) || null,
      }
    },

    async search(body: object, { signal }: Cancelable = {}): Promise<JsonRecord> {
      // The const assertion keeps "retrieval" a literal, as the type of metric demands.
      const options = { body, retries: 1, retryOnTimeout: false, metric: 'retrieval', signal } as const
      return recordOf(await request('POST', '/api/v1/search/search', options))
    },

    async recall(body: object, { signal }: Cancelable = {}): Promise<JsonRecord> {
      const options = { body, retries: 1, retryOnTimeout: false, metric: 'retrieval', signal } as const
      return recordOf(await request('POST', '/api/v1/search/recall', options))
    },

    async health({ deep = false } = {}): Promise<JsonRecord> {
      // Goes the same way as other calls, so it fails without asking the service when the key is
      // refused or the memory is off.
      return recordOf(await request('GET', deep ? '/api/v1/system/status' : '/health'))
    },

    async statContext(uri: string): Promise<ContextNode> {
      return recordOf(await request('GET', contextPath('fs/stat', uri)))
    },
    async listContext(uri: string, options: JsonRecord = {}): Promise<ContextNode[]> {
      // Entries that are not objects are dropped, so the list may be shorter than the one sent.
      return listOf(await request('GET', contextPath('fs/ls', uri, options))).filter(isJsonObject)
    },
    async treeContext(uri: string, options: JsonRecord = {}): Promise<ContextNode[]> {
      return listOf(await request('GET', contextPath('fs/tree', uri, options))).filter(isJsonObject)
    },
    async readContent(uri: string, options: JsonRecord = {}): Promise<string> {
      return stringOf(await request('GET', contextPath('content/read', uri, options)))
    },
    /** Of a folder. */
    async readAbstract(uri: string): Promise<string> {
      return stringOf(await request('GET', contextPath('content/abstract', uri)))
    },
    async readOverview(uri: string): Promise<string> {
      return stringOf(await request('GET', contextPath('content/overview', uri)))
    },

    /** How far the service is with what a commit has set off. */
    async getTask(taskId: string): Promise<JsonRecord> {
      return recordOf(await request('GET', `/api/v1/tasks/${segmentOf(taskId)}`))
    },
  }
}

const since = (startedAt: number) => Math.round(performance.now() - startedAt)

/** An id of dots would name another path. */
function segmentOf(id: string): string {
  // Refuses "", "." and ".." but lets "a..b" through. Encoding leaves dots as they are, and
  // "/sessions/../messages" would be resolved to "/messages".
  if (!/[^.]/.test(id)) {
    throw new OpenVikingError('OpenViking 会话标识无效', { code: 'OPENVIKING_INVALID_ID', status: 400 })
  }
  return encodeURIComponent(id)
}

/**
 * The rest is not encoded, so it must be a fixed path that begins with a slash.
 */
const sessionPath = (sessionId: string, rest = '') => `/api/v1/sessions/${segmentOf(sessionId)}${rest}`

function appendQueryParams(path: string, params: JsonRecord): string {
  const query = new URLSearchParams()
  for (const [name, value] of Object.entries(params)) {
    // Empty values are left out, while 0 and false are sent.
    if (value !== undefined && value !== null && value !== '') query.append(name, String(value))
  }
  return `${path}?${query}`
}

/**
 * Waits for work no longer than the signal allows. An abort ends only the waiting; the work itself
 * goes on.
 */
async function orAborted(work: Promise<unknown>, signal: AbortSignal): Promise<void> {
  // An abort that has already happened fires no event, so the listener alone would miss it.
  signal.throwIfAborted()
  const { promise, reject } = Promise.withResolvers<never>()
  const stop = () => reject(signal.reason)
  signal.addEventListener('abort', stop, { once: true })
  try {
    await Promise.race([work, promise])
  } finally {
    // Removed even when the work ends first, so that no listeners pile up over repeated waits on
    // one signal.
    signal.removeEventListener('abort', stop)
  }
}
