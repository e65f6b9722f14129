import { isRecord } from '../../../../contracts/isRecord.ts'
import type { Variables } from '../../../base/processes/processes.ts'

/**
 * What every start of the agent program has to say alike, because the program fixes it with its process: a
 * process may only serve a run whose own start would have said the same.
 */

/** Makes the program tell when it has no work left, that in the background included. */
const SESSION_STATE_EVENTS_ENV = 'CLAUDE_CODE_EMIT_SESSION_STATE_EVENTS'

/**
 * The host can stop each task in the background by itself, so that an interrupt only ends the current reply.
 * Who wants everything to stop has to stop the tasks too.
 */
export const PER_TASK_STOP_AFFORDANCE = true

/** Offered to every model once both switches are set; newer models want the second one too. */
export const TASK_PROGRESS_TOOLS = Object.freeze(['TaskCreate', 'TaskUpdate', 'TaskGet', 'TaskList'] as const)

export function applySessionStateEventEnv<Env>(env: Env): Env {
  return isRecord(env) ? Object.assign(env, { [SESSION_STATE_EVENTS_ENV]: '1' }) : env
}

export function applyTaskProgressToolEnv<Env extends Variables>(env: Env): Env {
  return Object.assign(env, { CLAUDE_CODE_ENABLE_TASKS: 'true', CLAUDE_CODE_ENABLE_TODO_TOOLS: 'true' })
}
