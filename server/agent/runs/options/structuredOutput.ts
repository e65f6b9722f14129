import { isRecord } from '../../../../contracts/isRecord.ts'
import { isJsonObject } from '../../../base/data/jsonValues.ts'
import type { OutputFormat, SettingSource } from '../../live/agentSdk.ts'
import type { NativeSdkErrorKind } from './sdkErrorKind.ts'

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

/** The structured answer in a result of the agent; undefined when there is none. */
export function extractStructuredOutput(resultMessage: unknown): unknown {
  if (!isRecord(resultMessage)) return undefined
  const { result } = resultMessage
  const candidates = [
    resultMessage.structured_output,
    resultMessage.structuredOutput,
    isRecord(result) ? result.structured_output : undefined,
  ]
  return candidates.find((candidate) => candidate !== undefined && candidate !== null)
}

/** Checks the parts of a JSON schema on which tasks rely: types, required members and enumerations. */
export function validateStructuredOutput(
  value: unknown,
  schema: unknown,
): { valid: boolean; errors: string[] } {
  const errors = findErrors(value, schema)
  return { valid: errors.length === 0, errors }
}

function findErrors(value: unknown, schema: unknown): string[] {
  if (!isRecord(schema)) return []
  const errors: string[] = []
  const { type } = schema
  const isOfType = typeof type === 'string' && Object.hasOwn(TYPE_TESTS, type) ? TYPE_TESTS[type] : undefined
  if (isOfType && !isOfType(value)) errors.push(`expected ${type}`)

  if (type === 'object' && isJsonObject(value)) {
    for (const name of Array.isArray(schema.required) ? schema.required : []) {
      if (!Object.hasOwn(value, name)) errors.push(`missing ${name}`)
    }
    for (const [name, nested] of Object.entries(isRecord(schema.properties) ? schema.properties : {})) {
      if (!Object.hasOwn(value, name)) continue
      errors.push(...findErrors(value[name], nested).map((error) => `${name}.${error}`))
    }
  }
  if (Array.isArray(schema.enum) && !schema.enum.includes(value)) errors.push('value is not in enum')
  return errors
}

/** Why a task has got no answer in the form that it asked for. */
export interface StructuredTaskError {
  code: NativeSdkErrorKind
  specId: string | null
  errors: string[]
}

const MOST_ERRORS = 20

export const buildStructuredTaskError = ({
  specId,
  errorKind,
  errors = [],
}: {
  specId?: string | null
  errorKind?: NativeSdkErrorKind | null
  errors?: readonly string[]
}): StructuredTaskError => ({
  code: errorKind ?? 'structured_output_invalid',
  specId: specId ?? null,
  errors: errors.slice(0, MOST_ERRORS),
})

const TYPE_TESTS: Readonly<Record<string, (value: unknown) => boolean>> = {
  object: isJsonObject,
  array: Array.isArray,
  string: (value) => typeof value === 'string',
  number: Number.isFinite,
  integer: Number.isInteger,
  boolean: (value) => typeof value === 'boolean',
}
