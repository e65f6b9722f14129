import type { PRESENCE_STATES } from '../../../../contracts/body/bodyProtocol.ts'
import type { BodyDeclaration } from '../../../../contracts/body/declaration.ts'

export type PresenceState = 'present' | 'unsure' | 'away'

/** What a page of the workbench says of whoever sits before it. */
export interface WorkbenchSignal {
  /** How many pages its user has open. */
  connections: number
  /** "open", "close", or a heartbeat. */
  event?: string
  /** The page. */
  connectionId?: string
  visible?: unknown
  /** By the page's own clock. */
  lastInputAt?: unknown
}

interface BodyReport {
  identity: BodyDeclaration['identity']
  state: (typeof PRESENCE_STATES)[number]
  at: number
}

interface Page {
  isHidden: boolean
  lastInputAt: number | null
}

/** All that is known of where an owner is. It is kept nowhere but in memory. */
interface Whereabouts {
  /** Null until the first page has reported. */
  connections: number | null
  disconnectedAt: number
  pages: Map<string, Page>
  bodies: Map<string, BodyReport>
  state: PresenceState
  unsureSince: number
  hasOutlastedGrace: boolean
}

/** How long somebody counts as being there after a key or the mouse was last touched. */
const PRESENT_INPUT_MS = 5 * 60_000
/** After a start, and after the last page was closed: a page that reloads is back by then. */
export const GRACE_MS = 2 * 60_000

export interface Presence {
  reportWorkbench(ownerUserId: string, signal: WorkbenchSignal): boolean
  reportBody(ownerUserId: string, bodyId: string, report: Omit<BodyReport, 'at'>): void
  connectionsOf(ownerUserId: string): number
  /** The last report of one body. */
  bodyPresenceOf(body: { bodyId: string; ownerUserId: string }): BodyReport | null
  presenceOf(ownerUserId: string): { state: PresenceState; unsureSince: number | null }
  /** Time alone makes somebody go away. */
  tick(): void
}

export interface PresenceParts {
  now(): number
  onTransition(ownerUserId: string, from: PresenceState, to: PresenceState): void
  /** Once for each time that nobody knows for so long where the owner is. */
  onGraceElapsed(ownerUserId: string): void
}

export function createPresence({ now, onTransition, onGraceElapsed }: PresenceParts): Presence {
  const startedAt = now()
  const owners = new Map<string, Whereabouts>()

  function whereaboutsOf(ownerUserId: string): Whereabouts {
    const known = owners.get(ownerUserId)
    if (known) return known
    const unknown: Whereabouts = {
      connections: null,
      disconnectedAt: startedAt,
      pages: new Map(),
      bodies: new Map(),
      state: 'unsure',
      unsureSince: startedAt,
      hasOutlastedGrace: false,
    }
    owners.set(ownerUserId, unknown)
    return unknown
  }

  function look(ownerUserId: string): void {
    const known = whereaboutsOf(ownerUserId)
    const from = known.state
    const to = derivePresence(known, now())
    if (from !== to) {
      known.state = to
      known.unsureSince = now()
      known.hasOutlastedGrace = false
      onTransition(ownerUserId, from, to)
    } else if (to === 'unsure' && !known.hasOutlastedGrace && now() - known.unsureSince >= GRACE_MS) {
      known.hasOutlastedGrace = true
      onGraceElapsed(ownerUserId)
    }
  }

  return {
    reportWorkbench(ownerUserId, { connections, event, connectionId = '', visible, lastInputAt }) {
      const known = whereaboutsOf(ownerUserId)
      if (connections === 0 && known.connections !== 0) known.disconnectedAt = now()
      known.connections = connections
      if (connections === 0) known.pages.clear()
      else if (event === 'close') known.pages.delete(connectionId)
      else {
        const before = known.pages.get(connectionId)
        known.pages.set(connectionId, {
          isHidden: typeof visible === 'boolean' ? !visible : (before?.isHidden ?? false),
          lastInputAt: inputTime(lastInputAt, now()) ?? before?.lastInputAt ?? null,
        })
      }
      look(ownerUserId)
      return true
    },

    reportBody(ownerUserId, bodyId, report) {
      whereaboutsOf(ownerUserId).bodies.set(bodyId, { ...report, at: now() })
      look(ownerUserId)
    },

    connectionsOf: (ownerUserId) => owners.get(ownerUserId)?.connections ?? 0,
    bodyPresenceOf: ({ ownerUserId, bodyId }) => owners.get(ownerUserId)?.bodies.get(bodyId) ?? null,

    presenceOf(ownerUserId) {
      const known = whereaboutsOf(ownerUserId)
      const state = derivePresence(known, now())
      if (state !== 'unsure') return { state, unsureSince: null }
      return { state, unsureSince: known.state === 'unsure' ? known.unsureSince : now() }
    },

    tick() {
      for (const ownerUserId of owners.keys()) look(ownerUserId)
    },
  }
}

function derivePresence(
  { connections, disconnectedAt, pages, bodies }: Whereabouts,
  nowMs: number,
): PresenceState {
  const isRecent = (at: number | null) => at !== null && nowMs - at <= PRESENT_INPUT_MS
  if (!connections && nowMs - disconnectedAt >= GRACE_MS) return 'away'
  if ([...pages.values()].some((page) => !page.isHidden && isRecent(page.lastInputAt))) return 'present'
  // Somebody is in the room. Who it is, such a body can't tell: it only confirms what is likely anyway.
  const isRoomOccupied = [...bodies.values()].some(
    ({ identity, state, at }) => identity === 'weak' && state === 'occupied' && isRecent(at),
  )
  return isRoomOccupied ? 'present' : 'unsure'
}

/** A page whose clock is ahead would keep its user here for ever. */
function inputTime(given: unknown, nowMs: number): number | null {
  const at = typeof given === 'string' ? Date.parse(given) : given
  return typeof at === 'number' && Number.isFinite(at) ? Math.min(at, nowMs) : null
}
