import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { messageOf, nullIfMissing } from '../../../base/errors.ts'
import { writeFileAtomic } from '../../../base/files/atomicFile.ts'

const ALGORITHM = 'aes-256-cbc'
const KEY_LENGTH = 64

export interface CredentialCipher {
  /** An empty secret is none. */
  encipher(secret: string | null): string | null
  /** Null also for what another key enciphered. */
  decipher(stored: string | null): string | null
}

export async function createCredentialCipher(env: Environment): Promise<CredentialCipher> {
  const key = Buffer.from((await loadKey(env)).slice(0, KEY_LENGTH), 'hex')
  return {
    encipher(secret) {
      if (!secret) return null
      const vector = randomBytes(16)
      const cipher = createCipheriv(ALGORITHM, key, vector)
      return `${vector.toString('hex')}:${cipher.update(secret, 'utf8', 'hex')}${cipher.final('hex')}`
    },
    decipher(stored) {
      if (!stored) return null
      try {
        const [vector = '', text = ''] = stored.split(':')
        const decipher = createDecipheriv(ALGORITHM, key, Buffer.from(vector, 'hex'))
        const bytes = Buffer.concat([decipher.update(text, 'hex'), decipher.final()])
        // One wrong key in 256 gets as far as this, and reads noise.
        return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
      } catch (error) {
        env.log.error('Decryption error:', messageOf(error))
        return null
      }
    },
  }
}

/** A key file that can't be used is never written over: every saved secret depends on what it held. */
async function loadKey({ paths, variables, log }: Environment): Promise<string> {
  const path = join(paths.getSorvaneDir(), '.credential-key')
  try {
    const key = await readFile(path, 'utf8').catch(nullIfMissing)
    if (key?.trim().length === KEY_LENGTH) return key.trim()
    if (key !== null) throw new Error('the file holds no key')
    const created = randomBytes(32).toString('hex')
    await writeFileAtomic(path, created, { mode: 0o600 })
    return created
  } catch (error) {
    log.warn(`Saved git credentials can't be read, ${path} is not usable:`, messageOf(error))
    return variables.GIT_CREDENTIAL_KEY || randomBytes(32).toString('hex')
  }
}
