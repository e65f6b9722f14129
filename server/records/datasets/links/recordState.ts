import type { DatasetRecord } from '../writes/record.ts'

export type RecordState =
  'candidate' | 'deleted' | 'saved' | 'voided' | 'corrected' | 'confirmed_drifted' | 'confirmed'

/** The fact that stands at the end of a chain of corrections. */
export interface FactChainHead {
  id: string
  status: string
  confirmationRef?: string | null
}

/**
 * Where a record stands, from the record and the fact that confirms it. Without a readable chain only the
 * revisions are compared: nothing is called corrected or voided on a guess.
 */
export function deriveRecordState({
  record,
  factChainHead: head = null,
}: {
  record: Pick<DatasetRecord, 'status' | 'revision' | 'factId' | 'confirmedRevision'> | null | undefined
  factChainHead?: FactChainHead | null | undefined
}): RecordState | null {
  if (!record) return null
  if (record.status === 'candidate' || record.status === 'deleted') return record.status
  if (!record.factId) return 'saved'
  if (head?.status === 'voided') return 'voided'
  if (head && head.id !== record.factId && !isDrawerConfirmationRef(head.confirmationRef)) return 'corrected'
  const { confirmedRevision, revision } = record
  return confirmedRevision !== null && revision > confirmedRevision ? 'confirmed_drifted' : 'confirmed'
}

/** Whether a person confirmed the record again where it is shown. That corrects nothing. */
export function isDrawerConfirmationRef(confirmationRef: unknown): boolean {
  return typeof confirmationRef === 'string' && confirmationRef.startsWith('record-ui:')
}
