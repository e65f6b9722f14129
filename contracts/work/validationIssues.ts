import { z } from 'zod'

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
