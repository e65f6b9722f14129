import { join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { writeJsonFileAtomic } from '../../../base/files/atomicFile.ts'
import { pathExists } from '../../../base/files/pathExists.ts'
import type { InboundMail } from './fetching/inboundMail.ts'
import { mailFolderName } from './locations/mailFolderName.ts'
import { SYSTEM_INBOX } from './locations/mailLocation.ts'
import type { MailLocations } from './locations/mailLocations.ts'

/** Keeps a mail that belongs to no workspace, for whoever looks through them. */
export async function storeToSystemEmailDirectory(
  { paths }: Pick<Environment, 'paths'>,
  locations: MailLocations,
  mail: InboundMail,
  { arrivalId, reason, isAuthFailed }: { arrivalId: string; reason: string; isAuthFailed: boolean },
): Promise<void> {
  const { messageId, from, to, subject, body, date, attachments } = mail
  const fileOf = (id: string) =>
    join(paths.getSystemEmailDir(), '.email-inbox', mailFolderName(id), 'email.json')
  // Senders choose the ids: one mail must not replace another.
  const status = isAuthFailed ? 'auth_failed' : 'unassigned'
  const threadId = (await pathExists(fileOf(messageId))) ? `${messageId}~${arrivalId}` : messageId
  await writeJsonFileAtomic(
    fileOf(threadId),
    {
      messageId,
      from,
      to,
      subject,
      body,
      date,
      attachmentCount: attachments.length,
      receivedAt: new Date().toISOString(),
      status,
      reason,
    },
    { mode: 0o600 },
  )
  locations.recordEmailLocation(
    {
      threadId,
      userEmail: from,
      subject,
      receivedAt: date,
      size: mail.size,
      hasAttachments: attachments.length > 0,
    },
    {
      location: 'system-directory',
      workspaceId: SYSTEM_INBOX,
      status,
      reason,
    },
  )
}
