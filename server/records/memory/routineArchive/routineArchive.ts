import { atFirstUse } from '../../../base/async/atFirstUse.ts'
import type { Environment } from '../../../base/environment.ts'
import { codeOf, messageOf } from '../../../base/errors.ts'
import type { Experiences } from '../experiences/experiences.ts'
import type { GovernanceDatabase } from '../governance/governanceDatabase.ts'
import type { MemorySources } from '../governance/memoryDiff.ts'
import { isMemoryOn, type MemoryServices, type OpenVikingServices } from '../service/memoryServices.ts'
import { createArchiveBinding } from './archiveBinding.ts'
import { createArchiveBreakers } from './archiveBreakers.ts'
import type { ArchiveWork } from './archiveRun.ts'
import { presentRoutineArchive } from './presentRoutineArchive.ts'
import { createCaseNameOf } from './routineCases.ts'
import type { ArchivedWorkspace, ArchiveRow, RoutineArchiveNeeds, RunStore } from './routineRuns.ts'

/**
 * Tells the memory service of every finished run of a routine, and takes over what the service learns from it. All of
 * it is kept in the run databases, so that the next process goes on where this one ends.
 */
export interface RoutineArchive {
  /** Looks every few seconds, until the answered function is called. */
  startRoutineArchive(options: { listWorkspaces(): ArchivedWorkspace[] }): () => void
  presentRoutineArchive(row: ArchiveRow): object
  /** Sessions of runs were deleted. */
  forgetConversations(conversations: { projectName: string; sessionIds: readonly string[] }): Promise<void>
  /** As soon as credentials are there: runs that begin from now on are theirs. */
  noteArchiveBinding(): void
}

const INTERVAL_MS = 2000
const DAY_MS = 24 * 3_600_000
/** So many runs of a workspace in one go; the next look comes soon. */
const MAX_RUNS = 5

