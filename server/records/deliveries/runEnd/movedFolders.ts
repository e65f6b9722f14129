import { join } from 'node:path'
import { pathExists } from '../../../base/files/pathExists.ts'
import type { SealedFile } from '../content/capture.ts'
import type { MemberIndexes } from '../content/memberIndexes.ts'
import type { Places, Workspace } from '../content/places.ts'
import type { SnapshotPlace } from '../content/snapshotPlace.ts'
import { DELIVERY_MANIFEST_NAME } from '../declaration/manifest.ts'
import { foldersAbove } from '../paths.ts'
import type { DeliveryStores } from '../store/deliveryStores.ts'
import type { Revision } from '../store/revisions.ts'

export interface MovedFolder {
  /** The delivery of the folder under its old name. */
  deliveryId: string
  to: string
  /** It was there under its new name before the run, with the contents that were delivered. */
  isOlderThanRun: boolean
}

/**
 * Finds delivered folders that somebody has renamed, and in which the run has changed something since. One is known by
 * its entry and most of its other files: whoever renames a folder may change something in it as well, and new folders
 * are often made from old ones.
 */
export type FindMovedFolders = (
  run: Workspace & { runId: string; preRef: string | null },
  changedPaths: readonly string[],
  place: SnapshotPlace,
) => Promise<MovedFolder[]>

export function createFindMovedFolders(
  places: Places,
  { existing }: Pick<DeliveryStores, 'existing'>,
  { loadMemberIndex }: Pick<MemberIndexes, 'loadMemberIndex'>,
): FindMovedFolders {
  async function isSame(held: readonly SealedFile[], { entry, indexHash }: Revision): Promise<boolean> {
    const hashes = new Map(held.map(({ path, sha256 }) => [path, sha256]))
    const { members } = await loadMemberIndex(indexHash!)
    const same = members.filter(({ path, sha256 }) => hashes.get(path) === sha256)
    return same.some(({ path }) => path === entry) && same.length * 2 >= members.length
  }

  return async ({ projectName, workspacePath, runId, preRef }, changedPaths, place) => {
    const store = existing(projectName)
    const isThere = (path: string) => pathExists(join(workspacePath, path))
    const gone: Revision[] = []
    for (const { kind, path, deliveryId } of store?.listActiveScopes() ?? []) {
      if (kind !== 'directory' || (await isThere(path))) continue
      const revision = store!.getLatestContentRevision(deliveryId)
      if (revision?.indexHash) gone.push(revision)
    }
    if (!store || !preRef || gone.length === 0) return []

    /** Of one that was to be had before the run nobody can say that it is another. */
    function isNew(folder: string): boolean {
      const known = store!.findDeliveryBySource('directory', folder)
      const isOfRun = ({ createdByRequest }: Revision) => store!.getRequest(createdByRequest)?.runId === runId
      const last = known && store!.listRevisions(known.id).findLast((revision) => !isOfRun(revision))
      return !last || last.kind === 'withdraw'
    }

    const before = places.snapshot({ projectName, workspacePath }, preRef)
    const moved: MovedFolder[] = []
    for (const to of new Set(changedPaths.flatMap(foldersAbove))) {
      if (!(await isThere(`${to}/${DELIVERY_MANIFEST_NAME}`)) || !isNew(to)) continue
      const isOlderThanRun = await before.readManifest(to).then(Boolean, () => false)
      const source = { kind: 'directory', root: to, entry: '' } as const
      const { members } = await (isOlderThanRun ? before : place).readHeld({ source })
      for (const revision of gone) {
        const { deliveryId } = revision
        if (moved.some((folder) => folder.deliveryId === deliveryId)) continue
        if (!(await isSame(members, revision).catch(() => false))) continue
        moved.push({ deliveryId, to, isOlderThanRun })
        break
      }
    }
    return moved
  }
}
