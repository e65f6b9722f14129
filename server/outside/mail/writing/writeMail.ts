/*
 * Freezes a mail into a row of the outbox, together with copies of its attachments. One new id
 * names the copies, the row and the message, and all of it happens inside files.making for that
 * id. The files are copied first, because their hashes go into the digest and their refusals into
 * the text. A draft that already waits in the same conversation is given back in place of a second
 * row; otherwise the row is stored and its id told.
 */
import { randomUUID } from 'node:crypto'
import { contentHash } from '../../../base/data/canonicalJson.ts'
import type { Mailbox } from '../../connectors/index.ts'
import { isRefusal, refusal, wordsOf } from '../errors.ts'
import type { FrozenFiles } from '../outbox/frozenFiles.ts'
import type { FrozenAttachment, FrozenMail, MailOrigin, MailRow, MailSource } from '../outbox/mailRow.ts'
import type { OutboxStore } from '../outbox/outboxStore.ts'
import { type AttachmentNeeds, openAttachment } from './attachments.ts'
import type { Recipients } from './recipients.ts'

/** Encoded, it still fits into the 25 MB that most servers take. */
const MOST_BYTES = 18 * 1024 * 1024

export interface WantedAttachment {
  path: string
  /** How people call it, when it can't go along. */
  name: string
}

export interface Writing extends Pick<FrozenMail, 'inReplyTo' | 'references'> {
  source: MailSource
  ownerId: number
  mailbox: Mailbox
  recipients: Recipients
  subject: string
  body: string
  attachments?: readonly WantedAttachment[]
  /** What else the text has to say of things that are missing. */
  missing?: readonly string[]
  origin: MailOrigin
  openFolder?: string | undefined
}

/**
 * Chosen by the caller, who knows whether the mail waits, and for what; what is left out becomes
 * null in the row.
 */
type Fate = Pick<MailRow, 'state'> &
  Partial<Pick<MailRow, 'hold_reason' | 'error_code' | 'definition' | 'deadline_at'>>

interface Parts {
  store: OutboxStore
  files: FrozenFiles
  tell(id: string): void
  now(): Date
}

/**
 * Writes a mail down as it will go out, with its attachments as they are now. A person who attaches something that can't
 * be sent hears of it; where nobody is there, the mail says what is missing.
 */
export type WriteMail = (writing: Writing, fate: Fate) => Promise<MailRow>

export function createWriteMail(needs: AttachmentNeeds, { store, files, tell, now }: Parts): WriteMail {
  async function freezeAttachments(id: string, writing: Writing) {
    const { attachments = [], missing = [], origin, body, source, openFolder } = writing
    const { workspaceId, workspacePath } = origin
    const frozen: FrozenAttachment[] = []
    const leftOut = [...missing]
    // Body and files share one allowance, counted in bytes and not in characters: a body of 1 MiB
    // leaves 17 MiB, and a file of 10 MiB then leaves 7 for the rest.
    let room = MOST_BYTES - Buffer.byteLength(body)
    if (room < 0) throw refusal('mail_too_large')
    for (const wanted of attachments) {
      try {
        // Thrown inside the try, so that a mail without a workspace is treated like one whose file
        // is missing: a chat fails, any other mail names the file.
        if (!workspaceId || !workspacePath) throw refusal('attachment_not_found', wanted.name)
        const found = await openAttachment(needs, { workspaceId, workspacePath, openFolder }, wanted.path)
        const { content, ...attachment } = found
        const { size, sha256 } = await files.write(id, content, room)
        // Also under two names it goes along once.
        if (frozen.some((other) => other.sha256 === sha256 && other.name === attachment.name)) continue
        frozen.push({ ...attachment, size, sha256 })
        // Only what goes along uses up room; a duplicate has left the loop before this.
        room -= size
      } catch (error) {
        // Only refusals become a line of the text. Any other error, such as a failing disk, ends
        // the writing whatever the source, so no mail blames a file for it.
        if (source === 'chat' || !isRefusal(error)) throw error
        leftOut.push(`${wanted.name}：${wordsOf(error.code)}`)
      }
    }
    return { frozen, leftOut }
  }

  return (writing, fate) => {
    const id = randomUUID()
    const { source, ownerId, mailbox, recipients, body, origin, inReplyTo, references } = writing
    const { address, displayName = '' } = mailbox.config
    return files.making(id, async () => {
      const { frozen, leftOut } =
        fate.state === 'blocked' ? { frozen: [], leftOut: [] } : await freezeAttachments(id, writing)
      const mail: FrozenMail = {
        ...recipients,
        fromName: displayName,
        subject: writing.subject.replace(/\s+/g, ' ').trim(),
        body: leftOut.length > 0 ? `${body}\n\n——\n没有随邮件附上：\n${leftOut.join('\n')}` : body,
        attachments: frozen,
        ...(inReplyTo && { inReplyTo }),
        ...(references?.length && { references }),
      }
      // Paths and sizes stay out of the digest: the same content under the same name counts as the
      // same attachment, wherever it was taken from.
      const contents = frozen.map(({ name, sha256 }) => ({ name, sha256 }))
      // Neither the id nor the time goes in, or no two mails could ever match. Owner and sender
      // do, so equal words from another mailbox make another mail.
      const digest = contentHash({ ...mail, ownerId, from: address, attachments: contents })

      const { conversationId = null } = origin
      // Outside a conversation there is nothing to compare with, and each call writes its own
      // draft.
      const draft = fate.hold_reason === 'draft' && conversationId && store.findDraft(digest, conversationId)
      if (draft) {
        // The copies just made belong to the new id, which gets no row; the waiting draft has its
        // own.
        await files.remove(id)
        // The waiting draft now belongs to the run that wrote it last.
        store.move(draft.id, ['held'], { run_id: origin.runId ?? null })
        return draft
      }
      const row: MailRow = {
        id,
        state: fate.state,
        hold_reason: fate.hold_reason ?? null,
        source,
        approval_source: null,
        owner_id: ownerId,
        mailbox_id: mailbox.id,
        from_address: address,
        workspace_id: origin.workspaceId ?? null,
        workspace_path: origin.workspacePath ?? null,
        conversation_id: conversationId,
        run_id: origin.runId ?? null,
        routine_id: origin.routineId ?? null,
        definition: fate.definition ?? null,
        message_id: `<${id}@${address.slice(address.lastIndexOf('@') + 1)}>`,
        mail: JSON.stringify(mail),
        digest,
        files: null,
        rejected: null,
        error_code: fate.error_code ?? null,
        created_at: now().toISOString(),
        deadline_at: fate.deadline_at ?? null,
        sent_at: null,
        retry_at: null,
        retries_left: null,
        deferred: null,
      }
      // Stored before it is told, so that whoever hears of the id can find the row.
      store.insert(row)
      tell(id)
      return row
    })
  }
}
