import { normalizeDatasetId } from '../datasetId.ts'
import { normalizeBusinessKey, type RecordKey } from '../writes/record.ts'

const PREFIX = 'record:'

/** How the trail of a fact's references names a record: as it is stored, without any escaping. */
export function buildRecordSourceRef({ datasetId, businessKey }: RecordKey): string | null {
  const id = normalizeDatasetId(datasetId)
  const key = normalizeBusinessKey(businessKey)
  return id && key ? `${PREFIX}${id}/${key}` : null
}

/** Null for what names no record. */
export function parseRecordSourceRef(sourceRef: unknown): { datasetId: string; businessKey: string } | null {
  const text = typeof sourceRef === 'string' ? sourceRef.trim() : ''
  if (!text.startsWith(PREFIX)) return null
  const [id = '', ...key] = text.slice(PREFIX.length).split('/')
  const datasetId = normalizeDatasetId(id)
  const businessKey = normalizeBusinessKey(key.join('/'))
  return datasetId && businessKey ? { datasetId, businessKey } : null
}
