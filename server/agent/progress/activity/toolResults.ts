import { isRecord } from '../../../../contracts/isRecord.ts'
import { isJsonObject, parseJson } from '../../../base/jsonValues.ts'

const DEPTH_LIMIT = 4

/** Whether a tool that ran without a fault says itself that it failed. */
export function hasToolBusinessError(result: unknown, depth = DEPTH_LIMIT): boolean {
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

/** The data of a tool's response, whichever way it came. */
export function unpackToolResponse(response: unknown): Record<string, unknown> {
  const value = typeof response === 'string' ? parseJson(response) : response
  if (!isRecord(value)) return {}
  if (isJsonObject(value.structuredContent)) {
    return value.structuredContent
  }
  const parts = Array.isArray(value) ? value : value.content
  if (Array.isArray(parts)) {
    for (const part of parts) {
      const parsed = isRecord(part) && typeof part.text === 'string' ? parseJson(part.text) : undefined
      if (isRecord(parsed)) return parsed
    }
  }
  return value
}

export function exitCodeOf(value: Record<string, unknown>): number | null {
  const code = value.exitCode ?? value.exit_code
  return typeof code === 'number' && Number.isFinite(code) ? code : null
}
