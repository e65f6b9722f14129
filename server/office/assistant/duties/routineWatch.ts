/*
 * Carries the routines' failed and missed runs into the assistant's facts, then judges from them
 * whether the user must hear. `reconcile` comes first: it reads the pending events of the run
 * stores, keeps one fact per run and notes where the routine lives. Later questions find that
 * place through the work's `catalogId`, and read the task file and the run history afresh, so a
 * repaired or disabled routine changes the answer without a new event. The sweep asks
 * `mustReason`, `isResolved` and `throttle`; `inspect` gathers the details, and `noticeView` words
 * the fallback notice.
 */
import { randomUUID } from 'node:crypto'
import { type EnterpriseEvent, eventTypes } from '../../../../contracts/events/enterpriseEvents.ts'
import { parseEvent } from '../../../../contracts/events/parseEvent.ts'
import { isEnabled, type Routine } from '../../../../contracts/routines/routine.ts'
import { isJsonObject, recordOf } from '../../../base/data/jsonValues.ts'
import { insertRow } from '../../../base/data/preparedStatements.ts'
import { messageOf } from '../../../base/errors.ts'
import { readSmallFileSync } from '../../../base/files/readSmallFile.ts'
import type { Log } from '../../../base/log.ts'
import { firstCharacters } from '../../../base/text/clipText.ts'
import type { Identity } from '../../../host/identity/index.ts'
import type { Catalogue, Workspace } from '../../../workspaces/catalogue/index.ts'
import { getTasksFilePath } from '../../routines/definitions/tasksFile.ts'
import type { Routines, RunStore } from '../../routines/index.ts'
import type { Agreements } from './agreements.ts'
import type { DutyWork, Throttled, WakingDuty } from './duty.ts'
import type { Facts } from './facts.ts'
import type { ProactiveDatabase } from './proactiveDatabase.ts'

export interface RoutineWatchNeeds {
  catalogue: Pick<Catalogue, 'listProjectsMetadata'>
  identity: Pick<Identity, 'assertCurrentEpoch' | 'localScope'>
  routines: Pick<Routines, 'getRunStore' | 'listRunStorePaths'>
}

/**
 * One row of `mivo_routine_locations`. It lets a work be traced back to a folder and a routine
 * without reading its facts.
 */
interface Location {
  /** Also the subject of its facts. */
  subjectKey: string
  workspaceId: string
  routineId: string
  workspacePath: string
  projectName: string | null
  workspaceName: string | null
  updatedAt: string
}

type LocalScope = NonNullable<ReturnType<Identity['localScope']>>
type PendingEvent = ReturnType<RunStore['listPendingRoutineEvents']>[number]
type RoutineFact = Extract<EnterpriseEvent, { subject: { kind: 'routine-run' } }>

export const ROUTINE_DUTY = 'routine-watch'
/**
 * Taken by position, the fifth and sixth entries of `eventTypes`. Reordering that list changes
 * what this duty listens for and what `toFact` writes.
 */
const [, , , , RUN_FAILED, RUN_MISSED] = eventTypes
const ROUTINE_WAKE_PER_ROUTINE_MS = 24 * 60 * 60_000
const ROUTINE_WAKES_PER_HOUR = 5
const HOUR_MS = 60 * 60_000
const INSPECTED_FACTS = 10
/**
 * Alert contents that have a plain meaning; `describeRuns` reports other contents as 'not_bound'.
 */
const ALERTS: Readonly<Record<string, string>> = {
  'failure-email-sent': 'sent',
  'failure-email-failed': 'failed',
}

