/*
 * Reduces a recorded tool call to one message part for the memory service. A successful read of a
 * known experience is told by its address; any other call by the shape of its input and a one-line
 * summary of its output. That summary consists of pieces joined by semicolons, and pieces with
 * nothing to tell are left out.
 */
import { isJsonObject, listOf, parseJson, recordOf, stringOf } from '../../../base/data/jsonValues.ts'
import { parseExperienceHandle } from '../experiences/experienceHandle.ts'
import type { MessagePart } from '../service/openVikingClient.ts'
import { isFailedToolCall, keyPathsOf, type ToolCall } from './attemptEvents.ts'
import { flattenKeyPaths, isSafeKeyName, locateErrorPaths } from './keyPaths.ts'

const READ_EXPERIENCE_TOOL = 'mcp__employee-memory__read_experience'
const MAX_FIELDS = 20

/**
 * The first match wins, so the order matters: "connection timed out" is a timeout, not a network
 * error, and "403 missing scope" is permission, not invalid_input. The patterns must stay without
 * a g flag, since test would then carry its position over from one call to the next.
 */
const ERROR_CLASSES: readonly [string, RegExp][] = [
  ['timeout', /time[d ]?\s?-?out|ETIMEDOUT|超时/i],
  ['network', /ECONN|ENOTFOUND|EAI_AGAIN|socket|network|fetch failed|connection (?:reset|refused)|网络/i],
  ['permission', /\b(?:401|403)\b|permission|forbidden|unauthori[sz]ed|denied|权限|未授权/i],
  ['not_found', /\b404\b|not[ _]?found|no such|does not exist|ENOENT|不存在|找不到|未找到/i],
  ['rate_limited', /\b429\b|rate limit|too many requests|频繁/i],
  ['invalid_input', /\b(?:400|422)\b|invalid|required|missing|bad value|mismatch|schema|参数|必填|格式/i],
]

export const classifyToolError = (text: string): string =>
  ERROR_CLASSES.find(([, pattern]) => pattern.test(text))?.[0] ?? 'other'

/**
 * One call as the memory service may know it: which arguments it had and how it went. No value of an argument and no
 * word of a result is in it. A call that read an experience names its address, which the service knows.
 */
export function toolPart(call: ToolCall, readExperiences: ReadonlyMap<string, string>): MessagePart {
  const hasFailed = isFailedToolCall(call)
  const { shape, truncated } = flattenKeyPaths(call.input)
  const handle =
    call.name === READ_EXPERIENCE_TOOL ? parseExperienceHandle(recordOf(call.input).handle) : null
  // A failed read, or a handle that is not in the map, falls back to the description of an
  // ordinary call.
  const uri = handle === null || hasFailed ? undefined : readExperiences.get(handle)
  return {
    type: 'tool',
    tool_id: call.id,
    ...(uri === undefined
      ? {
          tool_name: call.name,
          tool_input: { attempt: call.attemptNo, shape, ...(truncated && { shape_truncated: true }) },
          tool_output: summarizeOutput(call, hasFailed),
        }
      : { tool_name: 'openviking_read', tool_input: { uri }, tool_output: 'status=ok' }),
    tool_status: hasFailed ? 'error' : 'completed',
    ...(call.durationMs !== null && { duration_ms: call.durationMs }),
  }
}

function summarizeOutput(call: ToolCall, hasFailed: boolean): string {
  // Comes before the look at hasFailed, so a call without a result is incomplete whatever the flag
  // says.
  if (!call.completed) return 'status=incomplete'
  const text = textOfOutput(call.output)
  if (hasFailed) {
    const at = locateErrorPaths(text, keyPathsOf(call))
    const code = `code=${classifyToolError(text)}`
    // "Request timed out" without any located path gives status=error; code=timeout; chars=17.
    return ['status=error', code, ...listed('at', at), `chars=${text.length}`].join('; ')
  }
  // Without a correction fixes stays undefined and adds no piece, whereas a count of 0 would be
  // shown.
  const { fixes, moved = [], removed = [], added = [] } = call.correction ?? {}
  return [
    ...['status=ok', `chars=${text.length}`, ...describeJson(parseJson(text))],
    ...(fixes === undefined ? [] : [`fixes=${fixes}`]),
    ...[...listed('moved', moved), ...listed('removed', removed), ...listed('added', added)],
  ].join('; ')
}

const listed = (name: string, values: readonly string[]) =>
  values.length > 0 ? [`${name}=[${values.join(',')}]`] : []

/**
 * Texts of several blocks are joined by line breaks, which count towards chars.
 */
const textOfOutput = (output: unknown): string =>
  typeof output === 'string'
    ? output
    : listOf(output)
        .map((block) => stringOf(recordOf(block).text))
        .join('\n')

function describeJson(value: unknown): string[] {
  if (Array.isArray(value)) return [`items=${value.length}`]
  if (!isJsonObject(value)) return []
  // A single key that fails the check hides all names, even if it stands behind the first 20; only
  // the number of keys remains.
  const keys = Object.keys(value)
  // People and bills are keys, too.
  if (!keys.every(isSafeKeyName)) return [`fields=map(${keys.length})`]
  // Of 25 keys the first 20 are named, with no sign of the other five, and list lengths are given
  // only for those named.
  const shown = keys.slice(0, MAX_FIELDS)
  const lists = shown.flatMap((key) => {
    const items = value[key]
    return Array.isArray(items) ? [`${key}.items=${items.length}`] : []
  })
  return [`fields=[${shown.join(',')}]`, ...lists]
}
