import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Identity } from '../../../host/identity/index.ts'
import type { Mail } from '../../mail/index.ts'
import type { Channel, NoticeResult } from './channel.ts'
import { composeMail } from './noticeMail.ts'

export interface MailChannelNeeds {
  identity: Pick<Identity, 'isOwner'>
  /** The mailbox is that of whoever the installation belongs to. */
  mail: Pick<Mail, 'isMailSendAvailableSync' | 'resolveMailBinding' | 'sendMessage'>
}

/** The invitation to the phone app, which is shown a few times in all. */
export interface Invitation {
  eligible(ownerUserId: string): boolean
  markShown(ownerUserId: string): unknown
}

const WORTH_ANOTHER_TRY = ['send_failed', 'timeout']

const refuse = (reason: string): NoticeResult => ({ ok: false, retryable: false, reason })

/** Writes to the owner's own mailbox. */
export function createMailChannel(
  { variables, log }: Pick<Environment, 'log' | 'variables'>,
  needs: MailChannelNeeds,
  invitation: Invitation,
): Channel {
  /** There is one mailbox: after another member has come, it is theirs, and nobody else's titles go there. */
  const isTheirs = (ownerUserId: string) => needs.identity.isOwner({ id: Number(ownerUserId) })

  async function readAddress(): Promise<string | null> {
    try {
      const binding = await needs.mail.resolveMailBinding()
      return (binding?.status === 'connected' && binding.address) || null
    } catch (error) {
      log.warn('[Touchpoints] mailbox not found:', messageOf(error))
      return null
    }
  }

  return {
    id: 'mail',
    access: 'managed',
    serves: ({ kind }) => kind === 'mail',
    reachable: ({ ownerUserId }) => needs.mail.isMailSendAvailableSync() && isTheirs(ownerUserId),

    async deliver({ body: { ownerUserId }, hasOwnMail, projection, purpose }) {
      if (hasOwnMail) return { ok: true, ref: 'routine_failure_alert' }
      const address = await readAddress()
      if (!address || !isTheirs(ownerUserId)) return refuse('not_bound')
      const invite =
        purpose === 'primary' && projection.phase === 'closed' && invitation.eligible(ownerUserId)
      const mail = composeMail(projection, {
        purpose,
        baseUrl: variables.PUBLIC_BASE_URL?.trim() ?? '',
        invite,
      })
      const sent = await needs.mail.sendMessage(
        // Whoever has sent it here tries again.
        { to: [address], ...mail, isOnlyForNow: true },
        { source: 'self_notice', approvalSource: 'system' },
      )
      if (sent.ok) {
        if (invite) markInvited(ownerUserId)
        return { ok: true, ref: String(sent.outboxId ?? '') }
      }
      if ('blocked' in sent) return refuse(`blocked:${sent.hard.join(',')}`)
      // It waits in the outbox, where its owner sees it.
      if ('held' in sent) return refuse(`held:${sent.holdReason}`)
      const reason = sent.errorCode
      return { ok: false, retryable: WORTH_ANOTHER_TRY.includes(reason), reason }
    },
  }

  /** The mail is out: at worst its reader is invited once more. */
  function markInvited(ownerUserId: string): void {
    try {
      invitation.markShown(ownerUserId)
    } catch (error) {
      log.warn('[Touchpoints] invitation not counted:', messageOf(error))
    }
  }
}
