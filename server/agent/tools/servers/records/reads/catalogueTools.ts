/*
 * Answers which datasets the installation has and what one of them looks like. Both tools build on
 * the same catalogue row, and the description adds the schema, the counts and the path of the file
 * for scripts. An id goes through `findDataset`, which keeps an impossible id (an error) apart
 * from an unknown one (an answer with `found: false`).
 */
import { z } from 'zod'
import type { Dataset } from '../../../../../records/datasets/index.ts'
import { normalizeDatasetId } from '../../../../../records/ledger/cites.ts'
import { type BuiltInTool, defineBuiltInTool, type ToolAnswer, toolAnswer } from '../../../builtInTool.ts'
import { READ_ONLY } from '../../frame/toolCallLog.ts'
import { rejection } from '../answering.ts'
import { RECORDS_MCP_SERVER_NAME, type RecordsServerNeeds, type RecordsSession } from '../recordsSession.ts'

/** Which datasets there are, and how one is made up. */
export function createCatalogueTools({ needs, actor }: RecordsSession): BuiltInTool[] {
  const { datasets, ledger } = needs

  return [
    defineBuiltInTool(RECORDS_MCP_SERVER_NAME, {
      name: 'list_datasets',
      description: 'List the datasets of this installation. Their ids are opaque: use them as returned.',
      inputSchema: {
        status: z.string().optional().describe('active (default), deprecated or all'),
        limit: z.number().optional().describe('At most 200, which is the default'),
      },
      annotations: READ_ONLY,
      async handler({ status = 'active', limit }) {
        const listed = datasets.listDatasets({ status, limit }).map(toCatalogueRow)
        // `count` is the number of rows in this answer, after `status` and `limit` have been
        // applied, and not of all datasets.
        const data = { enabled: true, orgId: ledger.readOrgId(), count: listed.length, datasets: listed }
        return toolAnswer({ ok: true, data }, { compact: true })
      },
    }),
    defineBuiltInTool(RECORDS_MCP_SERVER_NAME, {
      name: 'describe_dataset',
      description:
        'Describe one dataset: its fields, its business key, how many records it has, and the file in which scripts find them.',
      inputSchema: { datasetId: z.string().describe('Id as list_datasets returns it') },
      annotations: READ_ONLY,
      async handler({ datasetId }) {
        // Throws for an id that can't be one, so the null handled next means only that the dataset
        // isn't registered.
        const dataset = findDataset(needs, datasetId)
        if (!dataset) return notRegistered(datasetId)
        const { businessKey, schema, currentSourceRef, sourceFingerprint, consumers } = dataset
        // The summary may come without candidates, which is shown as 0.
        const { total, candidates = 0 } = datasets.getDatasetRecordSummary(dataset.id)
        // Its file holds the records, which only its own organisation may read.
        const isOwn = datasets.checkDatasetAccess({ dataset, orgId: ledger.readOrgId() }).ok
        // Null stands for two cases: the dataset belongs to another organisation, where the file
        // isn't even asked for, or providing the file failed. The rest of the description is the
        // same in both.
        const materializedPath = isOwn
          ? await datasets
              .provideMaterializedFile({ datasetId: dataset.id, userId: actor.userId })
              // The dataset is described without its file.
              .catch(() => null)
          : null
        // The catalogue row is spread in, so the members that `list_datasets` shows have the same
        // names and values here.
        const data = {
          enabled: true,
          found: true,
          ...toCatalogueRow(dataset),
          businessKey,
          schema,
          currentSourceRef,
          sourceFingerprint,
          consumers,
          recordCount: total,
          candidateCount: candidates,
          materialize: dataset.materialize,
          materializedPath,
          createdAt: dataset.createdAt,
          updatedAt: dataset.updatedAt,
        }
        return toolAnswer({ ok: true, data })
      },
    }),
  ]
}

/**
 * Names its members one by one, so a new member of `Dataset` reaches the model only when it is
 * added here, and then in both tools.
 */
const toCatalogueRow = (dataset: Dataset) => ({
  id: dataset.id,
  label: dataset.label,
  ownerOrgId: dataset.ownerOrgId,
  declaredBy: dataset.declaredBy,
  declaredVersion: dataset.declaredVersion,
  currentSourceKind: dataset.currentSourceKind,
  revision: dataset.revision,
  status: dataset.status,
})

/** Null when there is no dataset of this id; what can't be an id is refused, so that nobody takes one for the other. */
export function findDataset({ datasets }: Pick<RecordsServerNeeds, 'datasets'>, id: string): Dataset | null {
  // Normalizing serves only as the test of the id; the lookup itself gets the id as it was given.
  if (normalizeDatasetId(id)) return datasets.getDataset(id)
  throw rejection(
    'DATASET_ID_INVALID',
    `数据集 id "${id}" 不合法（只接受小写字母数字与 . _ -）。先用 list_datasets 取准确 id 再查——本次未查询，不能当作"没有这个数据集"。`,
  )
}

/**
 * A missing dataset is a valid finding, so the answer is `ok` with `found: false` and the model
 * can tell it from a failed call.
 */
export const notRegistered = (id: string): ToolAnswer =>
  toolAnswer({
    ok: true,
    data: {
      enabled: true,
      found: false,
      datasetId: normalizeDatasetId(id),
      reason: '这个实例的目录里没有登记该数据集。',
    },
  })
