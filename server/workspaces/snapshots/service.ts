import { EventEmitter, once } from 'node:events'
import { readdir } from 'node:fs/promises'
import { join, relative, resolve } from 'node:path'
import { userWordsOf } from '../../../contracts/conversation/injectedPromptContext.ts'
import type { Telemetry } from '../../agent/progress/index.ts'
import { functionsAtFirstUse } from '../../base/async/atFirstUse.ts'
import type { Environment } from '../../base/environment.ts'
import { codeOf, messageOf } from '../../base/errors.ts'
import { pathExists } from '../../base/files/pathExists.ts'
import { areNested } from '../../base/files/pathInside.ts'
import { ownersFor } from '../../base/installation/multiUserMode.ts'
import type { Deliveries } from '../../records/deliveries/index.ts'
import type { Catalogue } from '../catalogue/index.ts'
import type { Files } from '../files/index.ts'
import { RUN_REASONS, sanitizeLabel } from './commitSubject.ts'
import { type DiffSummary, diffWorkspaceSnapshot, type FilePatch, getSnapshotFilePatch } from './diff.ts'
import { diskFull, lockTimeout, projectNotFound, targetRefRequired } from './errors.ts'
import { describeListed, describeRecord, getFileHistory, type RunWords, readHistory } from './history.ts'
import type { Maintenance } from './maintenance.ts'
import { type FileBytes, type FileText, getFileAtRef, getFileBytesAtRef } from './readFiles.ts'
import { type EnsureSnapshotRepo, getSnapshotRepoDir, type SnapshotRepository } from './repository.ts'
import type { RestoreResult } from './restoreFile.ts'
import type { FoundRollback, RollbackResult } from './rollback.ts'
import {
  type RotationOptions,
  type RotationResult,
  removeSnapshotState,
  rotateSnapshotRepoIfNeeded,
} from './rotation.ts'
import type { SnapshotLock } from './snapshotLock.ts'
import { readHead } from './staging.ts'
import { type SnapshotInTime, type TimeToTake, takeInTime } from './takeInTime.ts'
import {
  createWorkspaceSnapshot,
  type SnapshotCause,
  type TakeSnapshotOptions,
  warmWorkspaceSnapshotRepo,
} from './takeSnapshot.ts'
import { readUnfinished } from './unfinished.ts'
import { withoutLinks } from './workspacePaths.ts'

export interface ServiceNeeds {
  catalogue: Pick<Catalogue, 'resolveProjectFullPath' | 'findProjectByName'>
  runs: {
    /** The agent runs of this process, with the workspace that each belongs to. */
    listActiveConversations(): {
      aliases?: readonly string[]
      projectName?: string | null
      projectPath?: string | null
    }[]
  }
  deliveries: Pick<
    Deliveries,
    'capturePublicationBaseline' | 'isHeldByUndo' | 'sealSnapshotInputsBeforeRotation' | 'untilUndosEnd'
  >
  files: Pick<Files, 'clearProjectFileCache' | 'reconcileFilesAfterRestore'>
  progress: { telemetry: Pick<Telemetry, 'listRecentRuns'> }
  versions: {
    persistUnstoredVersionsBeforeRotation(options: {
      workspaceId: string
      workspacePath: string
      readSnapshotBytes(version: { ref: string; relPath: string; maxBytes?: number }): Promise<FileBytes>
    }): Promise<unknown>
    /** Never fails. */
    followUnseenChanges(step: {
      workspaceId: string
      workspacePath: string
      formerRef: string | null
      ref: string
    }): Promise<void>
  }
}

interface SnapshotProject {
  name: string
  fullPath: string
}

type CreateOptions = Omit<TakeSnapshotOptions, 'captureContext' | 'patienceMs'> & TimeToTake

/** The paths of the warnings are relative to the workspace. */
interface ProjectRollback extends Omit<RollbackResult, 'warnings'> {
  warnings: { path: string; dirty: boolean; error: string | null }[]
}

