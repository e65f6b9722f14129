/*
 * Turns hook events, persisted files and finished turns into display text: each formatter reads an
 * untyped message through fieldsOf, makes a string or a falsy value of each part, and joins what
 * is left after filtering.
 */
import { getSdkRunCost } from '../../request/events/getSdkRunCost.ts'
import { fieldsOf } from '../../request/fieldsOf.ts'

/** What a hook of the workspace or of the user does, in lines. */
export function formatHookOutput(message: unknown): string {
  const { subtype, hook_name, hook_event, outcome, output, stdout, stderr } = fieldsOf(message)
  // The event stays in brackets even when it already stands in for a missing name, so hook_event
  // 'Stop' alone reads "Stop (Stop)".
  const name = `${hook_name || hook_event || 'hook'}${hook_event ? ` (${hook_event})` : ''}`
  const first =
    subtype === 'hook_started'
      ? `Hook started: ${name}`
      : subtype === 'hook_response'
        ? `Hook finished: ${name} · ${outcome || 'unknown'}`
        : `Hook progress: ${name}`
  // Blank or non-string output becomes an empty string, which the filter below drops, so no empty
  // lines appear.
  const said = [output, stdout, stderr].map((text) => (typeof text === 'string' ? text.trim() : ''))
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
  // takeResult asserts that the summary is not null, which holds because it passes result messages
  // only.
  if (type !== 'result') return null
  const cost = getSdkRunCost(message)
  // Zero turns or a zero duration are still shown, but a zero cost is left out.
  const parts = [
    typeof turns === 'number' && `轮次：${turns}`,
    typeof duration === 'number' && `耗时：${(duration / 1000).toFixed(1)}s`,
    typeof cost === 'number' && cost > 0 && `成本：$${cost.toFixed(4)}`,
    reason && `停止原因：${reason}`,
    is_error && '结果：执行含错误',
  ].filter(Boolean)
  return ['本轮已完成', ...parts].join(' · ')
}
