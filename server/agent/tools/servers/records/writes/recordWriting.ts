import type { WritableDataset } from '../../../../../records/datasets/index.ts'
import type { DeclareConfirmationTool, ToolInput } from '../../../../permissions/index.ts'
import { type ToolAnswer, toolAnswer } from '../../../builtInTool.ts'
import { rejection, writeRejection } from '../answering.ts'
import { RECORDS_MCP_SERVER_NAME, type RecordsSession } from '../recordsSession.ts'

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
  const takeApproval = permissions.createTakeApproval(RECORDS_MCP_SERVER_NAME, actor)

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
      if (!answer.ok) throw writeRejection(answer, keyNote(dataset))
      const { revision, counts, businessKey, droppedFields } = answer
      const told = { action, datasetId: dataset.id, ...(businessKey && { businessKey }) }
      const effect = { counts, ...(droppedFields && { droppedFields }) }
      if (!answer.executed) {
        const line = summaryLine(action, dataset.label, counts) + keyNote(dataset)
        return permissions.previewAnswer({ ...told, summaryLine: line, revision, ...effect, ...target })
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

/** Whoever approves or reads it has to know by what the records are told apart. */
export const keyNote = ({ businessKey, refusedBusinessKey }: WritableDataset): string =>
  refusedBusinessKey
    ? `已有记录按「${businessKey}」编号，技能更新后改用「${refusedBusinessKey}」的声明没有生效，每条记录仍要带上「${businessKey}」。`
    : ''

type GatedAction = 'save_record' | 'import_records' | 'adopt_record' | 'discard_record'

interface Counts {
  insert: number
  update: number
  delete: number
}

/** What a yes will do, for the person who is asked. An unchanged target always gives the same sentence. */
function summaryLine(action: GatedAction, label: string, counts: Counts): string {
  const name = label || '这张表'
  switch (action) {
    case 'save_record':
      if (counts.insert > 0) return `确认后这条记录会存进「${name}」，员工以后可以直接引用它。`
      return counts.update > 0
        ? `确认后「${name}」里这条记录会更新为新内容，旧版本保留在修改历史里。`
        : `这条记录与「${name}」里现有的内容完全一致，确认后不会有任何改动。`
    case 'import_records': {
      const removed = counts.delete > 0 ? `、退掉 ${counts.delete} 条` : ''
      return `确认后会向「${name}」写入 ${counts.insert} 条、更新 ${counts.update} 条${removed}，每条都保留修改历史。`
    }
    case 'adopt_record':
      return `确认后这条待补记录会正式进入「${name}」，员工以后可以直接引用它。`
    case 'discard_record':
      return `确认后这条待补记录会被丢弃并留下痕迹，不会进入「${name}」。`
  }
}
