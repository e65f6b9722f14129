/*
 * Keeps the account of running tools and background tasks in the activity of a run, and works out
 * from it how long they have been silent. Stream messages add and remove single tools, while a
 * message about background tasks brings the whole set at once. Both refresh the timestamps that
 * getToolSilenceElapsedMs reads. Counting calls is separate: a count stays when its tool has
 * finished.
 */
import type { SDKBackgroundTasksChangedMessage, SDKMessage } from '../../../live/agentSdk.ts'
import type { Progress } from '../../../progress/index.ts'
import type { OpenRun, Turn } from '../openRun.ts'
import type { RunReports } from '../runReports.ts'
import { getToolResultUseIds, hasToolResultContent } from './messageContent.ts'

/** Follows which tools and tasks are under way, by which the watchdog tells work from silence. */
export interface ToolTracking {
  recordSdkMessageActivity(run: OpenRun, message: SDKMessage): void
  /** Counts a call once, however often it is seen. */
  countToolUse(run: OpenRun, toolName: string, toolUseId: string): void
  noteRunBackgroundSet(run: OpenRun, tasks: SDKBackgroundTasksChangedMessage['tasks']): void
}

export function createToolTracking({ emitRuntimeStage }: RunReports): ToolTracking {
  // Held weakly by the run, so the ids already counted go when the run itself is collected,
  // without a call to clean up.
  const counted = new WeakMap<OpenRun, Set<string>>()

  function markToolExecutionStarted(run: OpenRun, toolName: string, toolUseId: string | null): void {
    const { activity, runtime30 } = run
    // A call without an id gets a random key, so that two of them don't overwrite each other. No
    // result can name that key: the entry leaves through the oldest-first fallback or when the
    // result message clears the map.
    const key = toolUseId || `unnamed-${crypto.randomUUID()}`
    const known = activity.inFlightTools.get(key)
    // Seen again, a call keeps its first start time, and its known name if the new one is empty.
    // Setting an existing key also keeps its place in the map, on which the oldest-first fallback
    // relies.
    const startedAt = known?.startedAt ?? Date.now()
    const name = toolName || known?.toolName || 'tool'
    activity.inFlightTools.set(key, { toolName: name, startedAt })
    noteToolProgress(run)
    emitRuntimeStage(run, 'tool_waiting', { toolName: name })
    runtime30.telemetry.recordTool({ toolName: name, startedAt })
  }

  /** May come before the call itself has been seen. */
  function markToolExecutionProgress(run: OpenRun, toolName: string, toolUseId: string): void {
    noteToolProgress(run)
    // Progress opens an entry only when nothing is in flight. Beside another running tool, an
    // unknown id just refreshes the clock.
    if (run.activity.inFlightTools.size === 0) markToolExecutionStarted(run, toolName, toolUseId)
  }

  return {
    recordSdkMessageActivity(run, message) {
      const { activity } = run
      const { inFlightTools } = activity
      activity.lastSdkMessageAt = Date.now()
      if (message.type === 'stream_event') {
        const { event } = message
        if (event.type !== 'content_block_start' || event.content_block.type !== 'tool_use') return
        markToolExecutionStarted(run, event.content_block.name, event.content_block.id)
      } else if (message.type === 'tool_progress') {
        markToolExecutionProgress(run, message.tool_name, message.tool_use_id)
      } else if (message.type === 'result') inFlightTools.clear()
      else if (message.type === 'tool_use_summary' || hasToolResultContent(message)) {
        const finished = getToolResultUseIds(message)
        for (const id of finished) inFlightTools.delete(id)
        // A result that names no call still releases one entry. A Map lists its keys in the order
        // of insertion, so that is the one entered first.
        const [oldest] = inFlightTools.keys()
        if (finished.length === 0 && oldest !== undefined) inFlightTools.delete(oldest)
      }
    },

    countToolUse(run, toolName, toolUseId) {
      const seen = counted.get(run) ?? new Set()
      counted.set(run, seen)
      // The same call comes once as a streamed block and again in the complete assistant message;
      // the id keeps the count at one.
      if (seen.has(toolUseId)) return
      seen.add(toolUseId)
      const { toolCounts } = run.activity
      toolCounts[toolName] = (toolCounts[toolName] ?? 0) + 1
    },

    noteRunBackgroundSet({ activity }, tasks) {
      const { runBackgroundTasks } = activity
      // The list replaces what was known, without ambient tasks and those that have no id. With a
      // and b known and b and c alive, a is dropped, b keeps its start time and c starts now.
      const alive = tasks.flatMap((task) => (task.ambient || !task.task_id ? [] : [task.task_id]))
      for (const id of runBackgroundTasks.keys()) if (!alive.includes(id)) runBackgroundTasks.delete(id)
      for (const id of alive)
        if (!runBackgroundTasks.has(id)) runBackgroundTasks.set(id, { startedAt: Date.now() })
      activity.lastBackgroundProgressAt = Date.now()
    },
  }
}

function noteToolProgress({ activity }: OpenRun): void {
  activity.lastToolProgressAt = Date.now()
  // A sign of progress ends the silence, so the mark of having told about it goes too.
  activity.toolSilenceNotifiedAt = null
}

/** For how long the tools and tasks that are under way have given no sign; zero without any. */
export function getToolSilenceElapsedMs({ activity }: OpenRun): number {
  const { inFlightTools, runBackgroundTasks, lastSdkMessageAt } = activity
  if (inFlightTools.size === 0 && runBackgroundTasks.size === 0) return 0
  // Without tools this is Infinity, but then the branch for background tasks is taken and the
  // value isn't used.
  const oldestStart = Math.min(...[...inFlightTools.values()].map(({ startedAt }) => startedAt))
  const lastSign =
    inFlightTools.size === 0
      ? (activity.lastBackgroundProgressAt ?? lastSdkMessageAt)
      : (activity.lastToolProgressAt ?? oldestStart)
  // Tools go before tasks. With tool progress at 5000, background progress at 9000 and the clock
  // at 12000, the answer is 7000 while a tool runs and 3000 with tasks alone. Without any
  // timestamp it is 0.
  return Date.now() - (lastSign ?? Date.now())
}

export interface TaskFactsNeeds {
  progress: Pick<Progress, 'taskExecutions'>
}

/** Keeps account of what the agent does beside its reply: commands and sub-agents in the background. */
export type NoteTaskFact = (turn: Turn, message: SDKMessage, processEpoch?: string | null) => void

export function createNoteTaskFact(
  needs: TaskFactsNeeds,
  { tellPage }: RunReports,
  { noteRunBackgroundSet }: Pick<ToolTracking, 'noteRunBackgroundSet'>,
): NoteTaskFact {
  return (turn, message, processEpoch = turn.live.processEpoch) => {
    const { conversationId, userId, projectName, runId, progressRuntime } = turn
    needs.progress.taskExecutions.ingestTaskFact(message, {
      conversationId,
      userId,
      projectName,
      processEpoch,
      hostRunId: runId,
      progressRunId: progressRuntime?.session.runId ?? null,
      emit: (snapshot) => tellPage(turn, { ...snapshot }),
    })
    if (message.type !== 'system') return
    turn.activity.lastBackgroundProgressAt = Date.now()
    if (message.subtype === 'background_tasks_changed') noteRunBackgroundSet(turn, message.tasks)
    if (message.subtype === 'task_started' && message.tool_use_id) {
      progressRuntime?.observeSubtask(message.task_id, message.tool_use_id)
    }
    if (message.subtype === 'task_notification' && message.tool_use_id) {
      turn.built.turnRef.backgroundLaunches?.delete(message.tool_use_id)
    }
  }
}