interface Reader {
  /** Who reads it, and finds their own words there. */
  userId?: string | undefined
}

/** The protection points of a workspace, which everybody names by its key. */
export interface WorkspaceSnapshotService {
  getProjectByName(projectName: string): Promise<SnapshotProject>
  createSnapshot(projectName: string, options?: CreateOptions): Promise<SnapshotInTime>
  /** The point before or after an agent run; without a change the last one stands for it. */
  createRunSnapshot(
    projectName: string,
    options: SnapshotCause & { phase?: 'pre' | 'post'; limitMs?: number },
  ): Promise<SnapshotInTime>
  /** The newest protection point, or null. */
  headRef(projectName: string): Promise<string | null>
  /** Reads the whole workspace ahead of the first point, which then only has to look for changes. */
  warmSnapshotRepo(projectName: string): Promise<{ workspacePath: string; repoDir: string }>
  /** From a protection point to `base`, or to the workspace as it is now. */
  diffSnapshot(
    projectName: string,
    ref: string,
    options?: { base?: string | null | undefined; maxFiles?: number | undefined },
  ): Promise<DiffSummary>
  fileHistory(
    projectName: string,
    filePath: string,
    options?: { limit?: number | undefined } & Reader,
  ): Promise<ReturnType<typeof describeRecord>[]>
  fileAtRef(
    projectName: string,
    ref: string,
    filePath: string,
    options?: { maxBytes?: number },
  ): Promise<FileText>
  fileBytesAtRef(
    projectName: string,
    ref: string,
    filePath: string,
    options?: { maxBytes?: number },
  ): Promise<FileBytes>
  filePatch(
    projectName: string,
    olderRef: string,
    newerRef: string,
    filePath: string,
    options?: { maxBytes?: number },
  ): Promise<FilePatch>
  restoreFile(
    projectName: string,
    ref: string,
    filePath: string,
    options?: SnapshotCause,
  ): Promise<RestoreResult>
  /** Nothing is moved while an agent works in the workspace: its run still needs the older points. */
  rotateIfNeeded(projectName: string, options?: RotationOptions): Promise<RotationResult>
  /** For the end of every run: looks only once a day, and never fails. */
  rotateDaily(projectName: string): Promise<void>
  /** Refuses like a busy workspace while an agent works there: whoever takes files back would take its latest, too. */
  assertNobodyAtWork(projectName: string): Promise<void>
  /** Refuses in the same way, but for the agent that goes back itself. What fails has changed no file. */
  rollbackSnapshot(
    projectName: string,
    targetRef: string,
    options?: SnapshotCause & { reason?: string | null },
  ): Promise<ProjectRollback>
  /**
   * With the folder of a workspace its protection points go: a new one of that name must not inherit them. While they
   * are busy this fails, and the folder isn't touched.
   */
  forgetProtectionPoints(
    projectName: string,
    fullPath: string,
    removeFolder: () => Promise<void>,
  ): Promise<void>
  /** For whoever gives the workspace another name: nobody reads or writes its protection points meanwhile. */
  whileAtRest<T>(projectName: string, fullPath: string, work: () => Promise<T>): Promise<T>
  /** What came of a rollback whose process was killed; one that lies half done is finished first. */
  findRollback(
    projectName: string,
    rollback: { targetRef: string; headBefore: string | null },
  ): Promise<FoundRollback | null>
  /** For whoever undoes runs: protection points that wait for the end of an undo are taken now. */
  noteUndoEnded(projectName: string): void
  /** Brings every workspace into one state in which the last process was ended while files were being put back. */
  finishRollbacks(): Promise<void>
  listSnapshots(
    projectName: string,
    options?: { limit?: number | undefined } & Reader,
  ): Promise<ReturnType<typeof describeListed>[]>
}

/** Where a protection point is taken, and the one before it. */
interface Begun {
  workspacePath: string
  formerRef: string | null
}

