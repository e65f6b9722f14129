import type { z } from 'zod'
import { getSystemToolMetadata } from './registry/systemToolRegistry.ts'

/** What a tool gives back: a text for the model and, as a rule, the same payload for programs. */
export interface ToolAnswer {
  [field: string]: unknown
  content: { type: 'text'; text: string }[]
  structuredContent?: Record<string, unknown>
  isError?: boolean
}

export interface ToolAnnotations {
  readOnlyHint?: boolean
  destructiveHint?: boolean
  idempotentHint?: boolean
  openWorldHint?: boolean
}

interface ToolDefinition<Input extends z.ZodRawShape> {
  name: string
  /** Read by the model. */
  description: string
  inputSchema: Input
  annotations?: ToolAnnotations
  /**
   * The handler of a gated tool uses the confirmation token up itself, with the input as it came in, before
   * it changes anything, and answers a preview without one. Whoever wraps the tool only looks at the token.
   * Defaults are for the same reason applied here and not in the schema: they would change the fingerprint.
   */
  handler(input: z.infer<z.ZodObject<Input>>, extra: unknown): Promise<ToolAnswer>
}

/** One tool of a server in this process, in the form in which the agent SDK takes it. */
export interface BuiltInTool<Input extends z.ZodRawShape = z.ZodRawShape> extends ToolDefinition<Input> {
  /** Whether its calls need a confirmation token. */
  gated: boolean
}

/** Declares a tool. The registry decides whether it is gated, and a tool that it doesn't list is refused. */
export function defineBuiltInTool<Input extends z.ZodRawShape>(
  server: string,
  definition: ToolDefinition<Input>,
): BuiltInTool<Input> {
  const entry = getSystemToolMetadata(server, definition.name)
  if (!entry) throw new Error(`The tool registry has no tool "${definition.name}" of the server "${server}"`)
  return { ...definition, gated: entry.audit.requiresConfirmationId }
}

/** The agent program puts a longer answer into a file, and shows the model no more than its beginning. */
export const MOST_ANSWER_CHARACTERS = 48_000

/** A payload as a tool's answer. Some servers leave out the indentation or the structured copy. */
export function toolAnswer(
  payload: Record<string, unknown>,
  { compact = false, textOnly = false, isError = false } = {},
): ToolAnswer {
  return {
    content: [{ type: 'text', text: JSON.stringify(payload, null, compact ? 0 : 2) }],
    ...(!textOnly && { structuredContent: payload }),
    ...(isError && { isError }),
  }
}
