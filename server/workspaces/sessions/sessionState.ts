/*
 * Keeps two kinds of values by key: the session last open in a window of a workspace, and the
 * context of each conversation. Both go through `createKeptValues`, which gets the same lazily
 * opened shared store and a tidying function for each map. The two are linked in one place: a
 * context whose session is still remembered as open is spared when contexts are tidied. Updates of
 * a context, the memory snapshots included, go through `updateSessionContext`, which runs them one
 * after another for each session.
 */
import { isRecord } from '../../../contracts/isRecord.ts'
import { createKeyedTurns } from '../../base/async/createTurns.ts'
import type { Environment } from '../../base/environment.ts'
import { createKeptValues, openSharedStore, removeOldest, type SharedStore } from './keptValues.ts'

/**
 * Counts for each of the two maps separately.
 */
const MAX_ENTRIES = 1000
const DAY_MS = 24 * 60 * 60 * 1000

/** What the next run of a conversation starts from. */
interface SessionContext {
  messageCount?: number
  estimatedTokens?: number
  /** In milliseconds. */
  lastActivity?: number
  /** What the conversation has turned out to need, by intent. */
  runtimeHints?: Record<string, unknown>
  projectName?: string
  projectPath?: string
  /**
   * The snapshot methods touch only the two named fields; whatever else is in here survives them.
   */
  openViking?: { memorySnapshot?: unknown; memorySnapshotUpdatedAt?: number; [field: string]: unknown }
  [field: string]: unknown
}

type Nothing = null | undefined
type Update = ((context: SessionContext) => SessionContext | undefined) | ((context: SessionContext) => void)

/**
 * What the server remembers about conversations beside their transcripts: in memory, and in a shared store
 * when there is one. Nothing here ever fails.
 */
export interface SessionState {
  /** The session that this window had open in the workspace last. */
  getLastSessionId(projectPath: string | Nothing, clientInstanceId?: string | Nothing): Promise<string | null>
  setLastSessionId(
    projectPath: string | Nothing,
    sessionId: string | Nothing,
    clientInstanceId?: string | Nothing,
  ): Promise<void>
  /**
   * The same function under a second name, as is `updateConversationContext` further down.
   */
  setLastConversationId: SessionState['setLastSessionId']
  deleteLastSessionId(projectPath: string | Nothing, clientInstanceId?: string | Nothing): Promise<void>
  getSessionContext(sessionId: string | Nothing): Promise<SessionContext | null>
  setSessionContext(sessionId: string | Nothing, context: SessionContext | Nothing): Promise<void>
  /** Stores what the update answers, or the context that it altered in place. */
  updateSessionContext(sessionId: string | Nothing, update: Update): Promise<SessionContext | null>
  updateConversationContext: SessionState['updateSessionContext']
  deleteSessionContext(sessionId: string | Nothing): Promise<void>
  getConversationMemorySnapshot(conversationId: string | Nothing): Promise<unknown>
  setConversationMemorySnapshot(
    conversationId: string | Nothing,
    snapshot: unknown,
  ): Promise<SessionContext | null>
  deleteConversationMemorySnapshot(conversationId: string | Nothing): Promise<SessionContext | null>
}

interface Options {
  now?: () => number
  maxEntries?: number
}

