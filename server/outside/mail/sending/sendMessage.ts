import { basename } from 'node:path'
import type { Mailbox } from '../../connectors/index.ts'
import { isRefusal, refusal } from '../errors.ts'
import type { FrozenMail, HoldReason, MailOrigin } from '../outbox/mailRow.ts'
import type { OutboxStore } from '../outbox/outboxStore.ts'
import type { OwnMailbox } from '../ownMailbox.ts'
import { hasBlockedRecipient, readMailPolicy } from '../writing/mailPolicy.ts'
import { parseRecipients, type Recipients } from '../writing/recipients.ts'
import type { WriteMail } from '../writing/writeMail.ts'
import type { SendHeldMail } from './sendHeldMail.ts'

/** A mail that the house sends by itself. What it can't attach it names in its text. */
export interface Message extends Pick<FrozenMail, 'inReplyTo' | 'references'> {
  to: readonly string[]
  cc?: readonly string[]
  subject: string
  body: string
  /** Paths of the workspace in `origin`. */
  attachments?: readonly string[]
  origin?: MailOrigin
  /** A hidden folder of that workspace, from which the mail may take files all the same. */
  openFolder?: string
  /** A reply leaves from the mailbox to which people have written; anything else from the owner's own. */
  mailbox?: { id: string; address: string }
  /** Later it would be of no use: it isn't tried again, and where it had to wait for a yes, it isn't written at all. */
  isOnlyForNow?: boolean
}

export type MessageResult =
  | { ok: true; outboxId: string }
  /** A person has to say yes to it in the outbox. */
  | { ok: false; held: true; holdReason: HoldReason; outboxId: string }
  | { ok: false; blocked: true; hard: string[] }
  /** `outcome_unknown` for one that may have left: whoever sends it again may send it twice. */
  | { ok: false; failed: true; errorCode: string; outboxId: string }

/**
 * Writes and sends a mail. A notice goes to the owner's own address alone, whatever the organisation limits; a reply goes
 * without a yes, unless the organisation wants one or the owner has paused what goes by itself.
 */
export type SendMessage = (
  message: Message,
  sending: { source: 'self_notice' | 'reply'; approvalSource: 'system' },
) => Promise<MessageResult>

interface Parts {
  store: OutboxStore
  ownMailbox: Pick<OwnMailbox, 'findMailbox' | 'ownerId' | 'requireMailbox'>
  writeMail: WriteMail
  sendHeldMail: SendHeldMail
}

export function createSendMessage({ store, ownMailbox, writeMail, sendHeldMail }: Parts): SendMessage {
  async function requireMailbox(given: Message['mailbox']): Promise<Mailbox> {
    if (!given) return ownMailbox.requireMailbox()
    const mailbox = await ownMailbox.findMailbox(given)
    if (mailbox) return mailbox
    throw refusal('mailbox_not_connected')
  }

  async function write(message: Message, source: 'self_notice' | 'reply') {
    const { mailbox: given, to, cc, attachments = [], origin = {}, isOnlyForNow, ...words } = message
    const mailbox = await requireMailbox(given)
    const ownerId = ownMailbox.ownerId()
    if (ownerId === null) throw refusal('not_the_owner')
    const recipients = await parseRecipients({ to, cc })
    const policy = readMailPolicy(mailbox.config.mailPolicy)
    const isElsewhere = source === 'self_notice' && !goesOnlyTo(mailbox.config.address, recipients)
    if (isElsewhere || hasBlockedRecipient(policy, recipients)) throw refusal('recipient_blocked')
    const reason = source === 'reply' ? store.whyNobodyMaySend(ownerId, policy) : null
    if (reason && isOnlyForNow) throw refusal('mail_not_waiting')
    // Where the house keeps its files is nobody's business.
    const wanted = attachments.map((path) => ({ path, name: basename(path) }))
    return writeMail(
      { ...words, source, ownerId, mailbox, recipients, origin, attachments: wanted },
      { state: 'held', hold_reason: reason },
    )
  }

  return async (message, { source, approvalSource }) => {
    try {
      const { id, hold_reason: holdReason } = await write(message, source)
      if (holdReason) return { ok: false, held: true, holdReason, outboxId: id }
      const { state, error_code: errorCode } = await sendHeldMail(id, approvalSource, {
        isOnlyForNow: message.isOnlyForNow,
      })
      if (state === 'sent') return { ok: true, outboxId: id }
      return { ok: false, failed: true, errorCode: errorCode ?? 'send_failed', outboxId: id }
    } catch (error) {
      if (isRefusal(error)) return { ok: false, blocked: true, hard: [error.code] }
      throw error
    }
  }
}

const goesOnlyTo = (address: string, { to, cc }: Recipients) =>
  cc.length === 0 && to.length === 1 && to[0]!.toLowerCase() === address.toLowerCase()
