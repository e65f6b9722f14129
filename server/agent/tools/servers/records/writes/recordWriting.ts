import type { WritableDataset } from '../../../../../records/datasets/writes/writeGate.ts'
import type { ToolInput } from '../../../../permissions/approval/toolInput.ts'
import type { DeclareConfirmationTool } from '../../../../permissions/confirmation/confirmationTool.ts'
import { type ToolAnswer, toolAnswer } from '../../../builtInTool.ts'
import { createTakeApproval, previewAnswer } from '../../frame/gatedTool.ts'
import { RECORDS_MCP_SERVER_NAME, type RecordsSession } from '../recordsSession.ts'
import { rejection, writeRejection } from '../rejections.ts'
import { type GatedAction, summaryLine } from './summaryLine.ts'

/** What the records answer to a write, or to the question what it would do. */
type Attempt =
  | { ok: false; reason: string; errors?: Parameters<typeof writeRejection>[0]['errors'] }
  | ({
      ok: true
      revision: number
      counts: Parameters<typeof summaryLine>[2]
      businessKey?: string
      droppedFields?: string[]
    } & ({ executed: false } | { executed: true; changed: boolean }))

interface GatedWrite {
  action: GatedAction
  input: ToolInput
  dataset: WritableDataset
  attempt(dryRun: boolean): Attempt | Promise<Attempt>
  /** By what the preview recognises what it is about, besides the revision of the dataset. */
  target?: object
  message(revision: number, changed: boolean): string
  /** Whether the answer describes the record that is there now. */
  withRecord?: boolean
}

/** What all tools share that write records. */
export interface RecordWriting {
  declare: DeclareConfirmationTool
  /** The dataset when records of it may be written here. Raises why not. */
  assertWritableDataset(datasetId: string): WritableDataset
  /** On whose behalf a record is written. It comes from the host. */
  writeActor(): { actor: { type: string; id: string }; originInstanceId: string | null }
  /** Writes when this very call was approved, and otherwise tells what it would do. */
  writeApproved(write: GatedWrite): Promise<ToolAnswer>
  /** The record as it stands now; nothing when it can't be told. */
  describeRecord(dataset: WritableDataset, businessKey: string): Promise<object>
}

export function createRecordWriting({ needs, actor }: RecordsSession): RecordWriting {
  const { datasets, ledger, permissions } = needs
  const takeApproval = createTakeApproval(needs, RECORDS_MCP_SERVER_NAME, actor)

  const describeRecord: RecordWriting['describeRecord'] = async (dataset, businessKey) => {
    try {
      const record = datasets.getRecord({ datasetId: dataset.id, businessKey })
      const nameOf = await ledger.createActorNameResolver()
      const { cite, citeHref, state, responsible, inUserWords } = datasets.describeRecordForReceipt(
        record,
        dataset,
        { nameOf },
      )
      if (!record || !state) return {}
      const { fingerprint } = record
      return { businessKey, ...(cite && { cite, citeHref }), fingerprint, state, responsible, inUserWords }
    } catch {
      // The record is written, whether or not it can be described.
      return {}
    }
  }

  return {
    declare: permissions.createConfirmationTool({ server: RECORDS_MCP_SERVER_NAME, actor }),
    describeRecord,

    assertWritableDataset(datasetId) {
      const orgId = ledger.readOrgId()
      if (!orgId) throw rejection('ORG_UNBOUND', '这个实例还没有绑定组织，不能写业务记录。本次未写入。')
      const gate = datasets.resolveWritableDataset(datasetId)
      if (!gate.ok) throw writeRejection(gate)
      const access = datasets.resolveAccessibleDataset({ datasetId, orgId, notWrittenNote: '本次未写入。' })
      if (!access.ok) throw rejection('DATASET_FOREIGN', access.message)
      return access.dataset
    },

    writeActor: () => ({
      actor: { type: actor.type, id: actor.employeeId ?? actor.userId },
      originInstanceId: ledger.deriveOriginInstanceId(ledger.readOrgId()),
    }),

    async writeApproved({ action, input, dataset, attempt, target, message, withRecord = false }) {
      const answer = await attempt(!takeApproval(action, input))
      if (!answer.ok) throw writeRejection(answer)
      const { revision, counts, businessKey, droppedFields } = answer
      const told = { action, datasetId: dataset.id, ...(businessKey && { businessKey }) }
      const effect = { counts, ...(droppedFields && { droppedFields }) }
      if (!answer.executed) {
        const line = summaryLine(action, dataset.label, counts)
        return previewAnswer({ ...told, summaryLine: line, revision, ...effect, ...target })
      }
      const { changed } = answer
      // A candidate that is thrown away was never in the file; the others have changed the dataset.
      if (changed && revision !== dataset.revision) {
        void datasets.materializeDatasetQuietly({ datasetId: dataset.id, userId: actor.userId })
      }
      const record = withRecord && businessKey ? await describeRecord(dataset, businessKey) : {}
      const data = { ...told, changed, datasetRevision: revision, ...effect, ...record }
      return toolAnswer({ ok: true, executed: true, data, message: message(revision, changed) })
    },
  }
}
