import { relative } from 'node:path'
import { withTimeout } from '../../../base/async/withTimeout.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { normalizeFilePath } from '../../../base/files/normalizeFilePath.ts'
import { pathExists } from '../../../base/files/pathExists.ts'
import type { Snapshots } from '../../../workspaces/snapshots/index.ts'
import { textOrNull } from '../../ledger/facts/normalise.ts'
import type { BoundOrganisation } from '../../ledger/index.ts'
import type { FileReads } from '../store/fileReads.ts'
import type { FileObject } from '../store/fileRecords.ts'
import type { FilesDatabase } from '../store/filesDatabase.ts'
import type { FileWrites } from '../store/fileWrites.ts'
import {
  type FileRegistration,
  hashFile,
  MAX_REGISTER_FILE_BYTES,
  type Registration,
} from './registerFile.ts'
import { resolveWorkspaceFile } from './registrable.ts'
import type { Renames } from './renames.ts'

export interface FollowChangesNeeds {
  ledger: Pick<BoundOrganisation, 'readOrgId'>
  snapshots: Pick<Snapshots, 'headRef' | 'listSnapshots' | 'listSnapshotChanges' | 'listSnapshotTree'>
}

interface Place {
  workspaceId: string
  workspacePath: string
}

/** From one protection point, or none, to the next one. */
interface Step extends Place {
  formerRef: string | null
  ref: string
}

type Id = string | number | null | undefined

/** So much is read in one go after a rollback; what is left gets its versions when it is next asked about. */
const RECONCILE_MAX_FILES = 1000
const RECONCILE_BYTES_BUDGET = 512 * 1024 * 1024

/** A run waits for it, so that the agent finds the files under their names. */
const FOLLOW_LIMIT_MS = 2000

export type FollowChanges = ReturnType<typeof createFollowChanges>

/**
 * Lets known files keep their identity through what people do in the file tree and the editor. It creates none: a
 * file isn't known because it was saved or moved.
 */
