import type { Contact } from '../../contacts/contacts.ts'
import type { OpenedWorkspace } from '../codes/authCodes.ts'
import type { InboundMail } from '../fetching/inboundMail.ts'
import type { RiskScore } from './risk.ts'

/** What was allowed while a mail was worked on, and what came of it. */
export interface TaskAudit {
  recipients?: string[]
  /** Of the answer. */
  messageId?: string | null
  outcome?: 'auto_send' | 'auto_send_failed'
  errorType?: string
  errorMessage?: string
  extra?: Record<string, unknown>
  policy?: object
  risk?: RiskScore
  attachments?: { filename: string; relativePath: string }[]
}

export interface TaskResult {
  /** Everything that the agent has said. */
  content: string
  replyContent: string
  /** Files of the workspace that go back with the answer. */
  attachments: string[]
  /** What the agent has named and doesn't go along. */
  missing: string[]
  conversationId: string | null
  retryCount: number
  /** What the agent has done, one after the other. */
  operations: Operation[]
}

export interface Operation {
  tool: string
  at: string
}

/** A mail that was let in, and the work that it gives. */
export interface MailTask {
  /** That of its arrival, by which its answer is found again. */
  id: string
  arrivedAt: string
  emailId: string
  threadId: string
  workspace: OpenedWorkspace
  email: InboundMail
  contact: Contact | null
  /** The agent's session in which its thread goes on. */
  conversationId: string | null
  /** The session in which the agent was interrupted with this very mail. */
  begunIn: string | null
  /** Its attachments, once they lie where the agent finds them: as it is told of them, and as paths of the workspace. */
  laidOut: { named: string[]; paths: string[] } | null
  status: 'pending' | 'processing' | 'completed' | 'failed'
  result: TaskResult | null
  error: string | null
  audit: TaskAudit
  completedAt: string | null
}