export function createRoutineArchive(
  env: Pick<Environment, 'log'>,
  needs: RoutineArchiveNeeds,
  parts: Experiences &
    Pick<MemorySources, 'readArchiveMemoryDiff'> &
    Pick<MemoryServices, 'getOpenVikingServices'>,
  database: GovernanceDatabase,
  { now = Date.now, intervalMs = INTERVAL_MS }: { now?: () => number; intervalMs?: number } = {},
): RoutineArchive {
  const { log } = env
  const breakers = createArchiveBreakers(log)
  const binding = createArchiveBinding(database, now)
  /** Many installations have no memory. */
  const loadSteps = atFirstUse(async () => {
    const { createArchiveRun } = await import('./archiveRun.ts')
    const { createFollowExtraction } = await import('./followExtraction.ts')
    const { createRepairCandidates } = await import('./repairCandidates.ts')
    const caseNameOf = createCaseNameOf(database)
    return {
      archiveRun: createArchiveRun(env, needs, breakers, { ...parts, caseNameOf, now }),
      followExtraction: createFollowExtraction(env, breakers, { ...parts, now }),
      repairCandidates: createRepairCandidates(env, parts),
    }
  })
  /** Without a memory nobody has to hear of it. */
  let paused: string | null = 'memory-disabled'

  function whyPaused(services: OpenVikingServices): string | null {
    if (breakers.archiveReason) return breakers.archiveReason
    if (!isMemoryOn(services)) return 'memory-disabled'
    return services.config.memory.archiveEnabled ? null : 'archive-disabled'
  }

  function notePause(reason: string | null): void {
    if (reason === paused) return
    paused = reason
    if (reason) log.info('[OpenViking] 例行经验归档暂停:', reason)
    else log.info('[OpenViking] 例行经验归档恢复')
  }

  async function publish({ config }: OpenVikingServices, signal: AbortSignal): Promise<void> {
    if (!database.exists()) return
    const { tenantId: accountId, defaultUserId: ovUserId } = config
    try {
      const totals = await parts.publishExperienceCandidates({ accountId, ovUserId }, signal)
      if (totals.checked > totals.deferred) log.info('[OpenViking] 经验候选检查完成:', totals)
    } catch (error) {
      signal.throwIfAborted()
      log.warn('[OpenViking] 经验候选检查失败,下轮再试:', messageOf(error))
    }
  }

  function startRoutineArchive({ listWorkspaces }: { listWorkspaces(): ArchivedWorkspace[] }): () => void {
    const ending = new AbortController()
    const { signal } = ending
    /** Runs on which the last process was working when it ended. */
    const takenOver = new Set<string>()
    let prunedAt = 0
    let isTicking = false

    /** One workspace with a damaged database silences no other. */
    async function inEachWorkspace(
      since: number,
      work: (store: RunStore, workspace: ArchivedWorkspace, assertGoingOn: () => void) => Promise<void>,
    ): Promise<void> {
      for (const workspace of listWorkspaces()) {
        const { projectName, workspacePath } = workspace
        const assertGoingOn = () => {
          signal.throwIfAborted()
          const isHere = listWorkspaces().some((each) => each.projectName === projectName)
          if (!isHere || binding.noteArchiveBinding(parts.getOpenVikingServices()) !== since)
            throw new Departed()
        }
        try {
          if (!needs.routines.hasRunStore(workspacePath)) continue
          await work(needs.routines.getRunStore(workspacePath), workspace, assertGoingOn)
        } catch (error) {
          signal.throwIfAborted()
          if (error instanceof Departed) continue
          log.warn('[OpenViking] 例行归档轮次失败:', { projectName, message: messageOf(error) })
        }
      }
    }

    async function tick(): Promise<void> {
      const services = parts.getOpenVikingServices()
      const since = binding.noteArchiveBinding(services)
      notePause(whyPaused(services))
      if (since === null || !isMemoryOn(services)) return
      const { archiveRun, followExtraction, repairCandidates } = await loadSteps()
      const { client } = services
      const isDaily = now() - prunedAt > DAY_MS
      if (isDaily) prunedAt = now()

      // What was told before is followed also while nothing new is sent.
      await inEachWorkspace(since, async (store, workspace, assertGoingOn) => {
        if (isDaily) store.pruneExperienceArchivePayloads()
        assertGoingOn()
        for (const row of store.claimExtractionFollowUps()) {
          await followExtraction({ store, row, workspace, client, since, signal, assertGoingOn })
        }
      })
      await repairCandidates(client, signal)
      await publish(services, signal)
      if (whyPaused(services)) return

      let isAvailable = true
      await inEachWorkspace(since, async (store, workspace, assertGoingOn) => {
        const lease = takenOver.has(workspace.workspacePath) ? {} : { leaseMs: 0 }
        for (let runs = 0; runs < MAX_RUNS && isAvailable && !breakers.archiveReason; runs++) {
          assertGoingOn()
          const [row] = store.claimExperienceArchives({ limit: 1, ...lease })
          if (!row) break
          const work: ArchiveWork = { store, row, workspace, client, since, signal, assertGoingOn }
          isAvailable = (await archiveRun(work)) !== 'unavailable'
        }
        if (isAvailable) takenOver.add(workspace.workspacePath)
      })
    }

    const look = () => {
      if (isTicking) return
      isTicking = true
      tick()
        .catch((error) => {
          if (!signal.aborted) log.warn('[OpenViking] 例行归档轮次失败:', messageOf(error))
        })
        .finally(() => {
          isTicking = false
        })
    }
    const timer = setInterval(look, intervalMs)
    timer.unref()
    look()
    return () => {
      clearInterval(timer)
      ending.abort()
    }
  }

  return {
    startRoutineArchive,
    presentRoutineArchive: (row) => presentRoutineArchive(row, breakers.archiveReason ?? paused),
    async forgetConversations({ projectName, sessionIds }) {
      const { hasRunStore, getRunStore, listRunStorePaths, releaseRunStore } = needs.routines
      const folder = await needs.catalogue.resolveProjectFullPath(projectName)
      if (!folder || !hasRunStore(folder)) return
      const isInUse = listRunStorePaths().includes(folder)
      try {
        getRunStore(folder).forgetArchivedSessions(sessionIds)
      } catch (error) {
        // A damaged file keeps no conversation from going.
        if (codeOf(error) !== 'RUN_DATABASE_DAMAGED') throw error
      } finally {
        // A workspace that is being deleted has its files closed, so that its folder can be moved.
        if (!isInUse) releaseRunStore(folder)
      }
    },
    noteArchiveBinding() {
      try {
        binding.noteArchiveBinding(parts.getOpenVikingServices())
      } catch (error) {
        // The next look notes it.
        log.warn('[OpenViking] It is not known yet whose runs are archived:', messageOf(error))
      }
    },
  }
}

/** The workspace has gone, or the person whose runs these are. */
class Departed extends Error {}
