/*
 * Builds pared-down agent frames for tests that play the agent by hand. They all pass through one
 * helper, which sets session 's1' and casts, so the compiler won't report a field that is missing
 * or misspelt here.
 */
import type { AgentFrame } from './liveTurnRouter.ts'

/** Frames as the agent program sends them, cut down to what tells them apart. */

type Lifecycle = Extract<AgentFrame, { type: 'command_lifecycle' }>

const frame = (fields: object) => ({ session_id: 's1', ...fields }) as unknown as AgentFrame
/**
 * For 'a', 'b' the single field holds 'b', the last, and the list holds both. Without ids neither
 * field is present, rather than an empty list.
 */
const answers = (uuids: string[]) =>
  uuids.length > 0 ? { user_message_uuid: uuids.at(-1), user_message_uuids: uuids } : {}

export const command = (uuid: string, state: Lifecycle['state']) =>
  frame({ type: 'command_lifecycle', command_uuid: uuid, state })

export const state = (name: 'running' | 'idle') =>
  frame({ type: 'system', subtype: 'session_state_changed', state: name })

export const init = () => frame({ type: 'system', subtype: 'init' })

export const assistant = (...uuids: string[]) =>
  frame({ type: 'assistant', message: { content: [] }, parent_tool_use_id: null, ...answers(uuids) })

/** What a sub-agent says, or a tool that is still running. */
export const subtask = () =>
  frame({ type: 'assistant', message: { content: [] }, parent_tool_use_id: 'toolu_1' })

export const result = (...uuids: string[]) => frame({ type: 'result', subtype: 'success', ...answers(uuids) })

/**
 * Called without ids it reports an empty task list; 't1' gives a task whose run_id is 'run-t1'.
 */
export const tasks = (...ids: string[]) =>
  frame({
    type: 'system',
    subtype: 'background_tasks_changed',
    tasks: ids.map((task_id) => ({ task_id, run_id: `run-${task_id}`, task_type: 'local_bash' })),
  })

export const notice = (task_id: string) => frame({ type: 'system', subtype: 'task_notification', task_id })

export const hook = () => frame({ type: 'system', subtype: 'hook_response' })
