import { z } from 'zod'
import { WorkError } from './workError.ts'

/**
 * The first things wrong with an input, as lines for the model to correct it by. Null when the error is no
 * failed validation.
 */
export function validationIssues(error: unknown, limit = 8): string[] | null {
  if (!(error instanceof z.ZodError)) return null
  return error.issues
    .slice(0, limit)
    .map((issue) => `${issue.path.map(String).join('.') || '(root)'}: ${issue.message}`)
}

/** Reads what a model has handed in. Refusals of the contract itself stay as they are. */
export function parseOrRefuse<Input>(parse: (raw: unknown) => Input, raw: unknown, message: string): Input {
  try {
    return parse(raw)
  } catch (error) {
    const issues = validationIssues(error)
    throw issues ? new WorkError('WORK_SCOPE_UNCLEAR', message, { issues }) : error
  }
}