/** Routines run when nobody watches: the user hears of one that fails for good, as long as it hasn't run well again. */
export function createRoutineWatchDuty(
  log: Log,
  needs: RoutineWatchNeeds,
  { prepare, inTransaction }: ProactiveDatabase,
  facts: Pick<Facts, 'keepFact' | 'latestFact' | 'readFacts'>,
  { describeAgreements }: Pick<Agreements, 'describeAgreements'>,
): WakingDuty {
  const latest = (work: DutyWork) => facts.latestFact<RoutineFact>(work)

  /** Null when the workspace was archived or is away: nothing runs there. */
  function locate({ catalogId }: Pick<DutyWork, 'catalogId'>): Location | null {
    // `keep` writes the same string as the fact's `catalogId` and as this row's `subjectKey`,
    // which is what makes the lookup work.
    const location = prepare<Location>('SELECT * FROM mivo_routine_locations WHERE subjectKey = ?').get(
      catalogId,
    )
    // The row outlives its workspace, so the path is checked against the run stores listed now.
    return location && needs.routines.listRunStorePaths().includes(location.workspacePath) ? location : null
  }

  /** As it stands now; people change the file by hand. */
  function readDefinition({ workspacePath, routineId }: Location): Partial<Routine> | null {
    try {
      const { tasks } = recordOf(JSON.parse(readSmallFileSync(getTasksFilePath(workspacePath))))
      // Ids are compared as text, since a hand-written file may hold a number: an id of 7 still
      // matches the routine '7'.
      const found = Array.isArray(tasks)
        ? tasks.find((task) => isJsonObject(task) && String(task.id) === routineId)
        : null
      return (found as Partial<Routine> | undefined) ?? null
    } catch {
      // A missing file and broken JSON look the same as a deleted routine, so `mustReason` finds
      // no reason while that lasts.
      return null
    }
  }

  /** What can't be read hasn't recovered: the user would rather hear once more. */
  function hasRecovered({ workspacePath, routineId }: Location, since: string): boolean {
    try {
      const store = needs.routines.getRunStore(workspacePath)
      const [run] = store.listRuns({ taskId: routineId, status: 'success', limit: 1 })
      // A run without an end counts from when it was queued. The comparison is of strings, so both
      // times need the same sortable format. With a failure at 09:00, a success at 09:30 or at
      // exactly 09:00 is a recovery, one at 08:30 isn't.
      return run !== undefined && (run.finished_at ?? run.queued_at) >= since
    } catch {
      return false
    }
  }

  /** Null for what can never be a fact. */
  function toFact({ runId, kind, payload, createdAt }: PendingEvent, scope: LocalScope): RoutineFact | null {
    try {
      // A second attempt at the same run draws a new `eventId`; what stays the same is the key
      // that `keep` builds from the run.
      return parseEvent({
        eventId: randomUUID(),
        type: kind === 'missed' ? RUN_MISSED : RUN_FAILED,
        schemaVersion: 1,
        source: 'tembry',
        // It may have waited here for days.
        occurredAt: createdAt,
        scope,
        subject: { kind: 'routine-run', id: runId, revision: '1' },
        correlationId: randomUUID(),
        causationId: null,
        data: factDataOf(kind, recordOf(payload)),
      }) as RoutineFact
    } catch (error) {
      // The null makes the caller skip `keep` but still mark the event as forwarded, so a
      // malformed one doesn't come back at each beat.
      log.warn('[MivoRoutine] invalid routine event dropped', runId, messageOf(error))
      return null
    }
  }

  function keep(event: RoutineFact, { fullPath, name, displayName }: Workspace, localEpoch: string): void {
    const { workspaceId, routineId, runId } = event.data
    // Two folders can have one name; the workspace's key is its own.
    const subjectKey = `${name}:${routineId}`
    // Fact and location are written together. A fact without its location would leave `locate`
    // with null, and the failure would give no reason to tell the user.
    inTransaction(() => {
      // Built from the epoch, the duty and the run alone, so forwarding a run twice gives the same
      // key.
      const key = `${localEpoch}/${ROUTINE_DUTY}/${runId}`
      facts.keepFact({ event, key, dutyId: ROUTINE_DUTY, catalogId: subjectKey }, localEpoch)
      const location = {
        subjectKey,
        workspaceId,
        routineId,
        workspacePath: fullPath,
        projectName: name,
        workspaceName: displayName || name,
        updatedAt: new Date().toISOString(),
      }
      // Replaces the routine's earlier row, so a moved folder or a new display name takes effect
      // with its next event.
      insertRow<Location>(prepare, 'mivo_routine_locations', location, 'INSERT OR REPLACE')
    })
  }

  // Moves pending events into facts. An event is marked as forwarded after its fact is kept, so an
  // interruption means a repetition and not a loss.
  async function forwardRoutineEvents(localEpoch: string): Promise<void> {
    needs.identity.assertCurrentEpoch(localEpoch)
    const waiting = needs.routines.listRunStorePaths().flatMap((path) => {
      try {
        const store = needs.routines.getRunStore(path)
        const events = store.listPendingRoutineEvents()
        return events.length > 0 ? [{ path, store, events }] : []
      } catch {
        // The workspace is gone, or its runs can't be read, which whoever runs them tells.
        return []
      }
    })
    // Spares the catalogue a query on quiet beats.
    if (waiting.length === 0) return
    const workspaces = await needs.catalogue.listProjectsMetadata()
    const scope = needs.identity.localScope()
    // Nothing has been marked yet, so the events wait in their stores until there is a scope.
    if (!scope) return
    for (const { path, store, events } of waiting) {
      const workspace = workspaces.find(({ fullPath }) => fullPath === path)
      // Events of a folder that the catalogue doesn't list stay pending and are tried again at the
      // next beat.
      if (!workspace) continue
      for (const event of events) {
        const fact = toFact(event, scope)
        if (fact) keep(fact, workspace, localEpoch)
        // After a kill in between, the run is known already.
        store.markRoutineEventForwarded(event.runId)
      }
    }
  }

  return {
    id: ROUTINE_DUTY,
    version: 'routine-watch/1.0',
    displayName: '例行工作 · Oza',
    promptFile: 'mivo-duty-routine-watch.md',
    eventTypes: [RUN_FAILED, RUN_MISSED],
    defaultPrompt: '本人的例行工作出现异常（运行失败或错过执行）。请查询当前工作，调查影响并作出沟通决定。',
    mustPrompt:
      '【本工作属于必达】本人的例行工作运行失败或错过执行，且之后还没有成功跑过，用户需要知道。调查后选择 contact（已有约定时可 defer），不能选择 silent。',
    mustRejection:
      '本工作属于必达：例行工作出现异常且尚未恢复，用户需要知道。不能选择 silent，请选择 contact（已有约定时可选 defer）',
    resolvedPrompt:
      '这项例行工作已经恢复（异常之后有一次成功运行）。查询当前工作，在原会话用一句话说明已恢复；不要重复之前的失败细节，不要追问。',
    // Failures come in batches, and there are only a few records to read.
    timeoutMs: 180_000,
    reconcile: forwardRoutineEvents,
    // One key for the whole duty: the sweep hangs a single notice on it that counts the works held
    // back.
    summaryKey: (localEpoch) => `${localEpoch}/routines/${ROUTINE_DUTY}`,

    // Two limits on waking: one wake per work within 24 hours, and five per hour for the duty as a
    // whole. A work that woke three hours ago gets 'recent'. Another that hasn't woken gets
    // 'quota' if five wakes fell within the last hour, and null, meaning go ahead, if there were
    // four.
    throttle(workKey, now): Throttled | null {
      const since = (duration: number) => new Date(now - duration).toISOString()
      // Both figures come from one pass over the last day. Wakes with a colon in their input ids
      // don't count; the UUIDs from `toFact` have none. An aggregate without GROUP BY yields a row
      // even when nothing matches, hence the `!` at the end.
      const { latestAt, inLastHour } = prepare<{ latestAt: string | null; inLastHour: number }>(
        `SELECT MAX(createdAt) FILTER (WHERE workKey = @workKey) AS latestAt,
           COUNT(*) FILTER (WHERE createdAt >= @hourAgo) AS inLastHour
         FROM mivo_wakes JOIN mivo_work USING (workKey)
         WHERE dutyId = '${ROUTINE_DUTY}' AND createdAt > @dayAgo AND mivo_wakes.inputEventIds NOT LIKE '%:%'`,
      ).get({ workKey, hourAgo: since(HOUR_MS), dayAgo: since(ROUTINE_WAKE_PER_ROUTINE_MS) })!
      if (latestAt !== null) return 'recent'
      return inLastHour < ROUTINE_WAKES_PER_HOUR ? null : 'quota'
    },

    mustReason(work) {
      // A work that the user has closed is treated like one without a place, which ends the chain
      // below before anything is read.
      const location = work.userClosedAt ? null : locate(work)
      const fact = location && latest(work)
      const definition = location && readDefinition(location)
      // Whoever has stopped or deleted it isn't kept from anything.
      if (!fact || !definition || !isEnabled(definition as Routine)) return null
      // Measured from the latest fact: after a failure at 09:00, a success at 09:30 and another
      // failure at 10:00, the reason stands again.
      return hasRecovered(location, fact.occurredAt) ? null : 'blocked_work'
    },

    // Stricter than `mustReason` being null. A routine that was disabled or deleted also loses its
    // reason, but the sweep announces a recovery only if a run has succeeded since.
    isResolved(work) {
      const location = locate(work)
      const fact = latest(work)
      return location !== null && fact !== null && hasRecovered(location, fact.occurredAt)
    },

    inspect(work) {
      needs.identity.assertCurrentEpoch(work.localEpoch)
      // The newest ten ids, taken from the end of the list, bound what the model gets to read.
      const known = facts.readFacts<RoutineFact>(work.inputEventIds.slice(-INSPECTED_FACTS))
      // If none of those ids leads to a fact, the latest one kept for the work stands in.
      const fact = known.at(-1) ?? latest(work)
      const location = locate(work)
      const definition = location && readDefinition(location)
      const routineId = fact?.data.routineId ?? null
      return {
        work: { state: work.state, nextWakeAt: work.nextWakeAt },
        routine: definition
          ? {
              name: definition.name || routineId,
              enabled: isEnabled(definition as Routine),
              output: definition.output?.type ?? null,
              schedule: definition.schedule ?? null,
            }
          : { id: routineId, missing: true },
        workspace: location?.workspaceName ?? null,
        occurrences: known.map(describeFact),
        ...(location && fact
          ? describeRuns(needs.routines.getRunStore(location.workspacePath), location.routineId, fact)
          : { failedRun: null, latestRun: null, failureAlertEmail: null }),
        recovered: location !== null && fact !== null && hasRecovered(location, fact.occurredAt),
        agreements: describeAgreements(work.workKey),
      }
    },

    subjectName(work) {
      const location = locate(work)
      // An unreadable or empty name becomes null, for which `noticeView` has its own wording.
      return firstCharacters((location && readDefinition(location)?.name) ?? '', 64) || null
    },

    noticeView({ reasonCode, subjectName }, work) {
      // Here `subjectName` carries a number: the sweep passes how many works are held back, such
      // as '3'.
      if (reasonCode === 'throttled') {
        return {
          text: `另有 ${subjectName ?? '多'} 个例行工作出现异常，还没有恢复`,
          actionLabel: '去看看',
          action: { kind: 'mivo-prompt', prompt: '帮我看看最近哪些例行工作出了问题，现在恢复了吗？' },
        }
      }
      const name = subjectName ? `「${subjectName}」` : ''
      const isMissed = work !== null && latest(work)?.type === RUN_MISSED
      // Without a location there is no page to open, so the action falls back to a question for
      // the assistant.
      const workspace = work && locate(work)?.projectName
      return {
        text: `例行工作${name}${isMissed ? '错过了执行' : '运行失败'}，还没有恢复`,
        actionLabel: '去看看',
        action: workspace
          ? { kind: 'navigate', href: `/app/workspace/${encodeURIComponent(workspace)}/tasks` }
          : { kind: 'mivo-prompt', prompt: `帮我看看例行工作${name}出了什么问题` },
      }
    },
  }
}