export function createSessionState(
  env: Environment,
  { now = Date.now, maxEntries = MAX_ENTRIES }: Options = {},
): SessionState {
  // The wrapper tells "not opened yet" from "opened, and there is none". With a bare null, `??=`
  // would try to open the store again at every use.
  let opened: { store: SharedStore | null } | undefined
  const store = () => {
    opened ??= { store: openSharedStore(env) }
    return opened.store
  }
  const lastSessions = createKeptValues<string>(env, store, {
    name: 'last session',
    prefix: 'session-state:last:',
    encode: (id) => id,
    decode: (text) => text,
    tidy: tidyLastSessions,
  })
  const contexts = createKeptValues<SessionContext>(env, store, {
    name: 'session context',
    prefix: 'session-state:context:',
    encode: (context) => JSON.stringify(context),
    decode: parseContext,
    tidy: tidyContexts,
  })

  function tidyLastSessions(values: Map<string, string>): void {
    if (values.size <= maxEntries) return
    // Half goes at once, so that the next writes have room: of 1001 entries 500 are removed and
    // 501 stay.
    const removed = removeOldest(values, Math.floor(values.size / 2))
    env.log.info(`🧹 Cleaned up memoryLastSessionByProject: ${removed} entries removed`)
  }

  /** What some window has open stays, however old it is. */
  function tidyContexts(values: Map<string, SessionContext>): void {
    if (values.size <= maxEntries) return
    // The values of the other map are session ids, which are the keys of this one.
    const open = new Set(lastSessions.remembered())
    // A context without `lastActivity` counts as active at time 0, and so as old.
    const isOld = (context: SessionContext) => now() - (context.lastActivity ?? 0) > DAY_MS
    // The limit is the whole size, so every entry that is outdated and not open goes.
    let removed = removeOldest(values, values.size, (id, context) => !open.has(id) && isOld(context))
    // Only when age alone didn't free enough does half of what is left go, recent or not. Open
    // sessions are spared here too, so the map can stay above its limit when they fill it.
    if (values.size > maxEntries) {
      removed += removeOldest(values, Math.floor(values.size / 2), (id) => !open.has(id))
    }
    if (removed > 0) env.log.info(`🧹 Cleaned up memorySessionContext: ${removed} entries removed`)
  }

  // JSON keeps path and window apart whatever characters they contain. A missing window becomes
  // null, so `["/ws",null]` is an entry of its own beside `["/ws","window 1"]`.
  const windowKey = (projectPath: string, clientInstanceId: string | Nothing) =>
    JSON.stringify([projectPath, clientInstanceId ?? null])

  const setLastSessionId: SessionState['setLastSessionId'] = async (projectPath, sessionId, window) => {
    // An empty session doesn't erase the remembered one; that takes `deleteLastSessionId`.
    if (projectPath && sessionId) await lastSessions.set(windowKey(projectPath, window), sessionId)
  }

  /** Tools that a turn calls side by side each add what they have found. */
  const inTurn = createKeyedTurns()
  // Reading, changing and writing happen within one turn per session, so no update works on a
  // context that another is about to replace. A change that depends on the present contents
  // belongs here and not in `setSessionContext`, which takes no turn.
  const updateSessionContext: SessionState['updateSessionContext'] = async (sessionId, update) => {
    if (!sessionId || typeof update !== 'function') return null
    return inTurn(sessionId, async () => {
      const initial = { messageCount: 0, estimatedTokens: 0, lastActivity: now() }
      const current = (await contexts.get(sessionId)) ?? initial
      // An update that returns nothing has altered `current` in place, so that is what gets
      // stored. The update must be synchronous: a promise would itself be stored as the context.
      const next = update(current) ?? current
      await contexts.set(sessionId, next)
      return next
    })
  }

  return {
    setLastSessionId,
    setLastConversationId: setLastSessionId,
    getLastSessionId: async (projectPath, window) =>
      projectPath ? lastSessions.get(windowKey(projectPath, window)) : null,
    async deleteLastSessionId(projectPath, window) {
      if (projectPath) await lastSessions.delete(windowKey(projectPath, window))
    },

    updateSessionContext,
    updateConversationContext: updateSessionContext,
    getSessionContext: async (sessionId) => (sessionId ? contexts.get(sessionId) : null),
    async setSessionContext(sessionId, context) {
      if (sessionId && context) await contexts.set(sessionId, context)
    },
    async deleteSessionContext(sessionId) {
      if (sessionId) await contexts.delete(sessionId)
    },

    async getConversationMemorySnapshot(conversationId) {
      const context = conversationId ? await contexts.get(conversationId) : null
      return context?.openViking?.memorySnapshot ?? null
    },
    async setConversationMemorySnapshot(conversationId, memorySnapshot) {
      // An empty snapshot changes nothing and doesn't clear an earlier one.
      if (!memorySnapshot) return null
      // A conversation without a context gets one here, built on the initial counts.
      return updateSessionContext(conversationId, (context) => ({
        ...context,
        lastActivity: now(),
        openViking: { ...context.openViking, memorySnapshot, memorySnapshotUpdatedAt: now() },
      }))
    },
    deleteConversationMemorySnapshot: (conversationId) =>
      updateSessionContext(conversationId, (context) => {
        // Drops the two snapshot fields and keeps the rest: `{ other: 1, memorySnapshot: x }`
        // becomes `{ other: 1 }`. Without any `openViking` an empty one is stored.
        const { memorySnapshot: _, memorySnapshotUpdatedAt: __, ...openViking } = context.openViking ?? {}
        return { ...context, lastActivity: now(), openViking }
      }),
  }
}

function parseContext(text: string): SessionContext | null {
  try {
    const context: unknown = JSON.parse(text)
    // JSON that parses but isn't a record, such as a bare number, counts as no context, just like
    // text that doesn't parse.
    return isRecord(context) ? context : null
  } catch {
    return null
  }
}
