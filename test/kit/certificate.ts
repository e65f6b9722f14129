import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { generate } from 'selfsigned'

/** As certificates number the kinds of names. */
const DNS_NAME = 2

interface Certificate {
  key: string
  cert: string
  /** For `NODE_EXTRA_CA_CERTS` of whoever is to trust it. */
  file: string
}

let made: Certificate | null = null

/** That of "localhost", one for all servers of a test. */
export function testCertificate(): Certificate {
  if (made) return made
  const { private: key, cert } = generate([{ name: 'commonName', value: 'localhost' }], {
    keySize: 2048,
    algorithm: 'sha256',
    extensions: [{ name: 'subjectAltName', altNames: [{ type: DNS_NAME, value: 'localhost' }] }],
  })
  const file = join(mkdtempSync(join(tmpdir(), 'certificate-')), 'cert.pem')
  writeFileSync(file, cert)
  made = { key, cert, file }
  return made
}
