import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Environment } from '../../../../base/environment.ts'
import { messageOf } from '../../../../base/errors.ts'
import type { EmployeeContext } from '../../types.ts'
import type { RunPlace } from './runPlace.ts'

const TRIGGER = 'employee-backpack-projection'

export interface EmployeeBackpackNeeds {
  employees: {
    /** Whether backpacks are laid into workspaces, and not into the user's own skills. */
    isEmployeeProjectionEnabled(): boolean
    getWorkspaceBackpackUnion(workspaceId: string): Promise<string[]>
    /** Answers the names of what it has removed. */
    pruneEmployeeSkillProjections(request: { workspacePath: string; keepNames: readonly string[] }): string[]
    ensureEmployeeSkillProjections(request: { workspacePath: string; skillNames: readonly string[] }): unknown
  }
  skills: {
    ensureClaudePersonalSkill(name: string, sourceDir: string, userId: string): unknown
    /** Switches on the enterprise connectors that the skills can't do without. */
    activateSkillConnectorDependencies(request: {
      workspacePath: string
      skillNames: readonly string[]
      userId: string
      trigger: string
      actor: object
    }): Promise<unknown>
  }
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
    employees.ensureEmployeeSkillProjections({ workspacePath: workingDir, skillNames })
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
