import { isRecord } from '../../../../contracts/isRecord.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { parseBackgroundSet, parseTaskFact } from './taskExecutionRecord.ts'
import { projectTaskExecutions, type TaskExecutionSnapshot } from './taskExecutionSnapshot.ts'
import {
  type ClosedProcess,
  createTaskExecutionStore,
  type TaskExecutionStore,
  type TaskFactScope,
} from './taskExecutionStore.ts'
import {
  createLiveTaskProcesses,
  createTaskStops,
  type LiveTaskProcess,
  type LiveTaskProcesses,
  type TaskStops,
} from './taskStops.ts'
import { createNamedTimers, createSnapshotPushes, type EmitTaskExecutions } from './taskTimers.ts'

export type { TaskExecutionSnapshot } from './taskExecutionSnapshot.ts'
export type { LiveTaskProcess } from './taskStops.ts'

export interface TaskExecutionsNeeds {
  progress: {
    /** The id under which a conversation's progress is kept, from any of its ids. */
    resolveProgressId(conversationId: string): string
  }
}

/**
 * The commands and sub-agents that the engine runs in the background of a conversation. They outlive the
 * reply that started them, but not their engine process: one whose end nobody saw is called interrupted.
 */
export interface TaskExecutions extends Pick<TaskStops, 'handleTaskStop'> {
  taskExecutionStore: TaskExecutionStore
  /** Once at the start, before a new engine process reports anything. Null when it failed. */
  recoverTaskExecutionsOnStartup(): { interrupted: number; expiredControls: number } | null
  /** Makes an engine process known, again whenever it changes, until `closeTaskProcess`. */
  registerTaskProcess(processEpoch: string, process: LiveTaskProcess): void
  /** Takes a task message of the engine. Whether it changed anything; it never fails. */
  ingestTaskFact(message: unknown, scope: TaskFactScope & { emit?: EmitTaskExecutions | undefined }): boolean
  closeTaskProcess(process: ClosedProcess): void
  stopAvailabilityFor: LiveTaskProcesses['stopAvailabilityFor']
  readTaskExecutionSnapshot(conversationId: string): TaskExecutionSnapshot
}

export function createTaskExecutions(env: Environment, needs: TaskExecutionsNeeds): TaskExecutions {
  const store = createTaskExecutionStore(env)
  const processes = createLiveTaskProcesses()
  const timers = createNamedTimers(env.closing)
  const pushes = createSnapshotPushes(env, timers, readSnapshot)
  const canonicalId = (conversationId: string) => needs.progress.resolveProgressId(conversationId)
  const stops = createTaskStops(env, {
    store,
    processes,
    timers,
    canonicalId,
    readSnapshot,
    push: (conversationId) => pushes.push(conversationId, { immediate: true }),
  })
  /** Their engine processes may live on for a while, and what these report must not bring them back. */
  const deleted = new Set<string>()

  function readSnapshot(conversationId: string): TaskExecutionSnapshot {
    return projectTaskExecutions(store.executions(conversationId), {
      conversationId,
      revision: store.conversation(conversationId)?.revision ?? 0,
      controls: store.controls(conversationId),
      stopAvailability: processes.stopAvailabilityFor,
    })
  }

  function closeEpoch(process: ClosedProcess): number {
    const { changed, settledControls } = store.closeEpoch(process)
    stops.settled(settledControls)
    return changed
  }

  /** Whether the fact changed anything, and whether the pages should know at once. */
  function apply(message: object, scope: TaskFactScope): { changed: boolean; urgent: boolean } {
    const fact = parseTaskFact(message)
    if (fact.subtype === 'background_tasks_changed') {
      return { ...store.applyBackgroundSet(parseBackgroundSet(message), scope), urgent: false }
    }
    const { changed, settledControls } = store.applyFact(fact, scope)
    stops.settled(settledControls)
    const isEdge = fact.subtype === 'task_started' || fact.subtype === 'task_notification'
    return { changed, urgent: isEdge || settledControls.length > 0 }
  }

  function forget(conversationId: string): void {
    deleted.add(conversationId)
    pushes.unbind(conversationId)
  }

  return {
    taskExecutionStore: {
      ...store,
      deleteConversation(conversationId) {
        store.deleteConversation(conversationId)
        forget(conversationId)
      },
      deleteProject(projectName, userId) {
        const conversations = store.deleteProject(projectName, userId)
        for (const conversationId of conversations) forget(conversationId)
        return conversations
      },
    },

    recoverTaskExecutionsOnStartup() {
      try {
        const recovered = store.recoverAfterRestart()
        if (recovered.interrupted > 0 || recovered.expiredControls > 0) {
          env.log.info('[TaskExecutions] recovered after restart', recovered)
        }
        return recovered
      } catch (error) {
        env.log.warn('[TaskExecutions] recovery after restart failed:', messageOf(error))
        return null
      }
    },

    registerTaskProcess: processes.add,

    ingestTaskFact(message, { emit, ...scope }) {
      if (!scope.conversationId || !isRecord(message)) return false
      try {
        const conversationId = canonicalId(scope.conversationId)
        if (deleted.has(conversationId)) return false
        if (emit) pushes.bind(conversationId, emit)
        const { changed, urgent } = apply(message, { ...scope, conversationId })
        if (!changed) return false
        // A fact that arrives after its process has closed must not leave a task running for ever.
        const reason = processes.closeReason(scope.processEpoch)
        if (reason) closeEpoch({ ...scope, conversationId, reason })
        pushes.push(conversationId, { immediate: urgent })
        return true
      } catch (error) {
        env.log.warn('[TaskExecutions] fact ingest degraded:', message.subtype, messageOf(error))
        return false
      }
    },

    closeTaskProcess({ conversationId, processEpoch, reason }) {
      if (!processEpoch) return
      const closeReason = reason || 'process_closed'
      processes.close(processEpoch, closeReason)
      if (!conversationId) return
      try {
        const id = canonicalId(conversationId)
        const interrupted = closeEpoch({ conversationId: id, processEpoch, reason: closeReason })
        if (interrupted > 0) pushes.push(id, { immediate: true })
      } catch (error) {
        env.log.warn('[TaskExecutions] process close degraded:', messageOf(error))
      }
    },

    stopAvailabilityFor: processes.stopAvailabilityFor,
    readTaskExecutionSnapshot: (conversationId) => readSnapshot(canonicalId(conversationId)),
    handleTaskStop: stops.handleTaskStop,
  }
}
