import { CREDENTIAL_ERRORS } from '../../connectors/mailboxes/mailServers.ts'
import { type MailRefusal, wordsOf } from '../errors.ts'
import { type MailRow, OUTCOME_UNKNOWN } from './mailRow.ts'
import { mailOf } from './outboxStore.ts'

/** Of these the words for a mailbox that can't be connected would say something else. */
const OF_A_MAIL: Readonly<Record<string, string>> = {
  [OUTCOME_UNKNOWN]: '邮件可能已发出：内容交给服务器后连接断了。请先向收件人确认，系统不会自动重发。',
  send_failed: '邮件服务器连接不上，或没有接受这封邮件。',
}

const WILL_BE_RETRIED = '系统稍后会自动再试。'

/** A mail as pages and agents see it. */
export function describeMail(row: MailRow) {
  const mail = mailOf(row)
  const errorCode = row.state === 'sending' ? null : row.error_code
  const retryAt = row.state === 'failed' ? row.retry_at : null
  const files: { path: string; cite: string }[] = JSON.parse(row.files ?? '[]')
  return {
    id: row.id,
    state: row.state,
    holdReason: row.state === 'held' ? row.hold_reason : null,
    source: row.source,
    approvalSource: row.approval_source,
    from: row.from_address,
    to: mail?.to ?? [],
    cc: mail?.cc ?? [],
    subject: mail?.subject ?? '',
    attachments: (mail?.attachments ?? []).map(({ path, name, size }) => {
      const { cite } = files.find((file) => file.path === path) ?? {}
      return { path, name, size, ...(cite && { cite }) }
    }),
    workspaceId: row.workspace_id,
    conversationId: row.conversation_id,
    runId: row.run_id,
    routineId: row.routine_id,
    messageId: row.message_id,
    /** Whom the server has refused, though the mail went out to the others. */
    rejected: JSON.parse(row.rejected ?? '[]') as string[],
    errorCode,
    error: errorCode && `${errorWordsOf(errorCode)}${retryAt ? WILL_BE_RETRIED : ''}`,
    /** When it is tried once more by itself. */
    retryAt,
    createdAt: row.created_at,
    deadlineAt: row.deadline_at,
    sentAt: row.sent_at,
  }
}

export type MailView = ReturnType<typeof describeMail>

function errorWordsOf(code: string): string {
  const ofMailbox: Readonly<Record<string, string>> = CREDENTIAL_ERRORS
  return OF_A_MAIL[code] ?? ofMailbox[code] ?? wordsOf(code as MailRefusal)
}
