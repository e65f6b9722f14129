import type { WorkspaceMetadata } from './workspaceMetadata.ts'

/** Whoever asks: an account's id as a request carries it, or as text from a record. */
export type UserId = string | number | null | undefined

/** A workspace as the list shows it, and as every look-up answers it. */
export interface Workspace {
  /** The folder's own name. */
  id: string
  /** The workspace key. */
  name: string
  path: string
  fullPath: string
  displayName: string
  isCustomName: boolean
  type: string
  description: string
  banner: string
  workspace?: WorkspaceMetadata
  /** Registered by its path instead of found below the root. */
  isManuallyAdded?: true
  sessions: unknown[]
  sessionMeta?: SessionMeta
}

export interface SessionMeta {
  hasMore: boolean
  total: number
  isLightweight: boolean
  hasArchived: boolean
}

/** The id as the stores of sessions and rooms know it. */
export function userIdText(userId: UserId): string | null {
  return userId === null || userId === undefined || userId === '' ? null : String(userId)
}
