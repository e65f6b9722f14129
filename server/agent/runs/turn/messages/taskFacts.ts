/*
 * Passes every message it is given to the record of task executions along with the ids of the
 * turn, and sends the snapshots that come back out as events of that turn. Only system messages go
 * on to change the turn itself: its background clock, its set of tasks and its open launches.
 */
import type { TaskExecutions } from '../../../progress/tasks/index.ts'
import type { SDKMessage } from '../../agentSdk.ts'
import type { Turn } from '../openRun.ts'
import type { RunReports } from '../reports/runReports.ts'
import type { ToolTracking } from './toolActivity.ts'

export interface TaskFactsNeeds {
  progress: { taskExecutions: Pick<TaskExecutions, 'ingestTaskFact'> }
}

/** Keeps account of what the agent does beside its reply: commands and sub-agents in the background. */
export type NoteTaskFact = (turn: Turn, message: SDKMessage, processEpoch?: string | null) => void

export function createNoteTaskFact(
  needs: TaskFactsNeeds,
  { safeEmitCompatibilityEvent }: RunReports,
  { noteRunBackgroundSet }: Pick<ToolTracking, 'noteRunBackgroundSet'>,
): NoteTaskFact {
  // The epoch of the turn's process stands in only when the argument is left out or undefined; an
  // explicit null is handed on as null.
  return (turn, message, processEpoch = turn.live.processEpoch) => {
    const { conversationId, userId, projectName, runId, progressRuntime } = turn
    needs.progress.taskExecutions.ingestTaskFact(message, {
      ...{ conversationId, userId, projectName, processEpoch, hostRunId: runId },
      progressRunId: progressRuntime?.session.runId ?? null,
      emit: (snapshot) => safeEmitCompatibilityEvent(turn, { ...snapshot }),
    })
    if (message.type !== 'system') return
    turn.activity.lastBackgroundProgressAt = Date.now()
    if (message.subtype === 'background_tasks_changed') noteRunBackgroundSet(turn, message.tasks)
    if (message.subtype === 'task_started' && message.tool_use_id) {
      progressRuntime?.observeSubtask(message.task_id, message.tool_use_id)
    }
    // Launches are keyed by the id of the tool call, not of the task, so a notification without
    // one leaves them as they are.
    if (message.subtype === 'task_notification' && message.tool_use_id) {
      turn.built.turnRef.backgroundLaunches?.delete(message.tool_use_id)
    }
  }
}
