import { isRecord } from '../../../../contracts/isRecord.ts'
import { contentHash } from '../../../base/canonicalJson.ts'
import type { RoomParty } from '../vocabulary.ts'

/** A question as the page sends it. */
export interface SentQuestion {
  /** Null while the page has no conversation yet. */
  sessionId: string | null
  projectName: string
  clientRequestId: string
  text: string
  to: RoomParty
  fileRefs: unknown[]
  effort: string | null
}

/** Null when the words, the request id or the addressee are missing. */
export function readSentQuestion(request: Record<string, unknown>): SentQuestion | null {
  const { text, to, fileRefs } = request
  const clientRequestId = textOf(request.clientRequestId)
  const kind = isRecord(to) ? textOf(to.kind) : null
  if (typeof text !== 'string' || text.trim() === '' || !clientRequestId || !isRecord(to) || !kind)
    return null
  return {
    sessionId: textOf(request.sessionId),
    projectName: textOf(request.projectName) ?? '',
    clientRequestId,
    text,
    to: { kind, id: textOf(to.id) },
    fileRefs: Array.isArray(fileRefs) ? fileRefs : [],
    effort: textOf(request.effort),
  }
}

/** Tells a question that is sent again from another one under the same request id. */
export const fingerprintOf = (question: SentQuestion) => contentHash(question)

const textOf = (value: unknown) => (typeof value === 'string' && value !== '' ? value : null)
