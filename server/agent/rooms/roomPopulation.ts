/*
 * Collects the sessions of all projects of a user with their participants, and keeps the result in
 * memory by user. What is kept is the promise, not the value, so calls during a walk join it. An
 * entry gets its end once the walk succeeds and is removed if it fails, so the next call tries
 * again.
 */
import type { RoomParticipant } from './participants.ts'
import type { UserId } from './vocabulary.ts'

const PAGE = 100
const MAX_USERS = 100
const TTL_MS = 15_000

export interface PopulatedSession {
  id: string
  participants: readonly Pick<RoomParticipant, 'kind' | 'id' | 'role'>[]
}

export interface RoomPopulation {
  sessions: PopulatedSession[]
  asOf: string
}

export type ReadRoomPopulation = (userId: UserId) => Promise<RoomPopulation>

interface SessionPage {
  sessions: readonly { id: string; participants?: PopulatedSession['participants'] | undefined }[]
  hasMore: boolean
}

interface Sources {
  loadProjects(userId: UserId): Promise<readonly { name: string }[]>
  loadSessions(projectName: string, limit: number, offset: number, userId: UserId): Promise<SessionPage>
  now?: () => number
  ttlMs?: number
}

/** Who takes part in all of a user's conversations; walking them is dear, so an answer is kept for a while. */
export function createRoomPopulationReader({
  loadProjects,
  loadSessions,
  now = Date.now,
  ttlMs = TTL_MS,
}: Sources): ReadRoomPopulation {
  /** Without an end while it is being read. */
  const known = new Map<string, { population: Promise<RoomPopulation>; until?: number }>()

  async function read(userId: UserId): Promise<RoomPopulation> {
    const sessions: PopulatedSession[] = []
    for (const { name } of await loadProjects(userId)) {
      for (let offset = 0, hasMore = true; hasMore; offset += PAGE) {
        // Pages are read one after another at offsets 0, 100, 200; a single failed page rejects
        // the whole walk, so no partial list is kept.
        const page = await loadSessions(name, PAGE, offset, userId)
        sessions.push(...page.sessions.map(({ id, participants = [] }) => ({ id, participants })))
        hasMore = page.hasMore && page.sessions.length > 0
      }
    }
    return { sessions, asOf: new Date(now()).toISOString() }
  }

  return (userId) => {
    const key = String(userId)
    const last = known.get(key)
    if (last && (last.until === undefined || now() < last.until)) return last.population
    const entry: { population: Promise<RoomPopulation>; until?: number } = { population: read(userId) }
    known.delete(key)
    // A map keeps insertion order, so the first key is the entry whose walk began longest ago, not
    // the one least used.
    if (known.size >= MAX_USERS) known.delete(known.keys().next().value!)
    known.set(key, entry)
    entry.population.then(
      () => {
        // The time counts from the end of the walk, so a slow one doesn't use up its own lifetime.
        entry.until = now() + ttlMs
      },
      () => {
        if (known.get(key) === entry) known.delete(key)
      },
    )
    // Callers share this promise and the object it gives, so a change made by one is seen by the
    // others.
    return entry.population
  }
}
