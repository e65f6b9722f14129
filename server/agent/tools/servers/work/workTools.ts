import { z } from 'zod'
import { WorkError } from '../../../../../contracts/work/workError.ts'
import { messageOf } from '../../../../base/errors.ts'
import type { Log } from '../../../../base/log.ts'
import { type BuiltInTool, defineBuiltInTool, type ToolAnswer, toolAnswer } from '../../builtInTool.ts'
import { READ_ONLY } from '../frame/toolCallLog.ts'

/**
 * A shape as the model reads it, and nothing that the agent program could refuse by itself: that would answer in English
 * and drop what it doesn't know. Whoever takes the input parses it, and says what is wrong with it.
 */
export function describedOnly(schema: z.ZodObject): z.ZodRawShape {
  return Object.fromEntries(
    Object.entries(schema.shape).map(([name, field]) => {
      const { $schema: _, description = '', ...form } = z.toJSONSchema(field, { io: 'input' })
      const isRequired = !z.safeParse(field, undefined).success
      const told = [isRequired && '必填。', description].filter(Boolean).join('')
      return [
        name,
        z
          .unknown()
          .optional()
          .meta({ ...form, ...(told && { description: told }) }),
      ]
    }),
  )
}

interface WorkTool {
  name: string
  /** Read by the model. */
  description: string
  input?: z.ZodObject
  isReadOnly?: boolean
  /** What the model is told when something breaks that nobody has foreseen. */
  failure?: string
  call(input: Record<string, unknown>): Promise<object>
}

/** The answer says itself whether it worked, so that a refusal never counts as a broken tool. */
export function declareWorkTools(
  log: Log,
  server: string,
  tools: readonly WorkTool[],
  { failure: usual = '处理时出了内部错误，没有执行任何操作；可以稍后再试。' } = {},
): BuiltInTool[] {
  return tools.map(({ name, description, input, isReadOnly = false, failure = usual, call }) =>
    defineBuiltInTool(server, {
      name,
      description,
      inputSchema: input ? describedOnly(input) : {},
      ...(isReadOnly && { annotations: READ_ONLY }),
      async handler(given) {
        try {
          return answer({ ...(await call(given)) })
        } catch (error) {
          return answer(describeRefusal(log, name, error, failure))
        }
      },
    }),
  )
}

const answer = (payload: Record<string, unknown>): ToolAnswer =>
  toolAnswer(payload, { compact: true, textOnly: true })

function describeRefusal(log: Log, tool: string, error: unknown, message: string): Record<string, unknown> {
  if (error instanceof WorkError) {
    const { code, executed, details } = error
    return {
      ok: false,
      code,
      executed,
      message: error.message,
      ...(Object.keys(details).length > 0 && { details }),
    }
  }
  log.error('[WorkTool] unexpected error:', tool, messageOf(error))
  return { ok: false, code: 'WORK_STATE_CONFLICT', executed: false, message }
}
