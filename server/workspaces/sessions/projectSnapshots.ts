interface Publication<User, Projects> {
  userIds: Iterable<User>
  getProjects: (userId: User) => Promise<Projects>
  send: (userId: User, message: object) => unknown
  /** Goes with every message, a description of what has changed for instance. */
  extra?: object
}

/** Sends each user a fresh list of workspaces: the user's own, with the sessions that only this user sees. */
export async function publishProjectSnapshots<User, Projects>({
  userIds,
  getProjects,
  send,
  extra,
}: Publication<User, Projects>): Promise<void> {
  await Promise.all(
    Array.from(new Set(userIds), async (userId) => {
      const projects = await getProjects(userId)
      const timestamp = new Date().toISOString()
      await send(userId, { ...extra, type: 'projects_updated', projects, timestamp })
    }),
  )
}
