/*
 * Turns a subtask message into one line made of a subject and a status. The status comes from the
 * word tables, and the subject is the summary or description if it reads like words, otherwise the
 * task type or a general term.
 */
import { cleanText } from './describeToolUse.ts'

/**
 * Written by wording and turned round into one entry per status, so `failed`, `error` and
 * `errored` all lead to the same text. Keys must be lower-case, because the lookup lowers the
 * status first.
 */
const STATUS_WORDS: Readonly<Record<string, string>> = Object.fromEntries(
  (
    [
      ['排队中', 'pending queued'],
      ['请求中', 'requesting requested'],
      ['启动中', 'starting'],
      ['进行中', 'started running in_progress working progress'],
      ['已完成', 'completed complete done succeeded success'],
      ['失败', 'failed error errored'],
      ['已取消', 'cancelled canceled'],
      ['已停止', 'stopped'],
      ['超时', 'timeout timed_out'],
    ] as const
  ).flatMap(([text, words]) => words.split(' ').map((word) => [word, text])),
)

const SUBTYPE_WORDS: Readonly<Record<string, string>> = {
  task_started: '已开始',
  task_progress: '进行中',
  task_notification: '进行中',
  task_updated: '已更新',
}

/** What the agent program tells of a subtask. */
export interface SubtaskMessage {
  summary?: unknown
  description?: unknown
  status?: unknown
  subtype?: unknown
  task_type?: unknown
}

export function describeSubtask(message: SubtaskMessage): string {
  const status =
    wordOf(STATUS_WORDS, String(message.status ?? '').toLowerCase()) ??
    wordOf(SUBTYPE_WORDS, String(message.subtype ?? '')) ??
    '进行中'
  // `||` rather than `??`, so that an empty summary also falls back to the description.
  const subject = cleanText(message.summary || message.description)
  if (isWords(subject)) return subject === status ? subject : `${subject} · ${status}`
  const kind = cleanText(message.task_type)
  return `${isWords(kind) ? kind : '子任务'} ${status}`
}

/** A bare token is an id or a type name, and tells a person nothing. */
const isWords = (text: string) => text !== '' && !/^[A-Za-z0-9_.-]+$/.test(text)

/**
 * Without the own-property check a status like `constructor` would return a function inherited
 * from `Object.prototype` instead of falling through to the default.
 */
const wordOf = (words: Readonly<Record<string, string>>, key: string) =>
  Object.hasOwn(words, key) ? words[key] : undefined
