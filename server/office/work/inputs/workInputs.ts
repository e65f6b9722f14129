/*
 * Turns the references of a contract into pinned ones: a file gets a fingerprint, a dataset its
 * current revision, a record the hash of the revision that was asked for. References are pinned
 * one after another, and the first that fails ends the whole request. The survivors come back in
 * two forms, as rows for the store and as references for the contract, both from the same map and
 * so in the same order.
 */
import type { WorkInputRef } from '../../../../contracts/work/workContract.ts'
import { WorkError } from '../../../../contracts/work/workError.ts'
import type { Datasets } from '../../../records/datasets/index.ts'
import type { CapabilityCard } from '../directory/capabilityCard.ts'
import type { NewWorkInput } from '../store/index.ts'
import { inputKeyOf } from '../store/rows.ts'
import { locateWorkspaceFile, sha256File } from './workspaceFiles.ts'

export interface WorkInputsNeeds {
  datasets: Pick<Datasets, 'getDataset' | 'getRecordRevisionRef'>
}

export interface PinnedInputs {
  inputs: NewWorkInput[]
  /** In place of those that the contract named. */
  pinnedRefs: WorkInputRef[]
}

/** Pins materials to what they are right now; one that can't be had refuses all of them. */
export type ResolveWorkInputs = (request: {
  inputRefs: readonly WorkInputRef[]
  target: Pick<CapabilityCard, 'datasets' | 'workspacePath'>
}) => Promise<PinnedInputs>

const unavailable = (message: string, details: Record<string, unknown>) =>
  new WorkError('WORK_INPUT_UNAVAILABLE', message, details)

export function createResolveWorkInputs({ datasets }: WorkInputsNeeds): ResolveWorkInputs {
  type Ref<Kind> = Extract<WorkInputRef, { kind: Kind }>

  function pinDataset(datasetId: string): Ref<'dataset_revision'> {
    const dataset = datasets.getDataset(datasetId)
    // Covers a dataset that isn't there as well as one in another state.
    if (dataset?.status !== 'active') throw unavailable('这份业务数据目前不可用', { datasetId })
    return { kind: 'dataset_revision', datasetId, revision: dataset.revision }
  }

  function pinRecord({ datasetId, recordId, revision, contentHash }: Ref<'record'>): Ref<'record'> {
    const found = datasets.getRecordRevisionRef(recordId, revision)
    // The record is looked up by its own id, so its dataset must be compared here; otherwise
    // naming a dataset that the target has would open records of another.
    if (found?.datasetId !== datasetId || !found.contentHash) {
      throw unavailable('找不到这条记录的这一版', { datasetId, recordId })
    }
    // A reference without a hash takes the one found; one that brings a hash must still match it.
    if (contentHash && contentHash !== found.contentHash) {
      throw new WorkError('WORK_INPUT_CHANGED', '这条记录的内容与引用时不一致', { recordId })
    }
    return { kind: 'record', datasetId, recordId, revision, contentHash: found.contentHash }
  }

  async function pin(
    ref: WorkInputRef,
    target: Pick<CapabilityCard, 'datasets' | 'workspacePath'>,
  ): Promise<WorkInputRef> {
    if (ref.kind === 'workspace_file') {
      const { relativePath, realPath } = await locateWorkspaceFile(target.workspacePath, ref.path)
      return { kind: 'workspace_file', path: relativePath, fingerprint: await sha256File(realPath) }
    }
    const { datasetId } = ref
    if (!target.datasets.some(({ id }) => id === datasetId)) {
      throw unavailable('目标空间没有处理这份数据的能力', { datasetId })
    }
    // Done for a record too, though its result goes unused then: a record of an inactive dataset
    // is refused.
    const dataset = pinDataset(datasetId)
    return ref.kind === 'record' ? pinRecord(ref) : dataset
  }

  return async ({ inputRefs, target }) => {
    const pinned = new Map<string, WorkInputRef>()
    for (const ref of inputRefs) {
      const pinnedRef = await pin(ref, target)
      // The key comes from the pinned reference, so "./review.csv" and "review.csv" both become
      // "file:review.csv", and the first one stays.
      const key = inputKeyOf(pinnedRef)
      if (!pinned.has(key)) pinned.set(key, pinnedRef)
    }
    return { inputs: [...pinned.values()].map(toInput), pinnedRefs: [...pinned.values()] }
  }
}

/**
 * Optional values that are absent become null; a record keeps its content hash in the field that
 * holds a file's fingerprint.
 */
function toInput(ref: WorkInputRef): NewWorkInput {
  const about = { inputKey: inputKeyOf(ref), kind: ref.kind }
  if (ref.kind === 'workspace_file') {
    return { ...about, path: ref.path, acceptedFingerprint: ref.fingerprint ?? null }
  }
  const { datasetId, revision = null } = ref
  if (ref.kind === 'dataset_revision') return { ...about, datasetId, datasetRevision: revision }
  const { recordId, contentHash = null } = ref
  return { ...about, datasetId, recordId, recordRevision: revision, acceptedFingerprint: contentHash }
}
