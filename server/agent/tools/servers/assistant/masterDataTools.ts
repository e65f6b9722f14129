/*
 * Declares one tool that tells where the user's master data lies and one that submits a
 * description of an asset to the memory. Publishing inspects the asset, compares its description
 * hash with the one in the request, and then either previews the text or, once approved, submits
 * it. The inspection is handed over together with the function that made it, so the publisher can
 * repeat it. The tools use the administration helpers they are given and form no server of their
 * own.
 */
import { join } from 'node:path'
import { z } from 'zod'
import type { Environment } from '../../../../base/environment.ts'
import { AppError } from '../../../../base/errors.ts'
import type { Identity } from '../../../../host/identity/index.ts'
import type { Datasets } from '../../../../records/datasets/index.ts'
import type { Memory } from '../../../../records/memory/index.ts'
import type { ToolServerRun } from '../../../runs/index.ts'
import { toolAnswer } from '../../builtInTool.ts'
import { READ_ONLY } from '../frame/toolCallLog.ts'
import type { createAdministration } from './administration.ts'

export interface MasterDataToolsNeeds {
  datasets: Pick<
    Datasets,
    | 'getRecordStoreSummary'
    | 'inspectMasterDataAsset'
    | 'masterDataHash'
    | 'publishMasterDataDiscovery'
    | 'readDatasetLabels'
    | 'syncMasterDataCatalogQuietly'
  >
  identity: Pick<Identity, 'resolveBoundIdentity'>
  memory: Pick<Memory, 'discoveryMemory'>
}

/**
 * Acceptance means only that the text was submitted; it is not yet known to be searchable, and the
 * wording keeps the model from claiming so.
 */
const ACCEPTED = '已提交 OpenViking 提炼，尚未验证可检索；本地主数据可用。'
const NOT_ACCEPTED = '本地主数据未受影响；发现说明状态见回执，不要把它报告为已保存或已可检索。'

/** Where the master data of the user lies, and how the memory hears that it is there. */
export function createMasterDataTools(
  { paths }: Pick<Environment, 'paths'>,
  needs: MasterDataToolsNeeds,
  { declare, takeApproval, preview, findWorkspace, done }: ReturnType<typeof createAdministration>,
  { actor }: Pick<ToolServerRun, 'actor'>,
) {
  const { datasets, identity, memory } = needs
  const { userId } = actor
  const ownerId = String(userId)
  // Both tools start from this folder under the user's data directory, so the location reported is
  // also the one inspected.
  const masterRoot = join(paths.getUserDataDir(ownerId), 'master-data')
  // Asked at each call, so a binding that changes during the run is noticed. Without a bound
  // identity the organisation is null.
  const orgIdOf = () => identity.resolveBoundIdentity()?.orgId ?? null

  return [
    declare(
      'get_master_data_location',
      'Tell where the master data of the user lies. Creates nothing.',
      {},
      async () => {
        // Only a path is put together here; the file is neither opened nor checked, so the answer
        // does not prove that a registry exists.
        const registryPath = join(masterRoot, 'registry.json')
        const datasetCatalog = datasets.getRecordStoreSummary()
        const data = { masterRoot, registryPath, ownerId, orgId: orgIdOf(), datasetCatalog }
        return toolAnswer({ ok: true, data })
      },
      { annotations: READ_ONLY },
    ),

    declare(
      'publish_master_data_discovery',
      'Let the memory know that some master data exists. Shows first what it would be told; the user approves.',
      {
        workspaceId: z.string().describe('The key of a workspace'),
        assetId: z.string(),
        descriptionHash: z.string().describe('Of the description, as the registry states it'),
      },
      async (input) => {
        const { assetId, descriptionHash } = input
        // The id of the workspace that was found replaces the given key in the inspection, the
        // preview and the metadata.
        const { id: workspaceId } = await findWorkspace(input.workspaceId)
        const question = { masterRoot, assetId, workspaceId, ownerId, orgId: orgIdOf() }
        // Reads the dataset labels anew each time, while the question stays fixed. A recheck
        // therefore sees current labels for the same asset, workspace and owner.
        const inspect = () =>
          datasets.inspectMasterDataAsset({ ...question, datasetLabels: datasets.readDatasetLabels() })
        const inspection = await inspect()
        // Runs on the approved call too. If the description changes after the preview, its hash no
        // longer matches and the call ends with a 409 before anything is submitted.
        if (inspection.descriptionHash !== descriptionHash) {
          const message = 'Discovery description changed; regenerate the request'
          throw new AppError('DISCOVERY_CHANGED', message, { statusCode: 409 })
        }
        if (!takeApproval('publish_master_data_discovery', input)) {
          return preview({ assetId, workspaceId, descriptionHash, discoveryText: inspection.text })
        }
        // The memory is asked for only after approval, so a preview does not depend on it.
        const { memoryIdentity, memoryService } = memory.discoveryMemory()
        // The publisher gets a hash of the memory identity, not the identity itself, and `recheck`
        // lets it inspect the asset again.
        const receipt = await datasets.publishMasterDataDiscovery({
          inspection,
          masterRoot,
          memoryService,
          memoryIdentity: datasets.masterDataHash(memoryIdentity),
          recheck: inspect,
        })
        // Not awaited, so the answer does not wait for the catalogue. It starts whatever status
        // the receipt has.
        void datasets.syncMasterDataCatalogQuietly({ userId: ownerId })
        // A status other than `accepted` is not thrown: the receipt is still returned, with
        // `executed` false and a message against reporting it as saved.
        const isAccepted = receipt.status === 'accepted'
        const metadata = { workspaceId, assetId, status: receipt.status, descriptionHash }
        const summary = 'Mivo submitted master-data discovery metadata'
        return done('publish_master_data_discovery', summary, metadata, receipt, {
          executed: isAccepted,
          message: isAccepted ? ACCEPTED : NOT_ACCEPTED,
        })
      },
    ),
  ]
}
