import { isJsonObject } from '../../../../base/data/jsonValues.ts'

/** The name of the system inbox among the workspaces. */
export const SYSTEM_INBOX = '.system/email'

/** Where a mail, or the thread to which it belongs, is kept. */
export interface MailLocation {
  /** In the system inbox the id of the mail. */
  threadId: string
  userEmail: string
  subject: string
  location: 'workspace' | 'system-directory'
  /** The workspace's folder name, or that of the system inbox. */
  workspaceId: string
  status: 'assigned' | 'unassigned' | 'auth_failed'
  reason?: string
  receivedAt: string
  indexedAt: string
  emailSize: number
  hasAttachments: boolean
  aiDecisionProcess: AiDecisionProcess | null
}

interface AiDecisionProcess {
  outcome?: { qualityScore?: number; completedAt?: string }
  processing?: { aiOperationChain?: unknown[] }
}

export const isMailLocation = (value: unknown): value is MailLocation =>
  isJsonObject(value) &&
  ['threadId', 'userEmail', 'subject', 'workspaceId', 'status', 'receivedAt'].every(
    (name) => typeof value[name] === 'string',
  )
