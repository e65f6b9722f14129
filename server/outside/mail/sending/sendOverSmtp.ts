import type { FileHandle } from 'node:fs/promises'
import { Readable } from 'node:stream'
import type { SendMailOptions } from 'nodemailer'
import { listOf } from '../../../base/data/jsonValues.ts'
import { codeOf, messageOf } from '../../../base/errors.ts'
import type { Mailbox } from '../../connectors/index.ts'
import { classifyMailError, openSmtp } from '../../connectors/mailboxes/mailServers.ts'
import type { FrozenFiles } from '../outbox/frozenFiles.ts'
import { type FrozenMail, type MailRow, type MailSource, OUTCOME_UNKNOWN } from '../outbox/mailRow.ts'

/** A server may look through a large mail before it says that it has it. */
const ANSWER_MS = 10 * 60_000

/** So that no machine answers. */
const AUTOMATIC: Partial<Record<MailSource, string>> = {
  self_notice: 'auto-generated',
  reply: 'auto-replied',
}

export type SmtpOutcome = {
  /** Whom the server has refused; the others get the mail. */
  rejected: string[]
} & (
  | {
      isSent: true
      /** Those of the rejected whom it may still serve later. */
      deferred: string[]
    }
  /** After a temporary failure the same mail may still be taken later, and certainly hasn't been yet. */
  | { isSent: false; errorCode: string; words: string; isTemporary: boolean }
)

/** What the driver says where there was no line to the server, or none that held. */
const NO_LINE = ['ECONNECTION', 'EDNS', 'EPROTOCOL', 'ESOCKET', 'ETIMEDOUT', 'ETLS']

/** Hands a mail to the server of its mailbox, once. */
export async function sendOverSmtp(
  files: Pick<FrozenFiles, 'open'>,
  { row, mail, mailbox, password }: { row: MailRow; mail: FrozenMail; mailbox: Mailbox; password: string },
  /** Until then it certainly has not arrived; where this fails, it doesn't leave. */
  noteLeaving: () => void,
): Promise<SmtpOutcome> {
  const handles: FileHandle[] = []
  const transport = await openSmtp(mailbox.config, password, { answerMs: ANSWER_MS })
  let [isAtEnd, hasLeft] = [false, false]
  // With the end of this stream the last word is on its way; before, no server can have taken the mail.
  async function* noteEnd(content: Readable) {
    yield* content
    isAtEnd = true
    noteLeaving()
    hasLeft = true
  }
  transport.use('stream', (message, done) => {
    message.message.processFunc((content) => Readable.from(noteEnd(content)))
    done()
  })
  try {
    for (const { sha256 } of mail.attachments) handles.push(await files.open(row.id, sha256))
    const { rejected, rejectedErrors = [] } = await transport.sendMail(compose(row, mail, handles))
    const deferred = rejectedErrors.filter(({ responseCode }) => isForTheMoment(responseCode))
    return {
      isSent: true,
      rejected: rejected.map(String),
      deferred: deferred.flatMap(({ recipient = [] }) => recipient),
    }
  } catch (error) {
    // An answer, even one that refuses, is certain.
    const { responseCode, rejected } = error as { responseCode?: unknown; rejected?: unknown }
    const isAnswered = typeof responseCode === 'number'
    const isUnknown = hasLeft && !isAnswered
    return {
      isSent: false,
      errorCode: isUnknown ? OUTCOME_UNKNOWN : classifyMailError(error),
      isTemporary: isAnswered
        ? isForTheMoment(responseCode)
        : !isUnknown && (isAtEnd || NO_LINE.includes(codeOf(error) ?? '')),
      words: messageOf(error),
      rejected: listOf(rejected).map(String),
    }
  } finally {
    transport.close()
    for (const handle of handles) await handle.close()
  }
}

const isForTheMoment = (responseCode = 0) => responseCode >= 400 && responseCode < 500

function compose(row: MailRow, mail: FrozenMail, handles: readonly FileHandle[]): SendMailOptions {
  const { fromName, subject, body, attachments, inReplyTo, references } = mail
  const { to, cc } = mail.addressed ?? mail
  const automatic = AUTOMATIC[row.source]
  return {
    from: { name: fromName, address: row.from_address },
    to: to.map((address) => ({ name: '', address })),
    cc: cc.map((address) => ({ name: '', address })),
    envelope: { from: row.from_address, to: [...mail.to, ...mail.cc] },
    messageId: row.message_id,
    subject,
    text: body,
    // Some programs break the lines of plain text anew.
    ...(row.source === 'reply' && { html: preformatted(body) }),
    ...(inReplyTo && { inReplyTo }),
    ...(references && { references }),
    ...(automatic && { headers: { 'Auto-Submitted': automatic } }),
    attachments: attachments.map(({ name }, position) => ({
      filename: name,
      content: handles[position]!.createReadStream({ autoClose: false }),
    })),
    disableFileAccess: true,
    disableUrlAccess: true,
  }
}

function preformatted(text: string): string {
  const escaped = text.replace(/&/g, '&amp;').replace(/</g, '&lt;').replace(/>/g, '&gt;')
  return `<pre style="font-family: monospace; white-space: pre-wrap;">${escaped}</pre>`
}
