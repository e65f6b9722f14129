/*
 * Carries tasks out in the background and records how they end. Scheduling starts carryOut and
 * returns; that waits for the answer, collects the deliveries as stored files and calls finish,
 * which changes the row first and publishes events only if the change took hold. The running map
 * has an AbortController for each task in flight, through which stopTask reaches it, and the entry
 * goes whatever the outcome.
 */
import type { Progress } from '../../../agent/progress/index.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { firstCharacters } from '../../../base/text/clipText.ts'
import { describeRefused } from '../../../office/routines/execution/runSummary.ts'
import type { Deliveries } from '../../../records/deliveries/index.ts'
import type { Client } from '../access.ts'
import type { FileStorage } from '../files/fileStorage.ts'
import type { ClientAnswer, RunClaudeCommand } from '../runClaudeCommand.ts'
import type { ClientTasks, TaskUpdates } from '../store/tasks.ts'
import type { TaskEvents } from './taskEvents.ts'

export interface TaskRunsNeeds {
  progress: Pick<Progress, 'awaitRunDeliveryFinalization'>
  deliveries: Pick<Deliveries, 'getRevisionAsFile' | 'listRunDeliveryRefs'>
}

interface Parts {
  tasks: ClientTasks
  events: TaskEvents
  storage: FileStorage
  runClaudeCommand: RunClaudeCommand
}

interface TaskRun {
  taskId: string
  prompt: string
  clientInstanceId: string | null
}

/**
 * Limits the answer's text alone; a remark on refused operations is added after the cut, so the
 * whole can be longer.
 */
const LONGEST_SUMMARY = 100_000

/** Carries tasks out while their programs do other things. */
export interface TaskRuns {
  scheduleTaskExecution(client: Client, run: TaskRun): void
  /** Holds also for a task whose run hasn't begun yet. */
  stopTask(taskId: string): void
}

export function createTaskRuns({ log }: Environment, needs: TaskRunsNeeds, parts: Parts): TaskRuns {
  const { tasks, events, storage } = parts
  // Lives in memory only. After a restart no controller exists for rows still marked as running,
  // which failInterruptedTasks is there to settle.
  const running = new Map<string, AbortController>()

  /** What the run has delivered, as files that the program can fetch. */
  async function collectArtifacts(client: Client, { runId }: ClientAnswer): Promise<object[]> {
    const { name: projectName } = client.workspace
    // Has to come before the list is read, or deliveries not yet finalized could be missing from
    // it.
    await needs.progress.awaitRunDeliveryFinalization(runId)
    const artifacts: object[] = []
    for (const { deliveryId, revision, title, path } of needs.deliveries.listRunDeliveryRefs(
      projectName,
      runId,
    )) {
      try {
        const given = await needs.deliveries.getRevisionAsFile(projectName, deliveryId, revision)
        const content = await given.open()
        if (!content) continue
        const arrived = await storage.takeIn(client, given.filename, content)
        const mimeType = given.sourcePath === null ? 'application/zip' : ''
        const file = await storage.keepFile(client, arrived, { mimeType, purpose: 'output' })
        const { fileId: file_id, filename, size: bytes } = file
        artifacts.push({ type: 'file', title, path, file_id, filename, bytes })
      } catch (error) {
        // It was withdrawn, for instance; the others are there.
        log.warn('[Clients] A result could not be handed on:', path, messageOf(error))
      }
    }
    return artifacts
  }

  function finish({ place }: Client, taskId: string, updates: TaskUpdates): void {
    // A task cancelled meanwhile is no longer running, so the late end is dropped and no second
    // one is announced.
    if (!tasks.updateRunningTask(taskId, updates)) return
    const about = { taskId, workspaceId: place.workspaceId }
    events.publishTaskEvent({
      ...about,
      event: 'task.status',
      data: { status: updates.status, stage: 'task' },
    })
    const { summary } = updates
    if (summary) events.publishTaskEvent({ ...about, event: 'task.summary', data: { summary } })
  }

  async function carryOut(client: Client, run: TaskRun, signal: AbortSignal): Promise<void> {
    const { taskId } = run
    const answer = await parts.runClaudeCommand({
      ...client,
      ...run,
      signal,
      clientSessionId: taskId,
      // Stored while the run goes on, so that forgetConversation can find the task by its session
      // before it ends.
      onSession: (sessionId) => tasks.updateRunningTask(taskId, { sessionId }),
    })
    // If collecting fails as a whole, the task still completes with its text and an empty list of
    // artifacts.
    const artifacts = await collectArtifacts(client, answer).catch((error) => {
      log.warn('[Clients] The results of a task could not be collected:', taskId, messageOf(error))
      return []
    })
    const { text, refusedOperations } = answer
    // False when nothing was refused, and then filtered out below. 'Done' with a remark is joined
    // by a blank line; with neither, the summary is '' and finish publishes no event for it.
    const remark = refusedOperations.length > 0 && describeRefused(refusedOperations, 'full_access')
    finish(client, taskId, {
      status: 'completed',
      sessionId: answer.sessionId,
      summary: [firstCharacters(text, LONGEST_SUMMARY), remark].filter(Boolean).join('\n\n'),
      artifacts,
    })
  }

  return {
    scheduleTaskExecution(client, run) {
      const controller = new AbortController()
      // Registered before the run starts, so a cancellation right after the scheduling already
      // finds it.
      running.set(run.taskId, controller)
      // The first catch records a failed run, an aborted one too unless its row has already ended.
      // The second covers an error in that recording, so no rejection goes unhandled, which would
      // by default end a Node process.
      carryOut(client, run, controller.signal)
        .catch((error) => finish(client, run.taskId, { status: 'failed', failureReason: messageOf(error) }))
        .catch((error) =>
          log.error('[Clients] The end of a task could not be written down:', run.taskId, error),
        )
        .finally(() => running.delete(run.taskId))
    },
    // Does nothing for a task that has finished or was never scheduled here.
    stopTask: (taskId) => running.get(taskId)?.abort(),
  }
}
