import { isRecord } from '../../../../contracts/isRecord.ts'
import type { TaskStatus } from './vocabulary.ts'

/** What the engine tells of one attempt of a task. Null is what it hasn't told. */
export interface TaskState {
  /** The task that started this one. */
  parentTaskId: string | null
  /** The tool call that started it. */
  toolUseId: string | null
  taskType: string | null
  subagentType: string | null
  description: string | null
  isBackgrounded: boolean | null
  /** Housekeeping: shown, but not counted as work. */
  ambient: boolean
  skipTranscript: boolean
  /** Whether the latest list of its process names it. Says nothing about how it ended. */
  inBackgroundSet: boolean
  status: TaskStatus
  statusSource: string
  endReason: string | null
  summary: string | null
  lastToolName: string | null
  error: string | null
  usage: Record<string, unknown> | null
  startedAt: number | null
  updatedAt: number
  endedAt: number | null
}

export interface AttemptKey {
  conversationId: string
  taskId: string
  /** The engine's id of the attempt; empty when it gives none. */
  attemptId: string
}

export interface TaskExecutionRecord extends AttemptKey, TaskState {
  /** The engine process that reported it last. */
  processEpoch: string
  userId: string | null
  projectName: string | null
  /** The run that the work belongs to, however long it goes on. */
  hostRunId: string | null
  progressRunId: string | null
  revision: number
}

/** The engine's attempt ids sort as text, in the order in which the attempts began. */
export function compareAttemptIds(a: string, b: string): number {
  return a < b ? -1 : a > b ? 1 : 0
}

const FLAGS = new Set(['is_backgrounded', 'ambient', 'skip_transcript', 'in_background_set'])

export function toRow(record: TaskExecutionRecord): Record<string, unknown> {
  const { usage, ...fields } = record
  const row = Object.entries(fields).map(([field, value]) => [
    field.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`),
    typeof value === 'boolean' ? Number(value) : value,
  ])
  return { ...Object.fromEntries(row), usage_json: usage && JSON.stringify(usage) }
}

export function toRecord(row: Record<string, unknown>): TaskExecutionRecord {
  const { usage_json, ...columns } = row
  const fields = Object.entries(columns).map(([column, value]) => [
    column.replace(/_(\w)/g, (_, letter: string) => letter.toUpperCase()),
    FLAGS.has(column) && value !== null ? value === 1 : value,
  ])
  return { ...Object.fromEntries(fields), usage: parseUsage(usage_json) }
}

function parseUsage(text: unknown): Record<string, unknown> | null {
  try {
    const usage: unknown = JSON.parse(String(text))
    return isRecord(usage) ? usage : null
  } catch {
    return null
  }
}
