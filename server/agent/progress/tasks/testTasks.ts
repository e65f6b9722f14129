import { createTestEnvironment } from '../../../base/testEnvironment.ts'
import { createTaskExecutions } from './index.ts'
import type { LiveTaskProcess } from './taskStops.ts'
import type { TaskExecutionsMessage } from './taskTimers.ts'

/** What the engine sends when a background command starts, goes on and ends. */
export const message = (subtype: string, fields: object = {}) => ({
  type: 'system',
  subtype,
  task_id: 't1',
  run_id: 'a1',
  ...fields,
})
export const started = (fields: object = {}) =>
  message('task_started', { description: 'Count', task_type: 'local_bash', is_backgrounded: true, ...fields })
export const ended = (status: string, fields: object = {}) =>
  message('task_notification', { status, summary: `It ${status}`, ...fields })
export const backgroundSet = (...tasks: object[]) => ({
  type: 'system',
  subtype: 'background_tasks_changed',
  tasks,
})

/** One conversation, "talk" of user 1 in "sales", which is also known as "session", with a page that listens. */
export function createTestTasks() {
  const env = createTestEnvironment()
  const tasks = createTaskExecutions(env, {
    progress: { resolveProgressId: (id) => (id === 'session' ? 'talk' : id) },
  })
  const sent: TaskExecutionsMessage['data'][] = []
  const scope = {
    conversationId: 'session',
    userId: 1,
    projectName: 'sales',
    hostRunId: 'run1',
    progressRunId: 'progress1',
    processEpoch: 'p1',
    emit: ({ data }: TaskExecutionsMessage) => void sent.push(data),
  }
  return {
    env,
    tasks,
    end: () => env.end(),
    /** Every snapshot that the page got. */
    sent,
    report: (fact: object, changes: object = {}) => tasks.ingestTaskFact(fact, { ...scope, ...changes }),
    snapshot: () => tasks.readTaskExecutionSnapshot('talk'),
    /** Makes the conversation's engine process known; answers the tasks that it was asked to stop. */
    startProcess(
      changes: Partial<LiveTaskProcess> & { stopTask?: LiveTaskProcess['runtime']['stopTask'] } = {},
    ) {
      const asked: string[] = []
      const stopTask = async (taskId: string) => {
        asked.push(taskId)
        return { dispatched: true, reason: null }
      }
      const { stopTask: given = stopTask, ...rest } = changes
      const runtime = { stopTask: given, isClosed: () => false }
      tasks.registerTaskProcess('p1', { runtime, openInput: true, perTaskStop: true, ...rest })
      return asked
    },
  }
}
