import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { connect, createServer, type Socket } from 'node:net'
// @ts-expect-error It comes without types.
import hoodiecrow from 'hoodiecrow-imap'
import { testCertificate } from './certificate.ts'

interface StoredMail {
  flags: string[]
  raw: string
}

interface Hoodiecrow {
  server: { address(): AddressInfo }
  listen(port: number, host: string, ready: () => void): void
  close(ready: () => void): void
  appendMessage(mailbox: string, flags: string[], date: string, raw: string): { message: StoredMail }
  getMailbox(path: string): { messages: StoredMail[] }
}

/** A mailbox on loopback, into which the test puts the mails. */
export interface TestImapServer {
  /** As a mailbox is given it. */
  imap: { host: string; port: number; secure: true }
  /** Puts a mail into the inbox, as it would come over the line. */
  deliver(raw: string | Buffer): StoredMail
  inbox(): StoredMail[]
  /**
   * What becomes of the line when so many more bytes have come from the server: it is cut, or nothing more comes through.
   * Once.
   */
  fault: { after: number; kind: 'cut' | 'frozen' } | null
  close(): Promise<void>
}

export async function startImapServer(user: string, password: string, port = 0): Promise<TestImapServer> {
  const { key, cert } = testCertificate()
  const server: Hoodiecrow = hoodiecrow({
    secureConnection: true,
    credentials: { key, cert },
    users: { [user]: { password } },
    plugins: ['UIDPLUS'],
  })
  await new Promise<void>((ready) => server.listen(0, '127.0.0.1', ready))
  const lines = new Set<Socket>()

  /** Between the two, so that a line can break whatever stands on it. */
  const proxy = createServer((client) => {
    const upstream = connect(server.server.address().port, '127.0.0.1')
    for (const line of [client, upstream]) {
      lines.add(line)
      line
        .on('error', () => {})
        .on('close', () => {
          lines.delete(line)
          client.destroy()
          upstream.destroy()
        })
    }
    client.pipe(upstream)
    upstream.on('data', (data) => {
      const { fault } = box
      if (fault) fault.after -= data.length
      if (!fault || fault.after > 0) return void client.write(data)
      box.fault = null
      if (fault.kind === 'cut') client.destroy()
      else upstream.pause()
    })
  })
  proxy.listen(port, '127.0.0.1')
  await once(proxy, 'listening')

  const box: TestImapServer = {
    imap: { host: 'localhost', port: (proxy.address() as AddressInfo).port, secure: true },
    deliver(raw) {
      const text = typeof raw === 'string' ? Buffer.from(raw) : raw
      const date = '01-Jan-2027 12:00:00 +0000'
      return server.appendMessage('INBOX', [], date, text.toString('latin1')).message
    },
    inbox: () => server.getMailbox('INBOX').messages,
    fault: null,
    async close() {
      for (const line of lines) line.destroy()
      await new Promise<unknown>((resolve) => proxy.close(resolve))
      server.close(() => {})
    },
  }
  return box
}
