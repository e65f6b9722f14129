import { open } from 'node:fs/promises'
import type { SearchObject } from 'imapflow'
import type { Environment } from '../../../../base/environment.ts'
import { AppError, messageOf } from '../../../../base/errors.ts'
import type { InboundMailbox } from '../../../connectors/index.ts'

const CONNECT_MS = 30_000
/** A line on which nothing moves for so long while something is asked is dead. */
const SILENCE_MS = 30_000
const MOST_OF_THREAD = 50
const PIECE_BYTES = 1024 * 1024

export interface WaitingMail {
  uid: number
  size: number
}

/** The inbox of a mailbox over an open line. Whatever it is asked fails as soon as the line is dead. */
export interface ImapMailbox {
  readonly isOpen: boolean
  /** The latest of the mails that nobody has read, the oldest first. The ids hold as long as `uidValidity` does. */
  listUnread(limit: number): Promise<{ uidValidity: string; mails: WaitingMail[] }>
  /** The earliest of the mails that have this Message-ID, or one like it, or refer to it. */
  listThread(messageId: string): Promise<{ uidValidity: string; mails: WaitingMail[] }>
  /** Writes the first bytes of a mail, so that a power cut doesn't lose them. */
  download(uid: number, file: string, mostBytes: number): Promise<void>
  markAsRead(uid: number): Promise<void>
  close(): void
}

export async function openImapMailbox(
  { log }: Pick<Environment, 'log'>,
  { address, imap, password }: Pick<InboundMailbox, 'address' | 'imap' | 'password'>,
): Promise<ImapMailbox> {
  if (!address || !password || !imap?.host) {
    throw new AppError('MAILBOX_INCOMPLETE', '邮件服务尚未完成连接配置', { statusCode: 409 })
  }
  const { ImapFlow } = await import('imapflow')
  const { host, port, secure } = imap
  const client = new ImapFlow({
    host,
    port,
    secure,
    auth: { user: address, pass: password },
    // The password never goes over an open line.
    ...(!secure && { doSTARTTLS: true }),
    connectionTimeout: CONNECT_MS,
    greetingTimeout: CONNECT_MS,
    socketTimeout: SILENCE_MS,
    logger: false,
  })
  client.on('error', (error) => {
    log.warn('[Mail] The line to the mailbox has broken:', messageOf(error))
    client.close()
  })
  try {
    await client.connect()
    await client.mailboxOpen('INBOX')
  } catch (error) {
    client.close()
    throw error
  }
  const byUid = { uid: true }
  const search = async (query: SearchObject) =>
    ((await client.search(query, byUid)) || []).sort((one, other) => one - other)

  async function measure(uids: readonly number[]) {
    const { uidValidity } = client.mailbox || {}
    const mails =
      uids.length > 0 ? await client.fetchAll(uids.join(','), { uid: true, size: true }, byUid) : []
    return {
      uidValidity: String(uidValidity),
      mails: mails.map(({ uid, size = 0 }) => ({ uid, size })).sort((one, other) => one.uid - other.uid),
    }
  }

  return {
    get isOpen() {
      return client.usable
    },
    listUnread: async (limit) => measure((await search({ seen: false })).slice(-limit)),
    async listThread(messageId) {
      const own = await search({ header: { 'message-id': messageId } })
      const others = await search({ header: { references: messageId } })
      return measure([...new Set([...own, ...others])].slice(0, MOST_OF_THREAD))
    },
    async download(uid, file, mostBytes) {
      const handle = await open(file, 'w', 0o600)
      try {
        for (let start = 0; start < mostBytes; start += PIECE_BYTES) {
          const maxLength = Math.min(PIECE_BYTES, mostBytes - start)
          const piece = await client.fetchOne(String(uid), { source: { start, maxLength } }, byUid)
          if (!piece) throw new AppError('MAIL_GONE', 'The mail is not in the mailbox any more')
          const { source = Buffer.alloc(0) } = piece
          await handle.writeFile(source)
          if (source.length < maxLength) break
        }
        await handle.sync()
      } finally {
        await handle.close()
      }
    },
    async markAsRead(uid) {
      await client.messageFlagsAdd(String(uid), ['\\Seen'], byUid)
    },
    close: () => client.close(),
  }
}
