/*
 * Finds failure inside a tool's result: error flags, a `success` of false or an exit code other
 * than zero, first in the value itself, then in its structured content and text parts, with
 * strings parsed as JSON.
 */
import { isRecord } from '../../../contracts/isRecord.ts'
import { parseJson } from '../data/jsonValues.ts'

const DEPTH_LIMIT = 4

/** Whether a tool that ran without a fault says itself that it failed. */
export function hasToolBusinessError(result: unknown, depth = DEPTH_LIMIT): boolean {
  // Four levels are looked at, the outermost included; anything deeper counts as no failure.
  if (depth === 0) return false
  const value = typeof result === 'string' ? parseJson(result) : result
  if (!isRecord(value)) return false
  const inner = (part: unknown) => hasToolBusinessError(part, depth - 1)
  const exitCode = exitCodeOf(value)
  return (
    value.isError === true ||
    value.is_error === true ||
    value.success === false ||
    !!value.error ||
    (exitCode !== null && exitCode !== 0) ||
    inner(value.structuredContent) ||
    (Array.isArray(value.content) && value.content.some((part) => isRecord(part) && inner(part.text)))
  )
}

export function exitCodeOf(value: Record<string, unknown>): number | null {
  // A code held as text, such as "1", gives null.
  const code = value.exitCode ?? value.exit_code
  return typeof code === 'number' && Number.isFinite(code) ? code : null
}
