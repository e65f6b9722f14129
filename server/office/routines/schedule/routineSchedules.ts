import { isTimeZone } from '../../../../contracts/isTimeZone.ts'
import { DEFAULT_TIMEZONE, isEnabled, type Routine } from '../../../../contracts/routines/routine.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { type Clock, isoOf } from '../clock.ts'
import type { TasksFile } from '../definitions/tasksFile.ts'
import type { MissedCoverage } from '../store/routineEvents.ts'
import type { RunStores } from '../store/runStore.ts'
import type { ScheduleState, ScheduleTimes } from '../store/scheduleStates.ts'
import type { RoutineWorkspace } from '../workspace.ts'
import { type Occurrences, occurrencesOf, toCronExpression } from './cronExpression.ts'
import type { ScheduleEntry, ScheduleKernel } from './scheduleKernel.ts'
import type { Triggers } from './triggers.ts'

const MAX_MISSED_SCAN = 500
const LATE_FIRE_WARN_MS = 60_000
/** On a full disk nothing can be begun: a duty of the day is not lost with it. */
const RETRY_MS = 5 * 60_000
/** A baseline that lies further ahead comes from a clock that was wrong. */
const CLOCK_TOLERANCE_MS = 60_000

/** When the routines of each workspace are due. */
export interface RoutineSchedules {
  /** Takes the workspace's enabled routines in the place of those before, and makes up for what was missed. */
  loadWorkspaceTasks(workspace: RoutineWorkspace): Promise<void>
  clearWorkspace(workspace: RoutineWorkspace): Promise<void>
}

interface Parts extends Triggers, Pick<TasksFile, 'readTasksConfig' | 'afterChanges'> {
  getRunStore: RunStores['getRunStore']
  hasRunStore: RunStores['hasRunStore']
  kernel: ScheduleKernel
  clock: Clock
}

interface Entry extends ScheduleEntry {
  /** Writes down when the routine is due next, for whoever looks at it. */
  show(): void
}

interface Missed {
  first: number
  last: number
  count: number
  /** Nobody has counted to the end. */
  isCutShort: boolean
}

