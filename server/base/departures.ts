import type { UserId } from './installation/userId.ts'

type Part<Departed> = (departed: Departed) => unknown

/** What everybody has to let go of at the same time. */
export interface Departure<Departed> {
  /** For a room, while it is being created. After a kill it is told again: what is gone already is no error. */
  add(part: Part<Departed>): void
  /** For the owner of what departs. Every room hears of it; then the first failure is thrown, so that a later try goes on. */
  tell(departed: Departed): Promise<void>
}

/** The roads that lead through every room. Whoever keeps something of what departs adds what removes it. */
export interface Departures {
  /** A conversation was deleted; its transcript is gone. */
  conversation: Departure<{ projectName: string; sessionId: string; userId: UserId }>
  /** A workspace was deleted for good. A new one in its place must begin with nothing of it, whoever had something there. */
  workspace: Departure<{ projectName: string; folder: string; users: readonly string[] }>
  /** The installation leaves the person or the organisation to whom it belonged; their binding is still there. */
  owner: Departure<{ orgId: string | null; sub: string | null }>
}

export function createDepartures(): Departures {
  return { conversation: createDeparture(), workspace: createDeparture(), owner: createDeparture() }
}

function createDeparture<Departed>(): Departure<Departed> {
  const parts: Part<Departed>[] = []
  return {
    add: (part) => void parts.push(part),
    async tell(departed) {
      const failures: unknown[] = []
      for (const part of parts) {
        try {
          await part(departed)
        } catch (error) {
          failures.push(error)
        }
      }
      if (failures.length > 0) throw failures[0]
    },
  }
}
