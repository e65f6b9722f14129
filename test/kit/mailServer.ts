import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { generate } from 'selfsigned'
import { SMTPServer } from 'smtp-server'

/** As certificates number the kinds of names. */
const DNS_NAME = 2

/** A mail server on loopback that encrypts, and lets in whoever has the password. */
export interface TestMailServer {
  /** As a mailbox is given it. */
  smtp: { host: string; port: number; secure: false }
  /** For `NODE_EXTRA_CA_CERTS` of whoever is to trust it. */
  certificate: string
  close(): Promise<void>
}

export async function startMailServer(password: string): Promise<TestMailServer> {
  const folder = mkdtempSync(join(tmpdir(), 'mail-'))
  const certificate = join(folder, 'cert.pem')
  const made = generate([{ name: 'commonName', value: 'localhost' }], {
    keySize: 2048,
    algorithm: 'sha256',
    extensions: [{ name: 'subjectAltName', altNames: [{ type: DNS_NAME, value: 'localhost' }] }],
  })
  writeFileSync(certificate, made.cert)
  const server = new SMTPServer({
    key: made.private,
    cert: made.cert,
    onAuth({ password: given }, _session, answer) {
      if (given === password) answer(null, { user: 'anybody' })
      else answer(new Error('Invalid username or password'))
    },
  })
  // A client may leave in the middle.
  server.on('error', () => {})
  const listener = server.listen(0, '127.0.0.1')
  await once(listener, 'listening')
  return {
    smtp: { host: 'localhost', port: (listener.address() as AddressInfo).port, secure: false },
    certificate,
    async close() {
      await new Promise<void>((resolve) => server.close(() => resolve()))
      rmSync(folder, { recursive: true, force: true })
    },
  }
}
