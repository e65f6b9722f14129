import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { WorkError } from '../../../../../contracts/work/workError.ts'
import type { Environment } from '../../../../base/environment.ts'
import { messageOf } from '../../../../base/errors.ts'
import type { Employees } from '../../../../office/employees/index.ts'
import type { Skills } from '../../../../office/skills/index.ts'
import type { Sessions } from '../../../../workspaces/sessions/index.ts'
import type { ConnectorActivation } from '../../../intents/index.ts'
import type { EnterpriseConnectorMount } from '../../mcp/external/remoteProxy.ts'
import type { RunRequest } from '../../request/runRequest.ts'
import type { ClaudeRunOptions, EmployeeContext } from '../../types.ts'
import type { DeferringConnectors } from '../mcpToolDefer.ts'
import { type PickedSkills, type PickedSkillsNeeds, resolvePickedSkills } from '../pickedSkills.ts'
import type { RunPlace } from './runPlace.ts'

/** Which enterprise connectors a run gets. */
export type ConnectorPlan = ConnectorActivation & DeferringConnectors & { version?: string | number | null }

export type WorkspaceMaterialNeeds = SessionEmployeeNeeds &
  EmployeeBackpackNeeds &
  PickedSkillsNeeds & {
    connectors: {
      resolveConnectorActivationState(request: {
        userId: string
        workspacePath: string
        sessionId: string | null
      }): Promise<ConnectorPlan>
      /** Waits a moment at most, and never fails. */
      prepareEnterpriseConnectorMounts(run: { userId: string }): Promise<readonly EnterpriseConnectorMount[]>
    }
  }

/** Whom and what a run has to work with. */
export interface WorkspaceMaterial extends SessionEmployee {
  picked: PickedSkills
  connectorActivation: ConnectorPlan
  enterpriseConnectorMounts: readonly EnterpriseConnectorMount[]
}

export async function gatherWorkspaceMaterial(
  env: Environment,
  needs: WorkspaceMaterialNeeds,
  request: RunRequest,
  place: RunPlace,
): Promise<WorkspaceMaterial> {
  const { userId, workingDir } = place
  const [session, picked, enterpriseConnectorMounts] = await Promise.all([
    resolveSessionEmployee(needs, request, place),
    resolvePickedSkills(needs, request, place),
    needs.connectors.prepareEnterpriseConnectorMounts({ userId }),
  ])
  await maintainEmployeeBackpack(env, needs, place, session.employee)
  // The employee's skills may just have switched some on.
  const connectorActivation = await needs.connectors.resolveConnectorActivationState({
    userId,
    workspacePath: workingDir,
    sessionId: request.providerConversationRef ?? request.conversationId,
  })
  return { ...session, picked, connectorActivation, enterpriseConnectorMounts }
}

/** An employee at work, with the block of the prompt that says who it is and how it works. */
export interface EmployeeAtWork extends EmployeeContext {
  promptBlock: string
}

export interface SessionEmployeeNeeds {
  sessions: Pick<Sessions, 'getSessionIdentity'>
  employees: Pick<Employees, 'resolveAssignedEmployeePrompt' | 'resolveDefaultAssignedEmployeeId'>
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

const TRIGGER = 'employee-backpack-projection'

export interface EmployeeBackpackNeeds {
  employees: Pick<
    Employees,
    | 'ensureEmployeeSkillProjections'
    | 'getWorkspaceBackpackUnion'
    | 'isEmployeeProjectionEnabled'
    | 'pruneEmployeeSkillProjections'
  >
  skills: Pick<Skills, 'activateSkillConnectorDependencies' | 'ensureClaudePersonalSkill'>
}

/**
 * Puts the skills of the session's employee where the agent finds them, and removes those of employees who have
 * left the workspace. A run without them is better than none.
 */
export async function maintainEmployeeBackpack(
  { log, paths }: Pick<Environment, 'log' | 'paths'>,
  needs: EmployeeBackpackNeeds,
  { workingDir, workspaceKey, userId }: RunPlace,
  employee: EmployeeContext | null,
): Promise<void> {
  try {
    if (needs.employees.isEmployeeProjectionEnabled()) {
      if (workspaceKey) await projectIntoWorkspace(workspaceKey)
    } else if (employee) {
      for (const skill of employee.skills) await projectIntoHome(skill, employee.employeeId)
    }
  } catch (error) {
    const details = { workspaceId: workspaceKey, message: messageOf(error) }
    log.warn('[EmployeeBackpack] 背包投影维护失败', details)
  }

  async function projectIntoWorkspace(workspaceId: string): Promise<void> {
    const { employees, skills } = needs
    // All conversations of a workspace share one folder, so the backpacks of all its employees stay.
    const keepNames = await employees.getWorkspaceBackpackUnion(workspaceId)
    const removed = employees.pruneEmployeeSkillProjections({ workspacePath: workingDir, keepNames })
    if (removed.length > 0) log.info('[EmployeeBackpack] 清理失效投影', { workspaceId, removed })
    if (!employee || employee.skills.length === 0) return

    const { employeeId, skills: skillNames } = employee
    await employees.ensureEmployeeSkillProjections({ workspacePath: workingDir, skillNames })
    await skills.activateSkillConnectorDependencies({
      workspacePath: workingDir,
      skillNames,
      userId,
      trigger: TRIGGER,
      actor: { source: 'skill-dependency', trigger: TRIGGER, employeeId },
    })
  }

  async function projectIntoHome(skill: string, employeeId: string): Promise<void> {
    const folder = join(paths.getSystemSkillsDir(), skill)
    if (!existsSync(join(folder, 'SKILL.md'))) return
    try {
      await needs.skills.ensureClaudePersonalSkill(skill, folder, userId)
    } catch (error) {
      const details = { skill, employeeId, message: messageOf(error) }
      log.warn('[EmployeeBackpack] 背包技能投影失败', details)
    }
  }
}
