import type { z } from 'zod'
import { codeOf, messageOf } from '../../../../base/errors.ts'
import type { Log } from '../../../../base/log.ts'
import type { ToolServerRun } from '../../../runs/index.ts'
import {
  type BuiltInTool,
  defineBuiltInTool,
  type ToolAnnotations,
  type ToolAnswer,
  toolAnswer,
} from '../../builtInTool.ts'
import { getSystemToolMetadata } from '../../registry/systemToolRegistry.ts'

export const READ_ONLY: ToolAnnotations = {
  readOnlyHint: true,
  destructiveHint: false,
  idempotentHint: false,
}

/** Declares a tool that nobody has to confirm and that answers a record of the house as it is. */
type DeclareTool = <Input extends z.ZodRawShape>(
  name: string,
  /** Read by the model. */
  description: string,
  inputSchema: Input,
  answer: (input: z.infer<z.ZodObject<Input>>) => Promise<object>,
  annotations?: ToolAnnotations,
) => BuiltInTool

export function createDeclareTool(
  server: string,
  calls: Pick<ToolCallLog, 'wrap'>,
  describe: Parameters<ToolCallLog['wrap']>[1],
): DeclareTool {
  return (name, description, inputSchema, answer, annotations = READ_ONLY) => {
    const tool = defineBuiltInTool(server, {
      name,
      description,
      inputSchema,
      annotations,
      handler: async (input) => toolAnswer({ ...(await answer(input)) }),
    })
    return calls.wrap(tool, describe)
  }
}

/** A failure as an answer that calls itself one, for servers whose errors the model tells apart by their code. */
export function errorAnswer(
  error: unknown,
  defaultCode: string,
  /** What helps the model to go on. */
  more: Record<string, unknown> = {},
): ToolAnswer {
  const refusal = { code: codeOf(error) ?? defaultCode, message: messageOf(error), ...more }
  return toolAnswer({ ok: false, error: refusal }, { isError: true })
}

/** Shapes, counts and small values; never what a file, a record or the user says. */
type Summary = Record<string, unknown>

/** How a call ended. */
export interface CallEnd {
  /** How many things were answered. */
  resultSize?: number | null | undefined
  /** In the place of a size, where a server tells apart how calls end. */
  outcome?: string
  /** The call has only previewed. */
  dryRun?: true
  /** How what was made compares with what skills have promised. */
  contractValidation?: Summary | undefined
  error?: string
}

/** One line in the log for each call of a server's tools. */
interface ToolCallLog {
  /** For a server that tells the end itself: takes the time, and answers what writes the line. */
  begin(toolName: string, inputSummary: Summary): (end: CallEnd) => void
  /** The tool as it is, with a line for each call; whatever it throws still reaches the model. */
  wrap(
    tool: BuiltInTool,
    describe: {
      input(input: Record<string, unknown>): Summary
      end(payload: Record<string, unknown>, answer: ToolAnswer): CallEnd
      /** What there is to say of a failure beside its words. */
      failure?(error: unknown): CallEnd
    },
  ): BuiltInTool
}

export function createToolCallLog(
  log: Log,
  server: string,
  { actor, scope }: Pick<ToolServerRun, 'actor' | 'scope'>,
  /** Stands in each of the server's lines. */
  more: Summary = {},
): ToolCallLog {
  const begin: ToolCallLog['begin'] = (toolName, inputSummary) => {
    const startedAt = Date.now()
    const { userId, projectName, conversationId } = actor
    const { type: scopeType, workspaceId } = scope
    const impact = getSystemToolMetadata(server, toolName)?.audit.operationImpact
    return ({ outcome, resultSize = null, dryRun, contractValidation, error = null }) => {
      try {
        log.info('[SystemMcpTool]', {
          userId,
          projectName,
          ...more,
          conversationId,
          scopeType,
          workspaceId,
          toolName,
          inputSummary,
          ...(outcome === undefined ? { resultSize } : { outcome }),
          ...(dryRun && { dryRun }),
          ...(contractValidation && { contractValidation }),
          policyDecision: 'allow',
          operationImpact: impact ?? 'read_only',
          durationMs: Date.now() - startedAt,
          error,
        })
      } catch {
        // What the tool has done is done; there is no other place to say that the log is full.
      }
    }
  }

  return {
    begin,
    wrap: (tool, describe) => ({
      ...tool,
      async handler(input, extra) {
        const finish = begin(tool.name, describe.input(input))
        try {
          const answer = await tool.handler(input, extra)
          finish(describe.end(answer.structuredContent ?? {}, answer))
          return answer
        } catch (error) {
          finish({ ...describe.failure?.(error), error: messageOf(error) })
          throw error
        }
      },
    }),
  }
}
