/*
 * Makes one check on the extraction that follows an archived run, and either ends it or plans the
 * next look. `check` asks for the task's state, then reads the memory diff of the archive, and
 * `register` turns its entries into candidates. An `Ending` is written to the store with
 * `finishExtraction`; null or an error leads to another check at a growing distance. After an
 * awaited answer `work.assertGoingOn()` runs before anything is written or a breaker is opened.
 */
import { parseJson, recordOf, stringOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Experiences } from '../experiences/experiences.ts'
import { checkExtractionTask, type ExtractionState, type MemorySources } from '../governance/memoryDiff.ts'
import { type ArchiveBreakers, markerInTask } from './archiveBreakers.ts'
import type { ArchiveWork } from './archiveRun.ts'
import { isExperience, toCandidates } from './extractedExperiences.ts'
import { isoOf } from './routineRuns.ts'

/** Looks once whether the service has finished with a run, and takes over what it has extracted. */
export type FollowExtraction = (work: ArchiveWork) => Promise<void>

/**
 * The clock comes in with the stores, so that time limits and backoff can be driven from outside.
 */
type Parts = Pick<MemorySources, 'readArchiveMemoryDiff'> &
  Pick<Experiences, 'recordExperienceCandidates'> & { now(): number }

interface Ending {
  status: 'done' | 'skipped' | 'failed'
  reason?: string
  experienceChanges?: number
  candidates?: number
}

const MAX_EXTRACTION_FOLLOW_MS = 3 * 24 * 3_600_000
const FIRST_BACKOFF_MS = 10_000
const LONGEST_BACKOFF_MS = 3_600_000

/**
 * Zero or one check gives 10 s, two 30 s, three 90 s, six 2430 s. From seven on, 7290 s and more
 * are held to the hour.
 */
const backoffAfter = (checks: number) =>
  Math.min(LONGEST_BACKOFF_MS, FIRST_BACKOFF_MS * 3 ** Math.max(0, checks - 1))

export function createFollowExtraction(
  { log }: Pick<Environment, 'log'>,
  breakers: ArchiveBreakers,
  parts: Parts,
): FollowExtraction {
  /** Null when it isn't over yet. */
  async function check(work: ArchiveWork): Promise<Ending | null> {
    const { row, client, signal, since } = work
    const runId = row.run_id
    const result = recordOf(parseJson(row.result ?? ''))
    const taskId = stringOf(result.taskId)
    const doneAt = Date.parse(row.done_at ?? '')
    // It lies in another person's memory.
    if (doneAt < since) return { status: 'skipped', reason: 'before-this-memory' }
    // The three days count from the end of the archiving, and are looked at before the service is
    // asked. A `done_at` that is absent parses to NaN, for which both comparisons are false, so
    // neither limit applies to it.
    if (parts.now() - doneAt > MAX_EXTRACTION_FOLLOW_MS) {
      log.warn('[OpenViking] 例行经验抽取跟进超期放弃:', { runId, taskId })
      return { status: 'failed', reason: 'extraction-timeout' }
    }
    // Stays 'running' without a task id, which keeps such a run out of the 'missing' branch
    // further down.
    let state: ExtractionState = 'running'
    if (taskId) {
      const { state: found, data } = await checkExtractionTask(client, taskId)
      work.assertGoingOn()
      if (found === 'running') return null
      // The marker is looked for before the failed state: a task that carries one ends as skipped
      // and opens the breaker, even if it is reported as failed.
      const marker = markerInTask(data)
      if (marker) {
        breakers.openArchiveBreaker(marker)
        log.info('[OpenViking] 例行经验抽取被跳过:', { runId, reason: marker })
        return { status: 'skipped', reason: marker }
      }
      if (found === 'failed') return failureOf(runId, taskId, data)
      state = found
    }
    // Without a task, because its answer was lost or it is forgotten, the archive itself tells.
    const archive = {
      client,
      sessionRef: stringOf(result.ovSessionId) || (row.ov_session_id ?? ''),
      archiveUri: stringOf(result.archiveUri),
      runId,
      workspaceId: work.workspace.projectName,
    }
    // The order of these cases matters. An unreadable diff is final when the task is missing.
    // Otherwise a diff that isn't found is looked for again, as is one with any other reason when
    // there was no task to ask. A missing task whose diff can be read still gets registered.
    const { entries, reason } = await parts.readArchiveMemoryDiff(archive, signal)
    work.assertGoingOn()
    if (reason && state === 'missing') return { status: 'failed', reason: 'task-missing' }
    if (reason === 'diff-not-found' || (reason && !taskId)) return null
    if (reason) return { status: 'failed', reason }
    // Only an explicit false marks the trace as incomplete; a result without that flag counts as
    // complete.
    return register(work, entries, recordOf(result.stats).traceComplete !== false)
  }

  function failureOf(runId: string, taskId: string, task: Record<string, unknown> | null): Ending {
    // It has taken the declaration, and can do nothing with it.
    if (/CaseSpec/i.test(JSON.stringify(task?.error ?? ''))) {
      log.warn('[OpenViking] 例行经验抽取拒收案例声明:', { runId, taskId })
      breakers.openDeclarationBreaker('case-spec-rejected')
      return { status: 'failed', reason: 'case-spec-rejected' }
    }
    log.warn('[OpenViking] 例行经验抽取任务失败:', { runId, taskId, status: task?.status })
    return { status: 'failed', reason: 'task-failed' }
  }

  /** Nothing is waited for in here: the workspace can't go before all of it is written. */
  function register(
    { store, row, client, workspace }: ArchiveWork,
    entries: Parameters<typeof toCandidates>[0],
    traceComplete: boolean,
  ): Ending | null {
    const runId = row.run_id
    // The workspace may be another one by now, at the same place.
    if (store.getExperienceArchive(runId)?.extraction_state !== 'pending') return null
    const { tenantId: accountId, defaultUserId: ovUserId } = client.config
    // Without a user id nobody can own the candidates. The list stays empty, yet the changes are
    // counted and the extraction ends as done.
    const candidates = ovUserId
      ? toCandidates(
          entries,
          { accountId, ovUserId },
          {
            workspaceId: workspace.projectName,
            routineId: store.getRun(runId)?.task_id ?? null,
            sourceRunId: runId,
            traceComplete,
            sourceExecution: store.getRunOutcome(runId)?.execution ?? null,
          },
        )
      : []
    const counts = {
      experienceChanges: entries.filter(isExperience).length,
      candidates: parts.recordExperienceCandidates(candidates),
    }
    log.info('[OpenViking] 例行经验抽取完成:', { runId, ...counts, checks: row.extraction_checks })
    return { status: 'done', ...counts }
  }

  return async (work) => {
    const { store, row } = work
    const { run_id: runId, extraction_checks: checks } = row
    // The delay follows from the checks in the row as it was handed in, not from a fresh read.
    const again = () => store.scheduleExtractionCheck(runId, isoOf(parts.now() + backoffAfter(checks)))
    try {
      const ending = await check(work)
      if (ending) store.finishExtraction(runId, { ...ending, checks, at: isoOf(parts.now()) })
      else again()
    } catch (error) {
      // When the work has been called off, this throws out of the handler, so that neither the
      // warning nor another check follows.
      work.assertGoingOn()
      log.warn('[OpenViking] 例行经验抽取跟进失败,稍后再查:', { runId, message: messageOf(error) })
      again()
    }
  }
}
