import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Cloud } from '../../cloud/index.ts'
import type { Connectors, Mailbox } from '../../connectors/index.ts'
import { isQuarantinedInstance } from '../../connectors/store/connectorInstance.ts'
import { isRefusal, refusal } from '../errors.ts'
import type { FrozenFiles } from '../outbox/frozenFiles.ts'
import { type FrozenMail, type MailApproval, type MailRow, OUTCOME_UNKNOWN } from '../outbox/mailRow.ts'
import { mailOf, type OutboxStore } from '../outbox/outboxStore.ts'
import type { OwnMailbox } from '../ownMailbox.ts'
import { hasBlockedRecipient, readMailPolicy } from '../writing/mailPolicy.ts'
import { MOST_RETRIES, nextTry } from './nextTry.ts'
import type { RememberFiles } from './rememberFiles.ts'
import { sendOverSmtp } from './sendOverSmtp.ts'
import type { WriteForRest } from './writeForRest.ts'

export interface SendingNeeds {
  cloud: Pick<Cloud, 'isMemberRefused'>
  connectors: Pick<Connectors, 'getSecret' | 'markEmailCredentialError'>
}

interface Parts {
  store: OutboxStore
  files: FrozenFiles
  ownMailbox: Pick<OwnMailbox, 'findMailbox' | 'ownerId' | 'requireMailbox'>
  rememberFiles: RememberFiles
  writeForRest: WriteForRest
  /** Tells everybody who follows the mail that it has moved on. */
  tell(id: string): void
  now(): Date
}

/**
 * Sends a mail that waits, or has failed, exactly as it was written. Refuses when it may not go out now; once it was
 * tried, answers it as it is afterwards, whichever way that went. What no person has sent is tried again by itself as
 * long as it is refused only for the moment, by its server or here, unless it is only for now.
 */
export type SendHeldMail = (
  id: string,
  approval: MailApproval,
  options?: { isOnlyForNow?: boolean | undefined },
) => Promise<MailRow>

/** After these the mailbox is of no use until its owner gives another password. */
const OF_THE_PASSWORD = ['auth_failed', 'smtp_disabled']

