/*
 * Builds an identity on test accounts, with simple substitutes for the assistant and for
 * deciphering, while the connector functions are the real ones. Blocks that the identity records
 * land in an in-memory database, from which openBlocks reads those not yet resolved. That database
 * is closed through env, so a test has to end it.
 */
import Sqlite from 'better-sqlite3'
import type { Variables } from '../../base/processes/processes.ts'
import { splitConnectorsByKind, stripEmailConnectorSecrets } from '../../outside/cloud/connectorEntries.ts'
import { createTestAccounts } from '../accounts/testAccounts.ts'
import { createIdentity } from './index.ts'

/** An installation that is enrolled at the cloud but bound to nobody, beside a proactive database. */
export async function createTestIdentity(variables: Variables = {}) {
  const { env, accounts } = await createTestAccounts(variables)
  const proactiveDb = new Sqlite(':memory:')
  env.closing.add('the proactive database', () => void proactiveDb.close())
  proactiveDb.exec(
    'CREATE TABLE mivo_identity_blocks (code, localEpoch, recordedAt, resolvedAt, PRIMARY KEY (code, localEpoch))',
  )
  const identity = createIdentity(env, {
    accounts,
    assistant: {
      getProactiveDb: () => proactiveDb,
      recordIdentityBlock(code, epoch) {
        // Replacing the row leaves resolvedAt null, so a resolved block that is recorded again
        // counts as open.
        proactiveDb
          .prepare('INSERT OR REPLACE INTO mivo_identity_blocks (code, localEpoch) VALUES (?, ?)')
          .run(code, epoch)
      },
    },
    cloud: {
      // Takes off the prefix, so that 'enciphered:t' gives 't'; null or text without the prefix
      // throws.
      decryptKavroSecret(text) {
        if (!text?.startsWith('enciphered:')) throw new Error('not a secret of ours')
        return text.slice('enciphered:'.length)
      },
      splitConnectorsByKind,
      stripEmailConnectorSecrets,
    },
  })
  identity.kavroDb.saveInstanceCredentials({ instanceId: 'i-1', encryptedToken: 'enciphered:t' })
  const openBlocks = () =>
    proactiveDb.prepare('SELECT code FROM mivo_identity_blocks WHERE resolvedAt IS NULL').pluck().all()
  return { env, accounts, identity, openBlocks }
}
