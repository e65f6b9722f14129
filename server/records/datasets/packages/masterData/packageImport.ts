import { messageOf } from '../../../../base/errors.ts'
import type { Log } from '../../../../base/log.ts'
import type { DatasetCatalogue } from '../../catalogue/datasetCatalogue.ts'
import type { RecordImports } from '../../writes/recordWrites.ts'
import type { WriteCounts } from '../../writes/stagedBatches.ts'
import type { RecordError } from '../../writes/validateRecordPayload.ts'
import { isMapping, readText } from '../declarations/skillDeclarations.ts'
import type { DatasetFiles } from '../materialized/datasetFiles.ts'
import type { Release } from './checkMasterDataAsset.ts'
import { isPackagePath, type ListedFile, parsePackageJson, readListedFile } from './packageFile.ts'

/** The host itself: neither a person nor a model wrote these records. */
const PACKAGE_IMPORT_ACTOR = { type: 'platform', id: 'master-data-package' }

const MAX_REPORTED_ERRORS = 20

/** Where the rows of a dataset stand in a package: the file, and the key of the list in it. */
interface PackageDeclaration {
  file: string
  rows: string
}

export interface ImportedDataset {
  id: string
  /** Of the dataset, after the import. */
  revision: number
  changed: boolean
  counts: WriteCounts
  /** Keys that were left to candidates, on which a person still decides. */
  candidateConflicts: string[]
  /** Whether it was also written out as a file. */
  materialized: boolean
}

export interface SkippedDataset {
  id: string
  reason: string
}

export interface FailedDataset extends SkippedDataset {
  detail?: string
  errors?: RecordError[]
}

type ImportOutcome = { imported: ImportedDataset } | { skipped: SkippedDataset } | { failed: FailedDataset }

/** Where a package lies, and whose master data it is. */
export interface PackagePlace {
  masterRoot: string
  userId: string
}

/** Takes the rows of one dataset over from a checked release, all of them or none. */
export type ImportDatasetFromPackage = (
  id: string,
  release: Release,
  place: PackagePlace,
) => Promise<ImportOutcome>

type Store = Pick<DatasetCatalogue, 'getDataset' | 'setDatasetImportedFingerprint'> &
  Pick<RecordImports, 'importRecordsInTurns'> &
  Pick<DatasetFiles, 'materializeDatasetQuietly' | 'provideMaterializedFile'>

/** The stored declaration; null when it doesn't say both where and under which key. Neither is ever guessed. */
export function readPackageDeclaration(value: unknown): PackageDeclaration | null {
  if (!isMapping(value)) return null
  const file = readText(value.file)
  const rows = readText(value.rows)
  return rows && isPackagePath(file) ? { file, rows } : null
}

export function createPackageImport(log: Log, store: Store): ImportDatasetFromPackage {
  const warn = (id: string, ...details: unknown[]) =>
    log.warn(`[MasterDataPackageImport] ${id} was not imported:`, ...details)

  /** What is to be read, or why nothing is. */
  function planImport(id: string, { files, manifestSha256 }: Release) {
    const dataset = store.getDataset(id)
    if (!dataset) return 'dataset_not_found'
    const declaration = readPackageDeclaration(dataset.package)
    if (!declaration) return 'package_not_declared'
    // Without a key the next import would double every row.
    if (!dataset.businessKey) return 'business_key_missing'
    if (!dataset.schema) return 'schema_missing'
    if (dataset.importedSourceFingerprint === manifestSha256) return 'already_imported'
    if (dataset.status !== 'active') return 'dataset_not_active'
    const file = files.get(declaration.file)
    return file ? { file, rowsKey: declaration.rows } : 'package_file_not_in_manifest'
  }

  async function readFile(masterRoot: string, file: ListedFile) {
    try {
      return { contents: parsePackageJson(await readListedFile(masterRoot, file), file.path) }
    } catch (error) {
      return { fault: messageOf(error) }
    }
  }

  return async (id, release, place) => {
    const skip = (reason: string) => ({ skipped: { id, reason } })
    const plan = planImport(id, release)
    // The process may have ended after the records were written and before their file was.
    if (plan === 'already_imported') await store.provideMaterializedFile({ datasetId: id, ...place })
    if (typeof plan === 'string') return skip(plan)

    const { contents, fault } = await readFile(place.masterRoot, plan.file)
    if (fault !== undefined) return { failed: { id, reason: 'package_file_unreadable', detail: fault } }
    const rows = isMapping(contents) ? contents[plan.rowsKey] : null
    if (!Array.isArray(rows)) {
      warn(id, `${plan.file.path} has no list under ${plan.rowsKey}`)
      return skip('rows_not_found')
    }
    // Far more likely a fault of the package than the wish to delete every record.
    if (rows.length === 0) return skip('rows_empty')

    const written = await store.importRecordsInTurns({
      datasetId: id,
      rows,
      mode: 'replace',
      actor: PACKAGE_IMPORT_ACTOR,
      sourceKind: 'import',
      unbounded: true,
      onCandidateConflict: 'keep',
    })
    if (!written.ok) {
      warn(id, written.reason)
      const errors = 'errors' in written ? written.errors.slice(0, MAX_REPORTED_ERRORS) : undefined
      return { failed: { id, reason: written.reason, ...(errors && { errors }) } }
    }
    store.setDatasetImportedFingerprint(id, release.manifestSha256)

    const file = await store.materializeDatasetQuietly({ datasetId: id, ...place })
    const { revision, counts, candidateConflicts } = written
    const changed = written.executed && written.changed
    const materialized = file.ok && !('skipped' in file)
    return { imported: { id, revision, changed, counts, candidateConflicts, materialized } }
  }
}