export function createRoutineSchedules(
  { log, metrics }: Pick<Environment, 'log' | 'metrics'>,
  parts: Parts,
): RoutineSchedules {
  const { kernel, clock, getRunStore, triggerRoutineRun, recordMissedRun } = parts
  /** The kernel's keys of each workspace. */
  const keys = new Map<string, string[]>()
  /** Looking a name up takes longer than anything else here, and most routines have the same. */
  const zones = new Set<string>()
  const isZone = (name: string) => zones.has(name) || (isTimeZone(name) && Boolean(zones.add(name)))

  function clear(projectName: string): void {
    for (const key of keys.get(projectName) ?? []) kernel.delete(key)
    keys.delete(projectName)
  }

  /** Null, and a line in the log, for a schedule that names no time. */
  function readSchedule({ id, schedule }: Routine): { occurrences: Occurrences; timezone: string } | null {
    // It waits for somebody to start it.
    if (!schedule) return null
    const timezone = schedule.timezone ?? DEFAULT_TIMEZONE
    try {
      const expression = toCronExpression(schedule)
      if (!expression || !isZone(timezone)) throw new Error('it names no time')
      return { occurrences: occurrencesOf(expression, timezone), timezone }
    } catch (error) {
      log.warn(`[ScheduleKernel] Invalid schedule for task ${id}:`, messageOf(error))
      metrics.incrementMetric('task.schedule.invalid', { taskId: id })
      return null
    }
  }

  function createEntry(workspace: RoutineWorkspace, task: Routine, occurrences: Occurrences): Entry {
    const { workspaceId, workspacePath } = workspace
    /** The occurrence of which no run could be made. */
    let owed: number | null = null
    const entry: Entry = {
      nextFireAt: null,
      fire(now) {
        const scheduled = owed ?? entry.nextFireAt!
        entry.nextFireAt = null
        // What a blocked process has slept through is one run.
        const occurrence = Math.max(occurrences.upTo(now) ?? scheduled, scheduled)
        entry.nextFireAt = occurrences.after(occurrence)
        const lateMs = now - scheduled
        if (lateMs > LATE_FIRE_WARN_MS) {
          const facts = { taskId: task.id, scheduled: isoOf(scheduled), lateMs }
          log.warn('[ScheduleKernel] 触发迟到（主线程阻塞或时钟跳变），照常触发', facts)
          metrics.incrementMetric('task.schedule.late_fire', { workspaceId, taskId: task.id })
        }
        const isTriggered = attempt(task, () => triggerRoutineRun({ workspace, task, occurrence }))
        owed = isTriggered ? null : occurrence
        if (!isTriggered) entry.nextFireAt = Math.min(entry.nextFireAt ?? Infinity, now + RETRY_MS)
        attempt(task, entry.show)
      },
      replan(now) {
        owed = null
        entry.nextFireAt = occurrences.after(now)
        attempt(task, entry.show)
      },
      show() {
        getRunStore(workspacePath).upsertScheduleState(task.id, { nextFireAt: timeOf(entry) })
      },
    }
    return entry
  }

  /** Null for a routine that is never due; otherwise what has to be written down about it. */
  function register(
    workspace: RoutineWorkspace,
    task: Routine,
    state: ScheduleState | undefined,
    now: number,
  ): ScheduleTimes | null {
    const schedule = readSchedule(task)
    if (!schedule) return null
    const { occurrences } = schedule
    const entry = createEntry(workspace, task, occurrences)
    const baseline = Date.parse(state?.last_fired_at ?? '')
    const isKnown = baseline <= now + CLOCK_TOLERANCE_MS
    entry.nextFireAt = occurrences.after(isKnown ? baseline : now)
    if (isKnown && entry.nextFireAt !== null && entry.nextFireAt <= now) {
      const missed = countMissed(occurrences, entry.nextFireAt, now)
      entry.nextFireAt = occurrences.after(now)
      attempt(task, () => makeUp(workspace, task, { ...schedule, missed, now }))
    }
    const key = `${workspace.projectName}:${task.id}`
    kernel.set(key, entry)
    keys.get(workspace.projectName)?.push(key)
    const nextFireAt = timeOf(entry)
    return {
      // A new routine has missed nothing.
      ...(!isKnown && { lastFiredAt: isoOf(now) }),
      ...(nextFireAt !== (state?.next_fire_at ?? null) && { nextFireAt }),
    }
  }

  /** One run for all that was missed, or one line in the history when it is too late for them. */
  function makeUp(
    workspace: RoutineWorkspace,
    task: Routine,
    found: { occurrences: Occurrences; timezone: string; missed: Missed; now: number },
  ): void {
    const { occurrences, timezone, missed, now } = found
    const { first, last, count, isCutShort } = missed
    const windowSec = resolveCatchUpWindowSec(task, occurrences, now)
    if ((now - last) / 1000 <= windowSec) {
      triggerRoutineRun({ workspace, task, triggerType: 'catchup', occurrence: last })
      log.info(`[ScheduleKernel] Catch-up run for ${task.id}, missed ${count}`)
      return
    }
    const through = isoOf(last)
    const coverage: MissedCoverage = {
      scheduledFor: through,
      timezone,
      reason: 'catchup_window_exceeded',
      coveredFrom: isCutShort ? null : isoOf(first),
      coveredThrough: through,
      coveredCount: count,
      countAccuracy: isCutShort ? 'at_least' : 'exact',
    }
    recordMissedRun({ workspace, task, coverage })
    log.info(`[ScheduleKernel] Missed run recorded for ${task.id}, window ${windowSec} s`)
  }

  /** One routine never keeps another from its time. False when it has failed. */
  function attempt(task: Routine, work: () => void): boolean {
    try {
      work()
      return true
    } catch (error) {
      log.error('[ScheduleKernel] 触发失败', task.id, messageOf(error))
      return false
    }
  }

  async function load(workspace: RoutineWorkspace): Promise<void> {
    const { projectName, workspacePath } = workspace
    const config = await parts.readTasksConfig(workspacePath)
    // From here on nothing waits: no routine is due twice, and none at no time.
    clear(projectName)
    try {
      if (!config || (config.tasks.length === 0 && !parts.hasRunStore(workspacePath))) return
      const store = getRunStore(workspacePath)
      const now = clock.now()
      const states = new Map(store.listScheduleStates().map((state) => [state.task_id, state]))
      keys.set(projectName, [])
      const times = new Map<string, ScheduleTimes>()
      for (const task of config.tasks) {
        if (!task.id || !isEnabled(task)) continue
        attempt(task, () => {
          const found = register(workspace, task, states.get(task.id), now)
          if (found) times.set(task.id, found)
        })
      }
      const defined = new Set(config.tasks.map(({ id }) => id))
      const gone: string[] = []
      for (const { task_id: taskId, next_fire_at: next } of states.values()) {
        if (!defined.has(taskId)) gone.push(taskId)
        else if (next !== null && !times.has(taskId)) times.set(taskId, { nextFireAt: null })
      }
      const changed = [...times].filter(([, found]) => Object.keys(found).length > 0)
      if (gone.length + changed.length === 0) return
      try {
        // At once: each by itself would wait for the disk.
        store.inTransaction(() => {
          for (const taskId of gone) store.deleteScheduleState(taskId)
          for (const [taskId, found] of changed) store.upsertScheduleState(taskId, found)
        })
      } catch (error) {
        // On a full disk they are due all the same.
        log.error('[ScheduleKernel] The times could not be written down:', workspacePath, messageOf(error))
      }
    } finally {
      kernel.rearm()
    }
  }

  return {
    loadWorkspaceTasks: (workspace) => parts.afterChanges(workspace.workspacePath, () => load(workspace)),
    clearWorkspace: ({ projectName, workspacePath }) =>
      parts.afterChanges(workspacePath, async () => {
        clear(projectName)
        kernel.rearm()
      }),
  }
}

const timeOf = ({ nextFireAt }: ScheduleEntry) => (nextFireAt === null ? null : isoOf(nextFireAt))

function countMissed(occurrences: Occurrences, first: number, now: number): Missed {
  let last = first
  let next = occurrences.after(first)
  let count = 1
  while (next !== null && next <= now && count < MAX_MISSED_SCAN) {
    last = next
    count += 1
    next = occurrences.after(last)
  }
  const isCutShort = next !== null && next <= now
  // However many there were, only the last decides whether it is too late.
  return { first, last: isCutShort ? (occurrences.upTo(now) ?? last) : last, count, isCutShort }
}

export function resolveCatchUpWindowSec(task: Routine, occurrences: Occurrences, now: number): number {
  const { execution, schedule } = task
  const chosen = execution?.catchUpWindowSec
  if (typeof chosen === 'number' && Number.isFinite(chosen) && chosen >= 0) return chosen
  if (schedule.type === 'daily') return 6 * 3600
  if (schedule.type === 'weekly' || schedule.type === 'monthly') return 24 * 3600
  const next = occurrences.after(now)
  const afterNext = next === null ? null : occurrences.after(next)
  if (next === null || afterNext === null) return 6 * 3600
  return Math.max(60, Math.round((afterNext - next) / 2000))
}
