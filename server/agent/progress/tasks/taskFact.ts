import { isDeepStrictEqual } from 'node:util'
import { z } from 'zod'
import { isRecord } from '../../../../contracts/isRecord.ts'
import { firstCharacters } from '../../../base/clipText.ts'
import type { TaskState } from './taskExecutionRecord.ts'
import { isEnded, type TaskStatus } from './vocabulary.ts'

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
