/*
 * Keeps in memory which datasets, at which revision, a conversation has read, and finds them again
 * in the recorded runs. Reads gather in a buffer by conversation; taking them empties that
 * conversation's part, so they go to one run only. A lookup prefers what the latest recorded run
 * holds and turns to the buffer when that is empty. The buffer is bounded in both directions and
 * is lost when the process ends.
 */
import { parseJson, type RunDatabase, toNumber, toText } from './runDatabase.ts'

export interface DatasetRead {
  datasetId: string
  revision: number
}

/**
 * The 501st conversation pushes out the one that was buffered first, with all its reads.
 */
const MAX_BUFFERED_CONVERSATIONS = 500
const MAX_DATASETS_PER_RUN = 100

/** What a conversation's running turn has read, until the run is recorded and takes it along. */
export interface DatasetReads {
  /** Whether the read is held. */
  recordDatasetRead(read: {
    conversationId: string | null | undefined
    datasetId: string | null | undefined
    revision: number | string | null | undefined
  }): boolean
  /** Hands the reads over; null when there are none. */
  takeDatasetReads(conversationId: string | null | undefined): DatasetRead[] | null
  peekDatasetReads(conversationId: string | null | undefined): DatasetRead[]
  /** Of the latest recorded run, else of the one that is running. */
  getDatasetReadsByConversation(conversationId: string | null | undefined): DatasetRead[]
}

export function createDatasetReads({ prepare, isRunDataEnabled }: RunDatabase): DatasetReads {
  // Conversation to dataset to highest revision. A Map keeps the order of insertion, which
  // bucketOf relies on to find the oldest entry.
  const buffer = new Map<string, Map<string, number>>()
  const idOf = (value: unknown) => (toText(value) ?? '').trim()

  function bucketOf(conversationId: string): Map<string, number> {
    const known = buffer.get(conversationId)
    if (known) return known
    // Age counts from a conversation's first read: later reads don't move it back in the line.
    const [earliest] = buffer.keys()
    if (earliest !== undefined && buffer.size >= MAX_BUFFERED_CONVERSATIONS) buffer.delete(earliest)
    const bucket = new Map<string, number>()
    buffer.set(conversationId, bucket)
    return bucket
  }

  // Builds new objects in the order of dataset ids, so callers can't reach into the buffer and the
  // result doesn't depend on the order of reading.
  function peekDatasetReads(conversationId: string | null | undefined): DatasetRead[] {
    return [...(buffer.get(idOf(conversationId)) ?? [])]
      .map(([datasetId, revision]) => ({ datasetId, revision }))
      .sort((a, b) => a.datasetId.localeCompare(b.datasetId))
  }

  return {
    recordDatasetRead(read) {
      const conversationId = idOf(read.conversationId)
      const datasetId = idOf(read.datasetId)
      const revision = toNumber(read.revision)
      if (!conversationId || !datasetId || revision === null) return false
      const bucket = bucketOf(conversationId)
      const known = bucket.get(datasetId)
      // A full bucket refuses new datasets only; one that is already held can still rise to a
      // later revision.
      if (known === undefined && bucket.size >= MAX_DATASETS_PER_RUN) return false
      // Revision 3 followed by 2 stays 3.
      bucket.set(datasetId, Math.max(revision, known ?? revision))
      return true
    },

    peekDatasetReads,

    takeDatasetReads(conversationId) {
      // The copy must be made before the delete, or the reads would be gone. A second call finds
      // nothing and gives null.
      const reads = peekDatasetReads(conversationId)
      buffer.delete(idOf(conversationId))
      return reads.length === 0 ? null : reads
    },

    getDatasetReadsByConversation(conversationId) {
      const id = idOf(conversationId)
      if (!id || !isRunDataEnabled()) return []
      const stored = readStored(id)
      return stored.length > 0 ? stored : peekDatasetReads(id)
    },
  }

  function readStored(conversationId: string): DatasetRead[] {
    try {
      // The id may be either the conversation's own or the provider's. When two runs completed at
      // the same time, rowid lets the later row win.
      const latest = prepare<{ reads: string | null }>(
        `SELECT dataset_reads_json AS reads FROM agent_runs
         WHERE conversation_id = @conversationId OR provider_conversation_ref = @conversationId
         ORDER BY completed_at DESC, rowid DESC LIMIT 1`,
      ).get({ conversationId })
      return toDatasetReads(latest?.reads)
    } catch {
      // A failed lookup counts as nothing stored, so the caller goes on to the buffer.
      return []
    }
  }
}

function toDatasetReads(text: unknown): DatasetRead[] {
  const reads = parseJson(text)
  return Array.isArray(reads) ? reads : []
}
