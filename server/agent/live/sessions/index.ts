import type { Environment } from '../../../base/environment.ts'
import { readAvailableMemoryMb } from '../pools/availableMemory.ts'
import {
  createLiveSessionRuntime,
  type LiveSessionOptions,
  type LiveSessionRuntime,
} from './liveSessionRuntime.ts'
import { buildStreamUserMessage, createPushQueue } from './pushQueue.ts'
import { buildLiveSessionControlState } from './reconcile.ts'
import {
  buildElicitationBridgeUnboundDecline,
  buildPermissionBridgeUnboundDenial,
  createSessionBridges,
} from './sessionBridges.ts'
import { createSessionRuntimeRegistry, type SessionRuntimeRegistry } from './sessionRuntimeRegistry.ts'

/** What an agent takes while it waits. */
const SESSION_MB = 230
/** What conversations that wait leave to everybody else on the machine. */
const RESERVED_MB = 2048

/**
 * Agent processes that live on between the turns of their conversations. `Context` is what a turn leaves with
 * its session for whoever hears from the agent later; nobody here looks inside.
 */
export interface LiveSessions<Context = unknown> {
  /** The session leaves the registry by itself when it closes. */
  createLiveSessionRuntime(options: LiveSessionOptions<Context>): LiveSessionRuntime<Context>
  sessionRuntimeRegistry: SessionRuntimeRegistry<Context>
  /** Answers how many sessions it has closed. */
  shutdownLiveSessionRuntimes(reason?: string): Promise<number>

  createPushQueue: typeof createPushQueue
  buildStreamUserMessage: typeof buildStreamUserMessage
  createSessionBridges: typeof createSessionBridges
  buildPermissionBridgeUnboundDenial: typeof buildPermissionBridgeUnboundDenial
  buildElicitationBridgeUnboundDecline: typeof buildElicitationBridgeUnboundDecline

  buildLiveSessionControlState: typeof buildLiveSessionControlState
}

export function createLiveSessions<Context = unknown>(
  env: Environment,
  {
    now = Date.now,
    readMemoryMb = readAvailableMemoryMb,
  }: { now?: () => number; readMemoryMb?: () => number | null } = {},
): LiveSessions<Context> {
  const { log, variables } = env
  const maxEntries = Number(variables.KAVRO_LIVE_SESSION_MAX)
  /** Without a reading there is nothing to spare. */
  const countAffordable = () => Math.floor(((readMemoryMb() ?? 0) - RESERVED_MB) / SESSION_MB)
  const sessionRuntimeRegistry = createSessionRuntimeRegistry<Context>(
    {
      maxEntries,
      ...(!maxEntries && { countAffordable }),
      idleTtlMs: Number(variables.KAVRO_LIVE_SESSION_IDLE_TTL_MS),
      reapIntervalMs: Number(variables.KAVRO_LIVE_SESSION_REAP_INTERVAL_MS),
    },
    { log, now },
  )
  const shutdownLiveSessionRuntimes = (reason?: string) => sessionRuntimeRegistry.closeAll(reason)
  env.closing.add('the live sessions', async () => {
    await shutdownLiveSessionRuntimes('server_shutdown')
  })

  return {
    createLiveSessionRuntime: (options) =>
      createLiveSessionRuntime(
        {
          ...options,
          onClosed(closed) {
            sessionRuntimeRegistry.sessionClosed(closed.runtime, closed.reason)
            options.onClosed?.(closed)
          },
        },
        { log, now },
      ),
    sessionRuntimeRegistry,
    shutdownLiveSessionRuntimes,
    createPushQueue,
    buildStreamUserMessage,
    createSessionBridges,
    buildPermissionBridgeUnboundDenial,
    buildElicitationBridgeUnboundDecline,
    buildLiveSessionControlState,
  }
}