interface Parts {
  ensureSnapshotRepo: EnsureSnapshotRepo
  withSnapshotLock: SnapshotLock
  maintenance: Maintenance
}

/** Rarely does anybody go back. */
const goingBack = functionsAtFirstUse(async () => ({
  ...(await import('./rollback.ts')),
  ...(await import('./restoreFile.ts')),
}))

const DEFAULT_LIMIT = 50
const MAX_LIMIT = 200
const UNDO_LIMIT_MS = 60_000

export function createSnapshotService(
  env: Environment,
  needs: ServiceNeeds,
  { ensureSnapshotRepo, withSnapshotLock, maintenance }: Parts,
): WorkspaceSnapshotService {
  /** The day on which each workspace's repository was last looked at. */
  const lastRotations = new Map<string, string>()
  /** The folders whose files are being put back, with the end of that. */
  const puttingBack = new Map<string, Promise<unknown>>()

  async function getProjectByName(projectName: string): Promise<SnapshotProject> {
    const { catalogue } = needs
    const fullPath =
      (await catalogue.resolveProjectFullPath(projectName)) ??
      (await catalogue.findProjectByName(projectName))?.fullPath
    if (!fullPath) throw projectNotFound()
    // Also the name of the workspace's lock.
    return { name: projectName, fullPath: resolve(fullPath) }
  }

  const isAtWork = ({ name, fullPath }: SnapshotProject, except?: string | null) =>
    needs.runs
      .listActiveConversations()
      .filter(({ aliases }) => !except || !aliases?.includes(except))
      .some((run) => run.projectName === name || (run.projectPath && areNested(run.projectPath, fullPath)))

  const optionsOf = (projectName: string) => ({ snapshotStateDir: env.paths.getProjectStateDir(projectName) })

  async function openProject(projectName: string): Promise<SnapshotRepository> {
    const { fullPath } = await getProjectByName(projectName)
    return ensureSnapshotRepo(fullPath, optionsOf(projectName))
  }

  async function measured<T>(action: string, work: () => Promise<T>): Promise<T> {
    const startedAt = Date.now()
    env.metrics.incrementMetric('workspace_snapshot.request', { action })
    try {
      const result = await work()
      env.metrics.incrementMetric('workspace_snapshot.success', { action })
      return result
    } catch (error) {
      env.metrics.incrementMetric('workspace_snapshot.failure', { action })
      throw error
    } finally {
      env.metrics.recordTiming('workspace_snapshot', startedAt, { action })
    }
  }

  /** Alone in the workspace, which may have been deleted while this waited. */
  const alone = <T>(fullPath: string, work: () => Promise<T>) =>
    withSnapshotLock(fullPath, async () => {
      if (!(await pathExists(fullPath))) throw projectNotFound()
      return work()
    })

  /** Runs what writes to the repository: alone, and measured under the action's name. */
  async function writing<T>(
    projectName: string,
    action: string,
    work: (repository: SnapshotRepository) => Promise<T>,
    signal?: AbortSignal,
  ): Promise<T> {
    const { fullPath } = await getProjectByName(projectName)
    return measured(action, () =>
      alone(fullPath, async () => {
        await finishLeftRollback(projectName, fullPath)
        signal?.throwIfAborted()
        try {
          return await work(await ensureSnapshotRepo(fullPath, { ...optionsOf(projectName), signal }))
        } catch (error) {
          throw codeOf(error) === 'ENOSPC' ? diskFull(error) : error
        }
      }),
    )
  }

  /** No run begins there until the answer is called. */
  function holdRuns(fullPath: string): () => void {
    const { promise, resolve } = Promise.withResolvers<void>()
    puttingBack.set(fullPath, promise)
    return () => {
      puttingBack.delete(fullPath)
      resolve()
    }
  }

  /** Whoever writes among files that are being put back would lose it. After a kill some still have to be. */
  async function untilFilesAreBack(projectName: string, fullPath: string): Promise<void> {
    const around = [...puttingBack].filter(([folder]) => areNested(folder, fullPath))
    await Promise.all(around.map(([, end]) => end))
    if (!(await readUnfinished(optionsOf(projectName).snapshotStateDir))) return
    await writing(projectName, 'rollback', async () => {}).catch(() => {})
    await puttingBack.get(fullPath)
  }

  /** Otherwise the next point would hold files of two states. */
  async function finishLeftRollback(projectName: string, fullPath: string): Promise<void> {
    const options = optionsOf(projectName)
    if (!(await readUnfinished(options.snapshotStateDir))) return
    const release = holdRuns(fullPath)
    try {
      await goingBack.finishRollback(env, await ensureSnapshotRepo(fullPath, options))
    } finally {
      release()
    }
    needs.files.clearProjectFileCache(projectName)
    needs.files.reconcileFilesAfterRestore(projectName)
  }

  const takeSnapshot = (
    projectName: string,
    options: TakeSnapshotOptions,
    { signal, begun }: { signal: AbortSignal | undefined; begun: Begun[] },
  ) =>
    writing(
      projectName,
      'create',
      async (repository) => {
        const formerRef = (await readHead(repository))?.commit ?? null
        begun.push({ workspacePath: repository.workspacePath, formerRef })
        const result = await createWorkspaceSnapshot(repository, {
          ...options,
          actor: sanitizeLabel(options.actor) || 'system',
          reason: sanitizeLabel(options.reason) || 'snapshot',
          captureContext: { delivery: needs.deliveries.capturePublicationBaseline(projectName) },
        })
        if (result.committed) maintenance.start(repository.repoDir)
        return result
      },
      signal,
    )

  /** Nobody goes on with a repository that is removed, or lies elsewhere from now on. */
  async function letGo(projectName: string, fullPath: string): Promise<void> {
    const repoDir = getSnapshotRepoDir(env.paths.getProjectStateDir(projectName))
    await maintenance.stop(repoDir)
    if (!(await pathExists(repoDir))) return
    const repository = await ensureSnapshotRepo(fullPath, optionsOf(projectName)).catch((error) => {
      // A kill has cut its removal off: nobody reads there any more.
      if (codeOf(error) === 'PROJECT_NOT_FOUND') return null
      throw error
    })
    // What is still being read would come back.
    await repository?.large.atRest()
    if (repository) repository.memory.checkedTree = null
  }

  const endsOfUndos = new EventEmitter().setMaxListeners(0)

  /** An undo has the workspace for itself, and needs its lock: whoever holds that must not wait here. */
  async function afterUndo<T>(projectName: string, take: () => Promise<T>): Promise<T> {
    const limit = AbortSignal.timeout(UNDO_LIMIT_MS)
    for (;;) {
      while (needs.deliveries.isHeldByUndo(projectName) && !limit.aborted) {
        await once(endsOfUndos, projectName, { signal: limit }).catch(() => {})
      }
      try {
        return await take()
      } catch (error) {
        // It has begun while this waited for the lock.
        if (codeOf(error) !== 'DELIVERY_SOURCE_UNSTABLE' || limit.aborted) throw error
      }
    }
  }

  function wordsOf(projectName: string, userId: string | undefined): RunWords {
    if (!userId) return new Map()
    try {
      const { listRecentRuns } = needs.progress.telemetry
      // Routines may run in nobody's name.
      const runs = [...ownersFor(env.variables, userId)].flatMap((owner) =>
        listRecentRuns({ projectName, userId: owner, includeSnippets: true, limit: MAX_LIMIT }),
      )
      // Older records hold the host's own prompts.
      const wordsIn = (snippet: unknown) => sanitizeLabel(userWordsOf(snippet))
      return new Map(runs.map(({ runId, userMessageSnippet }) => [runId, wordsIn(userMessageSnippet)]))
    } catch {
      // The points are there without them.
      return new Map()
    }
  }

  const service: WorkspaceSnapshotService = {
    getProjectByName,

    async createSnapshot(projectName, { items, limitMs, ...options } = {}) {
      const { fullPath } = await getProjectByName(projectName)
      const begun: Begun[] = []
      const taken = await takeInTime(
        ({ patienceMs, signal }) =>
          afterUndo(projectName, () =>
            takeSnapshot(projectName, { ...options, patienceMs }, { signal, begun }),
          ),
        { items: items && (await withoutLinks(fullPath, items)), limitMs, origin: options.origin },
      )
      // At the end of a run its own changes are told apart.
      if (taken.committed && options.origin !== 'run-post') {
        const step = { ...begun[0]!, workspaceId: projectName, ref: taken.commitId }
        await needs.versions.followUnseenChanges(step)
      }
      return taken
    },

    async createRunSnapshot(projectName, { phase, ...options }) {
      const isEnd = phase === 'post'
      const { fullPath } = await getProjectByName(projectName)
      // A run that doesn't get its point in time begins without it.
      if (!isEnd) await untilFilesAreBack(projectName, fullPath)
      return measured(isEnd ? 'run_post' : 'run_pre', () =>
        service.createSnapshot(projectName, {
          ...options,
          // What was said stays in the conversation: the next owner of the workspace reads these points, too.
          reason: RUN_REASONS[isEnd ? 'run-post' : 'run-pre'],
          origin: isEnd ? 'run-post' : 'run-pre',
          allowFirst: !isEnd,
        }),
      )
    },

    headRef: async (projectName) => (await readHead(await openProject(projectName)))?.commit ?? null,

    async warmSnapshotRepo(projectName) {
      const { fullPath } = await getProjectByName(projectName)
      return alone(fullPath, async () =>
        warmWorkspaceSnapshotRepo(await ensureSnapshotRepo(fullPath, optionsOf(projectName))),
      )
    },

    diffSnapshot: (projectName, ref, { base, maxFiles } = {}) =>
      writing(projectName, 'diff', (repository) =>
        diffWorkspaceSnapshot(repository, ref, base, { maxFiles }),
      ),

    async fileHistory(projectName, filePath, { userId, ...options } = {}) {
      const records = await getFileHistory(await openProject(projectName), filePath, options)
      const words = wordsOf(projectName, userId)
      return records.map((record) => describeRecord(record, words))
    },

    fileAtRef: async (projectName, ref, filePath, options) =>
      getFileAtRef(await openProject(projectName), ref, filePath, options),

    fileBytesAtRef: async (projectName, ref, filePath, options) =>
      getFileBytesAtRef(await openProject(projectName), ref, filePath, options),

    filePatch: async (projectName, olderRef, newerRef, filePath, options) =>
      getSnapshotFilePatch(await openProject(projectName), olderRef, newerRef, filePath, options),

    restoreFile: (projectName, ref, filePath, options = {}) =>
      writing(projectName, 'restore_file', (repository) =>
        goingBack.restoreFileFromSnapshot(env, repository, ref, filePath, {
          ...options,
          projectName,
          actor: sanitizeLabel(options.actor) || 'system',
        }),
      ),

    async rotateIfNeeded(projectName, options) {
      const project = await getProjectByName(projectName)
      const { fullPath } = project
      return measured('rotate', () =>
        alone(fullPath, () => {
          const captureContext: { delivery: unknown } = { delivery: null }
          return rotateSnapshotRepoIfNeeded(env, ensureSnapshotRepo, maintenance, fullPath, {
            async beforeRotate({ workspacePath }) {
              await needs.deliveries.sealSnapshotInputsBeforeRotation(projectName, workspacePath)
              // An undo that has to be finished later needs its points where they are.
              captureContext.delivery = needs.deliveries.capturePublicationBaseline(projectName)
              const repository = await ensureSnapshotRepo(workspacePath, optionsOf(projectName))
              await needs.versions.persistUnstoredVersionsBeforeRotation({
                workspaceId: projectName,
                workspacePath,
                // The lock is held here: another way through this service would wait for itself.
                readSnapshotBytes: ({ ref, relPath, maxBytes }) =>
                  getFileBytesAtRef(repository, ref, relPath, { maxBytes }),
              })
            },
            captureContext,
            ...options,
            ...(isAtWork(project) && {
              maxCommits: Number.POSITIVE_INFINITY,
              maxRepoBytes: Number.POSITIVE_INFINITY,
            }),
            ...optionsOf(projectName),
          })
        }),
      )
    },

    async rotateDaily(projectName) {
      const today = new Date().toDateString()
      if (lastRotations.get(projectName) === today) return
      try {
        if (isAtWork(await getProjectByName(projectName))) return
        lastRotations.set(projectName, today)
        await service.rotateIfNeeded(projectName)
      } catch (error) {
        env.log.warn('[SnapshotRotate] the repository stays as it is:', projectName, messageOf(error))
      }
    },

    async assertNobodyAtWork(projectName) {
      if (isAtWork(await getProjectByName(projectName))) throw lockTimeout()
    },

    async rollbackSnapshot(projectName, targetRef, options = {}) {
      if (!targetRef) throw targetRefRequired()
      const project = await getProjectByName(projectName)
      const ownSession = options.origin === 'agent' ? options.sessionId : null
      return writing(projectName, 'rollback', async (repository) => {
        let release = () => {}
        const result = await goingBack
          .rollbackWorkspaceSnapshot(env, repository, targetRef, {
            ...options,
            projectName,
            actor: sanitizeLabel(options.actor) || 'system',
            reason: sanitizeLabel(options.reason) || 'rollback',
            beforeFirstFile() {
              if (isAtWork(project, ownSession)) throw lockTimeout()
              release = holdRuns(project.fullPath)
            },
          })
          .finally(() => release())
        const warnings = result.warnings.map(({ path, dirty, error = null }) => ({
          path: relative(repository.workspacePath, path) || '.',
          dirty,
          error,
        }))
        return { ...result, warnings }
      })
    },

    async forgetProtectionPoints(projectName, fullPath, removeFolder) {
      await needs.deliveries.untilUndosEnd(projectName)
      await withSnapshotLock(resolve(fullPath), async () => {
        await removeFolder()
        await letGo(projectName, fullPath)
        await removeSnapshotState(env.paths.getProjectStateDir(projectName))
      })
    },

    async whileAtRest(projectName, fullPath, work) {
      await needs.deliveries.untilUndosEnd(projectName)
      return withSnapshotLock(resolve(fullPath), async () => {
        await letGo(projectName, fullPath)
        return work()
      })
    },

    findRollback: (projectName, rollback) =>
      writing(projectName, 'rollback', (repository) => goingBack.findRollback(repository, rollback)),

    noteUndoEnded: (projectName) => void endsOfUndos.emit(projectName),

    async finishRollbacks() {
      const projectsDir = env.paths.getSystemProjectsDir()
      for (const name of await readdir(projectsDir)) {
        const projectName = (await readUnfinished(join(projectsDir, name)).catch(() => null))?.projectName
        if (!projectName) continue
        await writing(projectName, 'rollback', async () => {}).catch((error) =>
          env.log.error('[Snapshots] a rollback could not be finished:', projectName, messageOf(error)),
        )
      }
    },

    async listSnapshots(projectName, { limit, userId } = {}) {
      const repository = await openProject(projectName)
      const wanted = Number.isInteger(limit) ? Math.min(Math.max(limit!, 1), MAX_LIMIT) : DEFAULT_LIMIT
      // A repository without a protection point has no log.
      const records = await measured('list', () => readHistory(repository, wanted)).catch(() => [])
      const words = wordsOf(projectName, userId)
      return records.map((record) => describeListed(record, words))
    },
  }
  return service
}
