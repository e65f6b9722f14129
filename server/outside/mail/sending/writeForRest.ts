import { randomUUID } from 'node:crypto'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { FrozenFiles } from '../outbox/frozenFiles.ts'
import type { FrozenMail, MailRow } from '../outbox/mailRow.ts'
import type { OutboxStore } from '../outbox/outboxStore.ts'
import { MOST_RETRIES, nextTry } from './nextTry.ts'

interface Parts {
  store: OutboxStore
  files: FrozenFiles
  tell(id: string): void
  now(): Date
}

/**
 * Writes a mail that has gone out once more, for those alone whom its server would not serve just then. From there it goes
 * the way of any mail that failed for the moment, and nobody gets it twice.
 */
export type WriteForRest = (row: MailRow, mail: FrozenMail, rest: readonly string[]) => Promise<void>

export function createWriteForRest(
  { log }: Pick<Environment, 'log'>,
  { store, files, tell, now }: Parts,
): WriteForRest {
  async function copyFiles(from: string, to: string, { attachments }: FrozenMail): Promise<void> {
    for (const { sha256, size } of attachments) {
      const handle = await files.open(from, sha256)
      await files.write(to, handle.createReadStream(), size)
    }
  }

  return async (row, mail, rest) => {
    const id = randomUUID()
    const { to, cc } = mail
    const forRest: FrozenMail = { ...mail, to: [...rest], cc: [], addressed: mail.addressed ?? { to, cc } }
    try {
      await files.making(id, async () => {
        await copyFiles(row.id, id, mail)
        store.insert({
          ...row,
          id,
          mail: JSON.stringify(forRest),
          state: 'failed',
          hold_reason: null,
          deadline_at: null,
          error_code: 'send_failed',
          approval_source: null,
          // Its run has had its mail, and the routine its trial.
          run_id: null,
          definition: null,
          files: null,
          rejected: null,
          created_at: now().toISOString(),
          sent_at: null,
          ...nextTry(row.retries_left ?? MOST_RETRIES, now()),
        })
      })
      tell(id)
    } catch (error) {
      // They stand with the mail as refused.
      log.warn('[Mail] Some will not get a mail that others have:', row.id, messageOf(error))
    }
  }
}
