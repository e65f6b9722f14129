import { randomUUID } from 'node:crypto'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { getThreadEmails } from './fetching/getThreadEmails.ts'
import type { MailLocations } from './locations/mailLocations.ts'
import type { MailboxSettings } from './mailboxSettings.ts'
import { storeToSystemEmailDirectory } from './systemInbox.ts'

interface Parts {
  locations: MailLocations
  settings: Pick<MailboxSettings, 'resolveEffectiveEmailConfig'>
  folderOf(id: string): string
}

/**
 * Fetches a mail once more that is listed in the system inbox and isn't there any more, for instance in a backup, and with
 * it the others of its thread. Never fails: it may be gone from the mailbox as well.
 */
export type RestoreThread = (threadId: string) => Promise<void>

export function createRestoreThread(
  env: Pick<Environment, 'closing' | 'log' | 'paths' | 'stateFiles' | 'variables'>,
  { locations, settings, folderOf }: Parts,
): RestoreThread {
  return async (threadId) => {
    if (!(await locations.findLost(threadId))) return
    try {
      const mailbox = await settings.resolveEffectiveEmailConfig()
      if (!mailbox) return
      for (const mail of await getThreadEmails(env, mailbox, { threadId, folderOf })) {
        const lost = await locations.findLost(mail.messageId)
        // Senders choose the ids: somebody else may have used the same one.
        if (lost?.userEmail !== mail.from) continue
        const { reason = '', status } = lost
        const isAuthFailed = status === 'auth_failed'
        await storeToSystemEmailDirectory(env, locations, mail, {
          arrivalId: randomUUID(),
          reason,
          isAuthFailed,
        })
      }
    } catch (error) {
      env.log.warn('[Mail] A lost mail could not be fetched again:', threadId, messageOf(error))
    }
  }
}
