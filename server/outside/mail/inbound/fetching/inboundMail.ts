import type { SenderAuth } from '../admission/senderAuth.ts'

export interface InboundAttachment {
  /** As the sender calls it; empty when it has no name. */
  filename: string
  contentType: string
  size: number
  /** Where its contents lie. */
  path: string
}

/** A mail as its file tells it. */
export interface ParsedMail {
  /** With its angle brackets; empty when the mail has none. */
  messageId: string
  /** The addresses of all From lines, in lower case. */
  from: string[]
  to: string[]
  cc: string[]
  bcc: string[]
  subject: string
  body: string
  date: string | null
  inReplyTo: string | null
  references: string[]
  attachments: InboundAttachment[]
  authenticationResults: string[]
  /** What says that a machine has sent it; null for a person's. */
  automatic: string | null
}

/** A mail that was fetched, and who has sent it. */
export interface InboundMail extends Omit<ParsedMail, 'from' | 'date' | 'authenticationResults'> {
  from: string
  date: string
  size: number
  senderAuth: SenderAuth
}
