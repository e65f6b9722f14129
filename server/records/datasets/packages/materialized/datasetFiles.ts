import { cp, readdir, readFile, rename, rm, symlink } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import type { Environment } from '../../../../base/environment.ts'
import { AppError, messageOf } from '../../../../base/errors.ts'
import { writeFileAtomic, writeJsonFileAtomic } from '../../../../base/files/atomicFile.ts'
import { isRealPathInside } from '../../../../base/files/pathInside.ts'
import type { Log } from '../../../../base/log.ts'
import type { Variables } from '../../../../base/processes/processes.ts'
import type { Dataset } from '../../catalogue/dataset.ts'
import type { DatasetCatalogue } from '../../catalogue/datasetCatalogue.ts'
import type { ActiveRecords } from '../../reads/activeRecords.ts'
import { type Refusal, refuse } from '../../refusal.ts'
import { isMapping, readText } from '../declarations/skillDeclarations.ts'
import { type MasterDataPlace, masterDataRoot } from '../masterDataRoot.ts'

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

type MaterializeResult = MaterializedDataset | { ok: true; skipped: 'not_declared' } | Refusal<string>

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
    await writeFileAtomic(revisionPath, fileTextOf(payloads, declaration))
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

function fileTextOf(payloads: readonly object[], { envelope }: MaterializeDeclaration): string {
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

/** As which file a dataset is written out for those who read files. Only the skill that owns it decides that. */
interface MaterializeDeclaration {
  file: string
  format: 'json'
  /** The text under the key "schema", and the key of the rows. Without it the file is the bare list. */
  envelope?: { schema: string; rows: string }
}

/** A plain name that any file system takes, in any language. */
const FILE_NAME = /^[\p{L}\p{N}](?!.*\.\.)[\p{L}\p{N}\p{M} ._()+-]{0,79}$/u

/** Stands beside the file and says what it is. */
const META_FILE = 'meta.json'

/** The stored declaration; null when there is none or when it can't be followed as it stands. */
export function readMaterializeDeclaration(value: unknown): MaterializeDeclaration | null {
  if (!isMapping(value)) return null
  const file = readText(value.file)
  const format = readText(value.format).toLowerCase() || 'json'
  if (!FILE_NAME.test(file) || file.toLowerCase() === META_FILE || format !== 'json') return null
  if (value.envelope === undefined || value.envelope === null) return { file, format }
  const envelope = readEnvelope(value.envelope)
  return envelope && { file, format, envelope }
}

function readEnvelope(value: unknown): { schema: string; rows: string } | null {
  if (!isMapping(value)) return null
  const schema = readText(value.schema)
  const rows = readText(value.rows)
  return schema && rows && rows !== 'schema' ? { schema, rows } : null
}

/** The name under which the newest revision is always found. */
const CURRENT = 'current'

const USUAL_RETENTION = 10

/** How many revisions of a dataset stay on disk; 0 keeps them all. A slip of the pen never deletes anything. */
export function resolveRetention({ KAVRO_MATERIALIZE_RETENTION: stated }: Variables): number {
  return stated && /^\d+$/.test(stated.trim()) ? Number(stated) : USUAL_RETENTION
}

/**
 * Lets `current` lead to a revision, in one step where the disk has links. Where it has none, or where a copy
 * stands already, `current` becomes a copy.
 */
async function pointCurrentTo(datasetFolder: string, revision: string): Promise<'symlink' | 'copy'> {
  const current = join(datasetFolder, CURRENT)
  const next = join(datasetFolder, `.current.${process.pid}.${Date.now()}`)
  try {
    await rm(next, { recursive: true, force: true })
    await symlink(revision, next, 'dir')
    await rename(next, current)
    return 'symlink'
  } catch {
    await rm(next, { recursive: true, force: true })
  }
  try {
    // Complete before the old one goes, so that a full disk leaves that one standing.
    await cp(join(datasetFolder, revision), next, { recursive: true })
    await rm(current, { recursive: true, force: true })
    await rename(next, current)
  } catch (error) {
    // Half a copy would take up what is left of the disk, and another one at the next attempt.
    await rm(next, { recursive: true, force: true })
    throw error
  }
  return 'copy'
}

/** Removes the oldest revisions and answers their names. The records' own history isn't touched. */
async function pruneRevisions(
  datasetFolder: string,
  { retention, keep, log }: { retention: number; keep: string; log: Log },
): Promise<string[]> {
  if (retention === 0) return []
  const entries = await readdir(datasetFolder, { withFileTypes: true }).catch(() => [])
  const revisions = entries
    .filter((entry) => entry.isDirectory() && /^\d+$/.test(entry.name))
    .map((entry) => entry.name)
    .sort((a, b) => Number(b) - Number(a))
  const removed: string[] = []
  for (const revision of revisions.slice(retention)) {
    if (revision === keep) continue
    try {
      await rm(join(datasetFolder, revision), { recursive: true })
      removed.push(revision)
    } catch (error) {
      log.warn(`[DatasetMaterializer] revision ${revision} could not be removed:`, messageOf(error))
    }
  }
  return removed
}
