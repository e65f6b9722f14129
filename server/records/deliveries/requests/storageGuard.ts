/*
 * Holds new contents against the workspace's budget and then against the free disk. The guard is
 * bound to a store first, then called with a size and a way to get the tree digest.
 */
import type { Environment } from '../../../base/environment.ts'
import type { Versions } from '../../versions/index.ts'
import type { StorageGuard } from '../content/capture.ts'
import { assertFreeDisk, assertWorkspaceBudget, isWithinWorkspaceBudget } from '../content/limits.ts'
import type { MemberIndexes } from '../content/memberIndexes.ts'
import type { DeliveryStore } from '../store/deliveryStores.ts'

export interface StorageGuardNeeds {
  versions: Pick<Versions, 'getFileBlobStoreDir'>
}

/** Refuses what would go beyond the workspace's budget or fill the disk. Contents that are kept already cost nothing. */
export function createStorageGuard(
  { variables }: Pick<Environment, 'variables'>,
  needs: StorageGuardNeeds,
  { loadMemberIndex }: Pick<MemberIndexes, 'loadMemberIndex'>,
): (store: DeliveryStore) => StorageGuard {
  async function sizeOf(indexHash: string): Promise<number> {
    const { members } = await loadMemberIndex(indexHash)
    return members.reduce((sum, { sizeBytes }) => sum + sizeBytes, 0)
  }

  return (store) => async (totalBytes, treeDigest) => {
    const retained = store.listRetainedContentIndexes()
    let retainedBytes = 0
    // An index without a recorded total is loaded, and the sizes of its members are added up.
    for (const { indexHash, totalBytes: known } of retained)
      retainedBytes += known ?? (await sizeOf(indexHash))
    if (!isWithinWorkspaceBudget(variables, retainedBytes + totalBytes)) {
      // The digest is asked for only when the plain sum is too high. With a budget of 1000, 600
      // retained and the same 600 again make 1200; the digest matches, so 600 + 0 passes.
      const digest = await treeDigest()
      const isKept = retained.some(({ indexHash }) => indexHash === digest)
      assertWorkspaceBudget(variables, retainedBytes + (isKept ? 0 : totalBytes))
    }
    await assertFreeDisk(variables, needs.versions.getFileBlobStoreDir(), totalBytes)
  }
}
