import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import { normalizeDatasetId } from '../../ledger/cites.ts'
import type { Dataset } from '../catalogue/dataset.ts'
import type { DatasetCatalogue } from '../catalogue/datasetCatalogue.ts'
import type { RecordsDatabase } from '../recordsDatabase.ts'
import { type Refusal, refuse } from '../refusal.ts'

/** An active dataset whose records can be told apart. */
export type WritableDataset = Dataset & { businessKey: string }

export type NotWritable = Refusal<
  | 'ledger_disabled'
  | 'invalid_dataset_id'
  | 'reserved_dataset_id'
  | 'dataset_not_found'
  | 'dataset_not_active'
  | 'dataset_business_key_missing'
>

export interface WriteGate {
  resolveWritableDataset(id: unknown): { ok: true; dataset: WritableDataset } | NotWritable
  /**
   * Every write passes here. The dataset, the plan and the write are one transaction, so that nothing can change
   * between them; a dry run only reads.
   */
  writeInto<Answer>(
    id: unknown,
    dryRun: boolean | undefined,
    work: (dataset: WritableDataset) => Answer,
  ): Answer | NotWritable
}

export function createWriteGate(
  records: RecordsDatabase,
  { getDataset }: Pick<DatasetCatalogue, 'getDataset'>,
): WriteGate {
  const resolveWritableDataset: WriteGate['resolveWritableDataset'] = (givenId) => {
    if (!records.isOn()) return refuse('ledger_disabled')
    const id = normalizeDatasetId(givenId)
    if (!id) return refuse('invalid_dataset_id')
    // These are the names of the ledger's own fact types.
    if (id.startsWith('ledger.')) return refuse('reserved_dataset_id')
    const dataset = getDataset(id)
    if (!dataset) return refuse('dataset_not_found')
    if (dataset.status !== 'active') return refuse('dataset_not_active')
    const { businessKey } = dataset
    return businessKey
      ? { ok: true, dataset: { ...dataset, businessKey } }
      : refuse('dataset_business_key_missing')
  }

  return {
    resolveWritableDataset,
    writeInto(id, dryRun, work) {
      if (!records.isOn()) return refuse('ledger_disabled')
      const pass = () => {
        const gate = resolveWritableDataset(id)
        return gate.ok ? work(gate.dataset) : gate
      }
      return dryRun ? records.read(pass) : records.write(pass)
    },
  }
}

type RevisionListener = (datasetId: string) => unknown

export interface RevisionListeners {
  /** Tells of every batch that raised a dataset's revision, after it was written; the answer unsubscribes. */
  onDatasetRevisionChanged(listener: RevisionListener): () => void
  announce(datasetId: string): void
}

export function createRevisionListeners(log: Log): RevisionListeners {
  const listeners = new Set<RevisionListener>()

  async function tell(listener: RevisionListener, datasetId: string): Promise<void> {
    try {
      await listener(datasetId)
    } catch (error) {
      log.warn('[RecordStore] revision listener failed', messageOf(error))
    }
  }

  return {
    onDatasetRevisionChanged(listener) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
    announce(datasetId) {
      if (listeners.size === 0) return
      // In a later turn: whoever writes neither waits for a listener nor fails by one.
      setImmediate(() => {
        for (const listener of [...listeners]) void tell(listener, datasetId)
      })
    },
  }
}
