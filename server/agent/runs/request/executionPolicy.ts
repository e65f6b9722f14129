import type { EnginePermissionMode } from '../../permissions/approval/engineProjection.ts'
import { fieldsOf } from './fieldsOf.ts'

export interface ExecutionPolicy {
  permissionMode: EnginePermissionMode
  timeoutMs: number | null
  sandboxMode: unknown
  approvalPolicy: unknown
  networkAccess: boolean | null
  /** Directories beside the working directory, in one of several forms. */
  fileAccess: unknown
  /** Read by the intents. */
  taskIntent: string | null
  /** What else a caller has put there is read by whoever knows it. */
  [other: string]: unknown
}

export function normalizeExecutionPolicy(
  executionPolicy: unknown,
  permissionMode: EnginePermissionMode,
  timeoutMs?: unknown,
): ExecutionPolicy {
  const policy = fieldsOf(executionPolicy)
  const limit = policy.timeoutMs ?? timeoutMs
  return {
    ...policy,
    permissionMode,
    timeoutMs: typeof limit === 'number' ? limit : null,
    sandboxMode: policy.sandboxMode ?? null,
    approvalPolicy: policy.approvalPolicy ?? null,
    networkAccess: typeof policy.networkAccess === 'boolean' ? policy.networkAccess : null,
    fileAccess: policy.fileAccess ?? null,
    taskIntent: typeof policy.taskIntent === 'string' ? policy.taskIntent : null,
  }
}
