/*
 * Finds the structured answer in a result message and checks it against the JSON schema of its
 * task. The two steps are separate: what extractStructuredOutput returns is meant to go to
 * validateStructuredOutput, whose recursive walk collects errors instead of throwing. Failures can
 * then be packed into a record with a code, the task's id and a bounded list of errors. No state
 * is kept between calls.
 */
import { isRecord } from '../../../../../contracts/isRecord.ts'
import { isJsonObject } from '../../../../base/jsonValues.ts'
import type { NativeSdkErrorKind } from './sdkErrorKind.ts'

const MAX_ERRORS = 20

/** The structured answer in a result of the agent; undefined when there is none. */
export function extractStructuredOutput(resultMessage: unknown): unknown {
  if (!isRecord(resultMessage)) return undefined
  const { result } = resultMessage
  const candidates = [
    resultMessage.structured_output,
    resultMessage.structuredOutput,
    isRecord(result) ? result.structured_output : undefined,
  ]
  // Compares with null and undefined instead of testing for truth, so that false, 0 and "" count
  // as answers. The first hit wins, thus a member of the message comes before one nested in
  // `result`.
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
  // A schema that is no record demands nothing, so a null schema makes any value valid.
  if (!isRecord(schema)) return []
  const errors: string[] = []
  const { type } = schema
  // The own-property test keeps a type such as "toString" from finding a function that the table
  // merely inherits. An unknown type, or a list of types, goes unchecked.
  const isOfType = typeof type === 'string' && Object.hasOwn(TYPE_TESTS, type) ? TYPE_TESTS[type] : undefined
  if (isOfType && !isOfType(value)) errors.push(`expected ${type}`)

  if (type === 'object' && isJsonObject(value)) {
    for (const name of Array.isArray(schema.required) ? schema.required : []) {
      if (!Object.hasOwn(value, name)) errors.push(`missing ${name}`)
    }
    for (const [name, nested] of Object.entries(isRecord(schema.properties) ? schema.properties : {})) {
      if (!Object.hasOwn(value, name)) continue
      // Each level puts its own name in front: a wrong `c` inside `b` reads "b.c.expected string".
      errors.push(...findErrors(value[name], nested).map((error) => `${name}.${error}`))
    }
  }
  if (Array.isArray(schema.enum) && !schema.enum.includes(value)) errors.push('value is not in enum')
  return errors
}

const TYPE_TESTS: Readonly<Record<string, (value: unknown) => boolean>> = {
  object: isJsonObject,
  array: Array.isArray,
  string: (value) => typeof value === 'string',
  number: Number.isFinite,
  integer: Number.isInteger,
  boolean: (value) => typeof value === 'boolean',
}

/** What the record of a run keeps of a structured task that went wrong. */
export interface StructuredTaskError {
  code: NativeSdkErrorKind
  specId: string | null
  errors: string[]
}

export function buildStructuredTaskError({
  specId = null,
  errorKind = 'structured_output_invalid',
  errors = [],
}: {
  specId?: string | null
  errorKind?: NativeSdkErrorKind
  errors?: readonly string[]
}): StructuredTaskError {
  return { code: errorKind, specId, errors: errors.slice(0, MAX_ERRORS) }
}
