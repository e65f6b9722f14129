export type TaskStatus =
  | 'pending'
  | 'running'
  | 'paused'
  | 'completed'
  | 'failed'
  | 'stopped'
  /** Its engine process went away, or the server did: how it ended is unknown. */
  | 'interrupted'

export const TASK_STATUS_LABELS: Readonly<Record<TaskStatus, string>> = {
  pending: '等待开始',
  running: '进行中',
  paused: '已暂停',
  completed: '已完成',
  failed: '失败',
  stopped: '已停止',
  interrupted: '已中断',
}

export const END_STATES = ['completed', 'failed', 'stopped', 'interrupted'] as const

export function isEnded(status: TaskStatus): boolean {
  return (END_STATES as readonly string[]).includes(status)
}

export type TaskControlState =
  | 'requested'
  /** The engine was told; the end of the task confirms it. */
  | 'dispatched'
  /** The engine was told long ago and the task still hasn't ended. */
  | 'unconfirmed'
  | 'confirmed'
  /** The task came to its own end first. */
  | 'superseded'
  | 'expired'
  | 'failed'

export const TASK_CONTROL_LABELS: Readonly<Record<TaskControlState, string>> = {
  requested: '正在停止',
  dispatched: '正在停止',
  unconfirmed: '尚未确认停止',
  confirmed: '已停止',
  superseded: '任务已先结束',
  expired: '停止请求已失效',
  failed: '停止失败',
}

/** While a stop request is in one of these, no other is offered. */
export const ACTIVE_CONTROL_STATES = ['requested', 'dispatched', 'unconfirmed'] as const

export function isActive(state: TaskControlState): boolean {
  return (ACTIVE_CONTROL_STATES as readonly string[]).includes(state)
}

export type TaskKind = 'command' | 'agent' | 'workflow' | 'monitor' | 'tool' | 'task'

/** What the page draws, from the engine's own name of the type. */
export function taskKindOf(taskType: string | null): TaskKind {
  switch (taskType) {
    case 'local_bash':
      return 'command'
    case 'local_agent':
    case 'remote_agent':
      return 'agent'
    case 'local_workflow':
      return 'workflow'
    case 'monitor':
      return 'monitor'
    case 'mcp_task':
      return 'tool'
    default:
      return 'task'
  }
}
