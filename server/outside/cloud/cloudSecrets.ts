import { createDecipheriv } from 'node:crypto'
import { keyInvalid, keyMissing, secretUnreadable } from './errors.ts'

const PREFIX = 'kavro-gcm:v1.'

/**
 * Deciphers a secret as it is stored: the prefix, then initialisation vector, tag and cipher text in
 * base64url, parted by dots. Nothing stays nothing; anything else that doesn't fit is an error.
 */
export function decipherCloudSecret(text: string | null | undefined, key: string | undefined): string {
  const stored = (text ?? '').trim()
  if (stored === '') return ''
  const parts = stored.startsWith(PREFIX) ? stored.slice(PREFIX.length).split('.') : []
  const [iv, tag, cipherText] = parts.map((part) => Buffer.from(part, 'base64url'))
  if (parts.length !== 3 || !iv?.length || !tag?.length || !cipherText?.length) {
    throw secretUnreadable()
  }
  const decipher = createDecipheriv('aes-256-gcm', keyBytes(key), iv, { authTagLength: 16 })
  decipher.setAuthTag(tag)
  return Buffer.concat([decipher.update(cipherText), decipher.final()]).toString('utf8')
}

function keyBytes(key = ''): Buffer {
  if (key === '') throw keyMissing()
  const bytes = Buffer.from(key, /^[0-9a-f]{64}$/i.test(key) ? 'hex' : 'utf8')
  if (bytes.length !== 32) throw keyInvalid()
  return bytes
}
