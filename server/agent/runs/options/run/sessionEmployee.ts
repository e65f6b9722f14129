import { WorkError } from '../../../../../contracts/work/workError.ts'
import type { RunRequest } from '../../request/runRequest.ts'
import type { ClaudeRunOptions, EmployeeContext } from '../../types.ts'
import type { RunPlace } from './runPlace.ts'

/** An employee at work, with the block of the prompt that says who it is and how it works. */
export interface EmployeeAtWork extends EmployeeContext {
  promptBlock: string
}

export interface SessionEmployeeNeeds {
  sessions: {
    getSessionIdentity(
      projectName: string,
      sessionId: string,
      userId?: string,
    ): Promise<{ employeeId: string | null; recorded: boolean } | null>
  }
  employees: {
    /** Null unless the employee is assigned to the workspace. */
    resolveAssignedEmployeePrompt(request: {
      employeeId: string
      workspaceId: string
    }): Promise<EmployeeAtWork | null>
    /** The only employee of the workspace; null when there is none or a choice. */
    resolveDefaultAssignedEmployeeId(workspaceId: string): Promise<string | null>
  }
}

export interface SessionEmployee {
  employee: EmployeeAtWork | null
  receipt: ClaudeRunOptions['employeeRequest']
}

/** Who works in the run's session: whoever it began with, else whom the request names, else who is responsible. */
export async function resolveSessionEmployee(
  needs: SessionEmployeeNeeds,
  request: RunRequest,
  { workspaceKey, userId, actor }: RunPlace,
): Promise<SessionEmployee> {
  const requested = request.employeeId?.trim() || null
  const employeeId = workspaceKey && actor.actorType !== 'mivo' ? await findEmployeeId(workspaceKey) : null
  const employee =
    workspaceKey && employeeId
      ? await needs.employees.resolveAssignedEmployeePrompt({ employeeId, workspaceId: workspaceKey })
      : null
  const isAsRequested = employee?.employeeId === requested
  if (request.triggerType === 'delegated' && requested && requested !== 'none' && !isAsRequested) {
    // The work was given to this employee; nobody else may do it in the employee's name.
    throw new WorkError('WORK_EXECUTOR_MISMATCH', '指定的员工已不在这个空间，这件工作没有开始；需要重新安排')
  }
  const injectedBy = !employee ? null : isAsRequested ? 'explicit' : 'default'
  return { employee, receipt: { requested, injectedBy } }

  async function findEmployeeId(workspaceId: string): Promise<string | null> {
    const sessionId = request.providerConversationRef
    const bound = sessionId ? await needs.sessions.getSessionIdentity(workspaceId, sessionId, userId) : null
    if (bound?.recorded) return bound.employeeId
    if (requested) return requested === 'none' ? null : requested
    return needs.employees.resolveDefaultAssignedEmployeeId(workspaceId)
  }
}
