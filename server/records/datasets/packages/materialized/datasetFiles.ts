import { readFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { writeFileAtomic, writeJsonFileAtomic } from '../../../../base/atomicFile.ts'
import type { Environment } from '../../../../base/environment.ts'
import { AppError, messageOf } from '../../../../base/errors.ts'
import { isRealPathInside } from '../../../../base/pathInside.ts'
import type { Dataset } from '../../catalogue/dataset.ts'
import type { DatasetCatalogue } from '../../catalogue/datasetCatalogue.ts'
import type { ActiveRecords } from '../../reads/activeRecords.ts'
import { type Refusal, refuse } from '../../refusal.ts'
import { type MasterDataPlace, masterDataRoot } from '../masterDataRoot.ts'
import {
  type MaterializeDeclaration,
  META_FILE,
  readMaterializeDeclaration,
} from './materializeDeclaration.ts'
import { CURRENT, pointCurrentTo, pruneRevisions, resolveRetention } from './revisionFolders.ts'

type MaterializeRequest = MasterDataPlace & { datasetId: unknown }

interface MaterializedDataset {
  ok: true
  datasetId: string
  revision: number
  count: number
  /** The file as it is always found, and as it stays found under its revision. */
  path: string
  revisionPath: string
  pointer: 'symlink' | 'copy'
  enveloped: boolean
  /** The revisions that were removed. */
  pruned: string[]
}

export type MaterializeResult = MaterializedDataset | { ok: true; skipped: 'not_declared' } | Refusal<string>

/** Datasets as plain files, for scripts and programs that know nothing of records. */
export interface DatasetFiles {
  /** Writes the saved records of a dataset out, when its skill has said as which file. */
  materializeDataset(request: MaterializeRequest): Promise<MaterializeResult>
  /** The same for whoever has just written records and must not suffer by it: never fails. */
  materializeDatasetQuietly(request: MaterializeRequest): Promise<MaterializeResult>
  /** Where the file is found; null when there is to be none. It may still have to be written. */
  resolveMaterializedPath(request: MaterializeRequest): string | null
  /**
   * The file with what the dataset holds now, for whoever is about to read it; null when there is none. It is
   * written anew when it is behind: somebody else's write only brings their own file up to date.
   */
  provideMaterializedFile(request: MaterializeRequest): Promise<string | null>
}

export function createDatasetFiles(
  { paths, variables, log, stateFiles }: Environment,
  {
    getDataset,
    listActiveRecords,
  }: Pick<DatasetCatalogue, 'getDataset'> & Pick<ActiveRecords, 'listActiveRecords'>,
): DatasetFiles {
  const folderOf = (masterRoot: string, datasetId: string) => join(masterRoot, 'materialized', datasetId)

  /** Runs that wait for their turn. Whoever asks meanwhile is served by them, since they read when they begin. */
  const waiting = new Map<string, Promise<MaterializeResult>>()

  async function materializeDataset({ datasetId, ...place }: MaterializeRequest): Promise<MaterializeResult> {
    const dataset = getDataset(datasetId)
    if (!dataset) return refuse('dataset_not_found')
    const masterRoot = masterDataRoot(paths, place)
    const folder = folderOf(masterRoot, dataset.id)
    // One after the other, so that an older revision never takes the place of a newer one.
    const run =
      waiting.get(folder) ??
      stateFiles.inTurn(folder, () => {
        waiting.delete(folder)
        return write(masterRoot, dataset.id)
      })
    waiting.set(folder, run)
    return run
  }

  async function write(masterRoot: string, datasetId: string): Promise<MaterializeResult> {
    const dataset = getDataset(datasetId)
    if (!dataset) return refuse('dataset_not_found')
    const declaration = readMaterializeDeclaration(dataset.materialize)
    if (!declaration) return { ok: true, skipped: 'not_declared' }
    const active = readRecords(datasetId)
    if (!active.ok) return active

    const folder = folderOf(masterRoot, datasetId)
    const revision = String(active.datasetRevision)
    const revisionFolder = join(folder, revision)
    if (!(await isRealPathInside(masterRoot, revisionFolder))) {
      throw new AppError('MASTER_DATA_OUTSIDE', `${revisionFolder} leads out of the master data`)
    }
    const payloads = active.records.map((record) => record.payload)
    const revisionPath = join(revisionFolder, declaration.file)
    await writeFileAtomic(revisionPath, textOf(payloads, declaration))
    const meta = describeFile(dataset, declaration, active.datasetRevision, payloads.length)
    await writeJsonFileAtomic(join(revisionFolder, META_FILE), meta)

    const pointer = await pointCurrentTo(folder, revision)
    if (pointer === 'copy') {
      const note = { datasetId, revision: active.datasetRevision, pointer }
      await writeJsonFileAtomic(join(folder, `${CURRENT}.json`), note)
    }
    const retention = resolveRetention(variables)
    return {
      ok: true,
      datasetId,
      revision: active.datasetRevision,
      count: payloads.length,
      path: join(folder, CURRENT, declaration.file),
      revisionPath,
      pointer,
      enveloped: declaration.envelope !== undefined,
      pruned: await pruneRevisions(folder, { retention, keep: revision, log }),
    }
  }

  function readRecords(datasetId: string) {
    try {
      return listActiveRecords(datasetId)
    } catch (error) {
      log.warn(`[DatasetMaterializer] the records of ${datasetId} can’t be read:`, messageOf(error))
      return refuse('query_failed')
    }
  }

  async function materializeDatasetQuietly(request: MaterializeRequest): Promise<MaterializeResult> {
    try {
      return await materializeDataset(request)
    } catch (error) {
      log.warn('[DatasetMaterializer] a dataset could not be written out:', messageOf(error))
      return refuse(messageOf(error))
    }
  }

  function resolveMaterializedPath({ datasetId, ...place }: MaterializeRequest): string | null {
    const dataset = getDataset(datasetId)
    const declaration = readMaterializeDeclaration(dataset?.materialize)
    return dataset && declaration
      ? join(folderOf(masterDataRoot(paths, place), dataset.id), CURRENT, declaration.file)
      : null
  }

  return {
    materializeDataset,
    materializeDatasetQuietly,
    resolveMaterializedPath,
    async provideMaterializedFile(request) {
      const path = resolveMaterializedPath(request)
      if (!path || (await isUpToDate(path, getDataset(request.datasetId)))) return path
      const written = await materializeDatasetQuietly(request)
      return written.ok ? path : null
    },
  }
}

async function isUpToDate(path: string, dataset: Dataset | null): Promise<boolean> {
  try {
    const { revision, file, format, envelope } = JSON.parse(
      await readFile(join(dirname(path), META_FILE), 'utf8'),
    )
    const declared = { envelope: undefined, ...readMaterializeDeclaration(dataset?.materialize) }
    return isDeepStrictEqual(
      { revision, file, format, envelope },
      { revision: dataset?.revision, ...declared },
    )
  } catch {
    return false
  }
}

function textOf(payloads: readonly object[], { envelope }: MaterializeDeclaration): string {
  const contents = envelope ? { schema: envelope.schema, [envelope.rows]: payloads } : payloads
  return `${JSON.stringify(contents, null, 2)}\n`
}

function describeFile(
  dataset: Dataset,
  declaration: MaterializeDeclaration,
  revision: number,
  count: number,
) {
  return {
    datasetId: dataset.id,
    revision,
    count,
    generatedAt: new Date().toISOString(),
    schemaVersion: dataset.declaredVersion,
    ...declaration,
    source: sourceOf(dataset),
  }
}

/** Where the records come from: the package that was imported, even when a newer one is registered already. */
function sourceOf({
  currentSourceKind,
  currentSourceRef,
  importedSourceFingerprint,
  sourceFingerprint,
}: Dataset) {
  if (currentSourceKind !== 'file_package') return { kind: 'records', fingerprint: sourceFingerprint }
  const isImported = currentSourceRef?.manifestSha256 === importedSourceFingerprint
  return {
    kind: 'file_package',
    fingerprint: importedSourceFingerprint,
    releaseId: (isImported && currentSourceRef?.releaseId) || null,
    assetId: (isImported && currentSourceRef?.assetId) || null,
  }
}
