/*
 * Writes a mail as one JSON file in a folder named after its id, and then reports that place to
 * the mail locations. The same thread id names the folder and stands in the report, so the one
 * leads to the other. The file comes first: if writing fails, no location is recorded for it.
 */
import { join } from 'node:path'
import { recordOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { writeJsonFileAtomic } from '../../../base/files/atomicFile.ts'
import type { InboundMail } from './fetching/inboundMail.ts'
import { mailFolderName } from './locations/mailFolderName.ts'
import { SYSTEM_INBOX } from './locations/mailLocation.ts'
import type { MailLocations } from './locations/mailLocations.ts'

/** Keeps a mail that belongs to no workspace, for whoever looks through them. */
export async function storeToSystemEmailDirectory(
  { paths, stateFiles }: Pick<Environment, 'paths' | 'stateFiles'>,
  locations: MailLocations,
  mail: InboundMail,
  { arrivalId, reason, isAuthFailed }: { arrivalId: string; reason: string; isAuthFailed: boolean },
): Promise<void> {
  const { messageId, from, to, subject, body, date, attachments } = mail
  const fileOf = (id: string) =>
    join(paths.getSystemEmailDir(), '.email-inbox', mailFolderName(id), 'email.json')
  const status = isAuthFailed ? 'auth_failed' : 'unassigned'
  // Senders choose the ids: one mail must not replace another, only what an earlier try has left of itself.
  const stored = await stateFiles.read(fileOf(messageId)).catch(() => null)
  // A file that can't be read comes out as null, not undefined, and so counts as taken: it stays,
  // and the mail goes beside it.
  const isFree = stored === undefined || recordOf(stored).arrivalId === arrivalId
  // Where m1 is held by another arrival, arrival a7 goes to m1~a7. A repeat of a7 finds m1 still
  // taken and writes to m1~a7 again.
  const threadId = isFree ? messageId : `${messageId}~${arrivalId}`
  await writeJsonFileAtomic(
    fileOf(threadId),
    {
      messageId,
      arrivalId,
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
