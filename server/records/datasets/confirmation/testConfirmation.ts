/*
 * Sets up a real ledger and real datasets over one shared object of stubbed neighbours, then
 * returns short helpers for saving, confirming and correcting records. The stubs answer from the
 * mutable "known" object, so a test steers them by changing it, even after creation. The usual
 * path is save, then confirm or confirmOnPage, then correct with the fact id that confirm
 * returned. The helpers confirm and correct throw when a step is refused, so a broken setup
 * doesn't pass for a result.
 */
import type { Variables } from '../../../base/processes/processes.ts'
import { createTestEnvironment } from '../../../base/testEnvironment.ts'
import { createKeyGuards } from '../../../host/accounts/keyGuards.ts'
import { createLedger, type Ledger, type LedgerNeeds } from '../../ledger/index.ts'
import { createDatasets, type Datasets, type DatasetsNeeds } from '../index.ts'
import { actor, people, register } from '../testDatasets.ts'
import type { FileRefSummary } from './digest/statusLines.ts'

type System = LedgerNeeds & DatasetsNeeds & { ledger: Ledger; datasets: Datasets }

/** Records and ledger side by side, in the installation of "org-1", with the dataset "roster". */
export function createTestConfirmation(variables: Variables = {}) {
  const env = createTestEnvironment(variables)
  /** What the neighbours know. Change it to let a test begin elsewhere. */
  const known = {
    users: new Map([
      [8, '李娜'],
      [9, '周宁'],
    ]),
    binding: { org_id: 'org-1', username: null } as { org_id: string; username: null } | null,
    files: {} as Record<string, FileRefSummary>,
    memory: { ok: false, reason: 'memory-disabled' } as ReturnType<
      DatasetsNeeds['memory']['resolveMemoryGovernanceState']
    >,
  }
  // Several stubs are functions that look into "known" on each call. Copying its values here
  // instead would freeze them at creation.
  const neighbours = {
    accounts: {
      ...createKeyGuards(env.variables),
      userDb: {
        // The map is keyed by numbers, so 8 finds a user but the text '8' would not. An unknown id
        // gives undefined, not a user without a name.
        getUserById(id: number) {
          const username = known.users.get(id)
          return username === undefined ? undefined : { username }
        },
      },
    },
    assistant: { mivoStore: { load: async () => ({ employees: { 'employee-1': { name: '小林' } } }) } },
    identity: {
      kavroDb: { getBinding: () => known.binding },
      // With the binding set to null this is null too, so the two stubs agree that the
      // installation belongs to no organization.
      currentEpoch: () => known.binding && { orgId: known.binding.org_id, instanceId: 'i-1' },
    },
    catalogue: {
      listProjectsMetadata: async () => [{ id: 'sales', name: '-root-sales', displayName: '销售部' }],
    },
    versions: { resolveFileRefSummaries: async () => ({ summaries: known.files }) },
    memory: {
      resolveMemoryGovernanceState: () => known.memory,
      getActiveSuppressedUriSet: () => new Set(['preferences/stopped']),
      // Strips the user's part: 'user-1/preferences/x' becomes 'preferences/x', and only in that
      // form does governedMemoryType recognize it.
      normalizeMemoryUri: (uri: string) => uri.replace('user-1/', ''),
      governedMemoryType: (uri: string) => (uri.startsWith('preferences/') ? ('preferences' as const) : null),
    },
  }
  // Ledger and datasets are put on the very object that both receive as their needs, so each can
  // reach the other. The cast promises fields that are still missing: while createLedger runs,
  // system.datasets is undefined.
  const system = neighbours as typeof neighbours & System
  system.ledger = createLedger(env, system)
  system.datasets = createDatasets(env, system)
  const { ledger, datasets } = system

  register(datasets, 'roster', { ownerOrgId: 'org-1' })
  // Belongs to another organization than the 'org-1' that the helpers act for, so a test can ask
  // for something that isn't theirs.
  register(datasets, 'foreign', { ownerOrgId: 'org-2' })
  ledger.registerFactType({
    type: 'roster.entry',
    description: '入职',
    subjectKeyRule: '工号',
    origin: 'manual',
  })

  const ref = (businessKey: string, datasetId = 'roster') => ({ datasetId, businessKey })
  const find = (businessKey: string, datasetId?: string) =>
    datasets.getRecordForDisplay(ref(businessKey, datasetId))!
  const save = (name: string, businessKey: string, datasetId = 'roster') =>
    datasets.saveRecord({ datasetId, payload: people(name, businessKey)[0], actor })

  /** Confirms a record as a tool does for an employee: the gate first, then fact and record at once. */
  function confirm(businessKey: string, stamp: object = {}) {
    // The gate supplies the revision and the content hash together. The fact is bound to that hash
    // and the record is linked with that revision, so both name the same version.
    const gate = datasets.prepareRecordConfirmation({ recordRef: ref(businessKey), orgId: 'org-1' })
    if (!gate.ok) throw new Error(gate.code)
    const { revision, contentHash } = gate.record
    const written = ledger.recordFact({
      factType: 'roster.entry',
      subjectKey: businessKey,
      actorKind: 'human',
      confirmedBy: '9',
      confirmationRef: 'interaction-1',
      boundRecordHash: contentHash,
      // The link is a callback because the fact's id is known only once the ledger has made the
      // fact.
      linkInTransaction({ factId }) {
        const request = { ...ref(businessKey), factId, confirmedRevision: revision, inTransaction: true }
        datasets.attachRecordToFact(request)
      },
      ...stamp,
    })
    if (!written.ok) throw new Error(written.reason)
    return written.id
  }

  /** Confirms the record's present version as user 8 does on the page. */
  const confirmOnPage = (businessKey: string, more: object = {}) =>
    datasets.confirmRecordVersionFromDrawer({
      ...ref(businessKey),
      revision: find(businessKey)?.revision,
      orgId: 'org-1',
      confirmedBy: '李娜',
      userId: 8,
      ...more,
    })

  function correct(factId: string, confirmedBy = '8') {
    // This reference doesn't start with 'record-ui:', so deriveRecordState calls the record
    // 'corrected' once the new fact is the head of the chain. With that prefix it would count as a
    // renewed confirmation.
    const stamp = { actorKind: 'human', confirmedBy, confirmationRef: 'ledger-ui:1' }
    const written = ledger.correctFact({ ...stamp, factId, payload: {}, reason: '金额录错' })
    if (!written.ok) throw new Error(written.reason)
    return written.id
  }

  return { env, known, ledger, datasets, ref, find, save, confirm, confirmOnPage, correct, end: env.end }
}
