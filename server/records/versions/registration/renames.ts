import { join } from 'node:path'
import { mapInOrder } from '../../../base/async/mapInOrder.ts'
import { normalizeFilePath } from '../../../base/files/normalizeFilePath.ts'
import { entryAt } from '../../../base/files/pathExists.ts'
import type { WorkspaceList } from '../../../workspaces/catalogue/index.ts'
import type { WorkspaceSnapshotService } from '../../../workspaces/snapshots/index.ts'
import type { FileReads } from '../store/fileReads.ts'
import type { FileObject } from '../store/fileRecords.ts'
import type { FileWrites } from '../store/fileWrites.ts'
import { hashFile } from './registerFile.ts'
import { resolveWorkspaceFile, whyNotRegistrable } from './registrable.ts'

export interface RenamesNeeds {
  catalogue: Pick<WorkspaceList, 'resolveProjectFullPath'>
  snapshots: Pick<WorkspaceSnapshotService, 'fileHistory'>
}

interface Place {
  workspaceId: string
  workspacePath: string
}

const LOOKED_AT_ONCE = 16

export type Renames = ReturnType<typeof createRenames>

/** Lets known files go on under their new names when somebody has renamed them where the server doesn't see it. */
export function createRenames(needs: RenamesNeeds, parts: { reads: FileReads; writes: FileWrites }) {
  const { reads, writes } = parts

  /** Of known files those that don't lie in their places any more. */
  async function findGone(workspacePath: string, files: readonly FileObject[]): Promise<FileObject[]> {
    const isGone = await mapInOrder(files, LOOKED_AT_ONCE, ({ path }) =>
      entryAt(join(workspacePath, path)).then(
        (entry) => entry === null,
        // Nobody can say.
        () => false,
      ),
    )
    return files.filter((_, index) => isGone[index])
  }

  /**
   * A file that is gone while its contents lie at a new path has moved. Of several with the same contents each goes to
   * the place that is like its old one, and none to a place that might as well be that of another. Answers the old paths.
   */
  async function followMoves(
    { workspaceId, workspacePath }: Place,
    gone: readonly FileObject[],
    added: readonly string[],
  ): Promise<Set<string>> {
    const moved = new Set<string>()
    if (gone.length === 0) return moved
    const open = added.filter((path) => !whyNotRegistrable(path))
    const found = await mapInOrder(open, LOOKED_AT_ONCE, (path) => resolveWorkspaceFile(workspacePath, path))
    const free = found.flatMap((file) => (file.ok ? [{ ...file, hash: null as string | null }] : []))
    for (const file of gone) {
      const size = reads.getFileVersion(file.id, file.currentVersion)?.sizeBytes
      const candidates = free
        .filter((candidate) => candidate.size === size)
        .map((candidate) => ({ candidate, likeness: sharedNames(candidate.rel, file.path) }))
        .sort((a, b) => b.likeness - a.likeness)
      for (const { candidate, likeness } of candidates) {
        candidate.hash ??= (await hashFile(candidate.abs)).hash
        if (candidate.hash !== file.currentHash) continue
        const isAsLike = (other: FileObject) =>
          other !== file &&
          other.currentHash === file.currentHash &&
          !moved.has(other.path) &&
          sharedNames(candidate.rel, other.path) >= likeness
        if (gone.some(isAsLike)) continue
        if (!writes.moveFileObject({ workspaceId, fromPath: file.path, toPath: candidate.rel })) continue
        moved.add(file.path)
        free.splice(free.indexOf(candidate), 1)
        break
      }
    }
    return moved
  }

  /** A copy lay beside the file before. */
  async function cameWhenItWent(path: string, { workspaceId, path: formerPath }: FileObject) {
    const lastChangeOf = async (each: string) =>
      (await needs.snapshots.fileHistory(workspaceId, each, { limit: 1 }).catch(() => []))[0]?.commitId
    const [came, went] = await Promise.all([lastChangeOf(path), lastChangeOf(formerPath)])
    return !came || came === went
  }

  return {
    findGone,
    followMoves,

    /** The known file that has these contents at a path, also when it has got this name only now. */
    async findFileByNewName({
      workspaceId,
      contentHash,
      ...place
    }: {
      workspaceId: string
      path: string
      contentHash: string
    }): Promise<FileObject | null> {
      const path = normalizeFilePath(place.path)
      const known = reads.findFileByPath({ workspaceId, path })
      const twins = known ? [] : reads.findPresentFilesByHash(workspaceId, contentHash)
      const workspacePath =
        twins.length > 0 ? await needs.catalogue.resolveProjectFullPath(workspaceId) : null
      if (!workspacePath) return known
      const gone: FileObject[] = []
      for (const file of await findGone(workspacePath, twins)) {
        if (await cameWhenItWent(path, file)) gone.push(file)
      }
      await followMoves({ workspaceId, workspacePath }, gone, [path])
      return reads.findFileByPath({ workspaceId, path })
    },
  }
}

/** How many names two paths share from their ends: that of the file, that of its folder, and so on. */
function sharedNames(a: string, b: string): number {
  const [these, those] = [a.split('/').reverse(), b.split('/').reverse()]
  const differing = these.findIndex((name, index) => name !== those[index])
  return differing < 0 ? these.length : differing
}
