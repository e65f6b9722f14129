import type { FastifyPluginAsync } from 'fastify'
import type { Environment } from '../../base/environment.ts'
import { type Backpacks, createBackpacks } from './backpack/backpacks.ts'
import {
  createSkillProjection,
  type SkillProjection,
  type SkillProjectionNeeds,
} from './backpack/skillProjection.ts'
import { createTraining, type Training } from './directives/training.ts'
import {
  createWorkspaceBehaviorService,
  type WorkspaceBehaviorNeeds,
  type WorkspaceBehaviorService,
} from './directives/workspaceBehavior.ts'
import { createEmployeesAtWork, type EmployeesAtWork, type EmployeesAtWorkNeeds } from './employeeAtWork.ts'
import { createEmployeeFolders, type EmployeeFiles } from './employeeFiles.ts'
import { createEmployeeRoutes } from './routes.ts'
import { createStaff, type Staff, type StaffNeeds } from './staff.ts'

export type { Staff } from './staff.ts'

export type EmployeesNeeds = StaffNeeds & SkillProjectionNeeds & EmployeesAtWorkNeeds & WorkspaceBehaviorNeeds

/**
 * Digital employees: agents with a name, a description, rules and a backpack of skills, who work in the workspaces
 * to which they are assigned. Who they are stands in their folders, who works where in the assistant's registry.
 */
export interface Employees
  extends Staff,
    Backpacks,
    Training,
    EmployeesAtWork,
    EmployeeFiles,
    SkillProjection {
  /** The rules of workspaces, for whoever works there. */
  workspaceBehaviorService: WorkspaceBehaviorService
  routes: FastifyPluginAsync
}

export function createEmployees(env: Environment, needs: EmployeesNeeds): Employees {
  const folders = createEmployeeFolders(env)
  const { employeeDir, readEmployeeFile, writeEmployeeFile, readDirectives } = folders
  const staff = createStaff(needs, folders)
  return {
    employeeDir,
    readEmployeeFile,
    writeEmployeeFile,
    readDirectives,
    ...staff,
    ...createBackpacks(needs, folders),
    ...createTraining(env, needs, folders),
    ...createEmployeesAtWork(needs, folders),
    ...createSkillProjection(env, needs),
    workspaceBehaviorService: createWorkspaceBehaviorService(env, needs),
    routes: createEmployeeRoutes(env, staff),
  }
}
