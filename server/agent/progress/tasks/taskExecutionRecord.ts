import { isDeepStrictEqual } from 'node:util'
import { z } from 'zod'
import { isRecord } from '../../../../contracts/isRecord.ts'
import { firstCharacters } from '../../../base/text/clipText.ts'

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

const DESCRIPTION_CHARS = 300
const SUMMARY_CHARS = 2000

/** A field that is missing or of another type counts as not told; it never costs the rest of the fact. */
const Text = z.union([z.string(), z.number()]).transform(String).nullish().catch(null)
const clipped = (limit: number) => Text.transform((text) => text && firstCharacters(text, limit))
const Flag = z.boolean().nullish().catch(null)

const Fact = z.object({
  subtype: Text,
  task_id: Text,
  /** One attempt of the task: a task that is resumed keeps its id and gets a new one of these. */
  run_id: Text,
  parent_task_id: Text,
  tool_use_id: Text,
  task_type: Text,
  subagent_type: Text,
  description: clipped(DESCRIPTION_CHARS),
  summary: clipped(SUMMARY_CHARS),
  error: clipped(SUMMARY_CHARS),
  last_tool_name: Text,
  status: Text,
  reason: Text,
  end_time: z.number().nullish().catch(null),
  usage: z.record(z.string(), z.unknown()).nullish().catch(null),
  is_backgrounded: Flag,
  ambient: Flag,
  skip_transcript: Flag,
})

export type TaskFact = Partial<z.infer<typeof Fact>>

/** What the engine reports of one task: that it started, went on, changed or ended. */
export function parseTaskFact(message: object): TaskFact {
  const changes = 'patch' in message && isRecord(message.patch) ? message.patch : {}
  return Fact.parse({ ...message, ...changes })
}

/** Every background task that the process has now. A list that can't be read fails: it is not an empty one. */
export function parseBackgroundSet(message: object): TaskFact[] {
  return z.object({ tasks: z.array(Fact) }).parse(message).tasks
}

const STATUS_WORDS: Readonly<Record<string, TaskStatus>> = {
  pending: 'pending',
  running: 'running',
  paused: 'paused',
  completed: 'completed',
  failed: 'failed',
  killed: 'stopped',
  stopped: 'stopped',
}

/** A task of which nothing is known yet but that it is there. */
export function newTask(fact: TaskFact, statusSource: string, now: number): TaskState {
  return {
    parentTaskId: fact.parent_task_id ?? null,
    toolUseId: null,
    taskType: fact.task_type ?? null,
    subagentType: fact.subagent_type ?? null,
    description: fact.description || null,
    isBackgrounded: null,
    ambient: false,
    skipTranscript: false,
    inBackgroundSet: false,
    status: 'running',
    statusSource,
    endReason: null,
    summary: null,
    lastToolName: null,
    error: null,
    usage: null,
    startedAt: now,
    updatedAt: now,
    endedAt: null,
  }
}

/** What is known of an attempt after one more fact; null when the fact says nothing new. */
export function foldTaskFact(known: TaskState | null, fact: TaskFact, now: number): TaskState | null {
  const source = fact.subtype ?? 'task_fact'
  const before = known && !startsAgain(known, fact) ? known : newTask(fact, source, now)
  // Progress that was under way when the task ended would write over how it ended.
  if (source === 'task_progress' && isEnded(before.status)) return null
  const next: TaskState = {
    ...before,
    parentTaskId: fact.parent_task_id ?? before.parentTaskId,
    toolUseId: fact.tool_use_id ?? before.toolUseId,
    taskType: fact.task_type ?? before.taskType,
    subagentType: fact.subagent_type ?? before.subagentType,
    // With progress comes a description of the present step.
    description: (source !== 'task_progress' && fact.description) || before.description,
    isBackgrounded: fact.is_backgrounded ?? before.isBackgrounded,
    ambient: fact.ambient ?? before.ambient,
    skipTranscript: fact.skip_transcript ?? before.skipTranscript,
    inBackgroundSet: known?.inBackgroundSet ?? false,
    summary: fact.summary ?? before.summary,
    lastToolName: fact.last_tool_name ?? before.lastToolName,
    error: fact.error ?? before.error,
    usage: fact.usage ?? before.usage,
    ...statusAfter(before, fact, source, now),
  }
  return isDeepStrictEqual(next, known) ? null : { ...next, updatedAt: now }
}

/** Without attempt ids, a start after the end is the next attempt. */
function startsAgain(known: TaskState, fact: TaskFact): boolean {
  return fact.subtype === 'task_started' && !fact.run_id && isEnded(known.status)
}

/** The first end stands, but an interruption only says that nobody saw one. */
function statusAfter(before: TaskState, fact: TaskFact, source: string, now: number): Partial<TaskState> {
  const status = Object.hasOwn(STATUS_WORDS, fact.status ?? '') ? STATUS_WORDS[fact.status!]! : before.status
  const mayChange = !isEnded(before.status) || (before.status === 'interrupted' && isEnded(status))
  if (status === before.status || !mayChange) return {}
  if (!isEnded(status)) return { status, statusSource: source }
  return { status, statusSource: source, endReason: fact.reason ?? null, endedAt: fact.end_time ?? now }
}
