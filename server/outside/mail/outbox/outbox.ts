import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { refusal } from '../errors.ts'
import { MOST_RETRIES } from '../sending/nextTry.ts'
import type { RememberFiles } from '../sending/rememberFiles.ts'
import type { Retries } from '../sending/retries.ts'
import type { WriteForRest } from '../sending/writeForRest.ts'
import type { FrozenFiles } from './frozenFiles.ts'
import { type MailRow, OUTCOME_UNKNOWN } from './mailRow.ts'
import { type MailsOf, mailOf, type OutboxStore } from './outboxStore.ts'

/** Earlier versions don't say so of their answers. */
const goesByItself = ({ retries_left, source, approval_source, run_id }: MailRow) =>
  retries_left !== null || (source === 'reply' && approval_source === 'system' && run_id !== null)

interface Parts {
  store: OutboxStore
  files: FrozenFiles
  /** Being sent by this process. */
  onTheirWay: ReadonlyMap<string, unknown>
  retries: Retries
  writeForRest: WriteForRest
  rememberFiles: RememberFiles
  tell(id: string): void
  now(): Date
}

const SWEEP_MS = 5 * 60_000
const RETENTION_DAYS = 180
const DAY_MS = 86_400_000
/** A server that stops waits so long for the mails that are just leaving. */
const PATIENCE_MS = 3000

/** What ends the waiting of mails that are not sent. */
export function createOutbox(
  { closing, log }: Pick<Environment, 'closing' | 'log'>,
  { store, files, onTheirWay, retries, writeForRest, rememberFiles, tell, now }: Parts,
) {
  function expire({ id }: MailRow): boolean {
    const isOver = store.move(id, ['held'], { state: 'expired' })
    if (isOver) tell(id)
    return isOver
  }

  async function erase({ id }: MailRow): Promise<void> {
    store.erase(id)
    await files.remove(id)
  }

  /** Tried at once, as one that its server would not take just then. */
  const sendAgain = (id: string, from: 'held' | 'sending', retriesLeft: number) =>
    store.move(id, [from], {
      state: 'failed',
      error_code: 'send_failed',
      sent_at: null,
      retry_at: now().toISOString(),
      retries_left: retriesLeft,
    })

  /** The last process has only written it down, to send it at once. */
  function takeUp(row: MailRow): void {
    // Whoever sends notices tries again, and a confirmation would come too late.
    if (row.run_id === null) expire(row)
    // An answer is finished with the mail that it answers.
    else if (row.source !== 'reply') sendAgain(row.id, 'held', MOST_RETRIES)
  }

  async function sweepMailOutbox({ isStart = false } = {}): Promise<void> {
    store.listOverdue().forEach(expire)
    if (isStart) store.listNotBegun().forEach(takeUp)
    const lost = store.listByState('sending').filter(({ id }) => !onTheirWay.has(id))
    for (const row of lost) {
      const { id, error_code: leaving } = row
      // What goes by itself, and had not left when its process ended or the disk was full, goes now.
      if (goesByItself(row) && !leaving) {
        sendAgain(id, 'sending', row.retries_left ?? MOST_RETRIES)
        continue
      }
      log.warn('[Mail] The last server ended while it sent a mail, which may have left:', id)
      store.move(id, ['sending'], { state: 'failed', error_code: OUTCOME_UNKNOWN })
      tell(id)
    }
    for (const { id } of store.listDeferred()) if (!onTheirWay.has(id)) await writeForRest(id)
    const oldest = new Date(now().getTime() - RETENTION_DAYS * DAY_MS)
    for (const row of store.listOlderThan(oldest)) await erase(row)
    // A server may take its time, and nobody waits for it here.
    retries
      .retryMails()
      .catch((error) => log.warn('[Mail] Mails could not be tried again:', messageOf(error)))
  }

  return {
    expire,

    discard(id: string): MailRow {
      if (!store.move(id, ['held', 'failed'], { state: 'discarded' })) throw refusal('mail_not_waiting')
      tell(id)
      return store.get(id)!
    },

    /** Nothing of it goes out any more, and none of its words stay. */
    async forgetUnsent(of?: MailsOf): Promise<void> {
      store.forgetDeferred(of)
      const rows = store.listUnsent(of)
      for (const { id } of rows) if (store.move(id, ['held', 'failed'], { state: 'discarded' })) tell(id)
      for (const row of rows) if (!onTheirWay.has(row.id)) await erase(row)
    },

    /** For a start, before anybody can ask for a mail; from then on it is repeated until the server ends. */
    async startMailOutbox(): Promise<void> {
      const timer = setInterval(() => {
        sweepMailOutbox().catch((error) => log.warn('[Mail] The outbox could not be put in order:', error))
      }, SWEEP_MS).unref()
      closing.add('the outbox', async () => {
        clearInterval(timer)
        retries.stop()
        const patience = new Promise((resolve) => setTimeout(resolve, PATIENCE_MS).unref())
        await Promise.race([Promise.allSettled(onTheirWay.values()), patience])
      })
      // First: soon there may be files again whose mail is still being written.
      await files.removeOrphans((id) => store.get(id) !== null)
      for (const row of store.listUnnoted()) await rememberFiles(row.id, mailOf(row)!)
      await sweepMailOutbox({ isStart: true })
    },
  }
}
