import { randomBytes } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { writeFileAtomic } from '../../server/base/atomicFile.ts'
import { codeOf } from '../../server/base/errors.ts'

/** Signs the sessions where nobody has configured a secret. It stays, since a new one would sign everybody out. */
export async function ownTokenSecret(userData: string): Promise<string> {
  const path = join(userData, 'token-secret')
  const stored = await readFile(path, 'utf8').catch((error) => {
    if (codeOf(error) === 'ENOENT') return ''
    throw error
  })
  if (stored !== '') return stored
  const secret = randomBytes(32).toString('hex')
  await writeFileAtomic(path, secret, { mode: 0o600 })
  return secret
}
