import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import type { ProjectListCache } from './projectListCache.ts'
import type { Workspace } from './workspace.ts'

export interface ProjectsUpdatedNeeds {
  sockets: {
    /** Every open chat socket, with whoever signed in on it. */
    connectedClients: Iterable<{ user?: { userId: number } | null }>
    broadcastToUser(userId: number, payload: object): unknown
  }
  sessions: {
    /** Sends each of the users a list of that user's own. */
    publishProjectSnapshots(input: {
      userIds: number[]
      getProjects: (userId: number) => Promise<Workspace[]>
      send: (userId: number, message: object) => unknown
      extra: { changeType: string }
    }): Promise<unknown>
  }
}

/** Shows every open page its user's workspaces anew. The change itself has succeeded: this never fails. */
export function createBroadcastProjectsUpdated(
  env: Environment,
  needs: ProjectsUpdatedNeeds,
  { getProjects, invalidateProjectsCache }: ProjectListCache,
): (changeType: string) => Promise<void> {
  return async (changeType) => {
    // A change of a session touches no configuration, which would have done this.
    invalidateProjectsCache()
    try {
      const users = Array.from(needs.sockets.connectedClients, (client) => client.user?.userId)
      await needs.sessions.publishProjectSnapshots({
        userIds: [...new Set(users.filter((userId) => userId !== undefined))],
        getProjects,
        send: (userId, message) => needs.sockets.broadcastToUser(userId, message),
        extra: { changeType },
      })
    } catch (error) {
      env.log.warn(`The pages could not be told of the change "${changeType}":`, messageOf(error))
    }
  }
}