/** The record of a run as the contract has it: everything else in there stays at home. */
function factDataOf(kind: PendingEvent['kind'], payload: Record<string, unknown>): object {
  // Fields are picked by name, so whatever else the payload holds doesn't reach the fact.
  const { workspaceId, routineId, routineVersion, runId, failurePhase, attempts } = payload
  const run = {
    workspaceId: String(workspaceId),
    routineId: String(routineId),
    routineVersion: Number(routineVersion) || 1,
    runId: String(runId),
  }
  // A missed run never started: it has a planned time and the span it covers in place of a status
  // and attempts.
  if (kind === 'missed') {
    const { scheduledFor, timezone, coveredFrom, coveredThrough, coveredCount, countAccuracy } = payload
    const reason = 'catchup_window_exceeded'
    const coverage = { coveredFrom, coveredThrough, coveredCount, countAccuracy }
    return { ...run, scheduledFor, timezone, reason, ...coverage }
  }
  const { status, errorCode } = payload
  // Attempts count only in the phase 'attempted', and then at least one: 3 stays 3, a missing or
  // zero count becomes 1, and another phase gives 0 whatever was recorded.
  const count = failurePhase === 'attempted' ? Math.max(1, Number(attempts) || 0) : 0
  return { ...run, status, failurePhase, attempts: count, errorCode }
}

function describeFact({ type, occurredAt, data }: RoutineFact): object {
  // The underscored names exist to take the ids out of the rest; what remains describes the
  // occurrence.
  const { workspaceId: _, routineId: __, routineVersion: ___, runId: ____, ...facts } = data
  return { kind: type === RUN_MISSED ? 'missed' : 'final_failure', occurredAt, ...facts }
}

function describeRuns(store: RunStore, routineId: string, { data }: RoutineFact): object {
  const latest = store.getLatestRunForTask(routineId)
  const failed = store.getRun(data.runId)
  // Looks through at most 50 events of the failed run and takes the last alert among them.
  const alert = store.listRunEvents(data.runId, 50).findLast(({ event_type }) => event_type === 'alert')
  return {
    failedRun: failed && {
      status: failed.status,
      failurePhase: failed.failure_phase ?? null,
      attempts: failed.attempts,
      errorSummary: firstCharacters(failed.error_message ?? '', 300),
      finishedAt: failed.finished_at,
    },
    latestRun: latest ? { status: latest.status, finishedAt: latest.finished_at ?? null } : null,
    // What has reached the user already, wherever they are.
    failureAlertEmail: alert ? (ALERTS[alert.content ?? ''] ?? 'not_bound') : null,
  }
}
