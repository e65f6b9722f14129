/*
 * Builds events about tasks and hands them to whoever is subscribed at that moment, with the task
 * id as the emitter's event name. Handlers run synchronously, before publishTaskEvent returns.
 */
import { randomUUID } from 'node:crypto'
import { EventEmitter } from 'node:events'

export interface TaskEvent {
  id: string
  event: 'task.status' | 'task.summary'
  task_id: string
  workspace_id: string
  data: object
  created_at: string
}

type Given = Pick<TaskEvent, 'event' | 'data'> & { taskId: string; workspaceId: string }

export const createTaskEventPayload = ({ event, data, taskId, workspaceId }: Given): TaskEvent => ({
  id: `evt_${randomUUID()}`,
  event,
  task_id: taskId,
  workspace_id: workspaceId,
  data,
  created_at: new Date().toISOString(),
})

export type TaskEvents = ReturnType<typeof createTaskEvents>

/** Tells whoever follows a task how it goes on; nothing is kept for those who come later. */
export function createTaskEvents() {
  // Zero lifts Node's limit of ten listeners per name, beyond which it warns; many may follow one
  // task.
  const listeners = new EventEmitter().setMaxListeners(0)
  return {
    publishTaskEvent(given: Given): TaskEvent {
      const event = createTaskEventPayload(given)
      listeners.emit(given.taskId, event)
      return event
    },
    // The returned function must be called when the follower leaves, or the handler stays
    // registered.
    subscribeTaskEvents(taskId: string, handler: (event: TaskEvent) => void): () => void {
      listeners.on(taskId, handler)
      return () => listeners.off(taskId, handler)
    },
  }
}
