import { createCipheriv, createDecipheriv, createHmac, randomBytes } from 'node:crypto'
import { canonicalJson } from '../../base/data/canonicalJson.ts'
import { isJsonObject } from '../../base/data/jsonValues.ts'
import type { Variables } from '../../base/processes/processes.ts'
import { redactUrlSecrets } from '../../base/text/redaction.ts'
import { keyInvalid, keyMissing, secretUnreadable } from './errors.ts'

const PREFIX = 'kavro-gcm:v1.'
const ALGORITHM = 'aes-256-gcm'
const IV_BYTES = 12

export type CloudSecrets = ReturnType<typeof createCloudSecrets>

/**
 * What the cloud entrusts to this installation stands enciphered in the database: the prefix, then
 * initialisation vector, tag and cipher text in base64url, parted by dots.
 */
export function createCloudSecrets(variables: Variables) {
  const key = () => keyBytes(variables.KAVRO_ENC_KEY)

  /** Nothing stays nothing, both ways. What is sealed for a purpose can be opened only with the same one. */
  function encryptKavroSecret(text: string, purpose = ''): string {
    if (text === '') return ''
    const iv = randomBytes(IV_BYTES)
    const cipher = createCipheriv(ALGORITHM, key(), iv)
    cipher.setAAD(Buffer.from(purpose))
    const cipherText = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
    const parts = [iv, cipher.getAuthTag(), cipherText]
    return PREFIX + parts.map((part) => part.toString('base64url')).join('.')
  }

  /** Fails for whatever was not sealed with this key and for this purpose. */
  function decryptKavroSecret(text: string | null | undefined, purpose = ''): string {
    const stored = (text ?? '').trim()
    if (stored === '') return ''
    const parts = stored.startsWith(PREFIX) ? stored.slice(PREFIX.length).split('.') : []
    const [iv, tag, cipherText] = parts.map((part) => Buffer.from(part, 'base64url'))
    if (parts.length !== 3 || !iv?.length || !tag?.length || !cipherText?.length) throw secretUnreadable()
    const decipher = createDecipheriv(ALGORITHM, key(), iv, { authTagLength: 16 })
    decipher.setAAD(Buffer.from(purpose)).setAuthTag(tag)
    try {
      return Buffer.concat([decipher.update(cipherText), decipher.final()]).toString('utf8')
    } catch (cause) {
      throw secretUnreadable(cause)
    }
  }

  return {
    encryptKavroSecret,
    decryptKavroSecret,

    /** Tells two values apart and nothing else: without the key nobody can try out which password is in it. */
    fingerprintOf: (value: unknown): string =>
      createHmac('sha256', key()).update(canonicalJson(value)).digest('base64url'),

    /** Fails while the key is missing or has no usable form. */
    assertKey: () => void key(),

    /** What is delivered brings passwords and keys of its own, under names that tell them, or inside an address. */
    encipherNamedSecrets: (value: unknown): unknown => encipherBelow(value, encryptKavroSecret, false),
  }
}

const SECRET_NAME =
  /pass|secret|token|authorization|api[-_]?key|credential|private[-_]?key|cookie|^headers$|^env$|^bundle_url$/i

function encipherBelow(value: unknown, encipher: (text: string) => string, isSecret: boolean): unknown {
  if (typeof value === 'string')
    return isSecret || redactUrlSecrets(value) !== value ? encipher(value) : value
  if (Array.isArray(value)) return value.map((item) => encipherBelow(item, encipher, isSecret))
  if (!isJsonObject(value)) return value
  const members = Object.entries(value).map(([name, member]) => [
    name,
    encipherBelow(member, encipher, isSecret || SECRET_NAME.test(name)),
  ])
  return Object.fromEntries(members)
}

function keyBytes(key = ''): Buffer {
  if (key === '') throw keyMissing()
  const bytes = Buffer.from(key, /^[0-9a-f]{64}$/i.test(key) ? 'hex' : 'utf8')
  if (bytes.length !== 32) throw keyInvalid()
  return bytes
}
