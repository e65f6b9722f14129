import { isJsonObject } from '../../../base/data/jsonValues.ts'
import type { StoredServer } from '../serverEntry.ts'

/** Long work that a remote server does by itself, while the agent asks now and then how far it is. */

type Fields = Record<string, unknown>

/** Services and tools that are known to work this way, though they may not say so. */
const TASK_SERVICE = /\btasks?\b/i
const TASK_AWARE_TOOL = /(^|[_-])(async|background|batch)([_-]|$)/i

export function shouldEnableTaskProxy({ enableTasks, tasks, taskTools, name, url }: StoredServer): boolean {
  for (const flag of [enableTasks, tasks]) if (flag !== undefined) return !!flag
  if (Array.isArray(taskTools) && taskTools.length > 0) return true
  const host = URL.canParse(String(url)) ? new URL(String(url)).host : ''
  return TASK_SERVICE.test(String(name)) || TASK_SERVICE.test(host)
}

/** Offers a tool as one that can run as a task, where both the server and its configuration allow it. */
export function normalizeToolDefinition(
  tool: unknown,
  offered: Fields,
  { taskTools }: StoredServer,
): unknown {
  if (!isJsonObject(tool)) return tool
  const execution = isJsonObject(tool.execution) ? tool.execution : {}
  if (execution.taskSupport !== undefined) return tool
  const names = Array.isArray(taskTools) ? taskTools.map(String) : []
  const name = String(tool.name)
  const isMeant = names.includes('*') || names.includes(name) || TASK_AWARE_TOOL.test(name)
  if (!isMeant || !supportsTaskCalls(offered)) return tool
  return { ...tool, execution: { ...execution, taskSupport: 'optional' } }
}

function supportsTaskCalls({ tasks }: Fields): boolean {
  const requests = isJsonObject(tasks) ? tasks.requests : undefined
  const tools = isJsonObject(requests) ? requests.tools : undefined
  return isJsonObject(tools) && !!tools.call
}

export function normalizeTaskPayload(answer: unknown): unknown {
  const task = isJsonObject(answer) && isJsonObject(answer.task) ? answer.task : answer
  if (!isJsonObject(task)) return task
  const now = new Date().toISOString()
  const { ttl = null, createdAt, lastUpdatedAt, updatedAt, pollInterval, pollIntervalMs } = task
  const interval = pollInterval ?? pollIntervalMs
  return {
    ...task,
    ttl,
    createdAt: createdAt || now,
    lastUpdatedAt: lastUpdatedAt || updatedAt || createdAt || now,
    ...(interval !== undefined && { pollInterval: interval }),
  }
}

export function normalizeListTasksResult(answer: unknown): unknown {
  if (!isJsonObject(answer)) return answer
  const { nextCursor, tasks, ...rest } = answer
  return {
    ...rest,
    tasks: Array.isArray(tasks) ? tasks.map(normalizeTaskPayload) : [],
    ...(nextCursor !== undefined && nextCursor !== null && { nextCursor: String(nextCursor) }),
  }
}
