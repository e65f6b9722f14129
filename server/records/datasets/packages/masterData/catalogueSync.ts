import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Environment } from '../../../../base/environment.ts'
import { messageOf } from '../../../../base/errors.ts'
import type { Ledger } from '../../../ledger/index.ts'
import type { DatasetCatalogue } from '../../catalogue/datasetCatalogue.ts'
import { type MasterDataPlace, masterDataRoot } from '../masterDataRoot.ts'
import { type CheckedAsset, checkMasterDataAsset, readRegistry } from './checkMasterDataAsset.ts'
import type {
  FailedDataset,
  ImportDatasetFromPackage,
  ImportedDataset,
  PackagePlace,
  SkippedDataset,
} from './packageImport.ts'

export interface CatalogueSyncNeeds {
  ledger: Pick<Ledger, 'isLedgerEnabled' | 'readOrgId'>
}

interface SyncedAsset {
  assetId: string
  status: 'valid' | 'invalid'
  /** Datasets whose records were left as they are, and why. */
  importSkipped: SkippedDataset[]
}

interface SyncedCatalogue {
  ok: true
  /** How many datasets now have a package as their source, and which. */
  synced: number
  datasets: string[]
  assets: SyncedAsset[]
  errors: ({ assetId: string; reason: string } | FailedDataset)[]
  imported: ImportedDataset[]
}

type SyncResult =
  | SyncedCatalogue
  | {
      ok: true
      synced: 0
      skipped: 'ledger_disabled' | 'org_unbound' | 'master_root_missing' | 'registry_missing'
    }

export interface CatalogueSync {
  /**
   * Makes checked packages of master data the source of their datasets and takes their rows over. Skills must have
   * declared their datasets before, for only they say where the rows are. Doing it again changes nothing.
   */
  syncMasterDataCatalog(place?: MasterDataPlace): Promise<SyncResult>
  /** The same for whoever doesn't wait for it: never fails. */
  syncMasterDataCatalogQuietly(
    place?: MasterDataPlace,
  ): Promise<SyncResult | { ok: false; synced: 0; reason: string }>
}

export function createCatalogueSync(
  { paths, log, stateFiles }: Environment,
  needs: CatalogueSyncNeeds,
  catalogue: Pick<DatasetCatalogue, 'registerDataset' | 'updateDatasetSource'>,
  importDataset: ImportDatasetFromPackage,
): CatalogueSync {
  async function syncMasterDataCatalog(given: MasterDataPlace = {}): Promise<SyncResult> {
    const skip = <Reason>(skipped: Reason) => ({ ok: true as const, synced: 0 as const, skipped })
    if (!needs.ledger.isLedgerEnabled()) return skip('ledger_disabled')
    const orgId = needs.ledger.readOrgId()
    if (!orgId) return skip('org_unbound')
    const place = { masterRoot: masterDataRoot(paths, given), userId: given.userId || 'default' }
    const registry = join(place.masterRoot, 'registry.json')
    if (!existsSync(place.masterRoot)) return skip('master_root_missing')
    if (!existsSync(registry)) return skip('registry_missing')
    // One after the other: an earlier run must not put an older release in the place of a newer one.
    return stateFiles.inTurn(registry, () => syncAssets(place, orgId))
  }

  async function syncAssets(place: PackagePlace, orgId: string): Promise<SyncedCatalogue> {
    const { masterRoot, userId: ownerId } = place
    const datasets: string[] = []
    const synced: Omit<SyncedCatalogue, 'synced'> = {
      ok: true,
      datasets,
      assets: [],
      errors: [],
      imported: [],
    }

    for (const assetId of (await readRegistry(masterRoot)).assets.keys()) {
      const question = { masterRoot, assetId, orgId, ownerId }
      const checked = await checkMasterDataAsset(question).catch((error: unknown) => messageOf(error))
      const importSkipped: SkippedDataset[] = []
      const isValid = typeof checked !== 'string'
      synced.assets.push({ assetId, status: isValid ? 'valid' : 'invalid', importSkipped })
      if (!isValid) {
        // Its datasets stay as they were, and nobody who starts this looks at the result.
        log.warn(`[MasterDataCatalogSync] ${assetId} was not taken over:`, checked)
        synced.errors.push({ assetId, reason: checked })
        continue
      }
      for (const id of checked.asset.datasets) {
        try {
          // Two packages would otherwise replace one another's records at every start.
          const refusal = datasets.includes(id) ? 'dataset_in_other_asset' : setSource(id, checked, orgId)
          if (refusal) {
            log.warn(`[MasterDataCatalogSync] ${id} of ${assetId} was not taken over:`, refusal)
            synced.errors.push({ id, reason: refusal })
            continue
          }
          datasets.push(id)
          const outcome = await importDataset(id, checked.release, place)
          if ('imported' in outcome) synced.imported.push(outcome.imported)
          else if ('skipped' in outcome) importSkipped.push(outcome.skipped)
          else synced.errors.push(outcome.failed)
        } catch (error) {
          log.warn(`[MasterDataPackageImport] ${id} was not imported:`, error)
          synced.errors.push({ id, reason: 'import_failed', detail: messageOf(error) })
        }
      }
    }
    return { ...synced, synced: datasets.length }
  }

  /** Answers why the package can't be the source of the dataset; null when it is. */
  function setSource(id: string, { asset, release }: CheckedAsset, orgId: string): string | null {
    // An unknown dataset enters the catalogue without a skill, until one declares it; a known one stays as it is.
    const known = catalogue.registerDataset({ id, ownerOrgId: orgId })
    if (!known.ok) return known.reason
    if (known.dataset.ownerOrgId !== orgId) return 'dataset_of_other_organisation'
    const { files: _, ...place } = release
    const ref = { assetId: asset.asset_id, ...place, validation: 'passed' }
    const updated = catalogue.updateDatasetSource(id, { kind: 'file_package', ref })
    return updated.ok ? null : updated.reason
  }

  return {
    syncMasterDataCatalog,
    async syncMasterDataCatalogQuietly(place) {
      try {
        return await syncMasterDataCatalog(place)
      } catch (error) {
        log.warn('[MasterDataCatalogSync] the packages could not be read:', messageOf(error))
        return { ok: false, synced: 0, reason: messageOf(error) }
      }
    },
  }
}
