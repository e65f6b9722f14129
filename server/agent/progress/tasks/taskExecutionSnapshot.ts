/*
 * Turns the stored attempts of one conversation's tasks into the single object that the page
 * shows. The projection first narrows the records to the latest attempt of each task, then joins
 * each one with the newest stop request for that same attempt, and from the two derives the texts,
 * the stop action and the counts. It reads no database and no clock: records, requests and
 * revision come from the caller, and the same input gives the same snapshot.
 */
import type { TaskControlRequest } from './taskControls.ts'
import {
  compareAttemptIds,
  isActive,
  isEnded,
  TASK_CONTROL_LABELS,
  TASK_STATUS_LABELS,
  type TaskControlState,
  type TaskExecutionRecord,
  type TaskKind,
  type TaskStatus,
  taskKindOf,
} from './taskExecutionRecord.ts'

/**
 * The projection itself answers only 'stopping', 'ended' and 'unavailable'. The other reasons can
 * reach the page only through the stopAvailability callback.
 */
export type StopBlocker =
  | 'process_gone'
  | 'closed_input'
  | 'stop_unsupported'
  | 'attempt_unknown'
  | 'stopping'
  | 'ended'
  | 'unavailable'

export interface StopAvailability {
  available: boolean
  reason: StopBlocker | null
}

/** A task as the page lists it: its latest attempt. */
interface TaskExecutionEntry {
  key: string
  taskId: string
  attemptId: string
  /** Only when the parent is listed too. */
  parentTaskId: string | null
  kind: TaskKind
  title: string
  /** What it is doing, or what came of it. */
  line: string | null
  status: TaskStatus
  statusLabel: string
  background: boolean
  ambient: boolean
  startedAt: number | null
  endedAt: number | null
  endReason: string | null
  hostRunId: string | null
  progressRunId: string | null
  /** The latest request to stop it. */
  control: { requestId: string; state: TaskControlState; label: string; reason: string | null } | null
  actions: { stop: StopAvailability }
  diagnostics: {
    processEpoch: string
    taskType: string | null
    subagentType: string | null
    statusSource: string
  }
}

export interface TaskExecutionSnapshot {
  version: 'task-executions.v1'
  conversationId: string
  revision: number
  /** The one that started first comes first. */
  tasks: TaskExecutionEntry[]
  counts: { active: number; background: number; total: number }
}

interface SnapshotParts {
  conversationId: string
  revision: number
  /** The newest first. */
  controls: readonly TaskControlRequest[]
  /**
   * Asked only for a task that is still open and has no active stop request. Left out, it makes
   * open tasks answer 'unavailable'.
   */
  stopAvailability?: ((record: TaskExecutionRecord) => StopAvailability) | undefined
}

export function projectTaskExecutions(
  records: readonly TaskExecutionRecord[],
  { conversationId, revision, controls, stopAvailability }: SnapshotParts,
): TaskExecutionSnapshot {
  // The order of the records doesn't matter here: with a2 read before a1, the comparison keeps a2.
  // On a tie the record read first stays.
  const latest = new Map<string, TaskExecutionRecord>()
  for (const record of records) {
    const known = latest.get(record.taskId)
    if (!known || compareAttemptIds(record.attemptId, known.attemptId) > 0) latest.set(record.taskId, record)
  }
  // A Map keeps the last value given for a key, so the list is turned to oldest first and the
  // newest request wins. [second, first] becomes [first, second], and the second stays. toReversed
  // copies, which leaves the caller's list as it was.
  const newestControls = new Map(controls.toReversed().map((control) => [keyOf(control), control]))

  // A task without a start time counts as 0 and so goes to the front. Equal times keep the order
  // in which the tasks were first met, as the sort is stable.
  const tasks = [...latest.values()]
    .sort((a, b) => (a.startedAt ?? 0) - (b.startedAt ?? 0))
    .map((record): TaskExecutionEntry => {
      const control = newestControls.get(keyOf(record))
      // A parent id survives only if that parent is in the same snapshot, so the page never looks
      // for a row that it wasn't given. A status without a label shows its raw word instead of
      // nothing.
      return {
        key: keyOf(record),
        taskId: record.taskId,
        attemptId: record.attemptId,
        parentTaskId: record.parentTaskId && latest.has(record.parentTaskId) ? record.parentTaskId : null,
        kind: taskKindOf(record.taskType),
        title: record.description || '后台任务',
        line: describeExecutionLine(record),
        status: record.status,
        statusLabel: TASK_STATUS_LABELS[record.status] ?? record.status,
        background: record.isBackgrounded === true || record.inBackgroundSet,
        ambient: record.ambient,
        startedAt: record.startedAt,
        endedAt: record.endedAt,
        endReason: record.endReason,
        hostRunId: record.hostRunId,
        progressRunId: record.progressRunId,
        control: control
          ? {
              requestId: control.requestId,
              state: control.state,
              label: TASK_CONTROL_LABELS[control.state] ?? control.state,
              reason: control.reason,
            }
          : null,
        actions: { stop: stopOf(record, control, stopAvailability) },
        diagnostics: {
          processEpoch: record.processEpoch,
          taskType: record.taskType,
          subagentType: record.subagentType,
          statusSource: record.statusSource,
        },
      }
    })

  // Ambient tasks stay in the list but not in the counts, so total can be smaller than the number
  // of tasks. The background count covers only work that has not ended.
  const work = tasks.filter((task) => !task.ambient)
  const active = work.filter((task) => !isEnded(task.status))
  const background = active.filter((task) => task.background)
  return {
    version: 'task-executions.v1',
    conversationId,
    revision,
    tasks,
    counts: { active: active.length, background: background.length, total: work.length },
  }
}

/**
 * Joins a request to the attempt it was made for. A stop asked of attempt a1 therefore doesn't
 * show on a2 of the same task.
 */
const keyOf = ({ taskId, attemptId }: { taskId: string; attemptId: string }) => `${taskId}:${attemptId}`

/**
 * The order of the checks decides the reason: an active request answers 'stopping' even if the
 * record has already ended, and the callback is never asked about either case.
 */
function stopOf(
  record: TaskExecutionRecord,
  control: TaskControlRequest | undefined,
  stopAvailability: SnapshotParts['stopAvailability'],
): StopAvailability {
  if (control && isActive(control.state)) return { available: false, reason: 'stopping' }
  if (isEnded(record.status)) return { available: false, reason: 'ended' }
  return stopAvailability?.(record) ?? { available: false, reason: 'unavailable' }
}

function describeExecutionLine({ status, summary, usage, lastToolName }: TaskExecutionRecord): string | null {
  // After the end the summary is what came of the task, so it goes before the step count.
  if (isEnded(status) && summary) return summary
  const steps = usage?.tool_uses
  const parts = [
    typeof steps === 'number' && steps > 0 ? `已执行 ${steps} 步` : '',
    lastToolName ? `最近一步：${lastToolName}` : '',
  ]
  // With 3 steps and the tool Bash both parts are joined; with only one of them the separator is
  // left out. With neither, the joined text is empty, and || falls back to the summary, which may
  // be null.
  return parts.filter(Boolean).join(' · ') || summary
}
