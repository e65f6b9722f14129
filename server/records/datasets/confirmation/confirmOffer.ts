import type { DatasetRecord } from '../writes/record.ts'
import type { RecordsLayer } from './recordsLayer.ts'
import type { Standing } from './standing.ts'

/** Whether a person can confirm a record where it is shown. Without a reason there is nothing to confirm. */
export interface ConfirmOffer {
  available: boolean
  reason?: string
}

export type DescribeConfirmOffer = (record: DatasetRecord, standing: Standing) => ConfirmOffer

const refuse = (reason: string): ConfirmOffer => ({ available: false, reason })

export function createDescribeConfirmOffer({ records }: RecordsLayer): DescribeConfirmOffer {
  /** Only whether there is one: which type of fact is usual takes much longer to find out in a large dataset. */
  const hasPrecedent = (datasetId: string) =>
    records
      .prepare(
        `SELECT 1 FROM records r JOIN facts f ON f.id = r.fact_id
       WHERE r.dataset_id = ? AND r.fact_id IS NOT NULL AND f.fact_type NOT LIKE 'ledger.%' LIMIT 1`,
      )
      .get(datasetId) !== undefined

  return (record, { state, headFact, coversCurrent }) => {
    if (record.status !== 'saved') return { available: false }
    if (state === 'voided' || headFact?.status === 'voided') {
      return refuse('当初的确认已作废，不能在这里直接重新确认；请让员工按流程重新确认。')
    }
    if (!record.contentHash) return refuse('这一版的指纹还在生成，稍后再确认。')
    if (record.factId) return { available: coversCurrent !== true }
    return hasPrecedent(record.datasetId)
      ? { available: true }
      : refuse('这张表还没有确认过的先例，第一条请让员工按流程确认。')
  }
}
