/*
 * Translates a tool call into a line for the user, together with a category, the kind of object
 * and the files it changes. The input is searched for a file, and the tool name is split into
 * connector and action if it has the `mcp__` form. Both then go into the choice of wording, from
 * which the final record is put together. Nothing is looked up in a registry: names and input
 * fields decide everything.
 */
import { basename, extname } from 'node:path'
import { isRecord } from '../../../../contracts/isRecord.ts'
import { classifyEvidenceKind } from '../../../base/fileKinds/fileKinds.ts'

/** The page counts and words a turn by these alone, never by the names of tools. */
export const EVIDENCE_CATEGORIES = [
  ...(['read', 'write', 'run', 'web', 'ask', 'plan', 'subtask', 'skill', 'other'] as const),
] as const
export type EvidenceCategory = (typeof EVIDENCE_CATEGORIES)[number]

export type ObjectKind = 'folder' | 'file' | 'spreadsheet' | 'document' | 'image'

/** What one tool call does, in the user's words. */
export interface ToolUse {
  line: string
  object: string
  write: boolean
  category: EvidenceCategory
  objectKind: ObjectKind | null
  /** The files that it changes. */
  files: string[]
  /**
   * Judged by the tool name alone, so it can be true while `files` is empty, as for
   * `mcp__crm__delete_deal` without a path.
   */
  deleted: boolean
}

/**
 * Bounds the object text; the verb in front of it comes on top.
 */
const TEXT_CHARS = 180
/**
 * The order is the precedence: with both `file_path` and `path` filled, `file_path` wins. Empty
 * strings and values of other types are passed over.
 */
const FILE_FIELDS = [
  ...['file_path', 'filePath', 'filepath', 'path', 'workbook_path', 'workbookPath', 'filename'],
]
const PLAN_TOOLS = ['TaskCreate', 'TaskUpdate', 'TodoWrite', 'TaskList', 'TaskGet']

type Wording = Pick<ToolUse, 'category'> & { verb: string; object: unknown; write?: boolean }

export function describeToolUse(toolName: string, input?: unknown): ToolUse {
  const fields = isRecord(input) ? input : {}
  const file = FILE_FIELDS.map((field) => fields[field]).find(
    (value) => typeof value === 'string' && value !== '',
  ) as string | undefined
  // Backslashes are turned first because `basename` on POSIX systems doesn't split at them:
  // `C:\a\b.xlsx` becomes `b.xlsx`. `files` keeps the path as it was given.
  const fileName = file && basename(file.replaceAll('\\', '/'))
  const connector = connectorOf(toolName)
  const { verb, category, write = false, object } = wordingOf(toolName, fields, fileName, connector)
  const objectText = cleanText(object)
  return {
    line: objectText ? `${verb} ${objectText}` : verb,
    object: objectText,
    write,
    category,
    objectKind: toolName === 'Bash' ? null : (connector?.objectKind ?? kindOfFile(file)),
    files: write && file ? [file] : [],
    deleted: /__(delete|remove)_/i.test(toolName),
  }
}

/** One line of bounded length. */
export const cleanText = (value: unknown) =>
  String(value ?? '')
    .replace(/[\r\n\t]+/g, ' ')
    .trim()
    .slice(0, TEXT_CHARS)

function wordingOf(
  toolName: string,
  fields: Record<string, unknown>,
  fileName: string | undefined,
  connector: Connector | null,
): Wording {
  switch (toolName) {
    case 'Read':
      return { verb: '读取', category: 'read', object: fileName ?? fields.pattern }
    case 'Glob':
      return { verb: '查找', category: 'read', object: fileName ?? fields.pattern }
    case 'Grep':
      return { verb: '搜索', category: 'read', object: fileName ?? fields.pattern }
    case 'Edit':
    case 'MultiEdit':
      return { verb: '修改', category: 'write', object: fileName, write: true }
    case 'Write':
      return { verb: '写入', category: 'write', object: fileName, write: true }
    case 'Bash':
      // Only the first word is shown, so `python3 x.py` appears as `python3` and its arguments
      // stay out of the line.
      return {
        verb: '运行命令',
        category: 'run',
        object: String(fields.command ?? '')
          .trim()
          .split(/\s/)[0],
      }
    case 'Skill':
      return { verb: '使用技能', category: 'skill', object: fields.skill }
    case 'Task':
    case 'Agent':
      return { verb: '派出子任务', category: 'subtask', object: fields.description }
    case 'WebSearch':
      return { verb: '搜索资料', category: 'web', object: fields.query }
    case 'WebFetch':
      // `URL.parse` returns null for a malformed address instead of throwing, which leaves the
      // verb alone. Showing just the host keeps path and query, such as `?key=1`, out of the line.
      return { verb: '查看网页', category: 'web', object: URL.parse(String(fields.url))?.host }
  }
  if (PLAN_TOOLS.includes(toolName)) return { verb: '整理计划', category: 'plan', object: fields.subject }
  // Matches anywhere in the name and has to come before the connector rules, or
  // `mcp__interaction__ask_user_question` would be told as a call to `interaction`.
  if (/AskUserQuestion|ask_user_question|request_confirmation/i.test(toolName)) {
    return { verb: '向你提问', category: 'ask', object: '' }
  }
  if (!connector) return { verb: `调用 ${toolName || '工具'}`, category: 'other', object: fileName }
  const { name, action, noun } = connector
  const write = WRITING_ACTION.test(action)
  // For a connector tied to one kind of file, every action that isn't a writing one counts as
  // reading; there is no `other` here.
  if (noun) {
    return {
      verb: `${write ? '写' : '读'}${noun}`,
      category: write ? 'write' : 'read',
      object: fileName,
      write,
    }
  }
  const category = READING_ACTION.test(action) ? 'read' : write ? 'write' : 'other'
  return { verb: `调用 ${name}`, category, object: fileName, write }
}

/**
 * The underscore after the verb is required: `set_cell` matches, while `settle` and a bare
 * `delete` don't.
 */
const WRITING_ACTION = /^(write|create|update|edit|insert|append|save|delete|remove|format|set|merge|add)_/i
const READING_ACTION = /^(read|get|list|search|query|fetch|find)_/i

interface Connector {
  name: string
  action: string
  /** What it works on, when it is about one kind of file. */
  noun: string | null
  objectKind: ObjectKind | null
}

function connectorOf(toolName: string): Connector | null {
  // The first group is lazy, so the name ends at the earliest `__` that follows it:
  // `mcp__my_word__get_text` gives `my_word` and `get_text`. A further `__` stays in the action.
  const [, name, action] = /^mcp__(.+?)__(.+)$/.exec(toolName) ?? []
  if (!name || !action) return null
  if (/excel|spreadsheet/i.test(name)) return { name, action, noun: '表格', objectKind: 'spreadsheet' }
  if (/document|word/i.test(name)) return { name, action, noun: '文档', objectKind: 'document' }
  return { name, action, noun: null, objectKind: null }
}

function kindOfFile(file: string | undefined): ObjectKind | null {
  if (!file) return null
  // Nothing is checked on disk: a path without an extension, such as `src`, is taken for a folder,
  // and an extension without a known kind becomes a plain `file`.
  return extname(file) === '' ? 'folder' : (classifyEvidenceKind(file) ?? 'file')
}
