/** The agent session behind a conversation. */
export interface ConversationRef {
  provider: string
  providerConversationRef: string
}

/** The workspace to which an id belongs. */
export interface ConversationProject {
  /** The workspace key. */
  projectName: string | null
  projectPath: string | null
  /** Whose conversation it is; another user's word doesn't count for it. */
  userId: string
}

type Id = string | null | undefined

/**
 * Ties together the ids under which one conversation is known, with the few marks that have to follow it.
 * All of it is forgotten with the process: a missing entry means "unknown", never "no".
 */
export interface ConversationRegistry {
  setProviderConversationRef(conversationId: Id, providerConversationRef: Id, provider?: string): void
  getProviderConversationRef(id: string): ConversationRef | null
  bindConversationProject(id: Id, project: ConversationProject): void
  getConversationProject(id: string): ConversationProject | null
  /** People have renamed its folder, and another one may have its place. */
  forgetConversationsOf(projectName: string): void

  /** The session of the external memory service. */
  setOpenVikingSessionRef(conversationId: string, sessionRef: string): void
  getOpenVikingSessionRef(conversationId: string): string | null
  markMemoryInjected(conversationId: string): void
  hasMemoryInjected(conversationId: string): boolean
  aliasMemoryInjected(fromId: string, toId: Id): void

  /** Which first-voyage script the conversation's prompt has, so that every turn gets the same. */
  setTriageScriptDecision(conversationId: string, decision: object): void
  getTriageScriptDecision<Decision extends object>(conversationId: string): Decision | null
  aliasTriageScriptDecision(sourceConversationId: string, targetConversationId: Id): void
  /** Answers how many there were. */
  clearAllTriageScriptDecisions(): number

  /** Which standing instructions the conversation has been given. */
  setStandingContextMark(conversationId: string, mark: object): void
  getStandingContextMark<Mark extends object>(conversationId: string): Mark | null
  aliasStandingContext(fromId: string, toId: Id): void
  /** The conversation has been compacted and no longer has them. */
  clearStandingContext(conversationId: string): void
}

const DAY_MS = 24 * 60 * 60_000
const CONVERSATION_REF_TTL_MS = 7 * DAY_MS
const OPENVIKING_REF_TTL_MS = 7 * DAY_MS

export function createConversationRegistry(now: () => number = Date.now): ConversationRegistry {
  const conversationRefs = createAgingMap<ConversationRef>(now, CONVERSATION_REF_TTL_MS)
  const conversationProjects = createAgingMap<ConversationProject>(now, CONVERSATION_REF_TTL_MS)
  const openVikingSessionRefs = createAgingMap<string>(now, OPENVIKING_REF_TTL_MS)
  const memoryInjectionMarks = createAgingMap<true>(now, OPENVIKING_REF_TTL_MS)
  const triageScriptDecisions = createAgingMap<object>(now, OPENVIKING_REF_TTL_MS)
  const standingContextMarks = createAgingMap<object>(now, OPENVIKING_REF_TTL_MS)

  const all = [
    conversationRefs,
    conversationProjects,
    openVikingSessionRefs,
    memoryInjectionMarks,
    triageScriptDecisions,
    standingContextMarks,
  ]

  function prune(): void {
    for (const entries of all) entries.prune()
  }

  return {
    setProviderConversationRef(conversationId, providerConversationRef, provider = 'claude') {
      if (!conversationId || !providerConversationRef) return
      conversationRefs.set(conversationId, { provider, providerConversationRef })
      conversationProjects.alias(conversationId, providerConversationRef)
    },
    getProviderConversationRef: conversationRefs.get,
    bindConversationProject(id, project) {
      if (!id) return
      // Every run comes by here, which is often enough.
      prune()
      conversationProjects.set(id, project)
    },
    getConversationProject: conversationProjects.get,
    forgetConversationsOf: (name) => conversationProjects.forget(({ projectName }) => projectName === name),

    setOpenVikingSessionRef: openVikingSessionRefs.set,
    getOpenVikingSessionRef: openVikingSessionRefs.get,
    markMemoryInjected: (id) => memoryInjectionMarks.set(id, true),
    hasMemoryInjected: (id) => memoryInjectionMarks.get(id) !== null,
    aliasMemoryInjected: memoryInjectionMarks.alias,

    setTriageScriptDecision: triageScriptDecisions.set,
    getTriageScriptDecision: <Decision extends object>(id: string) =>
      triageScriptDecisions.get(id) as Decision | null,
    aliasTriageScriptDecision: triageScriptDecisions.alias,
    clearAllTriageScriptDecisions: triageScriptDecisions.clear,

    setStandingContextMark: standingContextMarks.set,
    getStandingContextMark: <Mark extends object>(id: string) => standingContextMarks.get(id) as Mark | null,
    aliasStandingContext: standingContextMarks.alias,
    clearStandingContext: standingContextMarks.delete,
  }
}

/** Entries that know when they were set. An alias stands for the same entry, and ages with it. */
function createAgingMap<Value>(now: () => number, lifetimeMs: number) {
  const entries = new Map<string, { value: Value; at: number }>()
  return {
    get: (id: string) => entries.get(id)?.value ?? null,
    set: (id: string, value: Value) => void entries.set(id, { value, at: now() }),
    delete: (id: string) => void entries.delete(id),
    alias(fromId: string, toId: Id) {
      const entry = entries.get(fromId)
      if (entry && toId && toId !== fromId) entries.set(toId, entry)
    },
    forget(isMeant: (value: Value) => boolean) {
      for (const [id, { value }] of entries) if (isMeant(value)) entries.delete(id)
    },
    prune() {
      for (const [id, { at }] of entries) if (now() - at > lifetimeMs) entries.delete(id)
    },
    clear() {
      const { size } = entries
      entries.clear()
      return size
    },
  }
}