export function createSendHeldMail({ log }: Pick<Environment, 'log'>, needs: SendingNeeds, parts: Parts) {
  const { store, files, ownMailbox, rememberFiles, writeForRest, tell, now } = parts
  /** Whatever else stands there as being sent was left by a process that is gone. */
  const onTheirWay = new Map<string, Promise<MailRow>>()

  /** The mailbox with which the mail was written, if it still is the same person's and has the same address. */
  async function requireMailboxOf(row: MailRow): Promise<Mailbox> {
    const mailbox =
      (await ownMailbox.findMailbox({ id: row.mailbox_id, address: row.from_address })) ??
      (await ownMailbox.requireMailbox())
    const isSame = mailbox.config.address === row.from_address
    if (!isSame || ownMailbox.ownerId() !== row.owner_id) throw refusal('mailbox_changed')
    // One that people share was set up by somebody who could try it.
    const isReady = mailbox.status === 'connected' || mailbox.config.kind === 'service'
    if (isQuarantinedInstance(mailbox) || !isReady) throw refusal('mailbox_not_connected')
    return mailbox
  }

  /** The organisation may have changed its mind while the mail waited. */
  function assertAllowed(row: MailRow, mail: FrozenMail, mailbox: Mailbox): void {
    const policy = readMailPolicy(mailbox.config.mailPolicy)
    if (hasBlockedRecipient(policy, mail)) {
      const blocked = { state: 'blocked', error_code: 'recipient_blocked', retry_at: null } as const
      if (store.move(row.id, ['held', 'failed'], blocked)) tell(row.id)
      throw refusal('recipient_blocked')
    }
    const isLimited = row.source !== 'self_notice'
    if (isLimited && store.countSentToday(row.owner_id) >= policy.dailyLimit) {
      throw refusal('daily_limit_reached')
    }
  }

  async function handOver(row: MailRow, mail: FrozenMail, mailbox: Mailbox, password: string): Promise<void> {
    // For a process that ends before it knows more.
    const noteLeaving = () => void store.move(row.id, ['sending'], { error_code: OUTCOME_UNKNOWN })
    const outcome = await sendOverSmtp(files, { row, mail, mailbox, password }, noteLeaving)
    const rejected = JSON.stringify(outcome.rejected)
    const present = store.get(row.id) ?? row
    const { retries_left: retriesLeft, approval_source: approval } = present
    if (outcome.isSent) {
      const isOnlyForNow = retriesLeft === null && approval !== 'user'
      const isOwed = outcome.deferred.length > 0 && !isOnlyForNow
      store.move(row.id, ['sending'], {
        state: 'sent',
        sent_at: now().toISOString(),
        error_code: null,
        rejected,
        deferred: isOwed ? JSON.stringify(outcome.deferred) : null,
      })
      tell(row.id)
      if (isOwed) await writeForRest(row.id)
      return rememberFiles(row.id, mail)
    }
    const { errorCode, words, isTemporary } = outcome
    log.warn('[Mail] A mail was not sent:', row.id, errorCode, words)
    if (OF_THE_PASSWORD.includes(errorCode)) {
      await needs.connectors
        .markEmailCredentialError(mailbox.id, errorCode, words)
        .catch((error) => log.warn('[Mail] The mailbox still counts as connected:', messageOf(error)))
    }
    // Last: from here on somebody may send it again.
    const hasStayed = errorCode !== OUTCOME_UNKNOWN
    const next = isTemporary ? nextTry(retriesLeft, now()) : approval === 'user' && { retries_left: null }
    store.move(row.id, ['sending'], {
      state: 'failed',
      error_code: errorCode,
      rejected,
      ...(hasStayed && { sent_at: null }),
      ...next,
    })
    tell(row.id)
  }

  /** The owner, or the organisation, may want to see first what goes by itself since the mail was tried. */
  function holdBack({ id, source, owner_id: ownerId }: MailRow, mailbox: Mailbox): boolean {
    const policy = readMailPolicy(mailbox.config.mailPolicy)
    const reason = source === 'self_notice' ? null : store.whyNobodyMaySend(ownerId, policy)
    if (reason) {
      store.move(id, ['failed'], { state: 'held', hold_reason: reason, error_code: null, retry_at: null })
      tell(id)
    }
    return reason !== null
  }

  const send: SendHeldMail = async (id, approval, { isOnlyForNow = false } = {}) => {
    const row = store.get(id)
    const mail = row && mailOf(row)
    if (!row || !mail) throw refusal('mail_not_found')
    if (await needs.cloud.isMemberRefused(row.owner_id)) throw refusal('member_refused')
    const mailbox = await requireMailboxOf(row)
    const password = await needs.connectors.getSecret(mailbox)
    if (!password) throw refusal('mailbox_not_connected')

    // From here to the claim nothing else happens.
    const { state, retry_at: retryAt, retries_left: retriesLeft } = store.get(id) ?? row
    const isByPerson = approval === 'user'
    if (state === 'failed' && !isByPerson) {
      // A person has tried it meanwhile, and what came of that stands.
      if (retryAt === null) throw refusal('mail_not_waiting')
      if (holdBack(row, mailbox)) return store.get(id)!
    }
    assertAllowed(row, mail, mailbox)
    const isMine = store.move(id, ['held', 'failed'], {
      state: 'sending',
      approval_source: approval,
      sent_at: now().toISOString(),
      error_code: null,
      retry_at: null,
      // One that was due to go by itself still is after an impatient click.
      retries_left:
        isByPerson || isOnlyForNow ? (retryAt ? retriesLeft : null) : (retriesLeft ?? MOST_RETRIES),
    })
    if (!isMine) throw refusal('mail_not_waiting')
    const sending = handOver(row, mail, mailbox, password)
      .finally(() => onTheirWay.delete(id))
      .then(() => store.get(id) ?? row)
    onTheirWay.set(id, sending)
    tell(id)
    return sending
  }

  const sendHeldMail: SendHeldMail = async (id, approval, options = {}) => {
    try {
      return await send(id, approval, options)
    } catch (error) {
      if (approval === 'user' || !isRefusal(error)) throw error
      // Nobody is asked about it, and its mailbox may only be closed for a moment.
      const next = options.isOnlyForNow ? null : nextTry(MOST_RETRIES, now())
      if (!store.move(id, ['held'], { state: 'failed', error_code: error.code, ...next })) throw error
      tell(id)
      return store.get(id)!
    }
  }

  return { sendHeldMail, onTheirWay: onTheirWay as ReadonlyMap<string, Promise<MailRow>> }
}
