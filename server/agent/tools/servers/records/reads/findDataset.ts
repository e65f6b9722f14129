import type { Dataset } from '../../../../../records/datasets/catalogue/dataset.ts'
import { normalizeDatasetId } from '../../../../../records/datasets/datasetId.ts'
import { type ToolAnswer, toolAnswer } from '../../../builtInTool.ts'
import type { RecordsServerNeeds } from '../recordsSession.ts'
import { rejection } from '../rejections.ts'

/** Null when there is no dataset of this id; what can't be an id is refused, so that nobody takes one for the other. */
export function findDataset({ datasets }: Pick<RecordsServerNeeds, 'datasets'>, id: string): Dataset | null {
  if (normalizeDatasetId(id)) return datasets.getDataset(id)
  throw rejection(
    'DATASET_ID_INVALID',
    `数据集 id "${id}" 不合法（只接受小写字母数字与 . _ -）。先用 list_datasets 取准确 id 再查——本次未查询，不能当作"没有这个数据集"。`,
  )
}

export const notRegistered = (id: string): ToolAnswer =>
  toolAnswer({
    ok: true,
    data: {
      ...{ enabled: true, found: false, datasetId: normalizeDatasetId(id) },
      reason: '这个实例的目录里没有登记该数据集。',
    },
  })
