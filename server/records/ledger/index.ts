/*
 * Joins the parts of the ledger into one object for the rest of the server. One database is made
 * first and given to the parts that store or read facts, so they share its handle, path and
 * transactions. Putting the parts together starts no backfill; that waits for a call of its
 * functions. The routes come last, as they are built on the finished parts.
 */
import type { FastifyPluginAsync } from 'fastify'
import type { Environment } from '../../base/environment.ts'
import { type ActorNames, type ActorNamesNeeds, createActorNames } from './actorNames.ts'
import {
  type BoundOrganisation,
  type BoundOrganisationNeeds,
  createBoundOrganisation,
} from './boundOrganisation.ts'
import {
  buildFactCite,
  extractFileCitations,
  extractLedgerCitations,
  extractRecordCitations,
  parseRecordCite,
} from './cites.ts'
import { createLedgerAudit, type LedgerAudit } from './facts/audit.ts'
import { createFactTypes, type FactTypes } from './facts/factTypes.ts'
import { createFactWrites, type FactWrites } from './facts/factWrites.ts'
import { factSchema } from './facts/schema.ts'
import {
  createFingerprintBackfill,
  type FingerprintBackfill,
  type FingerprintBackfillNeeds,
} from './fingerprints/fingerprintBackfill.ts'
import { createLedgerDatabase, type LedgerDatabase } from './ledgerDatabase.ts'
import { createFactChains, type FactChains } from './reads/factChains.ts'
import { createFactQueries, type FactQueries } from './reads/factQueries.ts'
import { createFactReferences, type FactReferences } from './reads/factReferences.ts'
import {
  createLedgerSummary,
  createPeriodCounts,
  type GetLedgerSummary,
  type PeriodCounts,
} from './reads/periodCounts.ts'
import { createFactRoutes, type FactRoutesNeeds } from './routes/factRoutes.ts'

export type { ActorNames, NameOf } from './actorNames.ts'
export type { BoundOrganisation } from './boundOrganisation.ts'
export type { CiteLink } from './cites.ts'
export type { AuditContext, AuditEntry } from './facts/audit.ts'
export type { Fact, Provenance } from './facts/fact.ts'
export type { FactTypes } from './facts/factTypes.ts'
export type { FactWrites, RecordFactInput } from './facts/factWrites.ts'
export type { LedgerDatabase, SchemaContributor } from './ledgerDatabase.ts'
export type { FactSummary } from './reads/factChains.ts'
export type { FactQueries } from './reads/factQueries.ts'

/**
 * One object has to satisfy these four together: `createLedger` passes it whole to the parts that
 * ask for something.
 */
export type LedgerNeeds = ActorNamesNeeds &
  BoundOrganisationNeeds &
  FingerprintBackfillNeeds &
  FactRoutesNeeds

/**
 * These need neither the database nor the environment, so they are handed on as they are.
 */
const pureFunctions = {
  buildFactCite,
  parseRecordCite,
  extractLedgerCitations,
  extractRecordCitations,
  extractFileCitations,
}

type PureFunctions = typeof pureFunctions

/**
 * What the organisation has confirmed, by whom and on what grounds. Facts are never changed: a correction puts
 * another in their place. Its file also holds the records and the file versions that facts are about.
 */
export interface Ledger
  extends LedgerDatabase,
    FactTypes,
    FactWrites,
    FactQueries,
    FactChains,
    FactReferences,
    PeriodCounts,
    ActorNames,
    BoundOrganisation,
    FingerprintBackfill,
    Pick<LedgerAudit, 'listLedgerAudit'>,
    PureFunctions {
  /**
   * Declared singly because its factory returns the function itself, not an object of methods to
   * extend.
   */
  getLedgerSummary: GetLedgerSummary
  routes: FastifyPluginAsync
}

export function createLedger(env: Environment, needs: LedgerNeeds): Ledger {
  const database = createLedgerDatabase(env)
  // No file is open yet, so this only notes the schema. Contributors are applied in the order of
  // registration, which puts the fact tables ahead of those of owners who register on the finished
  // ledger.
  database.registerLedgerSchema('facts', factSchema)
  // Shared by the parts that write. Callers of the ledger get only `listLedgerAudit` from it, not
  // `append`.
  const audit = createLedgerAudit(database, env.log)
  // Where two parts had a member of the same name, the later spread would silently win, so names
  // must stay distinct.
  const parts = {
    ...database,
    ...createFactTypes(database, audit),
    ...createFactWrites(database, audit),
    ...createFactQueries(database),
    ...createFactChains(database),
    ...createFactReferences(database),
    ...createPeriodCounts(database),
    ...createActorNames(env, needs),
    ...createBoundOrganisation(needs),
    ...createFingerprintBackfill(env, needs, database, audit),
    ...pureFunctions,
    listLedgerAudit: audit.listLedgerAudit,
    getLedgerSummary: createLedgerSummary(database),
  }
  return { ...parts, routes: createFactRoutes(env, needs, parts) }
}
