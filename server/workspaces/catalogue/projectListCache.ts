import { type UserId, userIdText, type Workspace } from './workspace.ts'

/** Bounds how long changes on disk stay unseen when nobody reported them. */
const TIME_TO_LIVE_MS = 5000

interface Entry {
  completion: Promise<Workspace[]>
  /** The generation in which its scan began; null while it waits for the scan before it. */
  generation: number | null
  settledAt: number | null
}

/**
 * Each user's latest workspace list. Callers share one scan, a user never has two at once, and whoever asks
 * after an invalidation gets a list whose scan began after it.
 */
export interface ProjectListCache {
  getProjects(userId?: UserId): Promise<Workspace[]>
  invalidateProjectsCache(): void
}

export function createProjectListCache(
  computeProjects: (userId: string | null) => Promise<Workspace[]>,
  { now = Date.now }: { now?: () => number } = {},
): ProjectListCache {
  const entries = new Map<string, Entry>()
  let generation = 0

  const isFresh = ({ generation: begun, settledAt }: Entry) =>
    begun === null || (begun === generation && (settledAt === null || now() - settledAt < TIME_TO_LIVE_MS))

  return {
    getProjects(userId) {
      const user = userIdText(userId)
      const key = user ?? '__default__'
      const known = entries.get(key)
      if (known && isFresh(known)) return known.completion

      const entry: Entry = { completion: Promise.resolve([]), generation: null, settledAt: null }
      const scan = () => {
        entry.generation = generation
        return computeProjects(user)
      }
      entry.completion = known && known.settledAt === null ? known.completion.then(scan, scan) : scan()
      entries.set(key, entry)
      entry.completion.then(
        () => {
          entry.settledAt = now()
        },
        () => {
          // A failed scan answers those who wait for it and nobody later.
          if (entries.get(key) === entry) entries.delete(key)
        },
      )
      return entry.completion
    },

    invalidateProjectsCache() {
      generation++
    },
  }
}
