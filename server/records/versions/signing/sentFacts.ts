/*
 * Writes one ledger fact for each file version that left with a mail, and reads these facts back
 * by file. recordFileSent makes sure that the fact types exist, then looks up each attachment and
 * records it under a key built from file, version and outbox. listFileSentFacts relies on that key
 * starting with the file id. Failures are logged and don't reach the caller, who learns only what
 * was newly recorded.
 */
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Fact, FactQueries, FactTypes, FactWrites, Provenance } from '../../ledger/index.ts'
import type { FileReads } from '../store/fileReads.ts'
import { ensureFileFactTypes, FILE_SENT } from './fileFacts.ts'

export interface SentFactsNeeds {
  ledger: Pick<FactTypes, 'getFactType' | 'registerFactType'> &
    Pick<FactWrites, 'recordFact'> &
    Pick<FactQueries, 'queryFactsBySubjectPrefix'>
}

export interface SentPayload {
  fileId: string
  version: number
  contentHash: string
  size: number
  name: string
  outboxId: string
  messageId: string | null
  to: string[]
  cc: string[]
  subject: string
  sentAt: string
  source: string | null
}

export interface SentFact extends Fact {
  payload: SentPayload
}

/**
 * Stands as both confirmer and confirmation, since a rule writes these facts and no person signs
 * them.
 */
const RULE = 'platform:mail-send@1'

export type SentFacts = ReturnType<typeof createSentFacts>

/** Which versions of a file went out, and to whom. */
export function createSentFacts(
  { log }: Pick<Environment, 'log'>,
  needs: SentFactsNeeds,
  { reads }: { reads: FileReads },
) {
  return {
    /** After a mail went out; what can't be written down is only logged, since the mail is sent. */
    recordFileSent(mail: {
      attachments: readonly { fileId: string; version: number }[]
      outboxId: string
      messageId?: string | null | undefined
      to?: readonly string[] | undefined
      cc?: readonly string[] | undefined
      subject?: string | null | undefined
      sentAt?: string | null | undefined
      source?: string | null | undefined
      provenance?: Partial<Omit<Provenance, 'skillRef'>> | undefined
    }): { recorded: number; factIds: string[] } {
      const { outboxId, provenance = {} } = mail
      const factIds: string[] = []

      function record({ fileId, version }: { fileId: string; version: number }): void {
        const file = reads.getFileObject(fileId)
        const sent = reads.getFileVersion(fileId, version)
        // An attachment that isn't a registered version is passed over without a log entry.
        if (!file || !sent) return
        // Hash, size and name come from the file's own records, not from the mail; what the mail
        // leaves out becomes null, an empty list, an empty subject or the present time.
        const payload: SentPayload = {
          fileId,
          version,
          contentHash: sent.contentHash,
          size: sent.sizeBytes,
          name: file.name,
          outboxId,
          messageId: mail.messageId ?? null,
          source: mail.source ?? null,
          to: [...(mail.to ?? [])],
          cc: [...(mail.cc ?? [])],
          subject: mail.subject ?? '',
          sentAt: mail.sentAt ?? new Date().toISOString(),
        }
        const written = needs.ledger.recordFact({
          factType: FILE_SENT,
          subjectKey: `${fileId}@${version}:${outboxId}`,
          payload,
          actorKind: 'rule',
          confirmedBy: RULE,
          confirmationRef: RULE,
          systemWrite: true,
          ...provenance,
          workspaceId: provenance.workspaceId ?? file.workspaceId,
        })
        // The same version in the same mail has the same subject key, so a repeated call finds a
        // duplicate and reports nothing new.
        if (written.ok && !written.duplicate) factIds.push(written.id)
      }

      try {
        if (outboxId && ensureFileFactTypes(needs.ledger)) {
          for (const [position, attachment] of mail.attachments.entries()) {
            // The inner catch keeps one bad attachment from costing the others their facts; the
            // outer one covers the fact types and the list itself.
            try {
              record(attachment)
            } catch (error) {
              const details = { outboxId, position, error: messageOf(error) }
              log.warn('[FileFinalization] 记发出事实失败（这一个附件）', details)
            }
          }
        }
      } catch (error) {
        log.warn('[FileFinalization] 记发出事实失败', { outboxId, error: messageOf(error) })
      }
      return { recorded: factIds.length, factIds }
    },

    /** The latest first. */
    listFileSentFacts(fileId: string, { limit }: { limit?: number | undefined } = {}): SentFact[] {
      // The "@" closes the id: without it, "f1" would also match the facts of "f12".
      const subjectKeyPrefix = `${fileId}@`
      return needs.ledger.queryFactsBySubjectPrefix({
        factType: FILE_SENT,
        subjectKeyPrefix,
        limit,
      }) as SentFact[]
    },
  }
}
