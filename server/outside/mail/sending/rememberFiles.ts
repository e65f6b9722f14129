import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Versions } from '../../../records/versions/index.ts'
import type { FrozenFiles } from '../outbox/frozenFiles.ts'
import type { FrozenMail, MailRow } from '../outbox/mailRow.ts'
import type { OutboxStore } from '../outbox/outboxStore.ts'

export interface RememberFilesNeeds {
  versions: Pick<Versions, 'recordFileSent' | 'registerMailAttachments'>
}

/** Notes with the files of a workspace which version of them went out, and to whom. The mail is sent whatever happens. */
export type RememberFiles = (id: string, mail: FrozenMail) => Promise<void>

export function createRememberFiles(
  { log }: Pick<Environment, 'log'>,
  needs: RememberFilesNeeds,
  { store, files }: { store: OutboxStore; files: FrozenFiles },
): RememberFiles {
  async function register(row: MailRow, mail: FrozenMail) {
    const { workspace_id: workspaceId, workspace_path: workspacePath } = row
    const registered: Awaited<ReturnType<Versions['registerMailAttachments']>> = []
    // Its workspace may have been deleted meanwhile.
    if (!workspaceId || !workspacePath) return registered
    const ctx = { conversationId: row.conversation_id, runId: row.run_id }
    for (const attachment of mail.attachments) {
      // The file itself may be another one by now. One at a time: they are large.
      const handle = await files.open(row.id, attachment.sha256)
      const content = await handle.readFile().finally(() => handle.close())
      const attachments = [{ ...attachment, content }]
      const known = await needs.versions.registerMailAttachments({
        workspaceId,
        workspacePath,
        attachments,
        ctx,
      })
      registered.push(...known)
    }
    return registered
  }

  return async (id, mail) => {
    const row = store.get(id)
    if (!row || mail.attachments.length === 0) return
    try {
      const attachments = await register(row, mail)
      const rejected: string[] = JSON.parse(row.rejected ?? '[]')
      const reached = (addresses: readonly string[]) => addresses.filter((each) => !rejected.includes(each))
      needs.versions.recordFileSent({
        attachments,
        outboxId: id,
        messageId: row.message_id,
        to: reached(mail.to),
        cc: reached(mail.cc),
        subject: mail.subject,
        sentAt: row.sent_at,
        source: row.source,
        provenance: { workspaceId: row.workspace_id, conversationId: row.conversation_id, runId: row.run_id },
      })
      // Last: the next start takes up a mail that has none.
      store.move(id, ['sent'], { files: JSON.stringify(attachments) })
    } catch (error) {
      log.warn('[Mail] It is not noted which files a mail has carried:', id, messageOf(error))
    }
  }
}
