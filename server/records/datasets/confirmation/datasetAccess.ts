import type { Dataset } from '../catalogue/dataset.ts'
import type { NotWritable, WritableDataset } from '../writes/writeGate.ts'
import type { RecordsLayer } from './recordsLayer.ts'

export interface AccessRefusal {
  ok: false
  code: string
  message: string
}

export interface DatasetAccess {
  /** Lets a write through into a dataset that is in use here. A refusal ends with the note, which says what wasn't done. */
  resolveAccessibleDataset(request: {
    datasetId: unknown
    orgId: string | null
    notWrittenNote: string
  }): { ok: true; dataset: WritableDataset } | AccessRefusal
  /** Whether this installation may show a dataset. */
  checkDatasetAccess(request: {
    dataset: Dataset
    orgId: string | null
  }): { ok: true; dataset: Dataset } | AccessRefusal
}

const REFUSALS: Record<NotWritable['reason'], string> = {
  ledger_disabled: '业务记录没有开启（LEDGER_ENABLED=false）。',
  invalid_dataset_id: '数据集 id 不合法（只接受小写字母数字与 . _ -）。',
  reserved_dataset_id: '`ledger.` 开头的 id 归组织台账所有，不能当数据集写。',
  dataset_not_found: '这个实例的目录里没有登记该数据集。',
  dataset_not_active: '该数据集已停用（deprecated），不再接受写入。',
  dataset_business_key_missing:
    '该数据集的声明里没有给业务键（businessKey），无法判断一行记录对应哪条业务事实。',
}

export function createDatasetAccess({ resolveWritableDataset }: RecordsLayer): DatasetAccess {
  return {
    resolveAccessibleDataset({ datasetId, orgId, notWrittenNote }) {
      const gate = resolveWritableDataset(datasetId)
      if (!gate.ok) {
        const code = `RECORDS_${gate.reason.toUpperCase()}`
        return { ok: false, code, message: REFUSALS[gate.reason] + notWrittenNote }
      }
      return isForeign(gate.dataset, orgId) ? foreign(`写入。${notWrittenNote}`) : gate
    },

    checkDatasetAccess: ({ dataset, orgId }) =>
      isForeign(dataset, orgId) ? foreign('读取。') : { ok: true, dataset },
  }
}

/** A package may bring a dataset before anybody owns it; that one is open to all. */
const isForeign = ({ ownerOrgId }: Dataset, orgId: string | null) =>
  ownerOrgId !== null && ownerOrgId !== orgId

const foreign = (denied: string): AccessRefusal => ({
  ok: false,
  code: 'RECORDS_DATASET_FOREIGN',
  message: `这张表属于另一个组织，本实例无权${denied}`,
})
