import { isRecord } from '../../../../../contracts/isRecord.ts'
import { textOf } from '../../../../base/data/jsonValues.ts'
import { fieldsOf } from '../../request/fieldsOf.ts'
import { getSdkRunCost } from '../../request/runEvents.ts'

/** Whatever the agent calls content, as plain text. */
export function extractPlainTextFromContent(content: unknown): string {
  if (typeof content === 'string') return content
  if (Array.isArray(content)) return content.map(extractPlainTextFromContent).filter(Boolean).join('\n')
  if (!isRecord(content)) return ''
  const { text, content: inner, input } = content
  if (typeof text === 'string') return text
  if (typeof inner === 'string' || Array.isArray(inner)) return extractPlainTextFromContent(inner)
  return typeof input === 'string' ? input : ''
}

export function hasToolResultContent(message: unknown): boolean {
  const { type, message: inner, tool_use_result: result, parent_tool_use_id: parent } = fieldsOf(message)
  if (type !== 'user' || !isRecord(inner)) return false
  const { content } = inner
  return Array.isArray(content)
    ? content.some(isToolResult)
    : Boolean(result) || Boolean(parent) || isToolResult(content)
}

/** The tool calls that a message reports as finished; each once. */
export function getToolResultUseIds(message: unknown): string[] {
  const fields = fieldsOf(message)
  const { content } = fieldsOf(fields.message)
  const blocks = (Array.isArray(content) ? content : [content]).filter(isToolResult)
  const ids = [
    ...blocks.map((block) => fieldsOf(block).tool_use_id),
    fields.parent_tool_use_id,
    fields.tool_use_id,
    fieldsOf(fields.tool_use_result).tool_use_id,
    ...(Array.isArray(fields.preceding_tool_use_ids) ? fields.preceding_tool_use_ids : []),
  ]
  return [...new Set(ids.filter((id): id is string => typeof id === 'string' && id !== ''))]
}

/** What the agent program tells the model in the user's name would look like words of the user. */
export const shouldForwardUserMessage = (message: unknown): boolean =>
  fieldsOf(message).isSynthetic !== true && hasToolResultContent(message)

/**
 * Why a command that the user has typed could not run; null for any other message. The agent program answers such a
 * command in the user's name, and calls the turn a success.
 */
export function getCommandFailure(message: unknown): string | null {
  const { isReplay, message: inner } = fieldsOf(message)
  const { content } = fieldsOf(inner)
  if (isReplay !== true || typeof content !== 'string') return null
  return /^<local-command-stderr>(.+)<\/local-command-stderr>$/s.exec(content)?.[1] ?? null
}

const isToolResult = (block: unknown) => fieldsOf(block).type === 'tool_result'

/** What a hook of the workspace or of the user does, in lines. */
export function formatHookOutput(message: unknown): string {
  const { subtype, hook_name, hook_event, outcome, output, stdout, stderr } = fieldsOf(message)
  const name = `${hook_name || hook_event || 'hook'}${hook_event ? ` (${hook_event})` : ''}`
  const first =
    subtype === 'hook_started'
      ? `Hook started: ${name}`
      : subtype === 'hook_response'
        ? `Hook finished: ${name} · ${outcome || 'unknown'}`
        : `Hook progress: ${name}`
  const said = [output, stdout, stderr].map(textOf)
  return [first, ...said].filter(Boolean).join('\n')
}

/** Empty when there is nothing to tell. */
export function formatFilesPersistedOutput(message: unknown): string {
  const { files, failed } = fieldsOf(message)
  const entriesOf = (list: unknown) => (Array.isArray(list) ? list.map(fieldsOf) : [])
  const saved = entriesOf(files).map(({ filename }) => filename)
  const failures = entriesOf(failed).map(({ filename, error }) => `${filename}: ${error}`)
  return [
    saved.length > 0 ? `已持久化文件：${saved.join(', ')}` : '',
    failures.length > 0 ? `持久化失败：${failures.join('; ')}` : '',
  ]
    .filter(Boolean)
    .join('\n')
}

/** The line that closes a reply; null for anything but a result. */
export function formatResultSummary(message: unknown): string | null {
  const { type, num_turns: turns, duration_ms: duration, stop_reason: reason, is_error } = fieldsOf(message)
  if (type !== 'result') return null
  const cost = getSdkRunCost(message)
  const parts = [
    typeof turns === 'number' && `轮次：${turns}`,
    typeof duration === 'number' && `耗时：${(duration / 1000).toFixed(1)}s`,
    typeof cost === 'number' && cost > 0 && `成本：$${cost.toFixed(4)}`,
    reason && `停止原因：${reason}`,
    is_error && '结果：执行含错误',
  ].filter(Boolean)
  return ['本轮已完成', ...parts].join(' · ')
}
