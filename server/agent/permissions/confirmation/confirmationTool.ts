import { z } from 'zod'
import {
  type BuiltInTool,
  defineBuiltInTool,
  type ToolAnnotations,
  type ToolAnswer,
} from '../../tools/builtInTool.ts'
import { mcpToolName } from '../../tools/registry/mcpToolName.ts'
import type { SystemToolEntry } from '../../tools/registry/systemToolEntry.ts'
import { type ToolInput, toToolInput } from '../approval/toolInput.ts'
import type { ConfirmationContext } from './confirmationContext.ts'
import type { PlanFacts } from './confirmationPlan.ts'
import { createGatedCall, type GatedCallParts } from './gatedCall.ts'

/** On whose behalf a tool server acts. Both members may be bound to the current turn, so they are read at each call. */
export interface ConfirmationActor {
  conversationId?: string | null
  confirmationContext?: ConfirmationContext | null
}

const CONTROL_SCHEMA = {
  confirmed: z.boolean().optional().describe('Set by the host'),
  confirmationId: z.string().optional().describe('Set by the host'),
  confirmationToken: z.string().optional().describe('Set by the host'),
  confirmationPreviewReason: z.string().optional().describe('Set by the host'),
  confirmationPlanId: z
    .string()
    .optional()
    .describe('The id that the preview of this very call has answered'),
  dryRun: z.boolean().optional().describe('false executes the call; by default it only previews'),
}

type Gated<Input extends z.ZodRawShape> = Input & typeof CONTROL_SCHEMA

interface ConfirmationToolOptions {
  annotations?: ToolAnnotations
  /** What the plan has to keep of a preview so that the executing call finds the same state. */
  planFacts?(input: ToolInput, preview: Record<string, unknown>): PlanFacts | Promise<PlanFacts>
}

export type DeclareConfirmationTool = <Input extends z.ZodRawShape>(
  name: string,
  description: string,
  /** The tool's business fields only. */
  inputSchema: Input,
  handler: (input: z.infer<z.ZodObject<Gated<Input>>>, extra: unknown) => Promise<ToolAnswer>,
  options?: ConfirmationToolOptions,
) => BuiltInTool

export interface ConfirmationToolNeeds {
  tools: { getSystemToolMetadata(server: string, name: string): SystemToolEntry | null }
}

/** The inputs of gated tools as the tools get them: without what their schemas don't know. */
export type GatedSchemas = Map<string, z.ZodObject>

export function toolInputOf(schemas: GatedSchemas, toolName: string, input: ToolInput): ToolInput {
  const parsed = schemas.get(toolName)?.safeParse(input)
  return parsed?.success ? parsed.data : input
}

/**
 * Declares the tools of a server. A gated one previews first and leaves a plan, and executes only with the
 * token that the approval of this plan has brought; the others stay as they are.
 */
export function createConfirmationToolFactory(
  needs: ConfirmationToolNeeds,
  schemas: GatedSchemas,
  parts: GatedCallParts,
) {
  return ({ server, actor }: { server: string; actor: ConfirmationActor }): DeclareConfirmationTool =>
    (name, description, inputSchema, handler, { annotations, planFacts } = {}) => {
      const metadata = needs.tools.getSystemToolMetadata(server, name)
      const definition = { name, description, ...(annotations && { annotations }) }
      const run = (input: ToolInput, extra: unknown) => handler(input as Parameters<typeof handler>[0], extra)
      if (!metadata?.audit.requiresConfirmationId) {
        return defineBuiltInTool(server, {
          ...definition,
          inputSchema: inputSchema as z.ZodRawShape,
          handler: run,
        })
      }
      const { dryRun, ...control } = CONTROL_SCHEMA
      const takesDryRun = metadata.audit.confirmationMode !== 'token_only'
      const schema: z.ZodRawShape = { ...inputSchema, ...control, ...(takesDryRun && { dryRun }) }
      schemas.set(mcpToolName(server, name), z.object(schema))
      const call = createGatedCall(parts, { metadata, actor, run, planFacts })
      return defineBuiltInTool(server, {
        ...definition,
        inputSchema: schema,
        handler: (input, extra) => call(toToolInput(input), extra),
      })
    }
}
