/** One session of one user, as the generators of texts tell them apart. */
export interface SessionKey {
  userId?: string | number | null | undefined
  /** The workspace key. */
  projectName: string | null | undefined
  sessionId: string | null | undefined
}

export const sessionKey = ({ userId, projectName, sessionId }: SessionKey) =>
  [userId || 'default', projectName, sessionId].join(':')
