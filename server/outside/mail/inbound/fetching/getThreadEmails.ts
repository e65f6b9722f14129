import { randomUUID } from 'node:crypto'
import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Environment } from '../../../../base/environment.ts'
import type { InboundMailbox } from '../../../connectors/index.ts'
import { openImapMailbox } from './imapMailbox.ts'
import type { InboundMail } from './inboundMail.ts'
import { bytesToFetch, readArrival } from './readArrival.ts'

/**
 * The mails of a thread as they lie in the mailbox, the earliest first: that of this Message-ID, and those that refer to it.
 * The contents of their attachments are not kept.
 */
export async function getThreadEmails(
  env: Pick<Environment, 'closing' | 'log' | 'variables'>,
  mailbox: InboundMailbox,
  { threadId, folderOf }: { threadId: string; folderOf(id: string): string },
): Promise<InboundMail[]> {
  const inbox = await openImapMailbox(env, mailbox)
  const found: InboundMail[] = []
  try {
    const { uidValidity, mails } = await inbox.listThread(threadId)
    for (const { uid, size } of mails) {
      const id = randomUUID()
      const folder = folderOf(id)
      await mkdir(folder, { recursive: true, mode: 0o700 })
      try {
        await inbox.download(uid, join(folder, 'mail'), bytesToFetch(size))
        const place = { mailbox: mailbox.address, uid_validity: uidValidity, uid, size }
        const arrival = { ...place, id, tries: 0, arrived_at: new Date().toISOString() }
        found.push((await readArrival(env, arrival, folder)).mail)
      } finally {
        await rm(folder, { recursive: true, force: true })
      }
    }
  } finally {
    inbox.close()
  }
  // Servers look for a part of the id.
  return found
    .filter(({ messageId, references }) => [messageId, ...references].includes(threadId))
    .sort((one, other) => Date.parse(one.date) - Date.parse(other.date))
}
