import { AppError } from '../../../base/errors.ts'

/** Every refusal with its status and, where it is always the same, its words for the user. */
const REFUSALS = {
  INSTRUCTION_EMPTY: [400, '吩咐不能是空的。'],
  INSTRUCTION_VERSION_INVALID: [400, '版本号不对。'],
  INSTRUCTION_NOT_FOUND: [404, '没有找到这条吩咐，可能已经被改过；请先看一下当前清单。'],
  INSTRUCTION_VERSION_NOT_FOUND: [404, '没有找到这一版。'],
  INSTRUCTION_BUDGET_EXCEEDED: [409, ''],
  INSTRUCTION_DUPLICATE: [409, '已经有一条生效的吩咐是这句话了；不用再改成一样的，需要的话撤销其中一条。'],
} as const

export function instructionRefusal(
  code: keyof typeof REFUSALS,
  details: Record<string, unknown> = {},
  message?: string,
): AppError {
  const [statusCode, words] = REFUSALS[code]
  return new AppError(code, message ?? words, { statusCode, details })
}
