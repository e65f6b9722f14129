import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { isRefusal } from '../errors.ts'
import { type MailRow, OUTCOME_UNKNOWN } from '../outbox/mailRow.ts'
import { describeMail } from '../outbox/mailView.ts'
import type { OutboxStore } from '../outbox/outboxStore.ts'
import type { OwnMailbox } from '../ownMailbox.ts'
import { nextTry } from './nextTry.ts'
import type { SendHeldMail } from './sendHeldMail.ts'
import type { SendMessage } from './sendMessage.ts'

interface Parts {
  store: OutboxStore
  ownMailbox: Pick<OwnMailbox, 'ownerId' | 'resolveMailBinding'>
  sendHeldMail: SendHeldMail
  sendMessage: SendMessage
  tell(id: string): void
  now(): Date
}

/** After a holiday, or out of an old backup: its recipient may have it by another way, and its owner decides. */
const STALE_MS = 7 * 86_400_000
/** A notice names so many mails; the others stand in the outbox with them. */
const MOST_NAMED = 20
/** Where nothing goes out, each mail of a routine would bring a notice. */
const BETWEEN_NOTICES_MS = 3_600_000

export type Retries = ReturnType<typeof createRetries>

/** Mails that went by themselves, and that a server would not take just then. */
export function createRetries({ log }: Pick<Environment, 'log'>, parts: Parts) {
  const { store, ownMailbox, sendHeldMail, sendMessage, tell, now } = parts
  let running: Promise<void> | null = null
  let isStopped = false
  let noticedAt = Number.NEGATIVE_INFINITY

  /** False when it has not gone out. */
  async function tryAgain(row: MailRow): Promise<boolean> {
    try {
      const { state } = await sendHeldMail(row.id, row.source === 'routine' ? 'routine' : 'system')
      return state !== 'failed'
    } catch (error) {
      if (!isRefusal(error)) log.warn('[Mail] A mail could not be tried again:', row.id, messageOf(error))
      const code = isRefusal(error) ? error.code : 'send_failed'
      // Somebody else was faster, and what came of that stands.
      if (store.get(row.id)?.retry_at !== row.retry_at) return true
      // Another person's mailbox, or another address, never is the right one again; one that is only closed may be.
      const next = code === 'mailbox_changed' ? { retry_at: null } : nextTry(row.retries_left, now())
      store.move(row.id, ['failed'], { error_code: code, ...next })
      tell(row.id)
      return false
    }
  }

  async function pass(): Promise<void> {
    /** Where one mail finds nobody, the others would, too. */
    const resting = new Set<string>()
    for (const row of store.listToRetry()) {
      if (isStopped) return
      // Somebody has sent it with an earlier version meanwhile, which leaves the date.
      if (row.error_code === OUTCOME_UNKNOWN) {
        store.move(row.id, ['failed'], { retry_at: null })
        continue
      }
      if (now().getTime() - Date.parse(row.created_at) > STALE_MS) {
        if (store.move(row.id, ['failed'], { retry_at: null })) tell(row.id)
        continue
      }
      if (resting.has(row.mailbox_id)) continue
      if (!(await tryAgain(row))) resting.add(row.mailbox_id)
    }
    if (!isStopped) await tellOwner()
  }

  /** As long as there is no way to tell the owner, it is still to be told. */
  async function tellOwner(): Promise<void> {
    const ownerId = ownMailbox.ownerId()
    if (ownerId === null || performance.now() - noticedAt < BETWEEN_NOTICES_MS) return
    const unsent = store.listUntold(ownerId)
    const binding = unsent.length > 0 && (await ownMailbox.resolveMailBinding())
    if (!binding) return
    const result = await sendMessage(
      { to: [binding.address], subject: `有 ${unsent.length} 封邮件没有发出去`, body: noticeOf(unsent) },
      { source: 'self_notice', approvalSource: 'system' },
    )
    if ('blocked' in result) return
    noticedAt = performance.now()
    for (const { id } of unsent) store.move(id, ['failed'], { retries_left: null })
  }

  return {
    /** Tries what is due, one mail after the other, and says what nobody tries any more. */
    async retryMails(): Promise<void> {
      running ??= pass().finally(() => {
        running = null
      })
      return running
    },
    stop(): void {
      isStopped = true
    },
  }
}

function noticeOf(unsent: readonly MailRow[]): string {
  const lines = unsent.slice(0, MOST_NAMED).map((row) => {
    const { to, subject, error } = describeMail(row)
    return `- ${to.join('、')}：${subject}\n  ${error}`
  })
  const more = unsent.length > MOST_NAMED ? [`……以及另外 ${unsent.length - MOST_NAMED} 封`] : []
  return [
    '工作台自动发出的这些邮件没有送达，系统不会再自动重试：',
    '',
    ...lines,
    ...more,
    '',
    '它们还在待发箱里，可以在那里重新发送或作废。',
  ].join('\n')
}
