import { setTimeout as pause } from 'node:timers/promises'
import { codeOf } from '../../server/base/errors.ts'
import { requestServer } from './requestServer.ts'

/** The first start of all brings databases up to date and may be slow. */
const SERVER_READY_TIMEOUT_MS = 60_000
const SERVER_POLL_INTERVAL_MS = 100
const HEALTH_TIMEOUT_MS = 3000

/** Resolves with the first healthy answer; once the time is up it fails with what was wrong at last. */
export async function waitForServerReady(
  port: number,
  timeoutMs = SERVER_READY_TIMEOUT_MS,
  signal?: AbortSignal,
): Promise<void> {
  const startedAt = Date.now()
  for (;;) {
    try {
      return await checkHealth(port)
    } catch (error) {
      if (Date.now() - startedAt >= timeoutMs) throw error
    }
    await pause(SERVER_POLL_INTERVAL_MS, undefined, signal && { signal })
  }
}

/** Only a success counts: anything else comes from another program, or from a server without its routes. */
async function checkHealth(port: number): Promise<void> {
  const { status } = await requestServer(port, '/api/health', HEALTH_TIMEOUT_MS).catch((error) => {
    throw codeOf(error) === 'TIMEOUT' ? new Error('Health check timed out.', { cause: error }) : error
  })
  if (!status || status < 200 || status > 299) {
    throw new Error(`Unexpected health status: ${status ?? 'unknown'}`)
  }
}
