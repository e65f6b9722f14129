/*
 * Puts the parts of the datasets together and returns them as one flat object. They share a single
 * records database, catalogue, record table and write gate, which are made first and handed to the
 * parts that read, write, confirm or import. Writes report through one announce function, while
 * outsiders get only the means to listen. The order of creation matters, since later parts take
 * earlier ones as arguments, and the routes come last because they are built on the finished set.
 */
import type { FastifyPluginAsync } from 'fastify'
import type { Environment } from '../../base/environment.ts'
import { type CandidateReads, createCandidateReads } from './candidates/candidateReads.ts'
import { type CandidateWrites, createCandidateWrites } from './candidates/candidateWrites.ts'
import { createDatasetCatalogue, type DatasetCatalogue } from './catalogue/datasetCatalogue.ts'
import { type ConfirmationLinks, createConfirmationLinks } from './confirmation/confirmationLinks.ts'
import {
  type ConfirmationNeeds,
  createRecordConfirmation,
  type RecordConfirmation,
} from './confirmation/index.ts'
import { createPackages, type Packages, type PackagesNeeds } from './packages/index.ts'
import { type ActiveRecords, createActiveRecords } from './reads/activeRecords.ts'
import { createRecordOverviews, type RecordOverviews } from './reads/overviews.ts'
import { createQueryRecords, type QueryRecords } from './reads/queryRecords.ts'
import {
  createRecordHistory,
  createRecordLookups,
  type RecordHistory,
  type RecordLookups,
} from './reads/recordLookups.ts'
import { createRecordRoutes, type RecordRoutesNeeds } from './recordRoutes.ts'
import { createRecordsDatabase, type LedgerFile } from './recordsDatabase.ts'
import { recordContentHash } from './writes/record.ts'
import { createRecordTable } from './writes/recordTable.ts'
import {
  createDeleteRecord,
  createRecordImports,
  type DeleteRecord,
  type RecordImports,
} from './writes/recordWrites.ts'
import { createStagedBatches } from './writes/stagedBatches.ts'
import {
  createRevisionListeners,
  createWriteGate,
  type RevisionListeners,
  type WriteGate,
} from './writes/writeGate.ts'

export type { Dataset } from './catalogue/dataset.ts'
export type { FactRecordBlock } from './confirmation/factRecords.ts'
export type { CollectedDatasets, DatasetSkill } from './packages/declarations/collectDatasetDeclarations.ts'
export type { DatasetDeclaration, FactTypeDeclaration } from './packages/declarations/skillDeclarations.ts'
export type { RecordPage, RecordQuery, SnapshotRecord } from './reads/queryRecords.ts'
export type { DatasetRecord, Payload } from './writes/record.ts'
export type { RecordError } from './writes/validateRecordPayload.ts'
export type { WritableDataset } from './writes/writeGate.ts'

/**
 * An intersection: one object has to serve all the parts, and where several of them ask for the
 * same field, its value must satisfy each of them.
 */
export type DatasetsNeeds = { ledger: LedgerFile } & RecordRoutesNeeds & ConfirmationNeeds & PackagesNeeds

/**
 * The tables that skills declare and employees fill: what each is and whose, its records with everything that
 * ever changed in them, what is still proposed, and which fact confirms which record. Reads and writes are
 * synchronous, and a request that can't be met is answered with its reason, not raised.
 */
export interface Datasets
  extends DatasetCatalogue,
    RecordImports,
    CandidateWrites,
    CandidateReads,
    ConfirmationLinks,
    RecordLookups,
    RecordHistory,
    ActiveRecords,
    RecordOverviews,
    RecordConfirmation,
    Packages,
    Pick<WriteGate, 'resolveWritableDataset'>,
    Pick<RevisionListeners, 'onDatasetRevisionChanged'> {
  /**
   * Takes its type from the function itself, so a changed signature shows up here without a second
   * edit.
   */
  recordContentHash: typeof recordContentHash
  deleteRecord: DeleteRecord
  queryRecords: QueryRecords
  routes: FastifyPluginAsync
}

export function createDatasets(env: Environment, needs: DatasetsNeeds): Datasets {
  const { log } = env
  // The ledger is passed as a function, not as a value, because the needs object may get its
  // ledger filled in or replaced later. Reading needs.ledger right here would fix whatever stands
  // there at creation.
  const records = createRecordsDatabase(() => needs.ledger, log)
  const catalogue = createDatasetCatalogue(records, log)
  // The table receives the prepare function alone and nothing else of the database, so prepare has
  // to work when it is called apart from its object.
  const table = createRecordTable(records.prepare)
  // Writers and the confirmation share this gate. Of its members only resolveWritableDataset is
  // returned by name below.
  const gate = createWriteGate(records, catalogue)
  const links = createConfirmationLinks(needs, records, table)
  const lookups = createRecordLookups(records, table)
  const history = createRecordHistory(records)
  // The two halves are split on purpose of access: announce goes to the imports, the deletion and
  // the candidate writes and isn't returned, so callers can listen for a change but not report
  // one.
  const { announce, onDatasetRevisionChanged } = createRevisionListeners(log)
  const imports = createRecordImports(createStagedBatches(records), table, gate, { announce })
  const activeRecords = createActiveRecords(records, catalogue)
  // The spreads land in one namespace, and a later part silently replaces a member of the same
  // name from an earlier one. A new member therefore needs a name that no other part uses.
  const parts = {
    ...catalogue,
    ...imports,
    deleteRecord: createDeleteRecord(table, gate, { announce }),
    ...createCandidateWrites(table, gate, { announce }),
    ...createCandidateReads(records, catalogue, log),
    ...links,
    ...lookups,
    ...history,
    ...activeRecords,
    ...createRecordOverviews(records),
    ...createRecordConfirmation(needs, {
      records,
      ...catalogue,
      ...gate,
      ...links,
      ...lookups,
      ...history,
      log,
    }),
    ...createPackages(env, needs, { ...catalogue, ...imports, ...activeRecords }),
    queryRecords: createQueryRecords(records, catalogue),
    resolveWritableDataset: gate.resolveWritableDataset,
    onDatasetRevisionChanged,
    recordContentHash,
  }
  // The routes get the finished parts, the same functions that callers of this object use, so a
  // request and a direct call run the same code. The parts passed in have no routes member
  // themselves.
  return { ...parts, routes: createRecordRoutes(env, needs, parts) }
}
