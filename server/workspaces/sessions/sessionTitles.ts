import { textOf } from '../../base/jsonValues.ts'
import type { UserId } from '../catalogue/workspace.ts'
import type { SessionMetadataFile } from './sessionMetadata.ts'

interface TitleRule {
  source?: string
  /** Only titles from these sources, and missing ones, are replaced; without it every title is. */
  replaceOnlySources?: readonly string[] | null
}

/** Titles from several writers, of which the user's own always stays. Each answers whether it wrote. */
export interface SessionTitles {
  setSessionDisplayNameIfAbsent(
    projectName: string,
    sessionId: string,
    title: string,
    userId?: UserId,
  ): Promise<boolean>
  setSessionDisplayName(
    projectName: string,
    sessionId: string,
    title: string,
    rule?: TitleRule,
    userId?: UserId,
  ): Promise<boolean>
}

export function createSessionTitles({
  changeSessionMetadata,
}: Pick<SessionMetadataFile, 'changeSessionMetadata'>): SessionTitles {
  return {
    async setSessionDisplayNameIfAbsent(projectName, sessionId, title, userId) {
      const displayName = textOf(title)
      if (!sessionId || !displayName) return false
      return changeSessionMetadata(projectName, sessionId, userId, (entry) =>
        textOf(entry?.displayName) ? undefined : { ...entry, displayName, displayNameSource: 'auto' },
      )
    },

    async setSessionDisplayName(
      projectName,
      sessionId,
      title,
      { source = 'auto', replaceOnlySources } = {},
      userId,
    ) {
      const displayName = textOf(title)
      if (!sessionId || !displayName) return false
      return changeSessionMetadata(projectName, sessionId, userId, (entry) => {
        const present = textOf(entry?.displayName)
        if (replaceOnlySources && present) {
          // Without a source the title may be the user's.
          if (!replaceOnlySources.includes(entry?.displayNameSource ?? '')) return undefined
          if (present === displayName) return undefined
        }
        return { ...entry, displayName, displayNameSource: source }
      })
    },
  }
}
