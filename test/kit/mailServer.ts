import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { text as readText } from 'node:stream/consumers'
import { SMTPServer } from 'smtp-server'
import { testCertificate } from './certificate.ts'

/** A mail that the server has taken. */
interface ReceivedMail {
  from: string
  to: string[]
  /** Headers and contents, encoded as they came. */
  text: string
}

/** A mail server on loopback that encrypts, and lets in whoever has the password. */
export interface TestMailServer {
  /** As a mailbox is given it. */
  smtp: { host: string; port: number; secure: false }
  /** For `NODE_EXTRA_CA_CERTS` of whoever is to trust it. */
  certificate: string
  received: ReceivedMail[]
  /**
   * What becomes of the line: it is dropped before the mail, or when the server has taken all of it; or the answer never
   * comes, before it or after. A busy server asks everybody to come back later.
   */
  fault: 'busy' | 'drops-before' | 'drops-after' | 'holds-before' | 'holds' | null
  /** Whom it refuses. */
  refused: string[]
  /** Whom it asks to come back later. */
  deferred: string[]
  /** From now on it takes mails from anybody, and knows no passwords. */
  forgetLogins(): void
  close(): Promise<void>
}

export async function startMailServer(password: string): Promise<TestMailServer> {
  const { key, cert, file: certificate } = testCertificate()
  /** Of the connections, by which the server can be made to drop one. */
  const drop = () => {
    for (const connection of server.connections) {
      ;(connection as unknown as { _socket: { destroy(): void } })._socket.destroy()
    }
  }
  const server = new SMTPServer({
    key,
    cert,
    onAuth({ password: given }, _session, answer) {
      if (given === password) answer(null, { user: 'anybody' })
      else answer(new Error('Invalid username or password'))
    },
    onMailFrom(_address, _session, answer) {
      if (mail.fault === 'busy') answer(Object.assign(new Error('Come back later'), { responseCode: 451 }))
      else if (mail.fault === 'drops-before') drop()
      else if (mail.fault !== 'holds-before') answer()
    },
    onRcptTo({ address }, _session, answer) {
      const later = Object.assign(new Error('Come back later'), { responseCode: 450 })
      if (mail.deferred.includes(address)) answer(later)
      else answer(mail.refused.includes(address) ? new Error('No such mailbox') : null)
    },
    onData(stream, { envelope }, answer) {
      readText(stream).then((text) => {
        const from = envelope.mailFrom ? envelope.mailFrom.address : ''
        mail.received.push({ from, to: envelope.rcptTo.map(({ address }) => address), text })
        if (mail.fault === 'drops-after') drop()
        else if (mail.fault !== 'holds') answer()
      }, answer)
    },
  })
  // A client may leave in the middle.
  server.on('error', () => {})
  const listener = server.listen(0, '127.0.0.1')
  await once(listener, 'listening')
  const mail: TestMailServer = {
    smtp: { host: 'localhost', port: (listener.address() as AddressInfo).port, secure: false },
    certificate,
    received: [],
    fault: null,
    refused: [],
    deferred: [],
    forgetLogins() {
      Object.assign(server.options, { disabledCommands: ['AUTH'], authOptional: true })
    },
    async close() {
      drop()
      await new Promise<void>((resolve) => server.close(() => resolve()))
    },
  }
  return mail
}
