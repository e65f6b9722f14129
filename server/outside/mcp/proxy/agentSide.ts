/*
 * Speaks JSON-RPC with the agent, one message per line, over stdin and stdout. A line goes from
 * receive to serve, which tries greet for the handshake and ping, then the caller's answer
 * function, and writes a result or an error. The running map ties a request's id to its abort
 * controller, so that a cancel notification or the end of the process can stop it. When input
 * closes, output breaks or a signal comes, what still runs is aborted and gets a short time to
 * settle before the exit.
 */
import { createInterface } from 'node:readline'
import { isJsonObject, parseJson } from '../../../base/data/jsonValues.ts'
import { codeOf, messageOf } from '../../../base/errors.ts'

type Fields = Record<string, unknown>

export interface AgentRequest {
  method: string
  params: Fields
  /** Aborted when the agent no longer waits, or is gone. */
  signal: AbortSignal
  /** Tells the agent how far the work is, if it wants to know. */
  tellProgress?: (progress: Fields) => void
}

const METHOD_NOT_FOUND = -32601
const INTERNAL_ERROR = -32603
/** How long the end of a request may take to reach the remote server. */
const FAREWELL_MS = 2000

/**
 * The tool server that the agent program sees on this process's input and output. Answers pass as they are: a
 * library would take out whatever it doesn't know.
 */
export function serveAgent(
  capabilities: Fields,
  answer: (request: AgentRequest) => Promise<Fields> | undefined,
): void {
  const running = new Map<unknown, { end: AbortController; settled: Promise<void> }>()
  const send = (message: Fields) => {
    process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`)
  }

  async function serve(id: unknown, method: string, params: Fields, signal: AbortSignal): Promise<void> {
    const { progressToken } = isJsonObject(params._meta) ? params._meta : {}
    const tellProgress = (progress: Fields) =>
      send({ method: 'notifications/progress', params: { ...progress, progressToken } })
    try {
      const wanted = { method, params, signal, ...(progressToken !== undefined && { tellProgress }) }
      // With undefined from both greet and answer nobody serves the method, and the agent gets
      // -32601.
      const result = await (greet(method, params, capabilities) ?? answer(wanted))
      if (signal.aborted) return
      if (result) send({ id, result })
      else send({ id, error: { code: METHOD_NOT_FOUND, message: `Method not found: ${method}` } })
    } catch (error) {
      if (signal.aborted) return
      const { code, data } = error as { code?: unknown; data?: unknown }
      // System errors carry strings such as 'ECONNREFUSED' as code, where JSON-RPC wants an
      // integer. Those become -32603, and their data stays behind.
      const fault = { code: Number.isInteger(code) ? code : INTERNAL_ERROR, message: messageOf(error) }
      send({ id, error: { ...fault, ...(Number.isInteger(code) && data !== undefined && { data }) } })
    }
  }

  function receive(line: string): void {
    const message = parseJson(line)
    if (!isJsonObject(message) || typeof message.method !== 'string') return
    const { id, method } = message
    const params = isJsonObject(message.params) ? message.params : {}
    // The Map compares ids by type as well, so '1' doesn't stop request 1. An id that has finished
    // is no longer there, and nothing happens.
    if (method === 'notifications/cancelled') running.get(params.requestId)?.end.abort()
    if (id === undefined) return
    const end = new AbortController()
    // The finally callback runs in a later microtask, so the entry is set before it can be
    // deleted, even when serve is done at once.
    const settled = serve(id, method, params, end.signal).finally(() => running.delete(id))
    running.set(id, { end, settled })
  }

  let ending = false
  async function end(): Promise<void> {
    if (ending) return
    ending = true
    // Set before the wait below, so that a request which ignores its abort can't hold up the exit.
    setTimeout(() => process.exit(0), FAREWELL_MS)
    for (const { end } of running.values()) end.abort()
    await Promise.all([...running.values()].map(({ settled }) => settled))
    process.exit(0)
  }

  createInterface({ input: process.stdin })
    .on('line', receive)
    .on('close', () => void end())
  process.stdout.on('error', (error) => codeOf(error) === 'EPIPE' && void end())
  for (const signal of ['SIGTERM', 'SIGINT']) process.on(signal, () => void end())
}

const PROTOCOL_VERSIONS = ['2025-11-25', '2025-06-18', '2025-03-26', '2024-11-05']

function greet(method: string, params: Fields, capabilities: Fields): Promise<Fields> | undefined {
  if (method === 'ping') return Promise.resolve({})
  if (method !== 'initialize') return undefined
  // A version that isn't listed, or none at all, gets the first entry: '2024-01-01' is answered
  // with '2025-11-25', but '2025-03-26' with itself.
  const wanted = String(params.protocolVersion)
  return Promise.resolve({
    protocolVersion: PROTOCOL_VERSIONS.includes(wanted) ? wanted : PROTOCOL_VERSIONS[0],
    capabilities,
    serverInfo: { name: 'kavro-remote-mcp-proxy', version: '1.0.0' },
  })
}
