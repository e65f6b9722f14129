import { isRecord } from '../isRecord.ts'

export const DEFAULT_TIMEZONE = 'Asia/Shanghai'

/** A mail with a result waits no longer for a yes, whatever its routine says. */
const LONGEST_HOLD_HOURS = 168

/** When a routine is due. What else stands there is kept. */
export interface Schedule {
  type?: string
  /** Hours and minutes. */
  time?: string
  /** 0 is Sunday. */
  dayOfWeek?: number | string
  dayOfMonth?: number | string
  /** Five fields of cron. */
  expression?: string
  timezone?: string
}

export interface ExecutionSettings {
  timeoutSec?: number | null
  retry?: RetrySettings
  /** Of one session segment. */
  maxTurns?: number
  /** For how long after its time a missed occurrence is still worth a run. */
  catchUpWindowSec?: number
  overlapPolicy?: 'queue' | 'skip'
  approvalPreset?: string
}

export interface RetrySettings {
  maxAttempts?: number
  delaySec?: number
}

export interface RoutineAction {
  type: string
  prompt: string
  /** Files that are read into the prompt. */
  context?: { files?: string[]; [other: string]: unknown }
  [other: string]: unknown
}

/** Where a result goes: a file of the workspace, a mail, or both. */
export interface RoutineOutput {
  type?: 'file' | 'email' | 'both' | (string & {})
  path?: string
  file?: RoutineOutput
  email?: RoutineOutput
  to?: string[]
  cc?: string[]
  attachments?: unknown
  holdDeadlineHours?: number
  trialRuns?: number
  [other: string]: unknown
}

/** A duty that a workspace carries out by itself, as it stands in the workspace's own file. */
export interface Routine {
  id: string
  name: string
  description?: string
  /** Each stands for one exact definition. */
  version: number
  owner?: { type: string; id: string }
  enabled: boolean
  priority: number
  retry: RetrySettings | null
  timeoutSec: number | null
  alert: Record<string, unknown> | null
  archive: boolean | { enabled?: boolean; path?: string } | null
  notify?: { owner?: unknown; [other: string]: unknown }
  schedule: Schedule
  execution?: ExecutionSettings
  action: RoutineAction
  output: RoutineOutput
  /** To which organisation it belongs. */
  provenance?: Record<string, unknown>
}

export interface TasksConfig {
  schemaVersion: number
  /** People write the file by hand, too: whoever uses a routine can rely on its id alone. */
  tasks: Routine[]
  [other: string]: unknown
}

/** A record without the field counts as switched on. */
export const isEnabled = (task: Routine) => task.enabled !== false

export const findTaskById = (config: TasksConfig, taskId: string | null | undefined) =>
  config.tasks.find((task) => Boolean(taskId) && task.id === taskId) ?? null

export const versionOf = ({ version }: { version?: unknown }) =>
  Number.isInteger(version) && Number(version) > 0 ? Number(version) : 1

/** For how long a mail with a result waits for somebody's yes. */
export function holdHoursOf({ holdDeadlineHours }: RoutineOutput, usual: number): number {
  const chosen = Number(holdDeadlineHours)
  return chosen > 0 ? Math.min(chosen, LONGEST_HOLD_HOURS) : usual
}

export const contextFilesOf = (action: unknown): unknown[] | null => {
  const context = isRecord(action) && isRecord(action.context) ? action.context : {}
  return Array.isArray(context.files) ? context.files : null
}

/** One line for people. */
export function summarizeSchedule(schedule: Schedule | null | undefined): string {
  if (!schedule) return '未设置'
  const { type, time, dayOfWeek, dayOfMonth, expression, timezone = DEFAULT_TIMEZONE } = schedule
  if (type === 'daily') return `每天 ${time} (${timezone})`
  if (type === 'weekly') return `每周 ${dayOfWeek} ${time} (${timezone})`
  if (type === 'monthly') return `每月 ${dayOfMonth} 日 ${time} (${timezone})`
  return type === 'cron' ? `cron: ${expression} (${timezone})` : JSON.stringify(schedule)
}
