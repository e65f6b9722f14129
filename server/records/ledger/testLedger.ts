import type { Variables } from '../../base/processes/processes.ts'
import { createTestEnvironment } from '../../base/testEnvironment.ts'
import type { BindingRow } from '../../host/identity/binding.ts'
import type { EpochIdentity } from '../../host/identity/epochIdentity.ts'
import { recordContentHash } from '../datasets/writes/record.ts'
import type { ActorNamesNeeds } from './actorNames.ts'
import type { BoundOrganisationNeeds } from './boundOrganisation.ts'
import type { RecordFactInput } from './facts/factWrites.ts'
import type { FingerprintBackfillNeeds } from './fingerprints/fingerprintBackfill.ts'
import { createLedger, type LedgerNeeds } from './index.ts'

/** What the neighbours know. Change it to let a test begin elsewhere. */
const neighbours = () => ({
  users: new Map([[9, ' 周宁 ']]),
  employees: { 'emp-1': { name: '小林' }, 'emp-2': { name: ' ' } } as Record<string, { name: string }>,
  binding: null as { org_id: string | null; username: string | null } | null,
})

/** A ledger of its own, with the account "sample.entry", which the tests stamp. */
export function createTestLedger(variables: Variables = {}) {
  const env = createTestEnvironment(variables)
  // Made anew for each ledger, so what one test changes doesn't reach another.
  const known = neighbours()
  const needs: ActorNamesNeeds & BoundOrganisationNeeds & FingerprintBackfillNeeds = {
    accounts: {
      userDb: {
        // User 9 has blanks around the name and emp-2 has nothing but a blank, which gives tests a
        // name to trim and one that is empty after trimming. An unknown id answers undefined.
        getUserById(id) {
          const username = known.users.get(id)
          return username === undefined ? undefined : { username }
        },
      },
    },
    assistant: { mivoStore: { load: async () => ({ employees: known.employees }) } },
    identity: {
      kavroDb: { getBinding: () => known.binding as BindingRow | null },
      // Derived from the same binding as getBinding, so the two can't disagree about the
      // organisation. Without a binding it is null.
      currentEpoch: () =>
        known.binding && ({ orgId: known.binding.org_id, instanceId: 'i-1' } as EpochIdentity),
    },
    datasets: { recordContentHash, listDatasets: () => [] },
  }
  // The routes, which ask for more, have tests of their own.
  const ledger = createLedger(env, needs as LedgerNeeds)
  // The prefix picks the origin: "ledger.x" is registered as system, "sample.entry" as skill.
  const register = (type: string) =>
    ledger.registerFactType({
      type,
      description: '一条样例',
      subjectKeyRule: '单号',
      origin: type.startsWith('ledger.') ? 'system' : 'skill',
      originRef: 'sample-skill',
    })

  /** Stamps a fact as a person would, and answers it. */
  function stamp(subjectKey: string, more: Partial<RecordFactInput> = {}) {
    // `more` is spread last, so a test can replace any default, the actor and the fact type
    // included.
    const result = ledger.recordFact({ ...HUMAN, factType: 'sample.entry', subjectKey, ...more })
    if (!result.ok) throw new Error(result.reason)
    return result.fact
  }

  function correct(factId: string, more: Partial<Parameters<typeof ledger.correctFact>[0]> = {}) {
    const result = ledger.correctFact({ ...HUMAN, factId, ...more })
    if (!result.ok) throw new Error(result.reason)
    return result.fact
  }

  return { env, ledger, known, register, stamp, correct, end: env.end }
}

/**
 * The confirmationRef is the same for all that spreads this; pass another where a test needs them
 * to differ.
 */
export const HUMAN = { actorKind: 'human', confirmedBy: '甲', confirmationRef: 'interaction-1' }

/** The code of what a call refuses with. */
export function codeThrownBy(call: () => unknown): string | undefined {
  // Undefined means either that nothing was thrown or that the error has no code. The call must be
  // synchronous, since a rejected promise isn't caught here.
  try {
    call()
  } catch (error) {
    return (error as { code?: string }).code
  }
  return undefined
}