export function createFollowChanges(
  { log, paths }: Pick<Environment, 'log' | 'paths'>,
  needs: FollowChangesNeeds,
  parts: {
    database: FilesDatabase
    reads: FileReads
    writes: FileWrites
    registration: FileRegistration
    renames: Renames
  },
) {
  const { database, reads, writes, registration, renames } = parts

  const skipped = (what: string, workspaceId: string, error: unknown) =>
    log.warn(`[FileIntegration] ${what} skipped`, { workspaceId, error: messageOf(error) })

  const byUser = (userId: Id) => ({
    actorType: 'user',
    actorId: textOrNull(userId),
    ownerOrgId: needs.ledger.readOrgId(),
  })

  /** The known file at a path, or those in the folder. */
  function filesAt(workspaceId: string, path: string, isDirectory: boolean): FileObject[] {
    if (isDirectory) return reads.listFilesUnderPrefix({ workspaceId, prefix: path })
    const file = reads.findFileByPath({ workspaceId, path })
    return file ? [file] : []
  }

  /**
   * The name belongs to a file of its own, which was deleted there before. It goes on with the contents that have
   * come in its place.
   */
  function continueAt(toPath: string, source: FileObject): void {
    const version = reads.getFileVersion(source.id, source.currentVersion)
    if (source.presence === 'missing' || !version) return
    const { snapshotRef: _, ...held } = version
    const { workspaceId, ownerOrgId } = source
    const continued = writes.registerFileVersion({ ...held, workspaceId, ownerOrgId, path: toPath })
    if (continued.ok && held.stored) writes.markVersionStored(continued.file.id, continued.version.version)
  }

  /**
   * Where a file lay before somebody moved it, if it lies there again. Only its own contents tell: the place may
   * have been taken by another file.
   */
  async function findFormerPath(file: FileObject, workspacePath: string): Promise<string | null> {
    const paths = reads.listFileVersions(file.id).map(({ path }) => path)
    for (const path of new Set(paths)) {
      if (!path || filesAt(file.workspaceId, path, false).length > 0) continue
      const found = await resolveWorkspaceFile(workspacePath, path)
      if (!found.ok || found.size > MAX_REGISTER_FILE_BYTES) continue
      if (reads.findVersionByHash(file.id, (await hashFile(found.abs)).hash)) return path
    }
    return null
  }

  async function followUnseen({ workspaceId, workspacePath, formerRef, ref }: Step): Promise<void> {
    const known = Map.groupBy(reads.listAllFiles(workspaceId), ({ presence }) => presence)
    const missing = known.get('missing') ?? []
    const stillMissing = new Set(await renames.findGone(workspacePath, missing))
    for (const file of missing.filter((file) => !stillMissing.has(file))) {
      const place = { workspaceId, workspacePath, relPath: file.path }
      const back = await registration.registerWorkspaceFile({ ...place, origin: 'edit', snapshotRef: ref })
      if (!back.ok && back.reason === 'too_large') writes.markFilePresent(file)
    }
    const gone = await renames.findGone(workspacePath, known.get('present') ?? [])
    // A disk that isn't there has lost nothing.
    if (gone.length === 0 || !(await pathExists(workspacePath))) return
    const options = { snapshotStateDir: paths.getProjectStateDir(workspaceId) }
    const { listSnapshotChanges, listSnapshotTree } = needs.snapshots
    const added = formerRef
      ? (await listSnapshotChanges(workspacePath, formerRef, ref, options)).filter(isAdded)
      : await listSnapshotTree(workspacePath, ref, null, options)
    const places = added.map(({ path }) => path)
    const moved = await renames.followMoves({ workspaceId, workspacePath }, gone, places)
    for (const file of gone) if (!moved.has(file.path)) writes.markFileMissing(file, formerRef)
  }

  return {
    /**
     * What somebody has renamed, removed or brought back outside of the app, as the protection points before and after it
     * tell. What lay there before under another name is a copy.
     */
    async followUnseenChanges(step: Step): Promise<void> {
      try {
        if (database.hasRegisteredFiles()) await withTimeout(followUnseen(step), FOLLOW_LIMIT_MS)
      } catch (error) {
        skipped('follow unseen changes', step.workspaceId, error)
      }
    },

    /** Done when it returns, so that the page finds the files under their new names. */
    followMovedItems({
      workspaceId,
      moves,
    }: {
      workspaceId: string
      moves: readonly { from: string; to: string; isDirectory: boolean }[]
    }): { moved: number; missing: number } {
      const summary = { moved: 0, missing: 0 }
      try {
        if (!database.hasRegisteredFiles()) return summary
        for (const { from, to, isDirectory } of moves) {
          const [oldPath, newPath] = [normalizeFilePath(from), normalizeFilePath(to)]
          if (!oldPath || !newPath || oldPath === newPath) continue
          // A folder moves as a whole.
          const done = database.write(() => {
            let moved = 0
            let missing = 0
            for (const file of filesAt(workspaceId, oldPath, isDirectory)) {
              const toPath = newPath + file.path.slice(oldPath.length)
              if (writes.moveFileObject({ workspaceId, fromPath: file.path, toPath })) moved++
              else {
                continueAt(toPath, file)
                if (writes.markFileMissing(file)) missing++
              }
            }
            return { moved, missing }
          })
          summary.moved += done.moved
          summary.missing += done.missing
        }
      } catch (error) {
        skipped('follow moved items', workspaceId, error)
      }
      return summary
    },

    async followDeletedItems({
      workspaceId,
      items,
    }: {
      workspaceId: string
      items: readonly { path: string; isDirectory: boolean }[]
    }): Promise<{ missing: number }> {
      const summary = { missing: 0 }
      try {
        if (!database.hasRegisteredFiles()) return summary
        // At once: another file may take the place next, and each write by itself would wait for the disk.
        const gone = database.write(() =>
          items.flatMap(({ path, isDirectory }) => {
            const place = normalizeFilePath(path)
            const files = place ? filesAt(workspaceId, place, isDirectory) : []
            return files.filter((file) => writes.markFileMissing(file))
          }),
        )
        summary.missing = gone.length
        if (gone.length === 0) return summary
        const ref = await needs.snapshots.headRef(workspaceId).catch(() => null)
        database.write(() => {
          for (const file of gone) writes.noteFormer(file, ref)
        })
      } catch (error) {
        skipped('follow deleted items', workspaceId, error)
      }
      return summary
    },

    /** Null for a file that isn't known. */
    async registerEditedFileIfTracked({
      workspaceId,
      workspacePath,
      absolutePath,
      userId,
    }: Place & { absolutePath: string; userId?: Id }): Promise<Registration | null> {
      try {
        const relPath = normalizeFilePath(relative(workspacePath, absolutePath))
        if (!database.hasRegisteredFiles() || !reads.findFileByPath({ workspaceId, path: relPath }))
          return null
        return await registration.registerWorkspaceFile({
          workspaceId,
          workspacePath,
          relPath,
          origin: 'edit',
          ctx: byUser(userId),
        })
      } catch (error) {
        skipped('edited file registration', workspaceId, error)
        return null
      }
    },

    /** After a rollback of the whole workspace, or of the file at a path. */
    async reconcileRegisteredFiles({
      workspaceId,
      workspacePath,
      relPath,
      userId,
    }: Place & { relPath?: string | null | undefined; userId?: Id }) {
      const summary = { checked: 0, missing: 0, registered: 0 }
      try {
        if (!database.hasRegisteredFiles()) return summary
        const files = relPath
          ? filesAt(workspaceId, relPath, false)
          : reads.listFileObjects({ workspaceId, limit: RECONCILE_MAX_FILES })
        // The latest point holds what was put back, and the one before it what lay there until then.
        const points = await needs.snapshots.listSnapshots(workspaceId, { limit: 2 }).catch(() => [])
        const formerRef = points[1]?.commitId ?? null
        let budget = RECONCILE_BYTES_BUDGET
        for (const file of files) {
          if (budget <= 0) break
          summary.checked++
          const register = (path: string) =>
            registration.registerWorkspaceFile({
              workspaceId,
              workspacePath,
              relPath: path,
              formerRef,
              maxBytes: budget,
              origin: 'edit',
              ctx: byUser(userId),
            })
          let result = await register(file.path)
          if (!result.ok && result.reason === 'not_found') {
            const wasPresent = writes.markFileMissing(file, formerRef)
            const formerPath = await findFormerPath(file, workspacePath)
            if (formerPath) {
              writes.moveFileObject({ workspaceId, fromPath: file.path, toPath: formerPath })
              result = await register(formerPath)
            } else if (wasPresent) summary.missing++
          }
          if (result.ok) {
            summary.registered++
            budget -= result.version.sizeBytes
          } else if (result.reason === 'too_large') writes.markFilePresent(file)
        }
      } catch (error) {
        skipped('reconcile after restore', workspaceId, error)
      }
      return summary
    },
  }
}

const isAdded = ({ status }: { status: string }) => status === 'A'
