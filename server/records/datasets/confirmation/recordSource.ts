import type { Dataset } from '../catalogue/dataset.ts'
import { textOrNull } from '../valueText.ts'
import type { DatasetRecord } from '../writes/record.ts'

/** Where a record came from. */
export interface RecordSource {
  kind: 'proposed' | 'package' | 'import' | 'tool'
  /** Null for a package, which the host itself imports. */
  actorId: string | null
  /** The release of the package. Nothing else of a package's source leaves the server: it names paths. */
  importedFrom: string | null
}

export function describeRecordSource(record: DatasetRecord, dataset: Dataset | null): RecordSource {
  const { status, sourceKind, actorType, actorId } = record
  if (status === 'candidate') return { kind: 'proposed', actorId, importedFrom: null }
  if (sourceKind !== 'import') return { kind: 'tool', actorId, importedFrom: null }
  if (actorType !== 'platform') return { kind: 'import', actorId, importedFrom: null }
  return { kind: 'package', actorId: null, importedFrom: releaseOf(dataset) }
}

/** The release of a package from which the dataset was filled. */
export function releaseOf(dataset: Dataset | null): string | null {
  const release = dataset?.currentSourceRef?.releaseId
  return typeof release === 'string' ? textOrNull(release) : null
}
