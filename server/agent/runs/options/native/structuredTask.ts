import { isRecord } from '../../../../../contracts/isRecord.ts'
import type { OutputFormat, SettingSource } from '../../agentSdk.ts'

/** A run whose answer has to have a given form. */
export interface StructuredTask {
  id: string
  schemaVersion: number
  /** Its `schema` is what the answer must satisfy. */
  outputFormat: OutputFormat
  maxTurns?: number
  maxBudgetUsd?: number
  /** The built-in tools that the task may use; none unless it names some. */
  tools: string[]
  persistSession: boolean
  settingSources: SettingSource[]
}

/** Null for a run without such a task; a malformed one fails, so that its run doesn't start. */
export function normalizeStructuredTaskSpec(spec: unknown): StructuredTask | null {
  if (!isRecord(spec) || Array.isArray(spec)) return null
  const { id, outputFormat, schemaVersion, tools, persistSession, settingSources } = spec
  if (!id || !isRecord(outputFormat) || Array.isArray(outputFormat)) {
    throw new TypeError('structuredTask requires id and outputFormat')
  }
  const maxTurns = positiveNumber(spec.maxTurns)
  const maxBudgetUsd = positiveNumber(spec.maxBudgetUsd)
  return {
    id: String(id),
    schemaVersion: Number(schemaVersion) || 1,
    outputFormat: outputFormat as unknown as OutputFormat,
    ...(maxTurns !== null && { maxTurns }),
    ...(maxBudgetUsd !== null && { maxBudgetUsd }),
    tools: Array.isArray(tools) ? [...tools] : [],
    persistSession: persistSession === true,
    settingSources: Array.isArray(settingSources) ? [...settingSources] : [],
  }
}

/** A limit, also as its digits; null for what limits nothing. */
export function positiveNumber(value: unknown): number | null {
  const number = typeof value === 'string' ? Number(value) : value
  return typeof number === 'number' && Number.isFinite(number) && number > 0 ? number : null
}
