import type { ToolServerRun } from '../../../runs/index.ts'

/** Whether the user speaks in this turn. Nobody does while a routine works, and a program only talks in their name. */
export function isUsersTurn({ request }: ToolServerRun['turnRef']): boolean {
  const { isFromProgram, __runtime30 } = request ?? {}
  return !isFromProgram && (__runtime30?.channel ?? 'interactive') === 'interactive'
}
