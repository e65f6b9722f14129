import type { SDKBackgroundTasksChangedMessage, SDKSessionStateChangedMessage } from '../agentSdk.ts'

export interface BackgroundTask {
  readonly taskId: string
  /** A resumed task keeps its id and gets a new run. */
  readonly runId: string | null
  readonly taskType: string
}

/**
 * How long the agent program may take to begin a turn of its own after a task has ended. It needs about a
 * tenth of a second, and it does not always begin one.
 */
const NOTICE_GRACE_MS = 3000

/** What an agent program does beside its turns, as far as it says so. */
export class BackgroundWork {
  private readonly now: () => number
  private tasks: readonly BackgroundTask[] = []
  /** Tools that take long report as tasks too; only these end with a turn of the program's own. */
  private readonly awaitedNotices = new Set<string>()
  private noticeEndsAt: number | null = null
  /** None until the program tells; some never do. */
  private state: SDKSessionStateChangedMessage['state'] | null = null

  constructor(now: () => number) {
    this.now = now
  }

  active(): readonly BackgroundTask[] {
    return this.tasks
  }

  reportsIdle(): boolean {
    return this.state === 'idle'
  }

  isDrained(): boolean {
    const isBusy = this.state !== null && !this.reportsIdle()
    return !isBusy && this.tasks.length === 0 && this.noticeDeadline() === null
  }

  noticeDeadline(): number | null {
    return this.noticeEndsAt !== null && this.noticeEndsAt > this.now() ? this.noticeEndsAt : null
  }

  closeNotice(): void {
    this.noticeEndsAt = null
  }

  replaceTasks(tasks: SDKBackgroundTasksChangedMessage['tasks']): void {
    // Watchers and housekeeping may run as long as the process: nobody waits for them.
    this.tasks = tasks
      .filter((task) => !task.ambient)
      .map((task) => ({ taskId: task.task_id, runId: task.run_id ?? null, taskType: task.task_type }))
    for (const { taskId } of this.tasks) this.awaitedNotices.add(taskId)
  }

  taskEnded(taskId: string): void {
    if (this.awaitedNotices.delete(taskId)) this.noticeEndsAt = this.now() + NOTICE_GRACE_MS
  }

  stateChanged(state: SDKSessionStateChangedMessage['state']): void {
    // It falls idle only after it has dealt with every task that had ended by then.
    if (state === 'idle' && !this.reportsIdle()) this.closeNotice()
    this.state = state
  }

  reset(): void {
    this.tasks = []
    this.awaitedNotices.clear()
    this.closeNotice()
    this.state = null
  }
}
