import type { z } from 'zod'
import { type BuiltInTool, defineBuiltInTool, type ToolAnnotations, toolAnswer } from '../../builtInTool.ts'
import type { ToolCallLog } from './toolCallLog.ts'

export const READ_ONLY: ToolAnnotations = {
  readOnlyHint: true,
  destructiveHint: false,
  idempotentHint: false,
}

/** Declares a tool that nobody has to confirm and that answers a record of the house as it is. */
export type DeclareTool = <Input extends z.ZodRawShape>(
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
      ...{ name, description, inputSchema, annotations },
      handler: async (input) => toolAnswer({ ...(await answer(input)) }),
    })
    return calls.wrap(tool, describe)
  }
}
