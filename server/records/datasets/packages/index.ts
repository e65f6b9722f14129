/*
 * Puts the package functions together behind one object. Functions that need no store are gathered
 * once for the module, while `createPackages` binds the others to a log, the needs and the store.
 * Declarations go through one registry, which direct registration and the scan of all workspaces
 * share. Most master data code is imported inside callbacks, so that it is loaded on use.
 */
import { functionAtFirstUse, functionsAtFirstUse } from '../../../base/async/atFirstUse.ts'
import type { Environment } from '../../../base/environment.ts'
import type { DatasetCatalogue } from '../catalogue/datasetCatalogue.ts'
import type { ActiveRecords } from '../reads/activeRecords.ts'
import type { RecordImports } from '../writes/recordWrites.ts'
import { collectDatasetDeclarations } from './declarations/collectDatasetDeclarations.ts'
import {
  createDeclarationRegistry,
  type DeclarationRegistry,
  type RegistrationNeeds,
} from './declarations/declarationRegistry.ts'
import {
  createInstanceScan,
  type InstanceScanNeeds,
  type ScanInstanceDatasetDeclarations,
} from './declarations/instanceScan.ts'
import {
  createReadSkillLedgerFactTypes,
  type ReadSkillLedgerFactTypes,
  readSkillDatasetDeclarations,
  readSkillDatasetUsage,
  readSkillLedgerRequirement,
} from './declarations/skillDeclarations.ts'
import type { CatalogueSync, CatalogueSyncNeeds } from './masterData/catalogueSync.ts'
import type { PublishMasterDataDiscovery } from './masterData/discoveryReceipts.ts'
import { masterDataHash } from './masterData/packageFile.ts'
import { createDatasetFiles, type DatasetFiles } from './materialized/datasetFiles.ts'

export type PackagesNeeds = RegistrationNeeds & InstanceScanNeeds & CatalogueSyncNeeds

/**
 * Nothing here depends on an environment, so the same functions serve every `Packages` that is
 * created.
 */
const pureFunctions = {
  readSkillDatasetDeclarations,
  readSkillDatasetUsage,
  readSkillLedgerRequirement,
  collectDatasetDeclarations,
  inspectMasterDataAsset: functionAtFirstUse(
    async () => (await import('./masterData/checkMasterDataAsset.ts')).inspectMasterDataAsset,
  ),
  masterDataHash,
}

/**
 * Taken from the value, so a function added to `pureFunctions` shows up in `Packages` without a
 * second declaration.
 */
type PureFunctions = typeof pureFunctions

/**
 * Where datasets come from and where they go to as files: what skills declare, packages of master data that are
 * checked and taken over, and the files that scripts read.
 */
export interface Packages
  extends Pick<DeclarationRegistry, 'registerDeclaredDatasets'>,
    DatasetFiles,
    CatalogueSync,
    PureFunctions {
  readSkillLedgerFactTypes: ReadSkillLedgerFactTypes
  scanInstanceDatasetDeclarations: ScanInstanceDatasetDeclarations
  publishMasterDataDiscovery: PublishMasterDataDiscovery
}

export function createPackages(
  env: Environment,
  needs: PackagesNeeds,
  store: DatasetCatalogue &
    Pick<ActiveRecords, 'listActiveRecords'> &
    Pick<RecordImports, 'importRecordsInTurns'>,
): Packages {
  const { log, stateFiles } = env
  // The scan takes three functions out of this registry and calls them detached, which works
  // because they are closures and don't use `this`.
  const registration = createDeclarationRegistry(log, needs, store)
  const files = createDatasetFiles(env, store)
  // Both sync functions come out of this one callback. The spread copies own properties only, so
  // the methods of `store` must not sit on a prototype, and where names collide those of `files`
  // win.
  const sync = functionsAtFirstUse(async () => {
    const { createCatalogueSync } = await import('./masterData/catalogueSync.ts')
    const { createPackageImport } = await import('./masterData/packageImport.ts')
    return createCatalogueSync(env, needs, store, createPackageImport(log, { ...store, ...files }))
  })
  // Of the registry only `registerDeclaredDatasets` is passed on; `whyNoCatalogue` and
  // `declarerOf` stay internal. Later keys replace earlier ones, so a name shared with
  // `pureFunctions` or `files` would be overridden silently.
  return {
    ...pureFunctions,
    ...files,
    syncMasterDataCatalog: sync.syncMasterDataCatalog,
    syncMasterDataCatalogQuietly: sync.syncMasterDataCatalogQuietly,
    registerDeclaredDatasets: registration.registerDeclaredDatasets,
    scanInstanceDatasetDeclarations: createInstanceScan(log, needs, registration),
    readSkillLedgerFactTypes: createReadSkillLedgerFactTypes(log),
    publishMasterDataDiscovery: functionAtFirstUse(async () =>
      (await import('./masterData/discoveryReceipts.ts')).createPublishMasterDataDiscovery(log, stateFiles),
    ),
  }
}
