import { basename } from 'node:path'
import type { FastifyPluginAsync } from 'fastify'
import type { Environment } from '../../base/environment.ts'
import { type UserId, userIdText } from '../../base/installation/userId.ts'
import type { Layer, LayerNeeds } from './layer.ts'
import { createMissedDepartures, type Departure, letGo } from './missedDepartures.ts'
import { createBodyRoutes } from './routes/bodyRoutes.ts'
import { createWorkbenchRoutes } from './routes/workbenchRoutes.ts'

export type CompanionNeeds = LayerNeeds

interface WorkbenchSignal {
  connections: number
  event: string
  connectionId: string
  [told: string]: unknown
}

/**
 * The phone, the robot and the mailbox through which the assistant reaches its user away from the workbench. Nothing
 * in here is ever a reason for something else to fail: while this room is down, it answers that it is busy.
 */
export interface Companion {
  /** Also where its database can't be used: then this room stays down. */
  start(): Promise<void>
  stop(): Promise<void>
  /** Something that may concern its user has changed. Never fails and never waits. */
  nudgeTouchpoints(kind: string, key: string): void
  /** What a user's pages tell of whether somebody is in front of them. */
  reportWorkbenchPresence(userId: UserId, signal: WorkbenchSignal): boolean
  /** How a user can be told away from the screen; null while nobody knows. */
  reachOf(userId: string): 'body' | 'mail' | 'none' | null
  /** What a user was told or has seen in the last days, the oldest first; null while nobody knows. */
  recentReported(
    userId: UserId,
    options?: Parameters<Layer['recentReported']>[1],
  ): ReturnType<Layer['recentReported']> | null
  /** For paired devices, which have tokens of their own. */
  bodyRoutes: FastifyPluginAsync
  /** For the workbench. */
  routes: FastifyPluginAsync
}

export function createCompanion(env: Environment, needs: CompanionNeeds): Companion {
  const { log, arrivals, departures } = env
  const missed = createMissedDepartures(env)
  let opening: Promise<Layer | null> | null = null
  let isStopped = false
  let layer: Layer | null = null

  /** All parts of this room stand in there. Nobody waits for them, and a start has enough to load. */
  async function create(): Promise<Layer | null> {
    const { createLayer } = await import('./layer.ts')
    try {
      const made = createLayer(env, needs)
      await missed.makeUp(made)
      return made
    } catch (error) {
      log.error('[Touchpoints] Phones are not served; everything else works:', error)
      return null
    }
  }
  const open = () => (opening ??= create())

  async function depart(departure: Departure): Promise<void> {
    const opened = await open()
    if (opened) await letGo(opened, departure)
    else await missed.note(departure)
  }

  /** The neutral answer, where the room is down or fails. */
  function ask<Answer>(question: (layer: Layer) => Answer): Answer | null {
    try {
      return layer && question(layer)
    } catch (error) {
      log.warn('[Touchpoints] a neighbour got no answer:', error)
      return null
    }
  }

  // A start may finish deletions before this room has begun.
  departures.conversation.add((it) => depart({ of: 'conversation', ...it }))
  departures.workspace.add(({ projectName }) => depart({ of: 'workspace', projectName }))
  departures.owner.add(() => depart({ of: 'owner' }))
  arrivals.workspace.add(async ({ projectName, folder, formerly }) => {
    if (formerly) await (await open())?.followFolderName(projectName, basename(folder))
  })

  return {
    async start() {
      const opened = await open()
      if (isStopped) return
      layer = opened
      layer?.start()
    },
    async stop() {
      isStopped = true
      const stopping = layer
      layer = null
      await stopping?.stop()
    },
    nudgeTouchpoints: (kind, key) => void ask((it) => it.nudge(kind, key)),
    reportWorkbenchPresence(userId, signal) {
      const owner = userIdText(userId)
      return owner !== null && ask((it) => it.reportWorkbenchPresence(owner, signal)) === true
    },
    reachOf: (userId) => ask((it) => it.reachOf(userId)),
    recentReported(userId, options = {}) {
      const owner = userIdText(userId)
      return owner === null ? null : ask((it) => it.recentReported(owner, options))
    },
    bodyRoutes: createBodyRoutes(log, () => layer?.gateway ?? null),
    routes: createWorkbenchRoutes(log, () => layer?.workbench ?? null),
  }
}
