import type { Database } from '../../base/data/databases.ts'
import { type Prepare, prepareOnce } from '../../base/data/preparedStatements.ts'
import type { Environment } from '../../base/environment.ts'
import type { Cloud } from '../../outside/cloud/index.ts'
import type { AccountIdentity, UserDb } from '../accounts/index.ts'
import { createBinding } from './binding.ts'
import { createConfigChanges } from './configChanges.ts'
import { createLocalEpoch, type LocalEpoch } from './localEpoch.ts'
import { createOrganisations } from './organisations.ts'
import { createOwnership, type Ownership } from './ownership.ts'
import { buildRuntimeUserContext } from './runtimeUserContext.ts'

export type { ConfigChangeRow } from './configChanges.ts'
export type { OrgRow } from './organisations.ts'
export type { Ownership, Provenance } from './ownership.ts'
export type { RuntimeUserContext } from './runtimeUserContext.ts'

export interface IdentityNeeds {
  accounts: { db: Database; userDb: Pick<UserDb, 'getLocalAccount' | 'listKavroCloudUsers'> }
  assistant: {
    getProactiveDb(): Database
    recordIdentityBlock(code: 'COMPANY_ID_MISSING' | 'BOUND_SUB_MISSING', epoch: string): void
  }
  cloud: Pick<Cloud, 'decryptKavroSecret' | 'splitConnectorsByKind' | 'stripEmailConnectorSecrets'>
}

export type KavroDb = ReturnType<typeof createKavroDb>

/** To whom this installation belongs and since when, and what their organisation's cloud has said. */
export interface Identity extends LocalEpoch, Ownership {
  kavroDb: KavroDb
  buildRuntimeUserContext: typeof buildRuntimeUserContext
  /** Whether the installation is theirs: the member to whom it is bound, or whoever has it to themselves. */
  isOwner(user: Pick<AccountIdentity, 'id'>): boolean
}

export function createIdentity(env: Environment, needs: IdentityNeeds): Identity {
  const prepare = prepareOnce(() => needs.accounts.db)
  const kavroDb = createKavroDb(env, needs, prepare)
  const epoch = createLocalEpoch(kavroDb, prepare, env.variables, needs)
  const ownership = createOwnership(kavroDb)
  return {
    kavroDb,
    ...epoch,
    ...ownership,
    buildRuntimeUserContext,
    isOwner: ({ id }) =>
      id === needs.accounts.userDb.getLocalAccount()?.id ||
      id === epoch.boundUserFor(ownership.resolveBoundIdentity())?.id,
  }
}

/** The cloud's tables of the application database; what is written into them is decided by the cloud client. */
function createKavroDb({ variables, log }: Environment, needs: IdentityNeeds, prepare: Prepare) {
  const database = () => needs.accounts.db
  return {
    ...createOrganisations(database, prepare, needs, log),
    ...createBinding(database, prepare, variables, log),
    ...createConfigChanges(database, prepare),
  }
}
