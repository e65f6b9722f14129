type Ids = readonly (string | null | undefined)[]

export interface StartingTurn {
  readonly isStopped: boolean
  /** Settles when every earlier message of the conversation has left. */
  isNext(): Promise<void>
  leave(): void
}

/**
 * Messages that are still being checked, before there is a run: none may overtake another one of its conversation,
 * and a stop may already mean them.
 */
export interface StartingTurns {
  enter(userId: number, ids: Ids): StartingTurn
  /** Whether there was one to stop. */
  stop(userId: number, ids: Ids): boolean
}

interface Entry {
  userId: number
  ids: Ids
  isStopped: boolean
  left: Promise<void>
}

export function createStartingTurns(): StartingTurns {
  const entries = new Set<Entry>()
  const of = (userId: number, ids: Ids) =>
    [...entries].filter((entry) => entry.userId === userId && entry.ids.some((id) => id && ids.includes(id)))

  return {
    enter(userId, ids) {
      const earlier = of(userId, ids).map(({ left }) => left)
      const { promise: left, resolve } = Promise.withResolvers<void>()
      const entry = { userId, ids, isStopped: false, left }
      entries.add(entry)
      return {
        get isStopped() {
          return entry.isStopped
        },
        isNext: async () => void (await Promise.all(earlier)),
        leave() {
          entries.delete(entry)
          resolve()
        },
      }
    },
    stop(userId, ids) {
      const stopped = of(userId, ids)
      for (const entry of stopped) entry.isStopped = true
      return stopped.length > 0
    },
  }
}
