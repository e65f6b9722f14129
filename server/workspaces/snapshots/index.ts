import { resolve } from 'node:path'
import type { Readable } from 'node:stream'
import type { FastifyPluginAsync } from 'fastify'
import type { Environment } from '../../base/environment.ts'
import { openSnapshotBlobStream } from './blobStream.ts'
import { type CaptureContext, readSnapshotCaptureContext } from './captureContext.ts'
import { type DiffSummary, diffWorkspaceSnapshot, listSnapshotChanges } from './diff.ts'
import { listSnapshotSteps, type SnapshotStep } from './history.ts'
import { createMaintenance } from './maintenance.ts'
import { readSnapshotBlobs, type StoredBlob } from './readBlobs.ts'
import { isEarlierSnapshot, listSnapshotTree, type TreeEntry } from './readTree.ts'
import { createSnapshotRepositories, getSnapshotStateDir, type SnapshotOptions } from './repository.ts'
import { createSnapshotRoutes, type SnapshotRoutesNeeds } from './routes.ts'
import { createSnapshotService, type ServiceNeeds, type WorkspaceSnapshotService } from './service.ts'
import { createSnapshotLock } from './snapshotLock.ts'
import { listSnapshotIgnoredUnder, readHead } from './staging.ts'

export type { DiffFile } from './diff.ts'
export type { SnapshotStep } from './history.ts'
export type { FileBytes } from './readFiles.ts'
export type { WorkspaceSnapshotService } from './service.ts'

export type SnapshotsNeeds = ServiceNeeds & SnapshotRoutesNeeds

/**
 * Points to go back to: the state of all user files of a workspace at one moment, kept in a private
 * repository outside the workspace.
 */
export interface Snapshots extends WorkspaceSnapshotService, SnapshotReads {
  routes: FastifyPluginAsync
}

/**
 * For neighbours that read a protection point by the workspace's folder and project state folder, also while
 * the workspace is locked for a rotation.
 */
export interface SnapshotReads {
  getWorkspaceSnapshotHead(workspacePath: string, options?: SnapshotOptions): Promise<string | null>
  /** Also true when the earlier one went with a repository that has been replaced since. */
  isEarlierSnapshot(
    workspacePath: string,
    earlier: string,
    later: string,
    options?: SnapshotOptions,
  ): Promise<boolean>
  listSnapshotSteps(workspacePath: string, options?: SnapshotOptions): Promise<SnapshotStep[]>
  listSnapshotTree(
    workspacePath: string,
    ref: string,
    prefix?: string | null,
    options?: SnapshotOptions,
  ): Promise<TreeEntry[]>
  openSnapshotBlobStream(
    workspacePath: string,
    objectId: string,
    options?: SnapshotOptions,
  ): Promise<Readable>
  /** Many objects at once, in the order of their ids; each is read to its end before the next one comes. */
  readSnapshotBlobs(
    workspacePath: string,
    objectIds: readonly string[],
    options?: SnapshotOptions,
  ): AsyncGenerator<StoredBlob>
  listSnapshotChanges(
    workspacePath: string,
    refA: string,
    refB: string,
    options?: SnapshotOptions,
  ): Promise<{ status: string; path: string }[]>
  /** Without a second reference it looks at the live workspace, and waits for its lock to do so. */
  diffWorkspaceSnapshot(
    workspacePath: string,
    refA: string,
    refB?: string | null,
    options?: SnapshotOptions & { maxFiles?: number },
  ): Promise<DiffSummary>
  listSnapshotIgnoredUnder(
    workspacePath: string,
    prefix?: string,
    options?: SnapshotOptions,
  ): Promise<string[]>
  readSnapshotCaptureContext(
    workspacePath: string,
    ref: string,
    options?: SnapshotOptions,
  ): Promise<CaptureContext>
}

export function createSnapshots(env: Environment, needs: SnapshotsNeeds): Snapshots {
  const ensureSnapshotRepo = createSnapshotRepositories(env)
  const withSnapshotLock = createSnapshotLock()
  const service = createSnapshotService(env, needs, {
    ensureSnapshotRepo,
    withSnapshotLock,
    maintenance: createMaintenance(env),
  })

  const reads: SnapshotReads = {
    getWorkspaceSnapshotHead: async (workspacePath, options) =>
      (await readHead(await ensureSnapshotRepo(workspacePath, options)))?.commit ?? null,
    isEarlierSnapshot: async (workspacePath, earlier, later, options) =>
      isEarlierSnapshot(await ensureSnapshotRepo(workspacePath, options), earlier, later),
    listSnapshotSteps: async (workspacePath, options) =>
      listSnapshotSteps(await ensureSnapshotRepo(workspacePath, options)),
    listSnapshotTree: async (workspacePath, ref, prefix, options) =>
      listSnapshotTree(await ensureSnapshotRepo(workspacePath, options), ref, prefix),
    openSnapshotBlobStream: async (workspacePath, objectId, options) =>
      openSnapshotBlobStream(await ensureSnapshotRepo(workspacePath, options), objectId),
    async *readSnapshotBlobs(workspacePath, objectIds, options) {
      yield* readSnapshotBlobs(await ensureSnapshotRepo(workspacePath, options), objectIds)
    },
    listSnapshotChanges: async (workspacePath, refA, refB, options) =>
      listSnapshotChanges(await ensureSnapshotRepo(workspacePath, options), refA, refB),
    async diffWorkspaceSnapshot(workspacePath, refA, refB, options) {
      const repository = await ensureSnapshotRepo(workspacePath, options)
      const compare = () => diffWorkspaceSnapshot(repository, refA, refB, options)
      return refB ? compare() : withSnapshotLock(resolve(workspacePath), compare)
    },
    listSnapshotIgnoredUnder: async (workspacePath, prefix, options) =>
      listSnapshotIgnoredUnder(await ensureSnapshotRepo(workspacePath, options), prefix),
    readSnapshotCaptureContext: (workspacePath, ref, options) =>
      readSnapshotCaptureContext(getSnapshotStateDir(env, workspacePath, options), ref),
  }

  return {
    ...service,
    ...reads,
    routes: createSnapshotRoutes(env, needs, service),
  }
}
