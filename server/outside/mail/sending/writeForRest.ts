import { randomUUID } from 'node:crypto'
import { createComplaints } from '../../../base/complaints.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { FrozenFiles } from '../outbox/frozenFiles.ts'
import type { FrozenMail } from '../outbox/mailRow.ts'
import { mailOf, type OutboxStore } from '../outbox/outboxStore.ts'
import { MOST_RETRIES, nextTry } from './nextTry.ts'

interface Parts {
  store: OutboxStore
  files: FrozenFiles
  tell(id: string): void
  now(): Date
}

/**
 * Writes a mail that has gone out once more, for those alone whom its server would not serve just then. From there it goes
 * the way of any mail that failed for the moment, and nobody gets it twice. Until it is written, the mail says whom it
 * still has to reach: what a kill or a full disk prevents, the outbox makes up for.
 */
export type WriteForRest = (sentId: string) => Promise<void>

export function createWriteForRest(
  { log }: Pick<Environment, 'log'>,
  { store, files, tell, now }: Parts,
): WriteForRest {
  const complaints = createComplaints()

  async function copyFiles(from: string, to: string, { attachments }: FrozenMail): Promise<void> {
    for (const { sha256, size } of attachments) {
      const handle = await files.open(from, sha256)
      await files.write(to, handle.createReadStream(), size)
    }
  }

  return async (sentId) => {
    const row = store.get(sentId)
    const mail = row && mailOf(row)
    if (!mail || !row.deferred) return
    const id = randomUUID()
    const { to, cc, addressed = { to, cc } } = mail
    const forRest: FrozenMail = { ...mail, to: JSON.parse(row.deferred), cc: [], addressed }
    try {
      const isWritten = await files.making(id, async () => {
        await copyFiles(sentId, id, mail)
        return store.insertForDeferred(sentId, {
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
          deferred: null,
          // After a long stop it is too old to go by itself.
          created_at: row.sent_at ?? now().toISOString(),
          sent_at: null,
          ...nextTry(row.retries_left ?? MOST_RETRIES, now()),
        })
      })
      if (isWritten) tell(id)
      else await files.remove(id)
      complaints.settle(sentId)
    } catch (error) {
      // Meanwhile they stand with the mail as refused.
      if (complaints.isNew(sentId, error)) {
        log.warn('[Mail] Some do not get a mail yet that others have:', sentId, messageOf(error))
      }
    }
  }
}
