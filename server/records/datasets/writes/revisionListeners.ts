import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'

export type RevisionListener = (datasetId: string) => unknown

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
