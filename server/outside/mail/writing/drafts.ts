import { NOBODY } from '../../../base/installation/userId.ts'
import type { Identity } from '../../../host/identity/index.ts'
import type { Versions } from '../../../records/versions/index.ts'
import { refusal } from '../errors.ts'
import type { MailOrigin } from '../outbox/mailRow.ts'
import { describeMail, type MailView } from '../outbox/mailView.ts'
import { mailOf, type OutboxStore } from '../outbox/outboxStore.ts'
import type { OwnMailbox } from '../ownMailbox.ts'
import type { SendHeldMail } from '../sending/sendHeldMail.ts'
import { hasBlockedRecipient, readMailPolicy } from './mailPolicy.ts'
import { parseRecipients } from './recipients.ts'
import type { WriteMail } from './writeMail.ts'

export interface DraftsNeeds {
  identity: Pick<Identity, 'isOwner'>
  versions: Pick<Versions, 'lookupAttachmentIdentities'>
}

export interface Draft {
  to: readonly string[]
  cc?: readonly string[] | undefined
  subject: string
  body: string
  attachments?: readonly string[] | undefined
}

interface Parts {
  store: OutboxStore
  ownMailbox: OwnMailbox
  writeMail: WriteMail
  sendHeldMail: SendHeldMail
}

/** Mails that agents write for the owner. Somebody else who works here has no mailbox. */
export function createDrafts(needs: DraftsNeeds, { store, ownMailbox, writeMail, sendHeldMail }: Parts) {
  /** What a workspace does by itself, it does for its owner. */
  function assertOwner(userId: string): void {
    if (userId !== NOBODY && !needs.identity.isOwner({ id: Number(userId) })) throw refusal('not_the_owner')
  }

  /** As its owner has to see it before saying yes; the text last, because it can be long. */
  function showDraft(id: string) {
    const row = store.get(id)
    const mail = row && mailOf(row)
    if (!mail) throw refusal('mail_not_found')
    const attachments = mail.attachments.map(({ path, sourcePath, name, size, sha256 }) => ({
      shown: { path, name, size },
      path: sourcePath,
      sha256,
    }))
    const { workspace_id: workspaceId } = row
    const known = needs.versions.lookupAttachmentIdentities({ workspaceId: workspaceId ?? '', attachments })
    return {
      from: row.from_address,
      to: mail.to,
      cc: mail.cc,
      subject: mail.subject,
      attachments: known.map(({ shown, fileId, version, cite }) => ({
        ...shown,
        ...(cite && { fileId, version, cite }),
      })),
      body: mail.body,
    }
  }

  return {
    /** How the owner's mailbox stands, for whoever may use it. */
    async describeOwnMailbox(userId: string) {
      assertOwner(userId)
      const binding = await ownMailbox.resolveMailBinding()
      if (!binding) return { available: false, status: 'not_bound' as const }
      const { address, displayName, status, errorCode } = binding
      const ownerId = ownMailbox.ownerId()!
      const available = status === 'connected' && binding.hasSecret
      return {
        available,
        address,
        displayName,
        status,
        errorCode,
        isPaused: store.isPaused(ownerId),
        sentToday: store.countSentToday(ownerId),
      }
    },

    /** Puts a mail into the outbox, where it waits for its owner. The same mail of a conversation waits there once. */
    async writeDraft(userId: string, draft: Draft, origin: MailOrigin): Promise<MailView> {
      assertOwner(userId)
      const mailbox = await ownMailbox.requireMailbox()
      const recipients = await parseRecipients(draft)
      if (hasBlockedRecipient(readMailPolicy(mailbox.config.mailPolicy), recipients)) {
        throw refusal('recipient_blocked')
      }
      const { subject, body, attachments = [] } = draft
      const wanted = attachments.map((path) => ({ path, name: path }))
      const row = await writeMail(
        {
          source: 'chat',
          ownerId: ownMailbox.ownerId()!,
          mailbox,
          recipients,
          subject,
          body,
          attachments: wanted,
          origin,
        },
        { state: 'held', hold_reason: 'draft' },
      )
      return describeMail(row)
    },

    showDraft,

    /** After the owner's yes to this very mail. */
    async sendDraft(userId: string, id: string): Promise<MailView> {
      assertOwner(userId)
      return describeMail(await sendHeldMail(id, 'user'))
    },
  }
}
