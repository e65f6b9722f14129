import { codeOf, messageOf } from '../../../../base/errors.ts'
import { type ToolAnswer, toolAnswer } from '../../builtInTool.ts'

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
