import { z } from 'zod'
import { AppError } from '../errors.ts'

/** Parses a body, a query or route parameters once, at the edge; what doesn't fit is answered 400. */
export function parseInput<Schema extends z.ZodType>(schema: Schema, value: unknown): z.infer<Schema> {
  const parsed = schema.safeParse(value ?? {})
  if (parsed.success) return parsed.data
  throw new AppError('BAD_REQUEST', z.prettifyError(parsed.error), { statusCode: 400 })
}
