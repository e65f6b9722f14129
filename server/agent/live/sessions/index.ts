import type { Environment } from '../../../base/environment.ts'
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
  { now = Date.now }: { now?: () => number } = {},
): LiveSessions<Context> {
  const { log, variables } = env
  const sessionRuntimeRegistry = createSessionRuntimeRegistry<Context>(
    {
      maxEntries: Number(variables.KAVRO_LIVE_SESSION_MAX),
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
