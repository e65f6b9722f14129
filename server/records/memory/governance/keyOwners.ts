import { contentHash } from '../../../base/data/canonicalJson.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { GovernanceDatabase } from './governanceDatabase.ts'

/**
 * A key from the environment says nothing of its person, and stays there when the installation changes hands. It is of
 * whoever has used it first: for the next person the operator sets another one.
 */
export function createIsKeyOf({ log }: Pick<Environment, 'log'>, { prepare }: GovernanceDatabase) {
  let told = ''

  /** Once, not at every look. */
  function tell(why: string): void {
    if (why !== told) log.warn(`[OpenViking] Memory stays off: ${why}`)
    told = why
  }

  return (apiKey: string, owner: string): boolean => {
    try {
      const hash = contentHash(apiKey)
      const find = () =>
        prepare<{ owner: string }>('SELECT owner FROM memory_keys WHERE key_hash = ?').get(hash)?.owner
      if (!find())
        prepare('INSERT OR IGNORE INTO memory_keys (key_hash, owner) VALUES (?, ?)').run(hash, owner)
      const isTheirs = find() === owner
      if (!isTheirs) tell('OPENVIKING_API_KEY belongs to somebody who has worked here before')
      return isTheirs
    } catch (error) {
      tell(`nobody knows whose OPENVIKING_API_KEY is, ${messageOf(error)}`)
      return false
    }
  }
}
