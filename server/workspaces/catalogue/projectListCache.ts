import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { type UserId, userIdText } from '../../base/installation/userId.ts'
import type { Sockets } from '../../host/socket/index.ts'
import type { Workspace } from './workspace.ts'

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
  // Not the time of day, which somebody may set back.
  { now = () => performance.now() }: { now?: () => number } = {},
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

export interface ProjectsUpdatedNeeds {
  sockets: Pick<Sockets, 'broadcastToUser'> & { connectedClients: Iterable<{ user: { userId: number } }> }
}

/**
 * Shows every open page its user's workspaces anew, with the sessions that only this user sees. The change
 * itself has succeeded: this never fails.
 */
export function createBroadcastProjectsUpdated(
  env: Environment,
  needs: ProjectsUpdatedNeeds,
  { getProjects, invalidateProjectsCache }: ProjectListCache,
): (changeType: string) => Promise<void> {
  async function show(userId: number, changeType: string): Promise<void> {
    const projects = await getProjects(userId)
    const timestamp = new Date().toISOString()
    needs.sockets.broadcastToUser(userId, { type: 'projects_updated', changeType, projects, timestamp })
  }

  return async (changeType) => {
    // A change of a session touches no configuration, which would have done this.
    invalidateProjectsCache()
    try {
      const userIds = new Set(Array.from(needs.sockets.connectedClients, ({ user }) => user.userId))
      await Promise.all(Array.from(userIds, (userId) => show(userId, changeType)))
    } catch (error) {
      env.log.warn(`The pages could not be told of the change "${changeType}":`, messageOf(error))
    }
  }
}
